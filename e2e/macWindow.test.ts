/*
 * Checks how the application, taking its machine for a Mac, follows what happens to its browser: a
 * second start with or without an address, and an end that the application didn't ask for. The
 * helpers act on the browser from outside, and the tests then watch the windows, the exit code and
 * the programs that were called. Windows that appear after the browser has ended need `laterPage`,
 * which connects anew.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { WINDOW_TITLE } from "../common/product.js";
import { clickToClose, type Machine, openMachine, prepareRuns, waitFor } from "./machine.js";
import { pressKeys } from "./pressKeys.js";
import { dispatchToCodex, openWorkshop } from "./workshop.js";

/**
 * On a Mac, the Dock icon, the menu bar and the system's links lead to the browser that draws the
 * windows. A second start of that browser and its own end have the same effect on any system.
 */
let machine: Machine;
// Vitest runs these callbacks in reverse order, so the machine closes after the callback that
// `running` registers. That one may still read the page of a failed test.
beforeEach(async () => {
  machine = await openMachine("darwin");
  onTestFinished(machine.close);
});

const browserProgram = () =>
  join(machine.home, "Applications/Chromium.app/Contents/MacOS/Chromium");

/**
 * Chromium hands its addresses to the process that already uses the same profile, and then exits.
 * The profile must therefore be the application's own, or a separate browser would start and this
 * would keep waiting.
 */
async function turnToBrowser(...address: string[]): Promise<void> {
  const profile = join(machine.home, "Library/Application Support/Ostrand/Browser");
  const options = [`--user-data-dir=${profile}`, "--no-sandbox", ...address];
  const start = spawn(browserProgram(), options, { env: machine.environment, stdio: "ignore" });
  await once(start, "exit");
}

async function quitBrowser(page: Page): Promise<void> {
  const session = await page.context().browser()?.newBrowserCDPSession();
  await session?.send("Browser.close");
}

test("leaves a Mac's own keys to it", async () => {
  const { page } = await machine.running();
  const expected = {
    "Meta+w": "lives",
    "Meta+m": "lives",
    "Meta+h": "lives",
    "Meta+`": "lives",
    "Control+Meta+f": "lives",
    "Control+Meta+Space": "lives",
    "Meta+t": "dead",
    "Meta+Shift+w": "dead",
  };
  expect(await pressKeys(page, Object.keys(expected))).toEqual(expected);
});

test("opens a closed window from the Dock, passes on links, and quits with the browser", async () => {
  await machine.installProgram("open", `printf '%s\\n' "$@" > "${machine.home}/opened"`);
  const app = await machine.running();
  // Listens before the page is closed, because that call doesn't wait for the closing when
  // `runBeforeUnload` is set.
  const closed = app.page.waitForEvent("close");
  await app.page.close({ runBeforeUnload: true });
  await closed;

  const address = "https://example.org/sign-in?a=1&b=2";
  await turnToBrowser(address);
  // A missing file reads as an empty string, which `waitFor` takes as nothing found yet.
  const opened = () => readFile(join(machine.home, "opened"), "utf8").catch(() => "");
  await waitFor("the link", opened);
  const application = join(machine.home, "Applications/Chromium.app");
  expect(await opened()).toBe(`-n\n-a\n${application}\n--args\n${address}\n`);

  await turnToBrowser();
  const page = await app.laterPage(WINDOW_TITLE);
  await quitBrowser(page);
  expect(await app.exited).toBe(0);
  expect(await machine.processes()).toEqual([]);
});

test("asks before it quits with the browser while an agent works, and returns after Cancel", async () => {
  prepareRuns(machine);
  const { board, repository } = await openWorkshop(["true"], {}, machine);
  // The run has to outlast the whole test, or there would be nothing to ask about.
  await machine.installProgram("codex", "sleep 600");
  const app = await machine.start();
  await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  await quitBrowser(app.page);

  const question = "Agent runs still running";
  await clickToClose(await app.laterPage(question), "Cancel");
  const page = await app.laterPage(WINDOW_TITLE);
  // Cancel has started a new browser, so the second attempt needs the new page's connection.
  await quitBrowser(page);
  const quit = "Keep them running and quit";
  await clickToClose(await app.laterPage(question), quit);
  expect(await app.exited).toBe(0);
});
