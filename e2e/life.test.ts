import { mkdir, readdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Machine, openMachine } from "./machine.js";

let machine: Machine;
beforeEach(async () => {
  machine = await openMachine();
});
afterEach(() => machine.close());

test("of two starts in the same instant one runs on", async () => {
  const starts = [machine.launch(), machine.launch()];
  expect(await Promise.race(starts.map((start) => start.exited))).toBe(0);
  const running = await machine.processes();
  expect(running.filter((line) => line.includes("main.js"))).toHaveLength(1);
});

test("after a hard end the next start works at once", async () => {
  const first = await machine.start();
  process.kill(first.pid, "SIGKILL");
  await first.exited;
  const second = await machine.start();
  expect(await second.ask("launchFacts")).toBeTruthy();
  await second.quit();
  expect(await machine.processes()).toEqual([]);
});

test("a machine that got another name still opens its window", async () => {
  const profile = join(machine.home, ".config", "Ostrand", "Browser");
  await mkdir(profile, { recursive: true });
  await symlink("old-name-1234", join(profile, "SingletonLock"));
  const app = await machine.start();
  expect(await app.ask("launchFacts")).toBeTruthy();
});

test("by keyboard alone the picker makes a folder and answers its path", async () => {
  await mkdir(join(machine.home, "existing"));
  const app = await machine.start();
  const picked = app.ask("pickBoardFolder");
  const picker = await app.otherPage("Connect Ostrand board folder");

  await picker.getByRole("option", { name: "existing" }).waitFor();
  const press = (key: string) => picker.keyboard.press(key);
  const focused = () => picker.evaluate(() => document.activeElement?.id);
  // From the list back to "New folder…", past the places.
  while ((await focused()) !== "new") await press("Shift+Tab");
  await press("Enter");
  await picker.keyboard.type("my <board>");
  await press("Enter");
  await picker.getByRole("option", { name: "my <board>", selected: true }).waitFor();
  while ((await focused()) !== "choose") await press("Tab");
  // The window may be gone before the key is up again.
  await press("Enter").catch(() => {});

  expect(await picked).toBe(join(machine.home, "my <board>"));
  expect(await readdir(machine.home)).toContain("my <board>");
});
