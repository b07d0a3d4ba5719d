import { afterEach, expect, test, vi } from "vitest";
import { createEvents } from "../events.js";
import { pause } from "../heldFiles.js";
import type { ProtocolConnection } from "./protocol.js";
import { trackBounds } from "./windowBounds.js";

afterEach(() => void vi.unstubAllEnvs());

const FULL = { width: 1400, height: 900 };

/** A window whose system can change its size, and may insist on that. */
async function openWindow() {
  let bounds: object = { left: 0, top: 0, ...FULL, windowState: "normal" };
  let insisted = {};
  const asked: object[] = [];
  const connection = {
    async send(method: string, params: { bounds: object }) {
      if (method !== "Browser.setWindowBounds") return { windowId: 1, bounds };
      asked.push(params.bounds);
      bounds = { ...bounds, ...params.bounds, ...insisted };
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
  await change({ width: 683 }, { insists: true });
  expect([window.normal().width, asked.length]).toEqual([683, 2]);
});

test.each([
  ["on Wayland, where the browser restores it too small", "wayland-0", FULL.width],
  ["elsewhere, where the operator moved it to the side", "", 960],
])("a window that was maximised, %s", async (_case, display, width) => {
  vi.stubEnv("WAYLAND_DISPLAY", display);
  const { window, change } = await openWindow();
  await window.setState("maximized");
  await change({ windowState: "normal", width: 960 });
  expect(window.normal().width).toBe(width);
});
