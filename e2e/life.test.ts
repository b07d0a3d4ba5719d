/*
 * Journeys through the application's start, its end and its folder picker. Each test gets a
 * machine of its own, so it may kill processes, spoil the browser's profile or change the
 * environment without touching the next. Tests that expect a window call `start`, which waits for
 * the page. Where the program should give up, they call `launch` and look at its exit code and
 * output.
 */
import { mkdir, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { clickToClose, type Machine, openMachine } from "./machine.js";

let machine: Machine;
beforeEach(async () => {
  machine = await openMachine();
});
afterEach(() => machine.close());

test("keeps one of two simultaneous starts running", async () => {
  const starts = [machine.launch(), machine.launch()];
  expect(await Promise.race(starts.map((start) => start.exited))).toBe(0);
  const running = await machine.processes();
  // The browser's processes are listed too, so only commands with the program's own file count.
  // `processes` keeps 200 characters of each command, and the name must fall within them.
  expect(running.filter((line) => line.includes("main.js"))).toHaveLength(1);
});

test("starts without a delay after it was killed", async () => {
  const first = await machine.start();
  // This signal can't be handled, so the program gets no chance to tidy up.
  process.kill(first.pid, "SIGKILL");
  await first.exited;
  const second = await machine.start();
  expect(await second.ask("launchFacts")).toBeTruthy();
  await second.quit();
  expect(await machine.processes()).toEqual([]);
});

test("opens its window after the computer was renamed", async () => {
  const profile = join(machine.home, ".config", "Ostrand", "Browser");
  await mkdir(profile, { recursive: true });
  // Chromium's lock is a link that names the computer and a process, here `old-name` and 1234. Its
  // target needn't exist.
  await symlink("old-name-1234", join(profile, "SingletonLock"));
  const app = await machine.start();
  expect(await app.ask("launchFacts")).toBeTruthy();
});

test("says immediately if there is no usable display or profile folder", async () => {
  const { DISPLAY } = machine.environment;
  machine.environment.DISPLAY = ":7777";
  const blind = machine.launch();
  expect(await blind.exited).toBe(1);
  expect(blind.output()).toContain("The display :7777 doesn't answer.");

  machine.environment.DISPLAY = DISPLAY;
  const settings = join(machine.home, ".config", "Ostrand");
  // The first launch must come before this, because nothing else in this test creates `settings`.
  // The empty file then takes the profile's place, so no folder can be made there.
  await rm(join(settings, "Browser"), { recursive: true, force: true });
  await writeFile(join(settings, "Browser"), "");
  const unsettled = machine.launch();
  expect(await unsettled.exited).toBe(1);
  expect(unsettled.output()).toContain(
    `Ostrand keeps its settings in ${settings}, and can't write`,
  );
});

test("opens one picker after a double click, completely on the screen", async () => {
  const app = await machine.start();
  const driver = await app.page.context().newCDPSession(app.page);
  const { windowId } = await driver.send("Browser.getWindowForTarget");
  // The window would reach to 2400 by 1600 on a screen of 1600 by 1000, so a picker placed
  // relative to it could hang over the edge.
  const corner = { left: 1500, top: 900, width: 900, height: 700 };
  await driver.send("Browser.setWindowBounds", { windowId, bounds: corner });
  const [first, second] = [app.ask("pickBoardFolder"), app.ask("pickBoardFolder")];
  // One request is answered while the picker is still open. The other waits for Cancel.
  expect(await Promise.race([first, second])).toBeNull();
  const picker = await app.otherPage("Connect Ostrand board folder");
  await picker.getByRole("button", { name: "Connect" }).waitFor();
  const [right, bottom] = await picker.evaluate(() => [
    window.screenX + window.outerWidth,
    window.screenY + window.outerHeight,
  ]);
  expect(right).toBeLessThanOrEqual(1600);
  expect(bottom).toBeLessThanOrEqual(1000);
  await clickToClose(picker, "Cancel");
  expect(await Promise.all([first, second])).toEqual([null, null]);
  await app.quit();
});

test("creates and chooses a folder in the picker with only the keyboard", async () => {
  await mkdir(join(machine.home, "existing"));
  const app = await machine.start();
  const picked = app.ask("pickBoardFolder");
  const picker = await app.otherPage("Connect Ostrand board folder");

  await picker.getByRole("option", { name: "existing" }).waitFor();
  const press = (key: string) => picker.keyboard.press(key);
  // The loops below go by the id of the focused element, and have no limit of their own if it is
  // never reached.
  const focused = () => picker.evaluate(() => document.activeElement?.id);
  // Moves backwards from the list to "New folder…".
  while ((await focused()) !== "new") await press("Shift+Tab");
  await press("Enter");
  await picker.keyboard.type("my <board>");
  await press("Enter");
  await picker.getByRole("option", { name: "my <board>", selected: true }).waitFor();
  while ((await focused()) !== "choose") await press("Tab");
  // The window may close before the key is released.
  await press("Enter").catch(() => {});

  expect(await picked).toBe(join(machine.home, "my <board>"));
  expect(await readdir(machine.home)).toContain("my <board>");
});
