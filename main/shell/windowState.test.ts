/*
 * Checks how the main window's position and theme pass from a stored text to a window that opens.
 * The text is parsed into a state, and the state together with the displays decides the size, the
 * place and whether the window is maximised. These steps and the choice of background are pure
 * functions, so they are tested with plain values. The store tests use real files, in a temporary
 * folder of their own.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import {
  backgroundForTheme,
  isVisibleOn,
  openWindowStateStore,
  parseWindowState,
  serializeWindowState,
  windowPlacement,
} from "./windowState.js";

/**
 * The negative x puts the window on a display to the left of the main one, so the same bounds are
 * visible or not depending on which displays a test passes.
 */
const bounds = { x: -1200, y: 40, width: 1000, height: 800 };

describe("a stored state is read field by field", () => {
  // One bad member must not cost the others. A width of 199 is one below the minimum, so the
  // bounds are dropped while the dark theme stays; the string "true" doesn't count as maximised.
  // In the last row, -1200.4 is rounded to -1200.
  test.each([
    [undefined, { bounds: null, maximized: false, theme: "system" }],
    ["{torn", { bounds: null, maximized: false, theme: "system" }],
    ["[]", { bounds: null, maximized: false, theme: "system" }],
    [
      JSON.stringify({ bounds: { ...bounds, width: 199 }, maximized: "true", theme: "dark" }),
      { bounds: null, maximized: false, theme: "dark" },
    ],
    [
      JSON.stringify({ bounds: { ...bounds, x: -1200.4 }, maximized: true, theme: "blue" }),
      { bounds, maximized: true, theme: "system" },
    ],
  ])("%s", (text, state) => {
    expect(parseWindowState(text)).toEqual(state);
  });
});

test("a stored position is used only if it is visible", () => {
  const main = { x: 0, y: 0, width: 1920, height: 1080 };
  const left = { x: -1920, y: 0, width: 1920, height: 1080 };
  const state = { bounds, maximized: true, theme: "system" } as const;
  expect(windowPlacement(state, [main, left], 1400, 900)).toEqual({
    place: { x: -1200, y: 40 },
    width: 1000,
    height: 800,
    maximized: true,
    restored: true,
  });
  // Without the left display, the window would end at x = -200, outside the main one. The default
  // size is used, but the maximised state is kept.
  expect(windowPlacement(state, [main], 1400, 900)).toEqual({
    width: 1400,
    height: 900,
    maximized: true,
    restored: false,
  });
  // The window overlaps the display by exactly 100 pixels in height, which is just enough; with 99
  // it counts as lost.
  expect(isVisibleOn({ x: 0, y: 1080 - 100, width: 900, height: 700 }, [main])).toBe(true);
  expect(isVisibleOn({ x: 0, y: 1080 - 99, width: 900, height: 700 }, [main])).toBe(false);
});

// The null rows compare the default 1400 by 900 with the display, where excess in one direction is
// enough. A stored size must be too large in both: 1800 by 700 is too wide for 1366 but fits in
// height, so it stays as it was.
test.each([
  ["1920x1080, for the first time", { width: 1920, height: 1080 }, null, false],
  ["1440x900, for the first time", { width: 1440, height: 900 }, null, true],
  ["1366x768, left below its title bar", { width: 1366, height: 768 }, [1366, 720], false],
  ["1366x768, left without room for it", { width: 1366, height: 768 }, [1365, 767], true],
  ["1366x768, left across two displays", { width: 1366, height: 768 }, [1800, 700], false],
] as const)(
  "on a display of %s, the window opens maximised only if it is too large",
  (_case, size, last, maximized) => {
    const display = { x: 0, y: 0, ...size };
    const state = {
      bounds: last && { x: 0, y: 0, width: last[0], height: last[1] },
      maximized: false,
      theme: "system",
    } as const;
    expect(windowPlacement(state, [display], 1400, 900)).toMatchObject({ maximized });
  },
);

test.each([
  ["system", true, "#0b0e13"],
  ["system", false, "#f5f4ef"],
  ["light", true, "#f5f4ef"],
  ["dark", false, "#0b0e13"],
] as const)("theme %s on a system that prefers dark (%s): %s", (theme, dark, ground) => {
  expect(backgroundForTheme(theme, dark)).toBe(ground);
});

describe("the store", () => {
  let folder: string;
  beforeEach(async () => {
    folder = await mkdtemp(join(tmpdir(), "window-state-"));
  });
  afterEach(() => rm(folder, { recursive: true }));

  test("keeps what it isn't told to change, and the last of quick saves wins", async () => {
    const file = join(folder, "window-state.json");
    await writeFile(file, serializeWindowState({ bounds, maximized: false, theme: "light" }));
    const store = openWindowStateStore(file);
    // Loading comes before saving, because a finished read replaces the whole state.
    await store.load();
    for (const x of [1, 22, 333]) store.save({ bounds: { ...bounds, x } });
    store.save({ theme: "dark" });
    await store.saved();
    expect(JSON.parse(await readFile(file, "utf8"))).toEqual({
      version: 1,
      bounds: { ...bounds, x: 333 },
      maximized: false,
      theme: "dark",
    });
  });

  // The folder doesn't exist, so both the read and the write fail. The second load returns the
  // dark theme from memory, as the file is read only once.
  test("a file that can't be read or written loses only the stored position", async () => {
    const store = openWindowStateStore(join(folder, "missing", "window-state.json"));
    expect((await store.load()).theme).toBe("system");
    store.save({ theme: "dark" });
    await store.saved();
    expect((await store.load()).theme).toBe("dark");
  });
});
