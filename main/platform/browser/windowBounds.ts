import type { Rectangle, WindowEvents } from "../desktop.js";
import type { EventSource } from "../events.js";
import { pause } from "../heldFiles.js";
import { attempt } from "./attempt.js";
import type { ProtocolConnection } from "./protocol.js";

interface WindowBounds {
  /** Reads the bounds again and reports what has changed. */
  refresh(): Promise<void>;
  /** Gives a new window its place. */
  placeNew(bounds: Rectangle): Promise<void>;
  setState(state: "normal" | "maximized"): Promise<void>;
  isMinimized(): boolean;
  isMaximized(): boolean;
  normal(): Rectangle;
  current(): Rectangle;
}

type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

interface Look {
  state: WindowState;
  bounds: Rectangle;
}

const SETTLE_PAUSE_MS = 150;
const SETTLE_LOOKS = 5;

const TOO_SMALL_PAUSE_MS = 200;

/** The second is for a busy machine. */
const LOOKS_AT_NEW_MS = [300, 1000];

/**
 * The position and size of one window. The browser doesn't report changes, so `refresh` has to be
 * called on any hint of one.
 */
export async function trackBounds(
  connection: ProtocolConnection,
  targetId: string,
  minimum: { width: number; height: number },
  events: Pick<EventSource<WindowEvents>, "emit">,
): Promise<WindowBounds> {
  const { windowId } = await connection.send("Browser.getWindowForTarget", { targetId });
  let state: WindowState = "normal";
  let normal: Rectangle = { x: 0, y: 0, ...minimum };
  let current = normal;
  let tooSmall: NodeJS.Timeout | undefined;
  /** The size that was too small when the window was last enlarged. */
  let enlarged: Rectangle | undefined;

  async function read(): Promise<Look> {
    const { bounds } = await connection.send("Browser.getWindowBounds", { windowId });
    return {
      state: bounds.windowState ?? "normal",
      bounds: {
        x: bounds.left ?? 0,
        y: bounds.top ?? 0,
        width: bounds.width ?? minimum.width,
        height: bounds.height ?? minimum.height,
      },
    };
  }

  async function place({ x, y, width, height }: Rectangle): Promise<void> {
    const bounds = { left: x, top: y, width, height };
    await connection.send("Browser.setWindowBounds", { windowId, bounds });
    take(await read());
  }

  /**
   * GNOME on Wayland gives a new window its first size again, mostly within 90 ms after it was
   * placed. Nobody waits for the looks at that.
   */
  async function placeNew(wanted: Rectangle): Promise<void> {
    await place(wanted);
    if (!process.env.WAYLAND_DISPLAY) return;
    for (const wait of LOOKS_AT_NEW_MS) {
      setTimeout(() => attempt(correctSize(wanted)), wait).unref();
    }
  }

  /** Placing a maximised window would restore it. */
  async function correctSize(wanted: Rectangle): Promise<void> {
    await refresh();
    if (state === "normal" && !isSameSize(normal, wanted)) await place(wanted);
  }

  /**
   * When a window is maximised or restored, its size and its state change one after the other. In
   * between it looks like a normal window of full size.
   */
  async function refresh(): Promise<void> {
    let now = await read();
    for (let look = 0; look < SETTLE_LOOKS; look++) {
      if (now.state !== "normal" || isSame(now.bounds, normal)) break;
      await pause(SETTLE_PAUSE_MS, { ref: false });
      const before = now;
      now = await read();
      if (now.state === before.state && isSame(now.bounds, before.bounds)) break;
    }
    take(now);
  }

  function take(now: Look): void {
    const before = { state, normal, current };
    state = now.state;
    current = now.bounds;
    if (state === "normal") normal = now.bounds;

    if (state === "maximized" && before.state !== "maximized") events.emit("maximized", undefined);
    if (state === "normal" && before.state !== "normal") events.emit("restored", undefined);
    // On Wayland, the browser restores a window smaller than it was, or in its first size. A
    // window as high as the maximised one fills a side of the display, so that isn't its own size.
    const wasMaximized = state === "normal" && before.state === "maximized";
    const areLower = Math.max(normal.height, before.normal.height) < before.current.height;
    if (wasMaximized && areLower && process.env.WAYLAND_DISPLAY) {
      attempt(correctSize(before.normal));
    }
    if (normal.x !== before.normal.x || normal.y !== before.normal.y) {
      events.emit("moved", undefined);
    }
    if (normal.width !== before.normal.width || normal.height !== before.normal.height) {
      events.emit("resized", undefined);
    }
    keepMinimum();
  }

  /**
   * The window manager can't be told a minimum size, so a window that was made too small is
   * enlarged again. One that then gets the same size back fills a part of the display, and stays so.
   */
  function keepMinimum(): void {
    clearTimeout(tooSmall);
    const width = Math.max(normal.width, minimum.width);
    const height = Math.max(normal.height, minimum.height);
    const small = normal;
    if (state !== "normal" || isSameSize(small, { width, height })) return;
    if (enlarged && isSameSize(small, enlarged)) return;
    tooSmall = setTimeout(() => {
      enlarged = small;
      attempt(correctSize({ ...small, width, height }));
    }, TOO_SMALL_PAUSE_MS);
    tooSmall.unref();
  }

  normal = (await read()).bounds;
  current = normal;
  return {
    refresh,
    placeNew,
    async setState(windowState) {
      await connection.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
      await refresh();
    },
    isMinimized: () => state === "minimized",
    isMaximized: () => state === "maximized",
    normal: () => normal,
    current: () => current,
  };
}

function isSame(one: Rectangle, other: Rectangle): boolean {
  return one.x === other.x && one.y === other.y && isSameSize(one, other);
}

type Size = Pick<Rectangle, "width" | "height">;

function isSameSize(one: Size, other: Size): boolean {
  return one.width === other.width && one.height === other.height;
}
