/*
 * Checks that the page keeps focus, typed text and buttons in place while agents begin, return and
 * ask in the background. Each test starts with one task dispatched to both Claude and Codex, whose
 * programs wait for a file before they end. A test starts them through the main process with
 * begins, lets them end with returns, and meanwhile types or clicks as an operator would. The
 * order of these calls decides what changes under the operator's hands, so moving one can leave a
 * test with nothing to prove.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { RunStartInput } from "../common/runs/runs.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine } from "./machine.js";
import {
  createTask,
  dispatchTo,
  enterNotes,
  isOnTop,
  openListWorkshop,
  pressKey,
  pressNext,
} from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;
let app: RunningApp;
let page: Page;
/** What starts a run of each agent on the one task of this board. */
let runs: Record<"claude" | "codex", RunStartInput>;

/**
 * The first task on a new board gets this number. The agents' programs also write it into their
 * signal, so it must match the task created in the setup.
 */
const TASK = "TASK-0001";

/** Both agents have the task, and none was run yet. */
beforeEach(async () => {
  machine = await sharedMachine();
  ({ board, repository } = await openListWorkshop(machine));
  // The programs read their own files, claude-ends and codex-ends, so a test can end one agent
  // while the other goes on.
  for (const agent of ["claude", "codex"]) await installWaiting(agent);
  app = await machine.running();
  page = app.page;
  const task = await createTask(app, board, "claude");
  const claude = await dispatchTo("claude", app, task, repository);
  // Both inputs belong to the same task, but each comes from its own dispatch.
  runs = { claude, codex: await dispatchTo("codex", app, task, repository) };
});

/** An agent that works until `returns` says how it ends. */
function installWaiting(agent: string): Promise<void> {
  // The loop waits until the file has content, not just until it exists, because it may be seen
  // between its creation and the writing. Removing it makes a later run wait again. Each agent
  // then commits its own list.txt. With "BLOCKED" in the file it prints a signal with
  // state=BLOCKED, and with "nothing" it ends without a signal.
  return machine.installProgram(
    agent,
    `ends="${join(machine.home, `${agent}-ends`)}"
until [ -s "$ends" ]; do sleep 0.1; done
state=$(cat "$ends"); rm "$ends"
echo "sorted by ${agent}" > list.txt; git commit -qam Sort
[ $state = nothing ] || printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=${TASK}\\nstate=%s\\nverdict=Done by ${agent}.\\n\`\`\`\\n' $state`,
  );
}

/**
 * Goes past the buttons of the page, so that starting an agent doesn't itself move the focus that
 * a test watches.
 */
const begins = (agent: "claude" | "codex") => app.ask("startAgentRun", runs[agent]);

/** Ends the agent's run, and waits until the page knows it. */
async function returns(agent: "claude" | "codex", state = "RETURNED"): Promise<void> {
  // The word goes to the file that the agent's program is waiting for, and becomes the state in
  // its signal.
  await writeFile(join(machine.home, `${agent}-ends`), state);
  await expect
    .poll(async () => (await app.ask("listAgentRuns", board)).find((run) => run.agent === agent))
    .toMatchObject({ status: "exited" });
  // Without a signal there's no return to wait for, and the poll below would run until it fails.
  if (state === "nothing") return;
  await expect
    .poll(async () => (await app.ask("readOpsSnapshot", board)).latestLaneReturns)
    .toContainEqual(expect.objectContaining({ agent }));
  // The page reads the board again half a second after each change.
  await page.waitForTimeout(1500);
}

async function openTaskOn(address: string): Promise<void> {
  await openOnBoard(app, board, { address });
  await page
    .getByRole("main")
    .getByRole("button", { name: /Sort the list/ })
    .click();
}

/** What stands in the field that has the focus, with its name. */
const written = () =>
  page.locator(":focus").evaluate((field) => {
    // A field may be named by an aria-label or by a label element, and the first takes precedence.
    // The result is a pair such as "Your answer to Claude Code" and "Keep the names.", which shows
    // at once whether focus or text went astray.
    const { value, labels, ariaLabel } = field as HTMLTextAreaElement;
    return [ariaLabel ?? labels[0]?.textContent, value];
  });

