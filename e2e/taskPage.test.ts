/*
 * Drives the page of a single task in the running app: its conversation, its repository, its
 * launch, and the steps up to the merge. Each test starts from a fresh list workshop, and most
 * open the working notes of a new Codex task through `openNotes`. Agents are replaced by small
 * programs, which are installed before the app is asked to run them. The tests repeatedly leave a
 * page, reload it or switch boards, and then check that the task still has its own state.
 */
import { mkdir, rm } from "node:fs/promises";
import { basename } from "node:path";
import { beforeEach, expect, test } from "vitest";
import {
  makeTestRepository,
  type TestRepository,
} from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import {
  createTask,
  dispatchToCodex,
  enterNotes,
  installSorter,
  openListWorkshop,
  pressNext,
  waitForNext,
} from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  ({ board, repository } = await openListWorkshop(machine));
});

/** Opens the working notes of a new task for Codex. */
async function openNotes(): Promise<RunningApp> {
  const app = await machine.running();
  await createTask(app, board, "codex");
  // The stored path is the operator's current repository. A task that has no copy yet follows it,
  // which a later test relies on when it changes this value.
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  await enterNotes(app);
  return app;
}

test("keeps one page for each task, with its conversation and unsent text", async () => {
  const app = await openNotes();
  const { page } = app;
  const thread = page.getByRole("region", { name: "Task thread" });
  const address = page.url();
  await thread.getByText("Sort the list as docs/report.md says.").waitFor();

  const message = page.getByRole("textbox", { name: "Message" });
  // Two hundred lines make the thread taller than the window, so its end is in sight only if the
  // page scrolls there. The last line break is trimmed because the log is compared with this exact
  // text below.
  const list = "A line of the list.\n".repeat(200).trim();
  for (const said of [list, "Downwards, please."]) {
    await message.fill(said);
    await message.press("Enter");
  }
  const last = thread.getByText("Downwards, please.");
  await last.waitFor();
  // This text is never sent. It has to survive both leaving the page and reloading it, and it must
  // not appear in the log at the end.
  await message.fill("And keep the");

  await page.keyboard.press("Control+1");
  await enterNotes(app);
  expect(page.url()).toBe(address);
  await page.reload();
  await last.waitFor();
  expect(await message.inputValue()).toBe("And keep the");
  // The last message has to start below the window's top and above the message box: 500 passes
  // with the box at 620, while 700 or -40 keeps waiting. A false result is turned into undefined,
  // which means "not yet".
  await waitFor("the thread's end in sight", async () => {
    const [end, below] = await Promise.all([last.boundingBox(), message.boundingBox()]);
    return (end !== null && below !== null && end.y > 0 && end.y < below.y) || undefined;
  });

  const [packet] = (await app.ask("scanBoardFolder", board)).packets;
  // With its packet gone, the board has nothing recorded. The task must still open at the same
  // address with its conversation, so neither can depend on that file.
  await rm(packet?.path ?? "");
  await page.keyboard.press("Control+1");
  await page.getByText("Nothing recorded yet.").waitFor();
  await page.getByRole("button", { name: /^Sort the list/ }).click();
  await last.waitFor();
  expect(page.url()).toBe(address);

  // The whole list is compared, so a message that was stored twice or in another order would fail.
  const log = await app.ask("missionLoadMostRecent", board);
  expect(log?.transmissions.map(({ text }) => text)).toEqual([
    "Sort the list as docs/report.md says.",
    list,
    "Downwards, please.",
  ]);
});

test("leaves the repository of a task open until an agent has a copy of one", async () => {
  const app = await openNotes();
  const { page } = app;
  await page.getByText(repository.top).first().waitFor();

  // Only the stored path changes to this second repository. The task has not been started, so its
  // drawer must now name the new one and still offer to change it.
  const second = makeTestRepository(`${board}-second`, { "list.txt": "unsorted\n" });
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": second.top } });
  await page
    .getByRole("button", { name: /^Sort the list/ })
    .last()
    .click();
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  await drawer.getByText(`Repository · ${basename(second.top)}`).waitFor();
  await drawer.getByRole("button", { name: "Change", exact: true }).waitFor();
  const start = drawer.getByRole("button", { name: /^Start this task/ });
  // It arrives late on a busy computer, and mustn't move the button.
  const late = await drawer.getByRole("button", { name: "Set up checks" }).boundingBox();
  // Being further down the page is what keeps the late button from pushing the start button away
  // just as it is clicked. If it has no box at all, the comparison fails.
  expect(late?.y).toBeGreaterThan((await start.boundingBox())?.y ?? 0);
  await start.click();
  await drawer.getByText(`in an isolated copy of ${basename(second.top)}`).waitFor();

  // The stored path goes back to the first repository, but the agent has its copy of the second
  // one by now, so the notes must keep naming the second.
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  await enterNotes(app);
  await page.getByText(second.top).first().waitFor();
});

