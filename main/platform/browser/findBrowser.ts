import { readFileSync, realpathSync } from "node:fs";
import path from "node:path";
import { findProgram, statusOf } from "../findProgram.js";

export const INSTALLABLE_BROWSERS = `Chrome, Edge or Chromium${
  process.env.WSL_DISTRO_NAME ? " inside WSL" : ""
}${process.platform === "linux" ? " (Ubuntu's own can't open Ostrand)" : ""}`;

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

/** The preferred one of the suitable browsers on this machine. */
export function findBrowser(): string | undefined {
  const { platform, env } = process;
  const hasPlaces = platform === "win32" || platform === "darwin";
  const candidates = hasPlaces ? browserPlaces(platform, env) : LINUX_NAMES;
  return candidates
    .flatMap((candidate) => findProgram(candidate) ?? [])
    .find((found) => !isSnap(found));
}

const SMALL_SCRIPT_BYTES = 10_000;

/**
 * A snap may not write to hidden folders, and there lies the profile of our windows. Ubuntu also has
 * a small script that starts its snap.
 */
function isSnap(program: string): boolean {
  if (process.platform !== "linux") return false;
  if (path.basename(realpathSync(program)) === "snap") return true;
  const isSmall = (statusOf(program)?.size ?? 0) <= SMALL_SCRIPT_BYTES;
  try {
    return isSmall && readFileSync(program, "latin1").includes("/snap/bin/");
  } catch {
    // What can't be read is no script.
    return false;
  }
}

/** The usual places on Windows and macOS, in order of preference. */
export function browserPlaces(
  platform: "win32" | "darwin",
  environment: NodeJS.ProcessEnv,
): string[] {
  if (platform === "win32") {
    const roots = ["LOCALAPPDATA", "PROGRAMFILES", "PROGRAMFILES(X86)"].flatMap(
      (name) => environment[name] ?? [],
    );
    return WINDOWS_PATHS.flatMap((place) => roots.map((root) => path.win32.join(root, place)));
  }
  const roots = ["/Applications", path.posix.join(environment.HOME ?? "/", "Applications")];
  return MACOS_APPS.flatMap((name) =>
    roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`),
  );
}
