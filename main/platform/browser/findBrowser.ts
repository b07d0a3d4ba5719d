import { accessSync, constants } from "node:fs";
import path from "node:path";

const LINUX_NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "microsoft-edge-stable",
];
const MACOS_APPS = ["Chromium", "Google Chrome", "Microsoft Edge"];
const WINDOWS_PATHS = [
  "Chromium\\Application\\chrome.exe",
  "Google\\Chrome\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** Every place where a browser that can draw the windows may be, the best first. */
export function browserPlaces(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv): string[] {
  if (platform === "win32") {
    const roots = ["LOCALAPPDATA", "PROGRAMFILES", "PROGRAMFILES(X86)"].flatMap(
      (name) => environment[name] ?? [],
    );
    return WINDOWS_PATHS.flatMap((place) => roots.map((root) => path.win32.join(root, place)));
  }
  if (platform === "darwin") {
    const roots = ["/Applications", path.posix.join(environment.HOME ?? "/", "Applications")];
    return MACOS_APPS.flatMap((name) =>
      roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`),
    );
  }
  const folders = (environment.PATH ?? "").split(":").filter((folder) => path.isAbsolute(folder));
  return LINUX_NAMES.flatMap((name) => folders.map((folder) => path.posix.join(folder, name)));
}

export function findBrowser(): string | undefined {
  return browserPlaces(process.platform, process.env).find((place) => {
    try {
      accessSync(place, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
