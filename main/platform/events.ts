import type { Holdable, Subscribe } from "./desktop.js";

export interface EventSource<Events> {
  on: Subscribe<Events>;
  emit<Name extends keyof Events>(event: Name, detail: Events[Name]): void;
}

/** Listeners for named events. They are called in the order in which they were added. */
export function createEvents<Events>(): EventSource<Events> {
  const listeners: { [Name in keyof Events]?: Set<(detail: Events[Name]) => void> } = {};
  return {
    on(event, listener) {
      const added = listeners[event] ?? new Set();
      listeners[event] = added;
      // Wrapped in a new function, so that adding the same listener twice calls it twice.
      const entry: typeof listener = (detail) => listener(detail);
      added.add(entry);
      return () => added.delete(entry);
    },
    emit(event, detail) {
      for (const listener of [...(listeners[event] ?? [])]) listener(detail);
    },
  };
}

/** Runs `ask` with an event that can be held, and returns whether a listener held it. */
export function wasHeld(ask: (detail: Holdable) => void): boolean {
  let held = false;
  ask({
    hold() {
      held = true;
    },
  });
  return held;
}
