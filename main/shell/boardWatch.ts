/*
 * Turns the subscribe and unsubscribe messages of pages into file watches, and pushes
 * `board:changed` back to the window. The subscriptions decide at once whether a watch must start,
 * stop or stay; `apply` then carries that out, which takes time when a folder must be opened.
 * Requests can overtake each other meanwhile, so the subscriptions are asked again after the
 * waits. All state is keyed by page id and is dropped when the document is replaced or the window
 * is destroyed.
 */
import { access } from "node:fs/promises";
import path from "node:path";
import type { BoardChangedPayload } from "../../common/bridge.js";
import { isJsonObject } from "../../common/lib/json.js";
import { WATCHED_FOLDERS, watchBoardFolders } from "../board/boardFolderWatch.js";
import type { AppWindow } from "../platform/desktop.js";
import { openBoardFolder } from "../record/boardPathSafety.js";
import { boardFolderArgument } from "./boardFolder.js";
import { type BoardWatchAction, BoardWatchSubscriptions } from "./boardWatchSubscriptions.js";
import type { MessageListeners } from "./handlers/requestHandlers.js";
import type { Shell } from "./shell.js";

/** Several changes within this time cause only one message. */
const QUIET_MS = 300;

/** Informs each window when packets or agents' instructions change on the board that it watches. */
export function boardWatchListeners(
  shell: Pick<Shell, "knownBoards" | "lastConnectedBoardFolder">,
): MessageListeners {
  const subscriptions = new BoardWatchSubscriptions();
  const watches = new Map<number, { stop(): void }>();
  const bound = new Set<number>();

  function stop(windowId: number): void {
    watches.get(windowId)?.stop();
    watches.delete(windowId);
  }

  async function apply(window: AppWindow, action: BoardWatchAction): Promise<void> {
    const { pageId } = window;
    if (action.kind === "stop") stop(pageId);
    if (action.kind !== "watch") return;
    const { folderPath } = action;
    try {
      const watch = await openWatch(shell, window, folderPath, () =>
        subscriptions.isWatching(pageId, folderPath),
      );
      if (!watch) return;
      // The previous watch runs on until its successor is ready. Without this stop, `set` would
      // drop the only handle that can end it.
      stop(pageId);
      watches.set(pageId, watch);
    } catch (error) {
      // An outdated request that fails must leave the entry alone, which may name another folder
      // by now. For the current one, subscribing to the same folder again then yields "watch"
      // instead of "keep".
      if (subscriptions.isWatching(pageId, folderPath)) subscriptions.markUnwatched(pageId);
      console.warn("[board-watch] could not watch the board folder:", error);
    }
  }

  /**
   * A page that was closed never unsubscribes, and a new page numbers its subscriptions from one
   * again.
   */
  function bind(window: AppWindow): void {
    const { pageId } = window;
    if (bound.has(pageId)) return;
    bound.add(pageId);
    const end = () => {
      subscriptions.forget(pageId);
      stop(pageId);
    };
    window.on("documentReplaced", end);
    // A replaced document keeps its id in `bound`, because these listeners stay on the window; the
    // next subscription would otherwise add them a second time.
    window.on("destroyed", () => {
      end();
      bound.delete(pageId);
    });
  }

  return {
    "board:watchFolder"({ window }, payload) {
      // A payload that isn't an object is taken as the folder itself.
      const folder = isJsonObject(payload) ? payload.folderPath : payload;
      if (typeof folder !== "string" || !path.isAbsolute(folder)) {
        console.warn("[board-watch] ignored a watch request without an absolute board folder");
        return;
      }
      bind(window);
      const id = boardWatchSubscriptionId(payload);
      void apply(window, subscriptions.subscribe(window.pageId, id, folder));
    },
    "board:unwatchFolder"({ window }, payload) {
      const id = boardWatchSubscriptionId(payload);
      void apply(window, subscriptions.unsubscribe(window.pageId, id));
    },
  };
}

/** If the id is missing or invalid, all subscriptions of the page share one. */
function boardWatchSubscriptionId(payload: unknown): string {
  const id = isJsonObject(payload) ? payload.subscriptionId : undefined;
  return typeof id === "string" && id.length >= 1 && id.length <= 200 ? id : "legacy";
}

/** Undefined when nobody needs the folder any more. Watching never creates a board. */
async function openWatch(
  shell: Pick<Shell, "knownBoards" | "lastConnectedBoardFolder">,
  window: AppWindow,
  folder: string,
  isWanted: () => boolean,
): Promise<{ stop(): void } | undefined> {
  const folderPath = boardFolderArgument("watchFolder", folder);
  const queuePath = path.join(folderPath, "queue");
  await shell.knownBoards.whileOpening(window, folderPath, async () => {
    await openBoardFolder(folderPath);
    await access(queuePath);
  });
  // Checked before the folder is remembered as the last connected one, and once more at the end,
  // because starting the watch is awaited too.
  if (!isWanted()) return undefined;
  shell.lastConnectedBoardFolder = folderPath;

  let quiet: NodeJS.Timeout | undefined;
  const tellLater = (filename: string, eventType: BoardChangedPayload["eventType"]) => {
    // Each change restarts the timer, and the message names just the last file. Changes at 0, 200
    // and 400 ms cause one message at 700 ms.
    clearTimeout(quiet);
    quiet = setTimeout(() => {
      const at = new Date().toISOString();
      const change: BoardChangedPayload = { folderPath, queuePath, filename, eventType, at };
      window.push("board:changed", change);
    }, QUIET_MS);
  };
  const end = await watchBoardFolders(folderPath, (name, eventType) => {
    const filename = name.replaceAll("\\", "/");
    if (filename.endsWith(".md") && isWatchedName(filename)) tellLater(filename, eventType);
  });
  // Nobody has noticed what was written between the page's last look and this moment.
  tellLater("queue", "change");
  const watch = {
    stop() {
      // Otherwise a message that is already scheduled would still reach the page after the watch
      // has ended.
      clearTimeout(quiet);
      end();
    },
  };
  if (isWanted()) return watch;
  watch.stop();
  return undefined;
}

/**
 * Only the first part of the path counts, so `a/b/c.md` is judged by `a`. This needs the forward
 * slashes that the caller has put in.
 */
function isWatchedName(filename: string): boolean {
  return WATCHED_FOLDERS.includes(filename.split("/", 1)[0] ?? "");
}
