import type { AppWindow } from "../platform/desktop.js";

type TaskbarProgress = Parameters<AppWindow["setProgress"]>[0];

function taskbarProgressFor(liveRunCount: number): TaskbarProgress {
  return liveRunCount > 0 ? "indeterminate" : "none";
}

type PaintTaskbar = (window: AppWindow | undefined, liveRunCount: number) => void;

/**
 * Updates the taskbar button only when something changes, because runs report many times a second.
 */
export function createTaskbarPainter(): PaintTaskbar {
  let applied: { window: AppWindow; progress: TaskbarProgress } | undefined;
  return (window, liveRunCount) => {
    const progress = taskbarProgressFor(liveRunCount);
    if (!window || window.isDestroyed()) return;
    if (applied?.window === window && applied.progress === progress) return;
    applied = { window, progress };
    try {
      window.setProgress(progress);
    } catch {
      // Not every taskbar can show progress.
    }
  };
}
