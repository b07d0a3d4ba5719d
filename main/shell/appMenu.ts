/*
 * Builds the application menu as plain data and lists such data as flat rows. An item either calls
 * back into the options or names a role and has no action of its own. The finished template
 * depends on the platform, the development switch and the destinations passed in. The flat list
 * keeps the order of the template.
 */
import { THEME_LABEL, type ThemeName } from "../../common/lib/theme.js";
import { type MenuCommand, RAIL_DESTINATIONS } from "../../common/shell/navigation.js";
import type { MenuItem } from "../platform/desktop.js";

/**
 * The platform is passed in rather than read from the process, so the menu of any system can be
 * built on any other.
 */
interface AppMenuOptions {
  isDev: boolean;
  platform: NodeJS.Platform;
  themeNames?: Record<ThemeName, string>;
  destinations?: typeof RAIL_DESTINATIONS;
  onCommand(command: MenuCommand): void;
  onDocs(): void;
  onAbout(): void;
}

/**
 * The same object stands at several places in the template, so changing it would affect all of
 * them.
 */
const SEPARATOR: MenuItem = { separator: true };

/**
 * Most menu items only send a command to the page. Reload and developer tools exist only in
 * development, because a reload in the middle of a task would lose it.
 */
export function buildAppMenuTemplate(options: AppMenuOptions): MenuItem[] {
  const { themeNames = THEME_LABEL, destinations = RAIL_DESTINATIONS } = options;
  // Without a shortcut, the spread adds no property at all. "N" becomes "CmdOrCtrl+N".
  const command = (label: string, name: MenuCommand, shortcut?: string): MenuItem => ({
    label,
    ...(shortcut && { shortcut: `CmdOrCtrl+${shortcut}` }),
    action: () => options.onCommand(name),
  });

  const file: MenuItem[] = [
    command("New task", "new-task", "N"),
    command("Open board folder…", "open-board-folder"),
    SEPARATOR,
    command("Settings", "settings", ","),
    SEPARATOR,
    { label: "Quit", role: "quit", shortcut: "CmdOrCtrl+Q" },
  ];
  // The shortcuts under "Go to" follow the order of the destinations: index 2 gets CmdOrCtrl+3.
  // Inserting a destination therefore renumbers those after it.
  const view: MenuItem[] = [
    { label: "Zoom in", role: "zoomIn", shortcut: "CmdOrCtrl+=" },
    { label: "Zoom out", role: "zoomOut", shortcut: "CmdOrCtrl+-" },
    { label: "Actual size", role: "resetZoom", shortcut: "CmdOrCtrl+0" },
    SEPARATOR,
    command(themeNames.light, "theme:light"),
    command(themeNames.dark, "theme:dark"),
    command("Follow system theme", "theme:system"),
    SEPARATOR,
    {
      label: "Go to",
      submenu: destinations.map(({ label, path }, index) =>
        command(label, `navigate:${path}`, String(index + 1)),
      ),
    },
  ];
  // Starts with a separator because it is appended to the View items.
  const development: MenuItem[] = [
    SEPARATOR,
    { label: "Reload", role: "reload", shortcut: "CmdOrCtrl+R" },
    { label: "Toggle developer tools", role: "toggleDevTools" },
    { label: "Toggle full screen", role: "toggleFullScreen" },
  ];
  // `onDocs` and `onAbout` are handed over as bare functions, so they can't rely on `this` being
  // the options.
  const help: MenuItem[] = [
    { label: "Documentation", action: options.onDocs },
    command("Diagnostics", "diagnostics"),
    SEPARATOR,
    { label: "About Ostrand", action: options.onAbout },
  ];

  return [
    ...(options.platform === "darwin" ? [{ role: "appMenu" } as const] : []),
    { label: "File", submenu: file },
    { label: "View", submenu: options.isDev ? [...view, ...development] : view },
    { label: "Help", submenu: help },
  ];
}

interface MenuRow {
  label: string;
  shortcut: string | undefined;
}

/** Every item in order, each followed by the items of its submenu. */
export function flattenMenu(items: readonly MenuItem[]): MenuRow[] {
  // An item without a label is named by its role, as in "role:appMenu". The empty default for
  // `submenu` ends the recursion.
  return items
    .filter((item) => !item.separator)
    .flatMap(({ label, role, shortcut, submenu = [] }) => [
      { label: label ?? (role ? `role:${role}` : ""), shortcut },
      ...flattenMenu(submenu),
    ]);
}
