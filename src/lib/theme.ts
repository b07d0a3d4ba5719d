import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { THEME_PREFERENCES, type ThemeName, type ThemePreference } from "../../common/lib/theme.js";
import {
  leaveForFirstPaint,
  readStored,
  whenStoredValuesOpen,
  writeStored,
} from "./storedValues.js";

/** `public/theme-guard.js` reads the same key before the first paint. */
const STORAGE_KEY = "corvane-theme";
const DEFAULT_THEME: ThemePreference = "system";
const DARK_QUERY = "(prefers-color-scheme: dark)";

interface Theme {
  choice: ThemePreference;
  /** The one that is on screen. */
  resolved: ThemeName;
}

/** The same for all components, whichever of them changes it. */
const theme = createStore<Theme>()(() => ({ choice: DEFAULT_THEME, resolved: "light" }));
whenStoredValuesOpen(() => take(readThemeChoice()));
let initialized = false;

/**
 * Applies the stored theme, and from then on follows the system if that is the choice. Later calls
 * do nothing.
 */
export function initTheme(): void {
  if (initialized) return;
  initialized = true;
  const choice = readThemeChoice();
  applyTheme(choice);
  mirrorForNextStart(choice);
  darkQuery()?.addEventListener("change", () => {
    if (theme.getState().choice === "system") applyTheme("system");
  });
  // Another tab of the browser has changed it.
  window.addEventListener("storage", ({ key }) => {
    if (key === STORAGE_KEY) applyTheme(readThemeChoice());
  });
}

export function saveThemeChoice(choice: ThemePreference): void {
  // If it can't be stored, the choice lasts until the page closes.
  writeStored(STORAGE_KEY, choice);
  applyTheme(choice);
  mirrorForNextStart(choice);
}

export function readThemeChoice(): ThemePreference {
  const stored = readStored(STORAGE_KEY);
  return THEME_PREFERENCES.find((each) => each === stored) ?? DEFAULT_THEME;
}

function resolveTheme(choice: ThemePreference): ThemeName {
  if (choice !== "system") return choice;
  return darkQuery()?.matches ? "dark" : "light";
}

export function useThemePreference(): [ThemePreference, (choice: ThemePreference) => void] {
  return [useStore(theme, ({ choice }) => choice), saveThemeChoice];
}

/** The theme that is on screen now. */
export function useResolvedTheme(): ThemeName {
  return useStore(theme, ({ resolved }) => resolved);
}

function take(choice: ThemePreference): ThemeName {
  const resolved = resolveTheme(choice);
  theme.setState({ choice, resolved });
  return resolved;
}

function applyTheme(choice: ThemePreference): void {
  const resolved = take(choice);
  document.documentElement.classList.toggle("dark", resolved === "dark");
  document.documentElement.dataset.theme = resolved;
}

/**
 * Stores the choice where the next start can read it early, so that the window opens in the right
 * colour. If this fails, it only opens in the wrong one for a moment.
 */
function mirrorForNextStart(choice: ThemePreference): void {
  leaveForFirstPaint(STORAGE_KEY, choice);
  window.tavrin?.setThemePreference(choice).catch(() => {});
}

function darkQuery(): MediaQueryList | undefined {
  return globalThis.window?.matchMedia?.(DARK_QUERY);
}
