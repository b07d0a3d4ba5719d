import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { findBrowser, INSTALLABLE_BROWSERS } from "../main/platform/browser/findBrowser.js";

/** A Debian package, and whether what it provides is already there. */
interface SystemPackage {
  name: string;
  /** What the operator may install himself. Default: the package. */
  byHand?: string;
  isInstalled(): boolean;
}

const BROWSER: SystemPackage = {
  name: "chromium",
  byHand: INSTALLABLE_BROWSERS,
  isInstalled: () => findBrowser() !== undefined,
};

/** The display, the window manager and the key store for the journeys, and what single tests start. */
const TEST_PACKAGES: SystemPackage[] = [
  { name: "xvfb", isInstalled: () => isOnPath("Xvfb") },
  { name: "openbox", isInstalled: () => isOnPath("openbox") },
  { name: "dbus", isInstalled: () => isOnPath("dbus-run-session") },
  { name: "gnome-keyring", isInstalled: () => isOnPath("gnome-keyring-daemon") },
  { name: "make", isInstalled: () => isOnPath("make") },
  { name: "openssh-client", isInstalled: () => isOnPath("ssh-keygen") },
];

/** A system that was just set up installs its own updates first. */
const WAIT_FOR_UPDATES = ["-o", "DPkg::Lock::Timeout=600"];

export function installBrowser(): void {
  installSystemPackages([BROWSER]);
}

/** Installs everything without which a journey would wait for ever. */
export function installTestPackages(): void {
  if (process.platform !== "linux") {
    console.error("The tests need Linux.");
    process.exit(1);
  }
  installSystemPackages([BROWSER, ...TEST_PACKAGES]);
}

/** Installs missing packages on Debian. On other systems it prints what to install. */
function installSystemPackages(wanted: SystemPackage[]): void {
  const absent = wanted.filter((each) => !each.isInstalled());
  if (absent.length === 0) return;
  const programs = absent.map(({ name, byHand = name }) => byHand);
  const sayWhatToInstall = () => console.error(`Install ${programs.join(", ")}, then start again.`);
  if (!existsSync("/usr/bin/apt-get") || process.getuid?.() !== 0) {
    sayWhatToInstall();
    process.exit(1);
  }
  const missing = absent.map(({ name }) => name);
  console.log(`Installing ${missing.join(", ")}…`);
  const environment = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  for (const args of [["update"], ["install", "--yes", "--no-install-recommends", ...missing]]) {
    const command = [...WAIT_FOR_UPDATES, ...args];
    const { status } = spawnSync("apt-get", command, { stdio: "inherit", env: environment });
    if (status !== 0) {
      // Ubuntu has no package "chromium", for example.
      sayWhatToInstall();
      process.exit(status ?? 1);
    }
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
