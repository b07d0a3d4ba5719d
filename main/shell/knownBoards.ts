import type { AppWindow } from "../platform/desktop.js";

/**
 * Remembers which board each window has opened. The page can look up folders only for these boards.
 */
export interface KnownBoards {
  boardsOf(window: AppWindow): string[];
  /**
   * Counts the folder as the window's board while `open` runs, so that simultaneous requests about
   * it are allowed. If `open` fails, the window keeps its previous board.
   */
  whileOpening<Result>(
    window: AppWindow,
    folderPath: string,
    open: () => Promise<Result>,
  ): Promise<Result>;
}

export function createKnownBoards(): KnownBoards {
  const boards = new Map<number, string>();
  const bound = new Set<number>();

  function bind(window: AppWindow): void {
    const { pageId } = window;
    if (bound.has(pageId)) return;
    bound.add(pageId);
    window.on("destroyed", () => {
      boards.delete(pageId);
      bound.delete(pageId);
    });
  }

  return {
    boardsOf({ pageId }) {
      const board = boards.get(pageId);
      return board === undefined ? [] : [board];
    },
    async whileOpening(window, folderPath, open) {
      const { pageId } = window;
      const earlier = boards.get(pageId);
      boards.set(pageId, folderPath);
      bind(window);
      try {
        return await open();
      } catch (error) {
        if (earlier === undefined) boards.delete(pageId);
        else if (!window.isDestroyed()) boards.set(pageId, earlier);
        throw error;
      }
    },
  };
}
