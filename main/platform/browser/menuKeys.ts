import type { MenuItem, MenuRole } from "../desktop.js";

/** A shortcut in the form in which the page recognises it. */
export interface PageKey {
  key: string;
  /** The position of the key, used for digits, because on some keyboards they need Shift. */
  code?: string;
  ctrl: boolean;
  meta: boolean;
  shift: boolean;
  alt: boolean;
  /** The browser's own reaction to the key is wanted, so the page must not prevent it. */
  browser: boolean;
}

export interface MenuKey extends PageKey {
  run(): void;
}

/** Actions that the browser performs itself, with its own shortcuts. */
const BROWSER_KEYS: Partial<Record<MenuRole, readonly string[]>> = {
  zoomIn: ["CmdOrCtrl+=", "CmdOrCtrl+Shift+=", "CmdOrCtrl++", "CmdOrCtrl+Shift++"],
  zoomOut: ["CmdOrCtrl+-", "CmdOrCtrl+Shift+_"],
  resetZoom: ["CmdOrCtrl+0"],
  reload: ["CmdOrCtrl+R", "CmdOrCtrl+Shift+R", "F5"],
  toggleDevTools: ["F12", "CmdOrCtrl+Shift+I", "CmdOrCtrl+Shift+J", "Cmd+Alt+I"],
  toggleFullScreen: ["F11", "Cmd+Ctrl+F"],
};

/** The shortcuts of a menu, in the menu's order. */
export function menuKeys(
  items: readonly MenuItem[],
  platform: NodeJS.Platform,
  quit: () => void,
): MenuKey[] {
  return items.flatMap((item) => {
    if (item.submenu) return menuKeys(item.submenu, platform, quit);
    const browserKeys = item.role && BROWSER_KEYS[item.role];
    if (browserKeys) {
      return browserKeys.map((text) => ({ ...pageKey(text, platform, true), run() {} }));
    }
    const run = item.role === "quit" ? quit : item.action;
    if (!item.shortcut || !run) return [];
    return [{ ...pageKey(item.shortcut, platform, false), run }];
  });
}

function pageKey(shortcut: string, platform: NodeJS.Platform, browser: boolean): PageKey {
  const parts = shortcut.replace(/\+\+$/, "+plus").toLowerCase().split("+");
  const last = parts.pop() ?? "";
  const has = (name: string) => parts.includes(name);
  const command = has("cmdorctrl");
  return {
    key: last === "plus" ? "+" : last,
    ...(/^\d$/.test(last) && { code: `Digit${last}` }),
    ctrl: has("ctrl") || (command && platform !== "darwin"),
    meta: has("cmd") || (command && platform === "darwin"),
    shift: has("shift"),
    alt: has("alt"),
    browser,
  };
}
