/*
 * Drives the form for a new task in the running app by keyboard and mouse, and checks the result
 * in the page and on disk. The tests share one machine, but each gets a new board folder inside
 * its home, so task numbers begin at TASK-0001 again. The first test carries one draft through a
 * second launch, the command palette, a closed form and a reload before it creates the task, so
 * its steps depend on their order. The second makes the board refuse a task, repairs it and sends
 * the same form again.
 */
import { mkdtemp, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { RAIL_DESTINATIONS } from "../common/shell/navigation.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import { pressWhileComposing } from "./pressKeys.js";
import { openTaskForm } from "./workshop.js";

let machine: Machine;
let board: string;

beforeEach(async () => {
  machine = await sharedMachine();
  // The board is new for each test while the machine is shared, so files from one test can't
  // change the counts in another.
  await machine.installProgram("codex", "echo codex 1.0");
  board = await mkdtemp(join(machine.home, "board-"));
});

async function startOnBoard(): Promise<RunningApp> {
  const app = await machine.running();
  await openOnBoard(app, board);
  return app;
}

/**
 * Reads the folder anew at each call and leaves out files that don't begin with TASK.
 */
const packets = () =>
  readdir(join(board, "queue")).then((names) => names.filter((name) => name.startsWith("TASK")));
const address = (page: Page) => page.evaluate(() => location.hash);
/** The label or the text of the focused element. */
const focused = (page: Page) =>
  page.evaluate(() => {
    // An input is named by its first label. Other elements, or an input without a label, fall back
    // to `aria-label` and then to their own text.
    const element = document.activeElement;
    const label = element instanceof HTMLInputElement ? element.labels?.[0] : undefined;
    return label?.textContent ?? element?.getAttribute("aria-label") ?? element?.textContent;
  });

test("creates a task with only the keyboard, even if the form is requested again meanwhile", async () => {
  const { page } = await startOnBoard();
  for (const [index, { label, path }] of RAIL_DESTINATIONS.entries()) {
    // The index begins at 0 and the shortcuts at 1, so the first destination is Control+1.
    await page.keyboard.press(`Control+${index + 1}`);
    await page.getByRole("heading", { level: 1, name: label }).waitFor();
    expect(await address(page)).toBe(`#${path}`);
  }

  await openTaskForm(page);
  const sheet = page.getByRole("dialog", { name: "New task" });
  await page.keyboard.type("Sort the list");
  await page.keyboard.press("Tab");
  await page.keyboard.type("Sort it as docs/report.md says.");
  // This second process must end with 0 while the first app keeps its window. The request reaches
  // the open form, which puts the focus back in the title and keeps the text.
  expect(await machine.launch(["--new-task"]).exited).toBe(0);
  await waitFor(
    "the focus in the title",
    async () => (await focused(page)) === "Task title" || undefined,
  );

  // F6 must not move the focus out of the form.
  await page.keyboard.press("F6");
  expect(await focused(page)).toBe("Task title");
  await page.keyboard.press("Control+k");
  const palette = page.getByRole("dialog", { name: "Command palette" });
  await palette.locator(":focus").waitFor();
  // Until the palette accepts clicks, Escape would close the form behind it.
  await palette.click({ trial: true });
  // This Enter belongs to the input method, which still holds an unfinished word. If the palette
  // took it as a choice, it would close.
  await pressWhileComposing(page, "Enter");
  expect(await palette.isVisible()).toBe(true);
  // One Escape closes only the palette. The form behind it needs its own.
  await page.keyboard.press("Escape");
  await palette.waitFor({ state: "detached" });
  expect(await sheet.isVisible()).toBe(true);

  await page.keyboard.press("Escape");
  await sheet.waitFor({ state: "detached" });
  // Listening begins before the reload, since the event could otherwise pass unnoticed.
  const loaded = page.waitForEvent("load");
  await page.evaluate(() => location.reload());
  await loaded;
  await page.getByTestId("simpler-left-nav").waitFor();
  await page.keyboard.press("Control+n");
  await sheet.waitFor();
  // The draft outlives both the closed form and the reloaded page.
  expect(await sheet.getByLabel("Task title").inputValue()).toBe("Sort the list");

  // The button is disabled until the board has been read.
  await sheet.getByRole("button", { name: "Create task", disabled: false }).focus();
  await page.keyboard.press("Enter");
  // The second Enter imitates a hasty operator. It must not create another task, which the empty
  // `others` below confirms.
  await page.keyboard.press("Enter");
  await sheet.waitFor({ state: "detached" });
  const [packet = "", ...others] = await packets();
  expect([packet, others]).toEqual(["TASK-0001-sort-the-list.md", []]);
  expect(await readFile(join(board, "queue", packet), "utf8")).toContain(
    "Sort it as docs/report.md says.",
  );
  expect(await address(page)).toBe("#/ledger");
  expect(await page.evaluate(() => history.state.usr.focusTaskId)).toBe("TASK-0001");

  // Once its task exists, the draft is gone and the form begins empty.
  await page.keyboard.press("Control+n");
  expect(await sheet.getByLabel("Objective").inputValue()).toBe("");
  await page.keyboard.press("Escape");

  const other = await readFile(join(board, "queue", packet), "utf8");
  // Changing the number and the title turns the first packet into a valid second one. It is
  // written straight to the folder, so the page has to notice it without being asked.
  const copy = other.replaceAll("TASK-0001", "TASK-0002").replaceAll("Sort the list", "Count them");
  await writeFile(join(board, "queue", "TASK-0002-count-them.md"), copy);
  await page.getByTestId("simpler-left-nav").getByText("Count them").waitFor();
  await page.keyboard.press("Control+k");
  await palette.locator(":focus").waitFor();
  // The number is typed in lower case, so the palette must find tasks regardless of case.
  await page.keyboard.type("task-0002");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog", { name: "Story for Count them" }).waitFor();
});

test("shows in the form why a task was refused, and keeps what was typed", async () => {
  const app = await startOnBoard();
  const { page } = app;
  await app.ask("saveAgentProfile", { boardFolderPath: board, agent: { name: "Vendor" } });
  await page.getByRole("main").getByRole("button", { name: "New task" }).press("Enter");
  const sheet = page.getByRole("dialog", { name: "New task" });
  await sheet.getByLabel("Task title").and(page.locator(":focus")).waitFor();
  // Both fields begin with an example, which another title replaces.
  await page.keyboard.type("Second");
  expect(await sheet.getByLabel("Objective").inputValue()).toBe("");
  await sheet.getByLabel("Objective").click();
  await page.keyboard.type("Go on.");
  // With this file moved aside the board contradicts its own head records, and creating a task is
  // refused until it is back.
  const record = join(board, ".tavrin", "events.jsonl");
  await rename(record, `${record}.aside`);
  const create = sheet.getByRole("button", { name: "Create task" });
  await create.click();
  const refusal = await sheet.getByRole("alert").textContent();
  expect(refusal).toContain("is missing but its head records say it had records");
  expect(await sheet.getByLabel("Task title").inputValue()).toBe("Second");
  expect(await sheet.getByLabel("Objective").inputValue()).toBe("Go on.");
  await rename(`${record}.aside`, record);
  await create.click();
  await sheet.waitFor({ state: "detached" });
  // Exactly one packet means that the refused attempt left none behind.
  expect(await packets()).toHaveLength(1);
});
