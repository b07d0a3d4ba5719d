import { useEffect, useState } from "react";
import { THEME_PREFERENCES, type ThemeName, type ThemePreference } from "../../common/lib/theme.js";
import { leaveForFirstPaint, readStored, writeStored } from "./storedValues.js";

/** `public/theme-guard.js` reads the same key before the first paint. */
const STORAGE_KEY = "corvane-theme";
const DEFAULT_THEME: ThemePreference = "system";
const DARK_QUERY = "(prefers-color-scheme: dark)";

const listeners = new Set<(theme: ThemeName) => void>();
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
    if (readThemeChoice() === "system") applyTheme("system");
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
  return THEME_PREFERENCES.find((theme) => theme === stored) ?? DEFAULT_THEME;
}

export function resolveTheme(choice: ThemePreference): ThemeName {
  if (choice !== "system") return choice;
  return darkQuery()?.matches ? "dark" : "light";
}

export function useThemePreference(): [ThemePreference, (choice: ThemePreference) => void] {
  const [choice, setChoice] = useState(readThemeChoice);
  return [
    choice,
    (next) => {
      saveThemeChoice(next);
      setChoice(next);
    },
  ];
}

/** The theme that is on screen now. */
export function useResolvedTheme(): ThemeName {
  const [theme, setTheme] = useState(() => resolveTheme(readThemeChoice()));
  useEffect(() => {
    listeners.add(setTheme);
    return () => void listeners.delete(setTheme);
  }, []);
  return theme;
}

function applyTheme(choice: ThemePreference): void {
  const resolved = resolveTheme(choice);
  document.documentElement.classList.toggle("dark", resolved === "dark");
  document.documentElement.dataset.theme = resolved;
  for (const listener of listeners) listener(resolved);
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
  return window.matchMedia?.(DARK_QUERY);
}
