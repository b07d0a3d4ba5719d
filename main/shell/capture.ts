/**
 * A development tool that takes screenshots of a page in both themes, on a real board. It is
 * configured by environment variables, which an installed build ignores.
 */

import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { prettyJson } from "../../common/lib/json.js";
import type { ThemeName } from "../../common/lib/theme.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { surfaceKey } from "../../common/shell/navigation.js";
import type { AppWindow, Desktop } from "../platform/desktop.js";
import type { CaptureConfig } from "./devSwitches.js";
import type { PageValues } from "./pageValues.js";

/** What a capture needs from the run supervisor. It stops runs that its board may have started. */
export interface CaptureRuns {
  listRuns(): readonly Pick<RunRecord, "runId" | "boardFolderPath" | "status">[];
  stopRun(runId: string): Promise<unknown>;
}

const THEME_KEY = "corvane-theme";
/**
 * The whole capture shares this limit. Each theme may spend 10 s on loading and twice 30 s on
 * markers, so two slow themes (140 s) reach it before their own waits run out.
 */
const DEADLINE_MS = 120_000;
const PAGE_WAIT_MS = 30_000;
const LOAD_WAIT_MS = 10_000;
const POLL_MS = 400;
const MAX_EMPTY_FRAMES = 6;
const THEMES: readonly { theme: ThemeName; label: string }[] = [
  { theme: "dark", label: "night-ops" },
  { theme: "light", label: "day-ops" },
];

/**
 * The page's stored values, whose changes are forgotten when this process ends. The pictures show
 * another board and both themes, which must not change the developer's own console.
 */
export function withoutSaving(stored: PageValues): PageValues {
  // Null marks a deleted key. It must stay in the map, since `load` would otherwise bring back the
  // value that the store still holds.
  const changes = new Map<string, string | null>();
  return {
    async load() {
      const loaded = await stored.load();
      const values = new Map(loaded.values);
      for (const [key, text] of changes) {
        if (text === null) values.delete(key);
        else values.set(key, text);
      }
      return { ...loaded, values: [...values] };
    },
    async save({ key, text }) {
      changes.set(key, text);
      return { ok: true };
    },
    // Resolves at once, because `save` only fills the map and leaves nothing to wait for.
    async saved() {},
  };
}

/**
 * Takes the screenshots once the page has loaded. The exit code is 3 for an error and 4 when it
 * takes too long.
 */
export function captureWhenLoaded(
  desktop: Desktop,
  window: AppWindow,
  config: CaptureConfig,
  runs: CaptureRuns,
): void {
  window.on("consoleLine", ({ text }) => console.log(`[renderer] ${text.slice(0, 500)}`));
  // `unref` keeps this timer from holding the process open when the capture ends earlier.
  setTimeout(() => {
    console.error("[capture] timed out");
    desktop.life.exit(4);
  }, DEADLINE_MS).unref();
  // Only the first load counts. `openSurface` reloads the page for each theme, and without `stop`
  // each of these loads would start another capture.
  const stop = window.on("loaded", () => {
    stop();
    runSurfaceCapture(desktop, window, config, runs).catch((error: unknown) => {
      console.error("[capture] failed:", error);
      desktop.life.exit(3);
    });
  });
}

async function runSurfaceCapture(
  desktop: Desktop,
  window: AppWindow,
  config: CaptureConfig,
  runs: CaptureRuns,
): Promise<void> {
  await mkdir(config.outDir, { recursive: true });
  window.show();
  window.focus();
  // Must be read before the loop, which overwrites it. A missing value is null and a failed
  // evaluation undefined; both are put back as "system".
  const firstPaint = await evaluateAnyway(window, `localStorage.getItem("${THEME_KEY}")`);
  try {
    for (const { theme, label } of THEMES) {
      await openSurface(window, config, theme);
      await photograph(window, config, label);
    }
  } finally {
    // The browser itself keeps this value, with which the next start begins to draw.
    const theme = JSON.stringify(firstPaint ?? "system");
    await evaluateAnyway(window, `localStorage.setItem("${THEME_KEY}", ${theme})`);
  }
  // Reached only when both themes succeeded, because an error leaves through the `finally` to the
  // caller, which exits with code 3.
  for (const { runId, boardFolderPath, status } of runs.listRuns()) {
    // An agent that an earlier start left running isn't the capture's.
    const isOwn = status === "running" || status === "queued";
    if (isOwn && boardFolderPath === config.board) await runs.stopRun(runId);
  }
  desktop.life.quit();
}

async function openSurface(
  window: AppWindow,
  { board, route }: CaptureConfig,
  theme: ThemeName,
): Promise<void> {
  const surface = surfaceKey(route);
  const goToRoute = `location.hash = ${JSON.stringify(route)};`;
  // Listening starts before the script below triggers the reload, so that its event can't be
  // missed.
  const reloaded = nextLoad(window);
  const values = [
    { key: "tavrin-desktop.boardFolderPath", text: board },
    { key: THEME_KEY, text: theme },
  ];
  // Isn't awaited, because the reload replaces the document in which the script runs; `reloaded`
  // tells when to go on. `JSON.stringify` turns the values into literals, so quotes or backslashes
  // in a board's path can't break the script.
  void evaluateAnyway(
    window,
    `for (const value of ${JSON.stringify(values)}) void tavrin.savePageValue(value);
     ${goToRoute} location.reload();`,
  );
  // Without a load event, this goes on after 10 s and leaves it to the next wait to fail if the
  // page really isn't there.
  await Promise.race([reloaded, delay(LOAD_WAIT_MS)]);
  await waitForExpression(window, hasMarker("simpler-left-nav"), PAGE_WAIT_MS);
  // The first attempt may be redirected while the board isn't connected yet.
  await evaluateAnyway(window, goToRoute);
  // For a surface `x`, `x-loading` must be absent and `x-surface` present. The absence alone would
  // also hold before the page has drawn anything.
  const loaded = `!${hasMarker(`${surface}-loading`)} && ${hasMarker(`${surface}-surface`)}`;
  await waitForExpression(window, loaded, PAGE_WAIT_MS);
}

