/*
 * Checks which keys `menuKeys` makes from the shortcuts of a menu, and what they run. `CmdOrCtrl`
 * has to become the modifier of the given platform. Items run their own action, the quit role runs
 * the function passed as third argument, and keys marked `browser` are only looked at, not run.
 */
import { expect, test } from "vitest";
import type { MenuItem } from "../desktop.js";
import { menuKeys } from "./menuKeys.js";

/**
 * Each case names only what differs from this, so a modifier set by mistake fails too.
 */
const plain = { ctrl: false, meta: false, shift: false, alt: false, browser: false };

// In `CmdOrCtrl++`, the last plus is the key itself and not a separator. The digit with Shift also
// needs a `code`, since Shift changes the character that the key types.
test.each([
  ["CmdOrCtrl+N", "linux", { key: "n", ctrl: true }],
  ["CmdOrCtrl+N", "darwin", { key: "n", meta: true }],
  ["CmdOrCtrl+,", "win32", { key: ",", ctrl: true }],
  ["CmdOrCtrl+Shift+3", "linux", { key: "3", code: "Digit3", ctrl: true, shift: true }],
  ["CmdOrCtrl++", "linux", { key: "+", ctrl: true }],
] as const)("%s on %s", (shortcut, platform, expected) => {
  const [key] = menuKeys([{ label: "Item", shortcut, action() {} }], platform, () => {});
  expect(key).toEqual({ ...plain, ...expected, run: expect.any(Function) });
});

test("items run in menu order, quitting is the application's, zooming and reloading the browser's", () => {
  const heard: string[] = [];
  const menu: MenuItem[] = [
    {
      label: "File",
      submenu: [
        { label: "New task", shortcut: "CmdOrCtrl+N", action: () => heard.push("new task") },
        { label: "No shortcut", action: () => heard.push("never") },
        { role: "quit", shortcut: "CmdOrCtrl+Q" },
      ],
    },
    { label: "View", submenu: [{ role: "zoomIn", shortcut: "CmdOrCtrl+=" }, { separator: true }] },
  ];
  const keys = menuKeys(menu, "linux", () => heard.push("quit"));
  for (const key of keys) if (!key.browser) key.run();
  // "never" is missing because an item without a shortcut gives no key to run.
  expect(heard).toEqual(["new task", "quit"]);
  // An installed build doesn't have this item, so the browser's own shortcut for it stays switched
  // off.
  const browserKeys = keys.filter(({ browser }) => browser).map(({ key }) => key);
  expect(browserKeys).toContain("=");
  expect(browserKeys).not.toContain("r");
});
