import { getTavrinBridge } from "../../lib/bridge.js";

type DirectoryPicker = (options: { mode: "read" }) => Promise<FileSystemDirectoryHandle>;

declare global {
  interface Window {
    /** Only some browsers support this. */
    showDirectoryPicker?: DirectoryPicker;
  }
}

/** The desktop's folder picker, which returns a path. */
export function bridgePickSourceTarget() {
  return getTavrinBridge()?.pickSourceTarget ?? null;
}

/** The browser's folder picker, which opens a folder for reading. Null if the browser has none. */
export function directoryPickerOrNull(): DirectoryPicker | null {
  if (typeof window === "undefined" || !window.showDirectoryPicker) return null;
  return window.showDirectoryPicker.bind(window);
}
