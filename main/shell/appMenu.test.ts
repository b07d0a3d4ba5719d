/*
 * Checks the menu template, the jump list and the system token as plain data. The menu tests
 * override an option or two in the shared set, build the template and flatten it, so that nested
 * menus can be compared as simple rows. The tables pass launch arguments and system versions to
 * the functions and compare the answers.
 */
import { describe, expect, test } from "vitest";
import { railDestinations } from "../../common/shell/navigation.js";
import { buildAppMenuTemplate, flattenMenu } from "./appMenu.js";
import { jumpListTasks, launchCommandFromArgv } from "./jumpList.js";
import { osMajorToken } from "./launchFacts.js";

/**
 * Theme names and destinations are left out, so the defaults of the template apply.
 */
const options = {
  isDev: false,
  platform: "linux",
  onCommand() {},
  onDocs() {},
  onAbout() {},
} as const;

/**
 * An item without a shortcut yields an empty array, which flatMap drops.
 */
function shortcuts(menu: ReturnType<typeof buildAppMenuTemplate>): string[] {
  return flattenMenu(menu).flatMap(({ label, shortcut }) =>
    shortcut ? `${label} ${shortcut}` : [],
  );
}

test("the installed menu has its shortcuts, and neither reload nor developer tools", () => {
  // The comparison also fixes the order. Settings is listed twice: once from the File menu and
  // once as the sixth destination.
  expect(shortcuts(buildAppMenuTemplate(options))).toEqual([
    "New task CmdOrCtrl+N",
    "Settings CmdOrCtrl+,",
    "Quit CmdOrCtrl+Q",
    "Zoom in CmdOrCtrl+=",
    "Zoom out CmdOrCtrl+-",
    "Actual size CmdOrCtrl+0",
    "My work CmdOrCtrl+1",
    "Agent runs CmdOrCtrl+2",
    "Record CmdOrCtrl+3",
    "Approvals CmdOrCtrl+4",
    "Drift check CmdOrCtrl+5",
    "Settings CmdOrCtrl+6",
  ]);
  const development = flattenMenu(buildAppMenuTemplate({ ...options, isDev: true }));
  expect(development).toContainEqual({ label: "Reload", shortcut: "CmdOrCtrl+R" });
});

test("the teams page takes the third place when it is switched on", () => {
  // The numbers come from positions, so a new third entry moves Settings from 6 to 7.
  const menu = buildAppMenuTemplate({ ...options, destinations: railDestinations(true) });
  expect(shortcuts(menu)).toContain("Teams CmdOrCtrl+3");
  expect(shortcuts(menu)).toContain("Settings CmdOrCtrl+7");
});

test("macOS has the platform's own menu first", () => {
  expect(buildAppMenuTemplate({ ...options, platform: "darwin" })[0]).toEqual({ role: "appMenu" });
});

describe("jump list", () => {
  // Paths and stray files don't matter, but the spelling of an argument does, including its case.
  test.each([
    [["--new-task", "--open-board-folder"], "open-board-folder"],
    [["/opt/app", "--new-task", "stray.md"], "new-task"],
    [["--New-Task"], undefined],
  ])("%j asks for %s", (args, command) => {
    expect(launchCommandFromArgv(args)).toBe(command);
  });

  test("each entry starts the application with its argument", () => {
    expect(jumpListTasks("C:\\Ostrand.exe").map((task) => task.arguments)).toEqual([
      "--new-task",
      "--open-board-folder",
    ]);
  });
});

// Windows 11 still reports major version 10, so the build number decides: 22000 is 11 and 19045 is
// 10. Without a build number, the answer is 10.
test.each([
  ["win32", "10.0.22000", "windows_11"],
  ["win32", "10.0.19045", "windows_10"],
  ["win32", "10.0", "windows_10"],
  ["win32", "6.3.9600", "windows_6"],
  ["win32", "", "unknown"],
  ["darwin", "14.2.1", "macos_14"],
  ["linux", "6.1.0", "linux"],
  ["freebsd", "14.0", "unknown"],
] as const)("%s %s is %s", (platform, version, token) => {
  expect(osMajorToken(platform, version)).toBe(token);
});
