/*
 * Checks where the app leads the operator: from a notification, a launch option, an address or a
 * capture run. Each test has its own machine and an empty board folder, because several of them
 * restart the app, change its environment or move the board. Where a test starts the app
 * repeatedly, the later starts rely on what the first one remembered.
 */
import { mkdir, readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Machine, openMachine, openOnBoard, type RunningApp, waitFor } from "./machine.js";

let machine: Machine;
let board: string;
beforeEach(async () => {
  machine = await openMachine();
  board = join(machine.home, "board");
  await mkdir(board);
});
afterEach(() => machine.close());

const address = ({ page }: RunningApp) => page.evaluate(() => location.hash);

test("opens the task of a notification with each click, even the second", async () => {
  const app = await machine.start();
  await openOnBoard(app, board);
  await app.page.keyboard.press("Control+2");
  // Replaces the browser's notifications with a function that keeps each one in a list, so that
  // the test can click it without the system's help.
  await app.page.evaluate("Notification = function () { notices.push(this); }; notices = [];");
  const seen: { focusTaskId: string; focusNonce: number }[] = [];
  for (const kind of ["first-drift", "escalation"] as const) {
    await app.ask("notifyDrift", { title: "Drift", body: "", taskId: "TASK-0007", kind });
    await waitFor("the notice", () => app.page.evaluate("notices.length > 0"));
    // Taking the notice out empties the list, so the next round waits for a new one.
    await app.page.evaluate("notices.pop().onclick()");
    // Both notices name the same task, so only a nonce greater than the last shows that the second
    // click did anything. The first round compares with 0.
    const state = await waitFor("the task", () =>
      app.page.evaluate((last) => {
        const told = history.state.usr;
        return told?.focusNonce > last ? told : undefined;
      }, seen.at(-1)?.focusNonce ?? 0),
    );
    expect(await address(app)).toBe("#/ledger");
    seen.push(state);
  }
  expect(seen.map(({ focusTaskId }) => focusTaskId)).toEqual(["TASK-0007", "TASK-0007"]);
});

test("opens a requested task once the board is restored, and names a missing board", async () => {
  const first = await machine.start();
  await openOnBoard(first, board);
  // This start only makes the app remember the board, which the next one then restores.
  await first.quit();
  const second = await machine.start(["--new-task"]);
  await second.page.getByRole("dialog", { name: "New task" }).waitFor();
  await second.quit();

  // The remembered path now leads nowhere. The app must name it on the welcome page and open no
  // form, as there is no board for the task.
  await rename(board, `${board}-elsewhere`);
  const third = await machine.start(["--new-task"]);
  await third.page.getByText(board).waitFor();
  expect(await address(third)).toBe("#/welcome");
  expect(await third.page.getByRole("dialog").count()).toBe(0);
});

test("marks a page as ready for screenshots as soon as it is complete", async () => {
  const out = join(machine.home, "pictures");
  await mkdir(join(board, "queue"));
  // The process gets its environment when it is launched, so this has to come first.
  Object.assign(machine.environment, {
    CV_CAPTURE_BOARD: board,
    CV_CAPTURE_OUT: out,
    CV_CAPTURE_ROUTE: "#/agents",
  });
  const app = machine.launch();
  // The app must end by itself. Its output is given as the message, to explain another exit code.
  expect(await app.exited, app.output()).toBe(0);
  expect(await readdir(out)).toEqual(["agents-day-ops.png", "agents-night-ops.png"]);
});

test("opens a section of the settings by its address, and copies the logged events", async () => {
  const app = await machine.start();
  const { page } = app;
  await openOnBoard(app, board);
  await page.evaluate(() => {
    location.hash = "#/settings#settings-advanced";
  });
  const advanced = page.getByRole("region", { name: "Advanced" });
  // The section counts as reached when its top lies above the lower edge of the window: with a
  // height of 800, a top of 1200 is still too far down.
  await waitFor("the section", () =>
    advanced.evaluate((section) => section.getBoundingClientRect().top < innerHeight || undefined),
  );
  await advanced.getByRole("heading", { name: "Advanced" }).click();
  await advanced.getByText(/^route\.change · .*\{\s*"pathname": "\/settings"/s).waitFor();
  await advanced.getByRole("button", { name: "Copy" }).click();
  // A page can't simply be asked for the clipboard, so the copied text is pasted into a field and
  // read there.
  const search = page.getByPlaceholder("Search settings");
  await search.press("Control+v");
  await waitFor("the events", async () => (await search.inputValue()).includes("route.change"));
  await app.quit();
});
