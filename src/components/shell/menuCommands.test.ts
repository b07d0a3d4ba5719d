/*
 * Checks how command strings from the menus become actions, and how their use is attributed for
 * analytics.
 */
import { expect, test } from "vitest";
import { menuCommandAction, menuCommandSource } from "./menuCommands.js";

// The last three must give null: a path that isn't in the rail, an unknown theme, and
// "constructor", which every plain object inherits and a lookup without `Object.hasOwn` would
// find.
test.each([
  ["new-task", { kind: "new-task" }],
  ["open-board-folder", { kind: "go", to: "/setup" }],
  ["diagnostics", { kind: "go", to: "/settings#settings-diagnostics" }],
  ["theme:system", { kind: "theme", theme: "system" }],
  ["navigate:/setup", { kind: "go", to: "/setup" }],
  ["navigate:/drift", { kind: "go", to: "/drift" }],
  ["navigate:/board", null],
  ["theme:sepia", null],
  ["constructor", null],
])("%s", (command, action) => expect(menuCommandAction(command)).toEqual(action));

// "/agents" is second in the rail, hence ctrl_2. From the jump list, the same command has no
// shortcut.
test.each([
  ["navigate:/agents", "menu", { shortcut: "ctrl_2", via: "shortcut", taskSource: "sheet" }],
  ["navigate:/agents", "jump_list", { via: "jump_list", taskSource: "jump_list" }],
  ["new-task", "menu", { shortcut: "ctrl_n", via: "shortcut", taskSource: "sheet" }],
  ["diagnostics", "menu", { via: "menu", taskSource: "sheet" }],
] as const)("%s from the %s counts as %j", (command, source, attribution) => {
  expect(menuCommandSource(command, source)).toEqual(attribution);
});
