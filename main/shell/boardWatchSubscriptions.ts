/** What to do with a window's watch. */
export type BoardWatchAction =
  { kind: "keep" } | { kind: "stop" } | { kind: "watch"; folderPath: string };

interface WindowEntry {
  /** The folder that should be watched; null when that failed. */
  watched: string | null;
  /** The folder of each subscription, the newest last. */
  subscribers: Map<string, string>;
}

const KEEP: BoardWatchAction = { kind: "keep" };

/**
 * Several screens of a page may subscribe to changes, but each window has only one watch. It
 * follows the newest subscription and ends with the last one.
 */
export class BoardWatchSubscriptions {
  readonly #windows = new Map<number, WindowEntry>();

  subscribe(windowId: number, subscriptionId: string, folderPath: string): BoardWatchAction {
    const entry = this.#windows.get(windowId) ?? { watched: null, subscribers: new Map() };
    this.#windows.set(windowId, entry);
    entry.subscribers.delete(subscriptionId);
    entry.subscribers.set(subscriptionId, folderPath);
    return settle(entry);
  }

  unsubscribe(windowId: number, subscriptionId: string): BoardWatchAction {
    const entry = this.#windows.get(windowId);
    if (!entry?.subscribers.delete(subscriptionId)) return KEEP;
    if (entry.subscribers.size > 0) return settle(entry);
    this.#windows.delete(windowId);
    return { kind: "stop" };
  }

  /** Makes the next change of the subscriptions start the watch again. */
  markUnwatched(windowId: number): void {
    const entry = this.#windows.get(windowId);
    if (entry) entry.watched = null;
  }

  forget(windowId: number): void {
    this.#windows.delete(windowId);
  }

  isWatching(windowId: number, folderPath: string): boolean {
    return this.#windows.get(windowId)?.watched === folderPath;
  }
}

function settle(entry: WindowEntry): BoardWatchAction {
  const wanted = [...entry.subscribers.values()].at(-1);
  if (wanted === undefined || wanted === entry.watched) return KEEP;
  entry.watched = wanted;
  return { kind: "watch", folderPath: wanted };
}
