/**
 * The work that this browser holds. There is no other copy of it, so ask the operator before it is
 * removed.
 */
import { useSyncExternalStore } from "react";
import { hasDrafts, onDraftsChange } from "../lib/drafts.js";
import { countNoun } from "../lib/shortTexts.js";
import { readStoredUnder, writeStored } from "../lib/storedValues.js";
import { hasUnreadableProjects } from "../project/browserProjects.js";
import { projectsStore } from "../project/projectsStore.js";

/** Each tab with unsent drafts leaves a mark under this key, because the others can't see them. */
const DRAFTS_KEY = "corvane.web.unsentDrafts";
/** Names the tab, also after a reload. */
const TAB_KEY = "corvane.web.tab";

/** In words. Null if it holds none. */
export function heldWork(): string | null {
  const tasks = projectsStore.getState().list().length;
  const held = [
    tasks > 0 && countNoun(tasks, "task"),
    hasUnreadableProjects() && "unreadable tasks",
    (hasDrafts() || readStoredUnder(DRAFTS_KEY).length > 0) && "an unsent draft",
  ].filter((part) => part !== false);
  return held.length > 0 ? new Intl.ListFormat("en").format(held) : null;
}

export function useHeldWork(): string | null {
  return useSyncExternalStore(onHeldWorkChange, heldWork);
}

/**
 * Lets the other tabs know whether this one has unsent drafts. Call this once the drafts of a former
 * owner are forgotten.
 */
export function markDrafts(): void {
  const mark = `${DRAFTS_KEY}/${tabName()}`;
  let isMarked: boolean | undefined;
  const set = (hasAny: boolean) => {
    if (hasAny !== isMarked) writeStored(mark, hasAny ? "1" : null);
    isMarked = hasAny;
  };
  const update = () => set(hasDrafts());
  update();
  onDraftsChange(update);
  window.addEventListener("pageshow", update);
  // The mark stays where "Back" can restore the page, and where the browser ends a page in the
  // background without calling this. Both tabs keep their drafts.
  window.addEventListener("pagehide", ({ persisted }) => persisted || set(false));
  window.addEventListener("storage", ({ key, newValue }) => {
    // A duplicated tab has the same name.
    if (key !== mark) return;
    isMarked = newValue !== null;
    if (!isMarked) update();
  });
}

/** Removes the marks of all tabs, also of those that no longer exist. */
export function clearDraftMarks(): void {
  for (const [tab] of readStoredUnder(DRAFTS_KEY)) writeStored(`${DRAFTS_KEY}/${tab}`, null);
}

function tabName(): string {
  const name = Math.random().toString(36).slice(2);
  try {
    const known = sessionStorage.getItem(TAB_KEY);
    if (known === null) sessionStorage.setItem(TAB_KEY, name);
    return known ?? name;
  } catch {
    return name;
  }
}

function onHeldWorkChange(listener: () => void): () => void {
  const stops = [projectsStore.subscribe(listener), onDraftsChange(listener)];
  window.addEventListener("storage", listener);
  return () => {
    window.removeEventListener("storage", listener);
    for (const stop of stops) stop();
  };
}