test("records a HOLD for the agent whose button was pressed, while another one returns", async () => {
  await begins("codex");
  await begins("claude");
  await returns("claude");
  await openOnBoard(app, board);
  await enterNotes(app);
  await page.getByTitle(`HOLD Claude Code on ${TASK}`).first().click();
  await page.keyboard.type("Claude waits ");
  // Codex returns in the middle of the sentence. If the form then changed its agent or lost the
  // focus, the HOLD would name Codex or lack the second half.
  await returns("codex");
  await page.keyboard.type("for the design.");
  await page.getByRole("button", { name: "Record HOLD" }).click();
  await expect
    .poll(async () => (await app.ask("readOpsSnapshot", board)).heldLanes)
    .toMatchObject([{ agent: "claude", reason: "Claude waits for the design." }]);
});

/**
 * The first entry completes the title of a test, the second is the address that it opens.
 */
const PAGES = [
  ["My work", "#/ledger"],
  ["the Board", "#/board"],
] as const;

test.each(PAGES)("keeps an answer on %s while another agent begins and asks", async (_, place) => {
  await begins("claude");
  // An end without a signal leaves Claude's task with a field for an answer, which the test needs
  // before Codex begins.
  await returns("claude", "nothing");
  await openTaskOn(place);
  await page.getByLabel("Your answer to Claude Code").click();
  await page.keyboard.type("Keep ");
  await begins("codex");
  // The page must have shown the new run before typing goes on, or the keys would arrive before
  // the change they're meant to survive.
  await page.getByText(/^1 run · Codex/).waitFor();
  await page.keyboard.type("the ");
  await returns("codex", "BLOCKED");
  // Now there are two such fields. The rest of the text must still go to the first.
  await page.getByLabel("Your answer to Codex").waitFor();
  await page.keyboard.type("names.");
  expect(await written()).toEqual(["Your answer to Claude Code", "Keep the names."]);
});

test("keeps an answer in sight while another agent returns", async () => {
  await begins("claude");
  await returns("claude", "nothing");
  await begins("codex");
  await openTaskOn("#/ledger");
  await page.getByLabel("Your answer to Claude Code").click();
  await returns("codex");
  await page.keyboard.type("Keep the names.");
  // Having the focus isn't enough: the return may push the field behind another part of the page.
  await expect.poll(() => page.locator(":focus").evaluate(isOnTop)).toBe(true);
  // A button that is pressed takes the focus away from the field, and must not move by that.
  const next = page.getByRole("button", { name: "Run checks" });
  // Measured while the field still has the focus, then compared after it's lost. A button that
  // moved between the two would slip away from under the mouse before the click was complete.
  const place = await next.boundingBox();
  await page.locator(":focus").blur();
  expect(await next.boundingBox()).toEqual(place);
  await page.getByRole("button", { name: "Answer", exact: true }).click();
  await page.getByText("“Keep the names.”").waitFor();
});

test("shows that an answer waits for a run, while another agent's return waits too", async () => {
  await begins("claude");
  await returns("claude");
  await begins("codex");
  await returns("codex", "BLOCKED");
  await openTaskOn("#/ledger");
  await page.getByLabel("Your answer to Codex").fill("Keep the names.");
  await page.getByRole("button", { name: "Answer", exact: true }).click();
  const waits = page.getByText("Codex reads this in its next run:");
  // Both have to be in sight without scrolling: the note that the answer waits, and the button
  // that starts the run which reads it.
  for (const shown of [waits, page.getByRole("button", { name: "Run again" })]) {
    await expect.poll(() => shown.evaluate(isOnTop)).toBe(true);
  }
});

test.each(PAGES)("keeps a reason on %s while another agent begins and asks", async (_, place) => {
  await begins("claude");
  await returns("claude");
  await openTaskOn(place);
  await page.getByRole("button", { name: "Request changes" }).click();
  await page.keyboard.type("Sort them ");
  await begins("codex");
  await page.getByText(/^1 run · Codex/).waitFor();
  await page.keyboard.type("downwards.");
  const changes = "What must change before this work is acceptable?";
  expect(await written()).toEqual([changes, "Sort them downwards."]);

  await page.getByRole("button", { name: "Accept", exact: true }).click();
  // No checks were run, so accepting takes a second step that asks for a reason. Typing follows
  // without a click, so that field must take the focus by itself.
  await page.getByRole("button", { name: "Accept anyway…" }).click();
  await page.keyboard.type("I have ");
  await returns("codex", "BLOCKED");
  await page.getByLabel("Your answer to Codex").waitFor();
  await page.keyboard.type("read it.");
  const accept = "Why is this acceptable without verified checks?";
  expect(await written()).toEqual([accept, "I have read it."]);
});

