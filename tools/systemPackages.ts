import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { findBrowser } from "../main/platform/browser/findBrowser.js";

/** A Debian package, and whether what it provides is already there. */
interface SystemPackage {
  name: string;
  /** What the operator may install himself. Default: the package. */
  byHand?: string;
  isInstalled(): boolean;
}

export const BROWSER: SystemPackage = {
  name: "chromium",
  byHand: "Chrome, Chromium or Edge",
  isInstalled: () => findBrowser() !== undefined,
};

/** The display, the window manager and the key store for the journeys. */
export const TEST_PACKAGES: SystemPackage[] = [
  { name: "xvfb", isInstalled: () => isOnPath("Xvfb") },
  { name: "openbox", isInstalled: () => isOnPath("openbox") },
  { name: "dbus", isInstalled: () => isOnPath("dbus-run-session") },
  { name: "gnome-keyring", isInstalled: () => isOnPath("gnome-keyring-daemon") },
];

/** Installs missing packages on Debian. On other systems it prints what to install. */
export function installSystemPackages(wanted: SystemPackage[]): void {
  const absent = wanted.filter((each) => !each.isInstalled());
  if (absent.length === 0) return;
  if (!existsSync("/usr/bin/apt-get") || process.getuid?.() !== 0) {
    const programs = absent.map(({ name, byHand = name }) => byHand);
    console.error(`Install ${programs.join(", ")}, then try again.`);
    process.exit(1);
  }
  const missing = absent.map(({ name }) => name);
  console.log(`Installing ${missing.join(", ")}…`);
  const environment = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  for (const args of [["update"], ["install", "--yes", "--no-install-recommends", ...missing]]) {
    const { status } = spawnSync("apt-get", args, { stdio: "inherit", env: environment });
    if (status !== 0) process.exit(status ?? 1);
  }
}

function isOnPath(program: string): boolean {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
