/*
 * Checks behaviour that differs between operating systems, mostly without needing to run on them.
 * The platform, the environment and the functions that would ask the system are passed in as
 * arguments, and the tests record what was asked. The search for a browser is the exception: it
 * runs against real files in a folder that takes the place of PATH.
 */
import { symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { makeFolder } from "../testing/folders.js";
import type { TaskbarRequest } from "../windowsTaskbar.js";
import { asciiJson } from "../windowsTaskbar.js";
import { browserPlaces, findBrowser } from "./findBrowser.js";
import { fileSystemRoots } from "./pickerFolders.js";
import { wishBehind } from "./strangePages.js";
import { createTaskbar } from "./taskbar.js";

test.each([
  [
    "win32",
    { PROGRAMFILES: "C:\\Programs", LOCALAPPDATA: "C:\\Ada" },
    "C:\\Ada\\Chromium\\Application\\chrome.exe",
    "C:\\Programs\\Microsoft\\Edge\\Application\\msedge.exe",
  ],
  [
    "darwin",
    { HOME: "/Users/ada" },
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Users/ada/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  ],
] as const)("browsers on %s", (platform, environment, first, another) => {
  const places = browserPlaces(platform, environment);
  // The order matters here, because the first place is checked by position and the other only for
  // being in the list.
  expect(places[0]).toBe(first);
  expect(places).toContain(another);
});

test("Ubuntu's own browser can't draw the windows, so another is used or none", async () => {
  const folder = await makeFolder();
  const install = (name: string, script: string) =>
    writeFile(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv("PATH", folder);
  onTestFinished(() => void vi.unstubAllEnvs());

  await install("snap", "exit 0");
  await symlink("snap", join(folder, "chromium"));
  // Snap's browser appears in two forms, a link to the snap program and a script that starts it
  // from /snap/bin. Both must be passed over.
  await install("chromium-browser", 'exec /snap/bin/chromium "$@"');
  expect(findBrowser()).toBeUndefined();
  // This is a shell script too, so being a script can't be the reason to refuse a browser. The
  // second search must also look again and not repeat the earlier result.
  await install("google-chrome", 'exec /opt/google/chrome/chrome "$@"');
  expect(findBrowser()).toBe(join(folder, "google-chrome"));
});

// An address that a page of ours opened means nothing, even if the same address without an opener
// is a visit. The third row is a web address that still counts as a new tab.
test.each([
  ["chrome://newtab/", false, "window"],
  ["edge://newtab/", false, "window"],
  ["https://ntp.msn.com/edge/ntp?locale=en-US", false, "window"],
  ["https://example.org/sign-in", false, "visit"],
  // One of our own pages opened it.
  ["https://example.org/sign-in", true, "nothing"],
  ["chrome://settings/", false, "nothing"],
  ["file:///Users/ada/report.html", false, "nothing"],
] as const)("on a Mac, the page %s (opener: %s) means: %s", (address, hasOpener, wish) => {
  expect(wishBehind({ address, hasOpener })).toBe(wish);
});

test("a drive that doesn't answer delays only those after it, and is asked once", async () => {
  const asked: string[] = [];
  let answerD = (_there: boolean) => {};
  const isThere = (drive: string) => {
    asked.push(drive);
    if (drive !== "D:\\") return Promise.resolve(drive === "C:\\" || drive === "Z:\\");
    return new Promise<boolean>((resolve) => (answerD = resolve));
  };
  // Two separate listings run side by side, so that the last check can show that they share a
  // single question about D.
  const [first, second] = [1, 2].map(() => fileSystemRoots("win32", isThere));
  expect([await first?.next(), await second?.next()]).toMatchObject([
    { value: "C:\\" },
    { value: "C:\\" },
  ]);
  // Not awaited yet, because both wait for D, which is answered only below.
  const next = [first?.next(), second?.next()];
  // Until D has been asked about, answerD is still the empty placeholder and calling it would
  // answer nothing.
  await vi.waitUntil(() => asked.includes("D:\\"));
  answerD(false);
  expect(await Promise.all(next)).toMatchObject([{ value: "Z:\\" }, { value: "Z:\\" }]);
  expect(asked.filter((drive) => drive === "D:\\")).toHaveLength(1);
});

test("only Windows has a taskbar that can be asked", async () => {
  const asked: TaskbarRequest[] = [];
  const ask = async (request: TaskbarRequest) => void asked.push(request);

  const linux = createTaskbar(() => 7, { platform: "linux", ask });
  // Progress throws on Linux, while adopting a window and setting the jump list quietly do
  // nothing.
  expect(() => linux.setProgress("none")).toThrow("This system's taskbar shows no progress.");
  linux.adoptWindow();
  await linux.setJumpList([]);
  expect(asked).toEqual([]);

  const windows = createTaskbar(() => 7, { platform: "win32", ask });
  windows.setApplicationId("org.example.app");
  windows.adoptWindow();
  windows.setProgress("indeterminate");
  await windows.setJumpList([]);
  const applicationId = "org.example.app";
  // The jump list belongs to the application and not to a window, so its request has no windowOf.
  expect(asked).toEqual([
    { applicationId, windowOf: 7 },
    { applicationId, windowOf: 7, progress: "indeterminate" },
    { applicationId, jumpList: [] },
  ]);
});

test("what goes to the taskbar is plain ASCII, and the same when it is read", () => {
  const text = "Größe 💡 “New task”";
  // The range from space to tilde is all of printable ASCII. The light bulb lies outside the
  // 16-bit range, so it has to travel as two escapes, one for each surrogate.
  expect(asciiJson(text)).toMatch(/^[ -~]+$/);
  expect(JSON.parse(asciiJson(text))).toBe(text);
});
