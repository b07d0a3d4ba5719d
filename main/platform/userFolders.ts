import {
  accessSync,
  chmodSync,
  constants,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  type Stats,
  statSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import type { FolderName } from "./desktop.js";
import { errorCodeOf } from "./heldFiles.js";
import { runProgramSync } from "./processes.js";
import { windowsSystemProgram } from "./processFacts.js";

type DocumentFolder = Extract<FolderName, "desktop" | "documents" | "downloads">;

/** The folder's default name, and its key in the system's own settings. */
const DOCUMENT_FOLDERS: Record<DocumentFolder, { name: string; linux: string; windows: string }> = {
  desktop: { name: "Desktop", linux: "XDG_DESKTOP_DIR", windows: "Desktop" },
  documents: { name: "Documents", linux: "XDG_DOCUMENTS_DIR", windows: "Personal" },
  downloads: {
    name: "Downloads",
    linux: "XDG_DOWNLOAD_DIR",
    windows: "{374DE290-123F-4565-9164-39C4925E467B}",
  },
};

/** The absolute path of one of the user's folders. Throws when the system doesn't have it. */
export function userFolder(name: FolderName, productName: string): string {
  if (name === "home") return homedir();
  if (name === "data") {
    return path.join(settingsFolder(process.platform, process.env, homedir()), productName);
  }
  const folder =
    namedFolder(name) ?? existingFolder(path.join(homedir(), DOCUMENT_FOLDERS[name].name));
  if (folder === undefined) throw new Error(`This system has no ${name} folder.`);
  return folder;
}

/** Creates a folder of this application if necessary, and checks that it can be written to. */
export function makeDataFolder(dataFolder: string, name: string): string {
  const folder = path.join(dataFolder, name);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.R_OK | constants.W_OK | constants.X_OK);
  } catch (error) {
    throw new Error(
      `Ostrand keeps its settings in ${dataFolder}, and can't write there (${errorCodeOf(error)}).`,
    );
  }
  return folder;
}

/**
 * The same, for files that no other account may change. The user may have opened all of his files to
 * a group, so the folder is closed again. Don't trust what already lies there.
 */
export function makeClosedFolder(dataFolder: string, name: string): string {
  const folder = makeDataFolder(dataFolder, name);
  if (!isOwnFolder(folder) && isOwnedFolder(lstatSync(folder))) chmodSync(folder, 0o700);
  if (!isOwnFolder(folder)) {
    throw new Error(
      `Another account can write to ${folder}. Delete it, and Ostrand makes a new one.`,
    );
  }
  return folder;
}

/**
 * Whether this account alone can change what lies in the folder. On Windows, the user's folders are
 * closed to others.
 */
export function isOwnFolder(folder: string): boolean {
  const entry = lstatSync(folder, { throwIfNoEntry: false });
  if (!entry || !isOwnedFolder(entry)) return false;
  return process.getuid === undefined || (entry.mode & 0o022) === 0;
}

function isOwnedFolder(entry: Stats): boolean {
  const account = process.getuid?.();
  return entry.isDirectory() && (account === undefined || entry.uid === account);
}

/** The folder in which programs keep their settings. */
export function settingsFolder(
  platform: NodeJS.Platform,
  environment: NodeJS.ProcessEnv,
  home: string,
): string {
  if (platform === "win32") {
    return environment.APPDATA || path.win32.join(home, "AppData", "Roaming");
  }
  if (platform === "darwin") return path.posix.join(home, "Library", "Application Support");
  return xdgFolder(environment.XDG_CONFIG_HOME, path.posix.join(home, ".config"));
}

/** The standard says that relative paths must be ignored. */
export function xdgFolder(configured: string | undefined, usual: string): string {
  return configured && path.posix.isAbsolute(configured) ? configured : usual;
}

/** The folder according to the system's settings, which the user may have changed. */
function namedFolder(name: DocumentFolder): string | undefined {
  if (process.platform === "win32") return windowsUserFolder(DOCUMENT_FOLDERS[name].windows);
  if (process.platform !== "linux") return undefined;
  try {
    const file = path.join(settingsFolder("linux", process.env, homedir()), "user-dirs.dirs");
    return parseUserDirs(readFileSync(file, "utf8"), DOCUMENT_FOLDERS[name].linux, homedir());
  } catch {
    return undefined;
  }
}

/** If the value is the home folder itself, the user has no such folder. */
export function parseUserDirs(text: string, key: string, home: string): string | undefined {
  const value = new RegExp(`^\\s*${key}="(.*)"\\s*$`, "m").exec(text)?.[1];
  if (value === undefined) return undefined;
  const folder = value
    .replace(/^\$HOME(?=\/|$)/, home)
    .replace(/\\(.)/g, "$1")
    .replace(/\/+$/, "");
  return path.posix.isAbsolute(folder) && folder !== home ? folder : undefined;
}

/**
 * What `reg.exe` prints is in an old code page that lacks letters. The file that it exports isn't.
 */
export function windowsUserFolder(
  value: string,
  reg = windowsSystemProgram("reg.exe"),
): string | undefined {
  const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";
  const folder = mkdtempSync(path.join(tmpdir(), "ostrand-folders-"));
  try {
    const file = path.join(folder, "exported.reg");
    runProgramSync(reg, ["export", key, file, "/y"], { timeLimitMs: 5000 });
    return registryPath(readFileSync(file, "utf16le"), value, process.env);
  } catch {
    return undefined;
  } finally {
    rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

/** Reads a path from an exported part of the registry, and fills in its %variables%. */
function registryPath(
  text: string,
  name: string,
  environment: NodeJS.ProcessEnv,
): string | undefined {
  const start = `"${name}"=`.toLowerCase();
  const lines = text.replace(/\\\r?\n\s*/g, "").split(/\r?\n/);
  const value = lines.find((line) => line.toLowerCase().startsWith(start))?.slice(start.length);
  // Text with variables is written as the bytes of its letters.
  const bytes = /^hex\(2\):(.*)$/i.exec(value ?? "")?.[1]?.replaceAll(",", "");
  const written = bytes
    ? Buffer.from(bytes, "hex").toString("utf16le").replace(/\0+$/, "")
    : /^"(.*)"$/.exec(value ?? "")?.[1]?.replace(/\\(.)/g, "$1");
  return written?.replace(/%([^%]+)%/g, (whole, variable) => environment[variable] ?? whole);
}

function existingFolder(folder: string): string | undefined {
  return statSync(folder, { throwIfNoEntry: false })?.isDirectory() ? folder : undefined;
}
