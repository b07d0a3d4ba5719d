/*
 * Checks that the script before the first paint, the theme module and the stylesheet agree. The
 * tests play the system themselves: `systemIsDark` is what `matchMedia` answers, and
 * `systemChanged` collects the listeners to call. Modules are loaded anew for each test, because
 * the theme module remembers its choice and that it was initialized.
 */
import { readFileSync } from "node:fs";
import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DAY_OPS_GROUND, NIGHT_OPS_GROUND } from "../../common/lib/theme.js";

const themeGuard = readFileSync("public/theme-guard.js", "utf8");
const root = document.documentElement;
let systemIsDark: boolean;
let systemChanged: (() => void)[];

beforeEach(() => {
  localStorage.clear();
  root.className = "";
  systemIsDark = false;
  systemChanged = [];
  vi.stubGlobal("matchMedia", () => ({
    matches: systemIsDark,
    addEventListener: (_event: string, listener: () => void) => systemChanged.push(listener),
  }));
  vi.resetModules();
});
afterEach(() => vi.unstubAllGlobals());

test.each([
  [null, true, "dark"],
  [null, false, "light"],
  ["light", true, "light"],
  ["dark", false, "dark"],
])(
  "stored %j on a system that prefers dark (%s): %s before the first paint",
  (stored, dark, theme) => {
    if (stored) localStorage.setItem("corvane-theme", stored);
    systemIsDark = dark;
    // The guard is a plain script and not a module, so its text is run as a function body against
    // the test's document and storage.
    new Function(themeGuard)();
    expect([root.dataset.theme, root.classList.contains("dark")]).toEqual([
      theme,
      theme === "dark",
    ]);
  },
);

test("follows the system only for the choice 'system'", async () => {
  const { initTheme, saveThemeChoice } = await import("./theme.js");
  initTheme();
  // The second call must return early; otherwise two listeners would be registered.
  initTheme();
  expect(systemChanged).toHaveLength(1);
  systemIsDark = true;
  systemChanged[0]?.();
  expect(root.dataset.theme).toBe("dark");
  saveThemeChoice("light");
  // The system is still dark here, so the page would turn dark again if the listener ignored the
  // stored choice.
  systemChanged[0]?.();
  expect([root.dataset.theme, localStorage.getItem("corvane-theme")]).toEqual(["light", "light"]);
});

test("shows a new choice wherever the theme is offered", async () => {
  const { useThemePreference } = await import("./theme.js");
  // Two separate hooks stand for two places on the page. They agree only because both read one
  // shared store.
  const settings = renderHook(useThemePreference).result;
  const accountMenu = renderHook(useThemePreference).result;
  act(() => settings.current[1]("dark"));
  expect(accountMenu.current[0]).toBe("dark");
});

test("gives the window the page's background colour", () => {
  const tokens = readFileSync("src/styles/tokens.css", "utf8");
  // The order matters: the light colour comes first in the stylesheet. A further `--ground` with a
  // hex value would also fail the test.
  const grounds = [...tokens.matchAll(/--ground: (#\w+);/g)].map(([, colour]) => colour);
  expect(grounds).toEqual([DAY_OPS_GROUND, NIGHT_OPS_GROUND]);
});
