import { getTavrinBridge } from "../../lib/bridge.js";

type DirectoryPicker = (options: { mode: "read" }) => Promise<FileSystemDirectoryHandle>;

declare global {
  interface Window {
    /** Only some browsers have it. */
    showDirectoryPicker?: DirectoryPicker;
  }
}

/** Of the desktop: it answers a path. */
export function bridgePickSourceTarget() {
  return getTavrinBridge()?.pickSourceTarget ?? null;
}

/** Of the browser, where it has one: it opens a folder for reading. */
export function directoryPickerOrNull(): DirectoryPicker | null {
  if (typeof window === "undefined" || !window.showDirectoryPicker) return null;
  return window.showDirectoryPicker.bind(window);
}
