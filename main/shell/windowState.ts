import { readFile, writeFile } from "node:fs/promises";
import { isFiniteNumber, isJsonObject, type JsonValue, parseJson } from "../../common/lib/json.js";
import {
  DAY_OPS_GROUND,
  NIGHT_OPS_GROUND,
  THEME_PREFERENCES,
  type ThemePreference,
} from "../../common/lib/theme.js";
import { FRAME_HEIGHT, type Rectangle } from "../platform/desktop.js";

/** The last position of the main window, and the theme that its page last reported. */
interface WindowState {
  /** The bounds while the window isn't maximised. */
  bounds: Rectangle | null;
  maximized: boolean;
  theme: ThemePreference;
}

const DEFAULT_WINDOW_STATE: WindowState = {
  bounds: null,
  maximized: false,
  theme: "system",
};

/**
 * How much of a stored window position must be visible on a display, so that the window can be
 * found.
 */
const MIN_VISIBLE_PX = 100;
const MIN_REMEMBERED_PX = 200;

/** Invalid members get their default; the others are kept. */
export function parseWindowState(text: string | undefined): WindowState {
  const parsed = parseJson(text ?? "");
  const file = isJsonObject(parsed) ? parsed : {};
  return {
    bounds: parseBounds(file.bounds),
    maximized: file.maximized === true,
    theme: THEME_PREFERENCES.find((theme) => theme === file.theme) ?? DEFAULT_WINDOW_STATE.theme,
  };
}

export function serializeWindowState({ bounds, maximized, theme }: WindowState): string {
  return JSON.stringify({ version: 1, bounds, maximized, theme }, null, 2);
}

export function isVisibleOn(bounds: Rectangle, workAreas: readonly Rectangle[]): boolean {
  const shared = (start: number, size: number, areaStart: number, areaSize: number) =>
    Math.min(start + size, areaStart + areaSize) - Math.max(start, areaStart);
  return workAreas.some(
    (area) =>
      shared(bounds.x, bounds.width, area.x, area.width) >= MIN_VISIBLE_PX &&
      shared(bounds.y, bounds.height, area.y, area.height) >= MIN_VISIBLE_PX,
  );
}

interface WindowPlacement {
  /** Absent when the window should open in the centre. */
  place?: { x: number; y: number };
  width: number;
  height: number;
  maximized: boolean;
  restored: boolean;
}

/**
 * A window that is too large for the display opens maximised, because only the system knows how much
 * room its panels and frames leave.
 */
export function windowPlacement(
  { bounds, maximized }: WindowState,
  workAreas: readonly Rectangle[],
  width: number,
  height: number,
): WindowPlacement {
  if (!bounds || !isVisibleOn(bounds, workAreas)) {
    const [main] = workAreas;
    const isTooLarge =
      main !== undefined && (width > main.width || height + FRAME_HEIGHT > main.height);
    return { width, height, maximized: maximized || isTooLarge, restored: false };
  }
  // One that is too large in one direction may lie across two displays.
  const fills = (area: Rectangle) =>
    bounds.width + FRAME_HEIGHT > area.width && bounds.height + FRAME_HEIGHT > area.height;
  return {
    place: { x: bounds.x, y: bounds.y },
    width: bounds.width,
    height: bounds.height,
    maximized: maximized || workAreas.every(fills),
    restored: true,
  };
}

export function backgroundForTheme(theme: ThemePreference, systemIsDark: boolean): string {
  const dark = theme === "dark" || (theme === "system" && systemIsDark);
  return dark ? NIGHT_OPS_GROUND : DAY_OPS_GROUND;
}

/** The current state and its file. */
export interface WindowStateStore {
  /** Reads the file on the first call. If it can't be read, defaults are used. */
  load(): Promise<WindowState>;
  /** Changes the state immediately and saves it in the background. Errors are ignored. */
  save(change: Partial<WindowState>): void;
  /** Resolves when everything saved so far is on the disk. */
  saved(): Promise<void>;
}

export function openWindowStateStore(file: string): WindowStateStore {
  let loading: Promise<void> | undefined;
  let state = DEFAULT_WINDOW_STATE;
  let writing = Promise.resolve();
  return {
    async load() {
      loading ??= readFile(file, "utf8").then(
        (text) => {
          state = parseWindowState(text);
        },
        () => {},
      );
      await loading;
      return state;
    },
    save(change) {
      state = { ...state, ...change };
      // Writes run one at a time, so that they can't mix.
      writing = writing.then(() => writeFile(file, serializeWindowState(state))).catch(() => {});
    },
    saved: () => writing,
  };
}

function parseBounds(value: JsonValue | undefined): Rectangle | null {
  if (!isJsonObject(value)) return null;
  const { x, y, width, height } = value;
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) return null;
  if (!isFiniteNumber(width) || !isFiniteNumber(height)) return null;
  if (Math.min(width, height) < MIN_REMEMBERED_PX) return null;
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
  };
}
