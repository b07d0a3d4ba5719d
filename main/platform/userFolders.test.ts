import { expect, test } from "vitest";
import { parseRegistryPath, parseUserDirs, settingsFolder } from "./userFolders.js";

test.each([
  ["linux", {}, "/home/ada/.config"],
  ["linux", { XDG_CONFIG_HOME: "/etc/ada" }, "/etc/ada"],
  ["linux", { XDG_CONFIG_HOME: "relative" }, "/home/ada/.config"],
  ["darwin", {}, "/home/ada/Library/Application Support"],
  ["win32", { APPDATA: "C:\\Ada\\Roaming" }, "C:\\Ada\\Roaming"],
] as const)("settings on %s with %j lie in %s", (platform, environment, expected) => {
  expect(settingsFolder(platform, environment, "/home/ada")).toBe(expected);
});

test.each([
  ['XDG_DOCUMENTS_DIR="$HOME/Dokumente"', "/home/ada/Dokumente"],
  ['# XDG_DOCUMENTS_DIR="/old"\nXDG_DOCUMENTS_DIR="/data/My \\"papers\\"/"', '/data/My "papers"'],
  // The home folder itself means that the user has no such folder.
  ['XDG_DOCUMENTS_DIR="$HOME/"', undefined],
  ['XDG_DESKTOP_DIR="$HOME/Desktop"', undefined],
])("%s names %s", (text, expected) => {
  expect(parseUserDirs(text, "XDG_DOCUMENTS_DIR", "/home/ada")).toBe(expected);
});

test("a folder that Windows has moved is found with its variables filled in", () => {
  const answer = `\r\nHKEY_CURRENT_USER\\Software\\…\\User Shell Folders\r\n    Personal    REG_EXPAND_SZ    %OneDrive%\\My Documents\r\n\r\n`;
  expect(parseRegistryPath(answer, { OneDrive: "D:\\Cloud" })).toBe("D:\\Cloud\\My Documents");
});
