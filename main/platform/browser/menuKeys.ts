import type { MenuItem, MenuRole } from "../desktop.js";

/** A shortcut as the page recognises it. */
export interface PageKey {
  key: string;
  /** The place on the keyboard, for digits: some layouts write them only with Shift. */
  code?: string;
  ctrl: boolean;
  meta: boolean;
  shift: boolean;
  alt: boolean;
  /** The browser's own answer to the key is the one that is wanted. */
  browser: boolean;
}

export interface MenuKey extends PageKey {
  run(): void;
}

/** Roles that the browser carries out itself, by its own keys. */
const BROWSER_KEYS: Partial<Record<MenuRole, readonly string[]>> = {
  zoomIn: ["CmdOrCtrl+=", "CmdOrCtrl+Shift+=", "CmdOrCtrl++", "CmdOrCtrl+Shift++"],
  zoomOut: ["CmdOrCtrl+-", "CmdOrCtrl+Shift+_"],
  resetZoom: ["CmdOrCtrl+0"],
  reload: ["CmdOrCtrl+R", "CmdOrCtrl+Shift+R", "F5"],
  toggleDevTools: ["F12", "CmdOrCtrl+Shift+I", "CmdOrCtrl+Shift+J", "Cmd+Alt+I"],
  toggleFullScreen: ["F11", "Cmd+Ctrl+F"],
};

/** The shortcuts of a menu, in its order. */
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
