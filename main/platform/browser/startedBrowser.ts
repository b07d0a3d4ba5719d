import path from "node:path";
import type { Rectangle } from "../desktop.js";
import { pause } from "../heldFiles.js";
import { makeDataFolder } from "../userFolders.js";
import {
  type Browser,
  type BrowserEnd,
  type BrowserOptions,
  startBrowser,
} from "./browserProcess.js";
import { findBrowser, INSTALLABLE_BROWSERS } from "./findBrowser.js";

export interface StartedBrowser {
  /** Returns the running browser, and starts it if necessary. */
  get(): Promise<Browser>;
  /** Opens something in the running browser or, if that one is just ending, in the next. */
  open<T>(opener: (browser: Browser) => Promise<T>): Promise<T>;
  isRunning(): boolean;
  pid(): number | undefined;
  /** The usable areas of all displays, as last read. */
  workAreas(): readonly Rectangle[];
  /** Reads the areas again, because displays can be connected at any time. */
  readWorkAreas(): Promise<readonly Rectangle[]>;
  close(): Promise<void>;
}

/** How long a browser that can't open anything any more may need to end. */
const END_TIME_MS = 5000;

/**
 * On Wayland, KDE centres a window in its first size, and nothing moves it afterwards. On X11, one
 * that is first higher than the display keeps that height. With this size, the main window fits a
 * common display, and dialogs stay readable on a small one.
 */
const FIRST_SIZE_ON_KDE = { width: 1300, height: 800 };
/** What KDE's panel and the title bar of a window need. */
const KDE_EDGES = 100;

/** Runs one browser for the whole application, and restarts it when it has crashed. */
export function keepBrowser(
  options: Omit<BrowserOptions, "program">,
  hear: { started(browser: Browser): void; ended(end: BrowserEnd): void },
): StartedBrowser {
  let running: Browser | undefined;
  let starting: Promise<Browser> | undefined;
  let areas: Rectangle[] = [];

  async function start(): Promise<Browser> {
    // If the browser couldn't use its folder, it would use that of the user's own browser.
    makeDataFolder(path.dirname(options.profileFolder), path.basename(options.profileFolder));
    const program = browserProgram();
    const firstSize = isKde() ? FIRST_SIZE_ON_KDE : undefined;
    let browser = await startBrowser({ ...options, program, firstSize });
    areas = await readWorkAreas(browser);
    // Only a running browser knows the display, and only a new one takes another size.
    const [display] = areas;
    if (firstSize && display && display.height < firstSize.height + KDE_EDGES) {
      await browser.close();
      const width = Math.min(firstSize.width, display.width);
      const height = display.height - KDE_EDGES;
      browser = await startBrowser({ ...options, program, firstSize: { width, height } });
    }
    running = browser;
    hear.started(browser);
    void browser.ended.then((end) => {
      running = undefined;
      starting = undefined;
      hear.ended(end);
    });
    return browser;
  }

  function get(): Promise<Browser> {
    starting ??= start().catch((error) => {
      starting = undefined;
      throw error;
    });
    return starting;
  }

  return {
    get,
    async open(opener) {
      const browser = await get();
      try {
        return await opener(browser);
      } catch (error) {
        const end = await endWithin(END_TIME_MS, browser);
        // When the application itself ends the browser, nothing more is opened.
        if (!end || end.asked) throw error;
        return await opener(await get());
      }
    },
    isRunning: () => running !== undefined,
    pid: () => running?.pid,
    workAreas: () => areas,
    async readWorkAreas() {
      if (running) areas = await readWorkAreas(running);
      return areas;
    },
    async close() {
      await running?.close();
    },
  };
}

/** How the browser ended. Undefined if it is still running after this time. */
export function endWithin(timeMs: number, { ended }: Browser): Promise<BrowserEnd | undefined> {
  return Promise.race([ended, pause(timeMs, { ref: false }).then(() => undefined)]);
}

function isKde(): boolean {
  return (process.env.XDG_CURRENT_DESKTOP ?? "").split(":").includes("KDE");
}

function browserProgram(): string {
  const { platform, env } = process;
  if (platform === "linux" && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
    throw new Error("Ostrand needs a display. Start it from a desktop session.");
  }
  const program = findBrowser();
  if (program) return program;
  throw new Error(`Install ${INSTALLABLE_BROWSERS}, then start again.`);
}

async function readWorkAreas({ connection }: Browser): Promise<Rectangle[]> {
  // Older browsers don't know this command. Windows then open in their default size.
  const { screenInfos } = await connection
    .send("Emulation.getScreenInfos")
    .catch(() => ({ screenInfos: [] }));
  return screenInfos
    .sort((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map((screen) => ({
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    }));
}
