/*
 * Runs the bounds tracking against a fake browser that keeps the bounds of one window in memory.
 * Each test changes them as a user or a window manager would, lets the tracking look several
 * times, and checks which size remains. The waits take real time, since the corrections come from
 * timers.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createEvents } from "../events.js";
import { pause } from "../heldFiles.js";
import type { ProtocolConnection } from "./protocol.js";
import { trackBounds } from "./windowBounds.js";

afterEach(() => void vi.unstubAllEnvs());

const OWN = { width: 1400, height: 900 };
const DISPLAY = { width: 1920, height: 1080 };
const HALF = { width: 960, height: 1080 };

/** A window whose system can change its size, and may insist on that. */
async function openWindow(size = OWN) {
  let bounds: object = { left: 0, top: 0, ...size, windowState: "normal" };
  let insisted = {};
  const asked: object[] = [];
  const connection = {
    async send(method: string, params: { bounds: object }) {
      if (method !== "Browser.setWindowBounds") return { windowId: 1, bounds };
      asked.push(params.bounds);
      // The order matters: what the system insists on overrides what was asked for.
      bounds = { ...bounds, ...params.bounds, ...insisted };
      if ("windowState" in params.bounds) bounds = { ...bounds, ...DISPLAY };
      return {};
    },
  } as unknown as ProtocolConnection;
  const window = await trackBounds(connection, "", { width: 900, height: 700 }, createEvents());
  return {
    window,
    asked,
    async change(change: object, { insists = false } = {}) {
      bounds = { ...bounds, ...change };
      insisted = insists ? change : {};
      // As often as the page reports a change, or somebody looks.
      for (let look = 0; look < 4; look++) {
        // Each look restarts the 200 ms wait before a small window is enlarged, so the pause after
        // it has to be longer.
        await window.refresh();
        await pause(250);
      }
    },
  };
}

test("enlarges a window that is too small, but only once if it fills half of a small display", async () => {
  const { window, asked, change } = await openWindow();
  await change({ width: 500 });
  expect(window.normal().width).toBe(900);
  // The width of 500 cost one request, which led to 900. The 683 costs a second, but the system
  // gives 683 back, and a size that was just enlarged in vain is left alone.
  await change({ width: 683 }, { insists: true });
  expect([window.normal().width, asked.length]).toEqual([683, 2]);
});

const SMALLER = { width: 1356, height: 856 };
test.each([
  ["gets its size back on Wayland, where the browser restores it too small", OWN, SMALLER, OWN],
  ["keeps no half of the display that it had before", HALF, SMALLER, SMALLER],
  ["can be moved to a side", OWN, HALF, HALF],
  ["is left alone without Wayland", OWN, SMALLER, SMALLER, ""],
])("a window that was maximised %s", async (_case, before, after, then, display = "wayland-0") => {
  vi.stubEnv("WAYLAND_DISPLAY", display);
  const { window, change } = await openWindow(before);
  await window.setState("maximized");
  // The size before counts only if both heights are below the display's 1080. With 900 and 856 the
  // window gets 1400 × 900 back. With 1080 on either side it filled a side of the display, and the
  // new size stays.
  await change({ windowState: "normal", ...after });
  expect(window.normal()).toMatchObject(then);
});

test.each([
  ["keeps its size on Wayland, which gives it its first one again", "wayland-0", OWN],
  ["can be resized at once elsewhere", "", SMALLER],
])("a new window %s", async (_case, display, then) => {
  vi.stubEnv("WAYLAND_DISPLAY", display);
  const { window, change } = await openWindow();
  await window.placeNew({ x: 0, y: 0, ...OWN });
  // On Wayland, the check 300 ms after placing finds 1356 × 856 and asks for 1400 × 900 again.
  // Elsewhere no check is planned.
  await change(SMALLER);
  expect(window.normal()).toMatchObject(then);
});
