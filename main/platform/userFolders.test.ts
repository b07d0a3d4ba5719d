/*
 * Checks how folders are located from the platform, the environment, a user-dirs text or an
 * exported registry key, and how a private folder is kept closed. The two tables pass plain
 * values; the later tests work in temporary folders and don't run on Windows.
 */
import { chmod, stat, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { makeProgram } from "../agents/testing/standIn.js";
import { makeFolder } from "./testing/folders.js";
import {
  makeClosedFolder,
  parseUserDirs,
  settingsFolder,
  windowsUserFolder,
} from "./userFolders.js";

test.each([
  ["linux", {}, "/home/ada/.config"],
  ["linux", { XDG_CONFIG_HOME: "/etc/ada" }, "/etc/ada"],
  ["linux", { XDG_CONFIG_HOME: "relative" }, "/home/ada/.config"],
  ["darwin", {}, "/home/ada/Library/Application Support"],
  ["win32", { APPDATA: "C:\\Ada\\Roaming" }, "C:\\Ada\\Roaming"],
] as const)("settings on %s with %j lie in %s", (platform, environment, expected) => {
  expect(settingsFolder(platform, environment, "/home/ada")).toBe(expected);
});

// The second row covers three rules at once: a commented line doesn't count, escaped quotes lose
// their backslashes, and the trailing slash is dropped.
test.each([
  ['XDG_DOCUMENTS_DIR="$HOME/Dokumente"', "/home/ada/Dokumente"],
  ['# XDG_DOCUMENTS_DIR="/old"\nXDG_DOCUMENTS_DIR="/data/My \\"papers\\"/"', '/data/My "papers"'],
  // The home folder itself means that the user has no such folder.
  ['XDG_DOCUMENTS_DIR="$HOME/"', undefined],
  ['XDG_DESKTOP_DIR="$HOME/Desktop"', undefined],
])("%s names %s", (text, expected) => {
  expect(parseUserDirs(text, "XDG_DOCUMENTS_DIR", "/home/ada")).toBe(expected);
});

test.runIf(process.platform !== "win32")(
  "a folder that Windows has moved is found with all its letters",
  async () => {
    const folder = await makeFolder();
    // Each byte takes three characters with its comma, so the break after 60 falls between the
    // 20th and 21st byte.
    const bytes = [...Buffer.from("%DISK%\\Données\\文档\0", "utf16le")]
      .map((byte) => byte.toString(16).padStart(2, "0"))
      .join(",")
      // Long values continue on the next line.
      .replace(/^(.{60})/, "$1\\\r\n  ");
    const exported = [
      "\ufeffWindows Registry Editor Version 5.00\r\n",
      "[HKEY_CURRENT_USER\\Software\\…\\User Shell Folders]",
      `"Personal"=hex(2):${bytes}`,
      '"Desktop"="D:\\\\Größe"\r\n',
    ];
    await writeFile(path.join(folder, "answer"), Buffer.from(exported.join("\r\n"), "utf16le"));
    // The script copies the prepared export to its third argument, so the lookup has to pass its
    // output file there.
    const reg = await makeProgram(path.join(folder, "reg"), `cp '${folder}/answer' "$3"`);
    vi.stubEnv("DISK", "D:");
    onTestFinished(() => void vi.unstubAllEnvs());
    expect(windowsUserFolder("Personal", reg)).toBe("D:\\Données\\文档");
    expect(windowsUserFolder("Desktop", reg)).toBe("D:\\Größe");
    expect(windowsUserFolder("Downloads", reg)).toBeUndefined();
    expect(windowsUserFolder("Desktop", "/bin/false")).toBeUndefined();
  },
);

test.skipIf(process.platform === "win32")(
  "an own folder that was opened to others is closed again, and a link in its place isn't used",
  async () => {
    const data = await makeFolder();
    const views = makeClosedFolder(data, "views");
    await chmod(views, 0o775);
    expect(makeClosedFolder(data, "views")).toBe(views);
    expect((await stat(views)).mode & 0o777).toBe(0o700);
    // With the target open to everybody, a call that followed the link and closed the folder would
    // show: the mode would no longer be 0o777 at the end.
    await chmod(data, 0o777);
    await symlink(data, path.join(data, "link"));
    expect(() => makeClosedFolder(data, "link")).toThrow("Another account can write to");
    expect((await stat(data)).mode & 0o777).toBe(0o777);
  },
);