test("says beside the verdict how the checks went, and moves no button by that", async () => {
  await begins("claude");
  await returns("claude");
  // Claude's branch wrote "sorted by claude" to the same file. The check can pass on that branch
  // and the merge still conflict with this commit.
  repository.commit({ "list.txt": "mine\n" });
  await page.setViewportSize({ width: 911, height: 512 });
  await openTaskOn("#/ledger");
  const accept = page.getByRole("button", { name: "Accept", exact: true });
  // Taken before the checks run, so that the longer message beside the button can be shown to
  // leave it where it was.
  const place = await accept.boundingBox();
  await page.getByRole("button", { name: "Run checks" }).click();
  const said = page.getByText(
    "1 check passed — but your branch changed the same lines, so it can’t be merged",
  );
  await expect.poll(() => said.evaluate(isOnTop)).toBe(true);
  expect(await accept.boundingBox()).toEqual(place);
  await page.getByRole("button", { name: "Request changes" }).click();
  // The form for the changes takes the place of the message, which mustn't stay in the way.
  await said.waitFor({ state: "hidden" });
});

test("shows in a small window of the notes what came of a merge, and whose work it is", async () => {
  await begins("claude");
  await returns("claude");
  await page.setViewportSize({ width: 911, height: 512 });
  await openOnBoard(app, board);
  await enterNotes(app);
  await page.getByRole("button", { name: "Review the return" }).press("Enter");
  const lane = page.locator("[data-testid=crew-lane][data-agent=claude]");
  // The page may replace the element while it's being looked at, which makes evaluate fail. That
  // counts as not in sight yet, and the poll tries again.
  const expectInSight = (part: Locator) =>
    expect.poll(() => part.evaluate(isOnTop).catch(() => false)).toBe(true);
  await pressKey(lane, "Accept");
  await pressKey(lane, "Accept anyway…");
  await page.keyboard.type("I have read it.");
  await pressKey(lane, "Accept with recorded override");
  for (const step of ["Land this lane…", "Merge now"]) await pressNext(page, step);
  // Merging without verified checks asks for a reason, and the focus must be in its field. The
  // steps back with Shift+Tab start from here.
  await lane
    .getByLabel(/^Override reason/)
    .and(page.locator(":focus"))
    .waitFor();
  await expectInSight(lane.getByText("Claude", { exact: true }));
  const again = lane.getByRole("button", { name: "Merge now" });
  // Scrolls by the distance between the two upper edges: with the text at 100 and the button at
  // 300, by 200. The button then lies at the very top of the text, where something else covers it.
  await again.evaluate((button) => {
    const text = button.closest(".body");
    const above = text?.getBoundingClientRect().top ?? 0;
    text?.scrollBy(0, button.getBoundingClientRect().top - above);
  });
  // Confirms that the button is really covered. Otherwise the check after the Tab keys would pass
  // without anything having been scrolled.
  expect(await again.evaluate(isOnTop)).toBe(false);
  // Two steps back from the reason, over "cancel" to "Merge now". Focus reached by keyboard must
  // bring the covered button into sight.
  for (const _ of ["cancel", "Merge now"]) await page.keyboard.press("Shift+Tab");
  await expectInSight(again.and(page.locator(":focus")));
  await pressKey(lane, "Merge with recorded override");
  await expectInSight(lane.getByText(/^Landed cv\/claude/));
});

test("leaves the pressed button in its place, and merges one agent's work while another one works", async () => {
  await begins("claude");
  await returns("claude");
  await openTaskOn("#/ledger");
  const run = page.getByRole("button", { name: /^Run Codex now/ });
  // The review above it, which git and the guard complete.
  await page.getByText("Show the changes").waitFor();
  await page.getByText(/^Guard:/).waitFor();
  // The mouse stays at this point of the button after the click, which the next check relies on.
  await run.click({ position: { x: 50, y: 15 } });
  const pressed = page.getByRole("button", { name: "Running…" });
  // The button has a new name but must still lie under the resting mouse. If the start had moved
  // it, the hover would be on something else.
  await pressed.and(page.locator(":hover")).waitFor();

  const drawer = page.getByTestId("task-drawer");
  const press = (name: string) => drawer.getByRole("button", { name, exact: true }).click();
  await press("Run checks");
  await drawer.getByText("1 check passed against the dispatch pin.").waitFor();
  await press("Accept");
  await press("Land this lane…");
  await press("Merge now");
  await drawer.getByText(/^Landed cv\/claude/).waitFor();
  // Codex's program is still waiting for its file, so its run must have outlasted the merge of
  // Claude's work.
  await pressed.waitFor();
  expect(repository.git("show", "HEAD:list.txt")).toBe("sorted by claude");
});