async function photograph(
  window: AppWindow,
  { route, outDir, clickJs, domJs }: CaptureConfig,
  label: string,
): Promise<void> {
  const surface = surfaceKey(route);
  const file = join(outDir, `${surface}-${label}`);
  if (clickJs) {
    // A failed click is only logged and the picture is taken all the same, whereas a failure of
    // `domJs` below ends the capture.
    await window.evaluate(clickJs).catch((error: unknown) => {
      console.log(`[capture] click probe failed: ${error}`);
    });
    await delay(500);
  }
  await delay(900);
  if (domJs) {
    const found = await window.evaluate(domJs);
    await writeFile(`${file}.json`, prettyJson(found));
    console.log(`[capture] wrote ${file}.json`);
  }
  // Comes after the click and its pauses, so it also covers what the click has added. The next
  // reload removes the style, hence each picture adds it anew.
  await evaluateAnyway(window, STOP_MOTION);
  await delay(400);
  console.log(`[capture] probe ${label}: ${await probe(window, surface)}`);
  await writeFile(`${file}.png`, await picture(window, label));
  console.log(`[capture] wrote ${file}.png`);
}

/** The picture of a covered window can be empty for a while. */
async function picture(window: AppWindow, label: string): Promise<Buffer> {
  for (let attempt = 1; attempt <= MAX_EMPTY_FRAMES; attempt += 1) {
    // There is a pause before every attempt but the first, so six attempts wait 5 s in total
    // before the error.
    if (attempt > 1) await delay(1000);
    const image = await window.capture();
    if (image.length > 0) return image;
  }
  throw new Error(`capture: empty frame for ${label} after retries`);
}

async function waitForExpression(
  window: AppWindow,
  expression: string,
  timeoutMs: number,
): Promise<void> {
  const deadline = performance.now() + timeoutMs;
  // The expression is evaluated at least once. A rejected evaluation gives undefined and counts as
  // "not yet", so a page that is just reloading doesn't end the wait.
  while (!(await evaluateAnyway(window, expression))) {
    if (performance.now() > deadline) {
      // The state of the page goes into the error's message. If even that can't be read, the
      // reason takes its place, so that the timeout is still what gets reported.
      const page = await window
        .evaluate(DIAGNOSTICS)
        .catch((error: unknown) => `diag failed: ${error}`);
      throw new Error(`capture: timed out waiting for ${expression} :: ${page}`);
    }
    await delay(POLL_MS);
  }
}

function nextLoad(window: AppWindow): Promise<void> {
  return new Promise((resolve) => {
    const stop = window.on("loaded", () => {
      stop();
      resolve();
    });
  });
}

/**
 * Callers can't tell a failed script from one that returned undefined, so this suits only those
 * for whom both mean the same.
 */
async function evaluateAnyway(window: AppWindow, expression: string): Promise<unknown> {
  return window.evaluate(expression).catch(() => undefined);
}

/**
 * Only informs the log: a failure becomes text, and a missing surface is reported as null instead
 * of stopping the capture.
 */
function probe(window: AppWindow, surface: string): Promise<unknown> {
  const expression = `(() => {
    const surface = document.querySelector('[data-testid="${surface}-surface"]');
    const error = document.querySelector(".cv-err-card");
    return JSON.stringify({
      surface: surface !== null,
      htmlLen: surface?.innerHTML.length ?? 0,
      head: surface?.innerHTML.slice(0, 300) ?? null,
      err: error?.textContent.slice(0, 300) ?? null,
      hash: location.hash,
    });
  })()`;
  return window.evaluate(expression).catch((error: unknown) => `probe failed: ${error}`);
}

/**
 * The outer parentheses let a caller put `!` in front. Without them, `!` would apply to the
 * element alone, and comparing that boolean with null would always give true. The marker is
 * inserted as it is, so it must not contain quotes.
 */
function hasMarker(marker: string): string {
  return `(document.querySelector('[data-testid="${marker}"]') !== null)`;
}

const STOP_MOTION = `(() => {
  const style = document.createElement("style");
  style.textContent = "*, *::before, *::after { animation: none !important; transition: none !important; }";
  document.head.append(style);
})()`;

/**
 * If `window.tavrin` is missing, optional chaining skips the `then` as well, and `??` supplies the
 * text at the end.
 */
const DIAGNOSTICS = `window.tavrin?.loadPageValues().then(({ values }) => JSON.stringify({
  hash: location.hash,
  events: (new Map(values).get("corvane.runtime.diagnostics.v1") ?? "").slice(-1600),
  testids: [...document.querySelectorAll("[data-testid]")].slice(0, 12).map((each) => each.dataset.testid),
  bodyLen: document.body?.innerHTML.length ?? 0,
  bodyHead: document.body?.innerHTML.slice(0, 400) ?? null,
})) ?? "without its bridge"`;