test("continues a launch when its page closes, and keeps it on its own board", async () => {
  await installSorter(machine, "codex", { state: "REVIEW_READY", verdict: "In order." });
  const app = await openNotes();
  const { page } = app;
  await page.getByRole("button", { name: "Ready to launch" }).click();
  await page.getByRole("button", { name: "Start local agents" }).click();
  // Leaves the page right after the launch was started, without waiting for any sign of progress.
  await page.keyboard.press("Control+1");
  await enterNotes(app);
  const status = page.locator(".task-head").getByRole("button", { pressed: false });
  // How far the launch has come by now depends on the computer, so the button may carry any of
  // these three labels.
  await status.filter({ hasText: /^(Starting agents|Waiting on agents|All agents)/ }).click();
  await page.getByRole("button", { name: "All agents returned" }).waitFor();
  // Coming back must not have launched the task again, which would have left a second packet.
  expect((await app.ask("scanBoardFolder", board)).packets).toHaveLength(1);

  const other = `${board}-other`;
  await mkdir(other);
  await createTask(app, other, "codex");
  // Opens the address of the first board's task while the other board is the current one. The page
  // must name the board that the task belongs to and not show it here.
  await openOnBoard(app, other, { address: new URL(page.url()).hash });
  await page.getByText(`This task is on another board: ${board}.`).waitFor();
  await page.getByRole("button", { name: "Back to My work →" }).click();
  await enterNotes(app);
  // The other board has a similar task for the same agent. That it is still ready to launch shows
  // that the finished launch wasn't credited to it.
  await page.getByRole("button", { name: "Ready to launch" }).waitFor();
});

test("resumes a task at the one button that takes its next step", async () => {
  // This agent ends at once and prints nothing, so the task stays at the step where Codex has to
  // be run.
  await machine.installProgram("codex", "exit 0");
  const app = await machine.running();
  const { page } = app;
  await dispatchToCodex(app, board, repository);
  await openOnBoard(app, board);
  await enterNotes(app);
  await page.getByRole("button", { name: "Resume", exact: true }).press("Enter");
  await waitForNext(page, /^Run Codex now/);
  // Comparing the full list also proves that no second primary button competes with this one.
  expect(await page.locator(".button.primary").allTextContents()).toEqual([
    expect.stringMatching(/^Run Codex now/),
  ]);
});

test("leads from the start to the merge with its main button", async () => {
  await installSorter(machine, "codex", { state: "REVIEW_READY", verdict: "Sorted." });
  const { page } = await openNotes();
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  // Each row holds the main button to press, the one primary button that must then be offered, and
  // the text that proves the step is done. In the first row, "Start its agent" leads to "Start
  // local agents", and the row ends at "All agents returned". The rows build on each other, so
  // their order matters.
  const steps: [main: string, control: string | RegExp, result: RegExp][] = [
    ["Start its agent", "Start local agents", /^All agents returned$/],
    ["Review the return", "Run checks", /^1 check passed$/],
    ["Review the return", "Accept", /^Accepted\. The task is AUDITED/],
    ["Land it", "Land this lane…", /^Merge now$/],
  ];
  for (const [main, control, result] of steps) {
    await button(main).press("Enter");
    await expect.poll(() => page.locator(".button.primary").allTextContents()).toEqual([control]);
    // The locator matches only if the control already has the focus. The main button must
    // therefore have moved it there, or a keyboard user would have to search for the control.
    await button(control).and(page.locator(":focus")).press("Enter");
    await page.getByText(result).first().waitFor();
  }
  await button("Merge now").click();
  await button("Review proof").waitFor();
});

test("leads from the start to the merge in the task's panel with the Enter key alone", async () => {
  await installSorter(machine, "codex", { state: "REVIEW_READY", verdict: "Sorted." });
  const { page } = await openNotes();
  // This first press leads to the panel. From there, each step has to be reachable from the one
  // before, without a click.
  await page.getByRole("button", { name: "Start its agent" }).press("Enter");
  const steps = ["Start local agents", "Run checks", "Accept", "Land this lane…", "Merge now"];
  for (const step of steps) await pressNext(page, step);
  await page.getByText(/^Landed cv\/codex/).waitFor();
});
