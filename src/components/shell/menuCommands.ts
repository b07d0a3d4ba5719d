import { THEME_PREFERENCES, type ThemePreference } from "../../../common/lib/theme.js";
import { type MenuCommandSource, RAIL_DESTINATIONS } from "../../../common/shell/navigation.js";
import type { NavigatedBy, ShortcutKey, TaskSource } from "../../analytics/analyticsEvents.js";

type MenuAction =
  { kind: "new-task" } | { kind: "go"; to: string } | { kind: "theme"; theme: ThemePreference };

const FIXED_ACTIONS: Readonly<Record<string, MenuAction>> = {
  "new-task": { kind: "new-task" },
  "open-board-folder": { kind: "go", to: "/setup" },
  settings: { kind: "go", to: "/settings" },
  diagnostics: { kind: "go", to: "/settings#settings-diagnostics" },
};

/**
 * The action for a command of the menu, its shortcuts or the taskbar menu. Null when there is none.
 */
export function menuCommandAction(command: string): MenuAction | null {
  const [verb, object] = splitCommand(command);
  const theme = THEME_PREFERENCES.find((known) => known === object);
  if (verb === "theme" && theme) return { kind: "theme", theme };
  const isPlace = object === "/setup" || RAIL_DESTINATIONS.some(({ path }) => path === object);
  if (verb === "navigate" && isPlace) return { kind: "go", to: object };
  return Object.hasOwn(FIXED_ACTIONS, command) ? (FIXED_ACTIONS[command] ?? null) : null;
}

interface MenuAttribution {
  shortcut?: ShortcutKey;
  via: NavigatedBy;
  taskSource: TaskSource;
}

/**
 * How the operator gave a command. Clicking a menu item can't be distinguished from its shortcut,
 * so it counts as one.
 */
export function menuCommandSource(command: string, source: MenuCommandSource): MenuAttribution {
  if (source === "jump_list") return { via: "jump_list", taskSource: "jump_list" };
  const shortcut = shortcutOf(command);
  return shortcut
    ? { shortcut, via: "shortcut", taskSource: "sheet" }
    : { via: "menu", taskSource: "sheet" };
}

const PLACE_KEYS = ["ctrl_1", "ctrl_2", "ctrl_3", "ctrl_4", "ctrl_5", "ctrl_6", "ctrl_7"] as const;

function shortcutOf(command: string): ShortcutKey | undefined {
  if (command === "new-task") return "ctrl_n";
  if (command === "settings") return "ctrl_comma";
  const [verb, object] = splitCommand(command);
  if (verb !== "navigate") return undefined;
  return PLACE_KEYS[RAIL_DESTINATIONS.findIndex(({ path }) => path === object)];
}

function splitCommand(command: string): [verb: string, object: string] {
  const colon = command.indexOf(":");
  return colon < 0 ? [command, ""] : [command.slice(0, colon), command.slice(colon + 1)];
}
