/*
 * Works the page that shows agent runs as an operator would, and checks what it says while agents
 * start, print, wait, stop or outlive the app. Shell scripts stand in for the agents, and sleep
 * keeps them running until the test stops them. A test opens the page on a fresh workshop,
 * prepares a task through the form or by direct request, and waits for texts in the panel of that
 * task. Some tests end or freeze the app and open it again on the same board, to see what the page
 * makes of the remains.
 */
import { existsSync } from "node:fs";
import { readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import {
  choose,
  clickToClose,
  type Machine,
  openOnBoard,
  type RunningApp,
  sharedMachine,
  waitFor,
} from "./machine.js";
import { createTask, dispatchToCodex, holdHook, openWorkshop, printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  ({ board, repository } = await openWorkshop(["test", "-e", "done.txt"], {}, machine));
});

const installCodex = (script: string) => machine.installProgram("codex", script);
/**
 * Reads the board's record anew on each call, as it grows during a test.
 */
const record = () => readFile(join(board, ".tavrin", "events.jsonl"), "utf8");

/** Opens the page with the runs, on a board with this many tasks. */
async function openRuns(taskCount = 0): Promise<RunningApp> {
  const app = await machine.running();
  // Created one after the other, so that the numbers follow the order: two tasks become TASK-0001
  // and TASK-0002. They exist before the page opens.
  for (let count = 0; count < taskCount; count += 1) await createTask(app, board, "codex");
  const stored = { "corvane.sandboxRepoPath": repository.top };
  await openOnBoard(app, board, { address: "#/agents", stored });
  await app.page.getByText("Supervisor connected").waitFor();
  return app;
}

const chooseIn = (page: Page, select: string, option: string | RegExp) =>
  choose(page.getByRole("combobox", { name: select }), option);

/**
 * The exact name matters: otherwise "Stop" would also match "Stop it", and Playwright refuses to
 * click when several buttons match.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

async function prepare(page: Page, task: string, agent: string | RegExp): Promise<void> {
  // The space after the number keeps a longer number with the same beginning from matching.
  await chooseIn(page, "Task to run", new RegExp(`^${task} `));
  await chooseIn(page, "Agent to run", agent);
  await press(page, "1. Prepare handoff");
  await page.getByText("Handoff prepared in an isolated workspace.").waitFor();
}

/**
 * Playwright accepts a part of the name here, so the panel is found by its task without naming the
 * agent.
 */
const panelOf = (page: Page, task: string) => page.getByRole("article", { name: `on ${task}` });

test("gives an agent a task, shows its output and return, and links to the review", async () => {
  // Holds the agent after its first line until the test writes the file, so that the page can be
  // seen showing a running agent.
  await installCodex(`echo first; while [ ! -e "${board}-go" ]; do sleep 0.1; done
echo done > done.txt; git add -A; git commit -qm Sort
${printReturn}`);
  const { page } = await openRuns(1);
  await press(page, "Start an agent");
  await prepare(page, "TASK-0001", /^Codex/);
  // Waits until the button has the focus, which the page must move there after preparing. Enter
  // would otherwise go to another element.
  await page.getByRole("button", { name: "2. Run agent" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  await page.getByText(/^Supervisor recorded /).waitFor();
  const panel = panelOf(page, "TASK-0001");
  await panel.getByText("first").waitFor();
  await panel.getByText("Running").waitFor();

  await writeFile(`${board}-go`, "");
  await panel.getByText("Return recorded · independent review still required").waitFor();
  await press(page, "Focus Codex TASK-0001");
  // The first press opens the text field and the second sends it. The text goes to whatever has
  // the focus, so the field must have taken it in between.
  await press(page, "Request changes");
  await page.keyboard.insertText("Sort the rest, too.");
  await press(page, "Request changes");
  await page.getByRole("button", { name: /^Run Codex now/ }).waitFor();
  await page.getByRole("link", { name: "Review and controls" }).click();
  await waitFor("the board", () => page.url().endsWith("#/board") || undefined);
});

test("offers to choose a repository only for the task that lacks its own", async () => {
  await installCodex("exit 0");
  const { page } = await openRuns(2);
  await press(page, "Start an agent");
  // With its folder moved away, the repository can't be found when the handoff is prepared.
  await rename(repository.top, `${repository.top}-away`);
  await chooseIn(page, "Task to run", /^TASK-0001 /);
  await chooseIn(page, "Agent to run", /^Codex/);
  await press(page, "1. Prepare handoff");
  const offer = page.getByRole("button", { name: "Choose a repository" });
  await offer.waitFor();
  await chooseIn(page, "Task to run", /^TASK-0002 /);
  // The offer belongs to the failed task, so choosing another one must remove it.
  await offer.waitFor({ state: "detached" });
});

test("stays responsive while an agent prints constantly", async () => {
  // The script tells the tasks apart by the folder it runs in. The first stays silent, and the
  // second prints 200,000,000 bytes and then keeps running.
  await installCodex(`case $PWD in *TASK-0001) exec sleep 600;; esac
yes 'one more line' | head -c 200000000; exec sleep 600`);
  const app = await openRuns();
  const { page } = app;
  for (const task of ["TASK-0001", "TASK-0002"]) {
    // Each dispatch creates the next task, which is why the loop can name the panels in advance.
    await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
    await panelOf(page, task).getByText("Running").waitFor();
  }
  const search = page.getByRole("textbox", { name: "Search tasks and agents" });
  // Types key by key, so the page has to handle each one while the output pours in.
  await search.pressSequentially("TASK-0001");
  await panelOf(page, "TASK-0002").waitFor({ state: "detached" });
  // The search has left only the first panel, so there is one Stop button to press. Later the
  // first run has ended, and the only Stop belongs to the second.
  await press(page, "Stop");
  await panelOf(page, "TASK-0001").getByText("Supervisor reports the process stopped.").waitFor();
  await search.fill("");
  // The pattern leaves room for a few thousand bytes on top of the 200,000,000 printed: it accepts
  // up to 200,009,999.
  await panelOf(page, "TASK-0002")
    .getByText(/200,00\d,\d+ bytes in log/)
    .waitFor();
  await press(page, "Stop");
  await panelOf(page, "TASK-0002").getByText("Stopped", { exact: true }).waitFor();
});

test("shows the runs as last seen while no new data arrives", async () => {
  await installCodex("exec sleep 600");
  const app = await openRuns();
  const { page } = app;
  await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  await page.getByText("1 active").waitFor();
  // Freezes the app's process without ending it. The page gets no new data and must say that what
  // it shows may be out of date.
  process.kill(app.pid, "SIGSTOP");
  await panelOf(page, "TASK-0001").getByText("Last seen: Running").waitFor();
  await page.getByText("Active count unconfirmed").waitFor();
  // The process has to go on before Stop can work, since a frozen one answers no request.
  process.kill(app.pid, "SIGCONT");
  await page.getByText("1 active").waitFor();
  await press(page, "Stop");
  await panelOf(page, "TASK-0001").getByText("Stopped", { exact: true }).waitFor();
});

/** Matches the messages for a run that waits for processor time or memory. */
const NO_SLOT = /at capacity|holding:/;

test("says why a start has to wait, and shows its result", async () => {
  await installCodex("exec sleep 600");
  const app = await openRuns();
  const { page } = app;
  const isWaiting = async () =>
    (await app.ask("listAgentRuns", board)).some((run) => NO_SLOT.test(run.waitMessage ?? ""));
  // Starts as many runs as the computer can take, and one more that has to wait.
  while (!(await isWaiting())) {
    const start = await dispatchToCodex(app, board, repository);
    // The start isn't awaited, because a run that has to wait may not answer until there is room.
    // Its failure is swallowed, as the test reads the state from the list of runs.
    await page.evaluate((input) => {
      void window.tavrin?.startAgentRun(input).catch(() => {});
    }, start);
    // Waits until this run either has a process or is told to wait. Only then can the loop's
    // condition judge whether the computer is full.
    await waitFor("the run", async () =>
      (await app.ask("listAgentRuns", board)).some(
        ({ taskId, pid, waitMessage }) =>
          taskId === start.taskId && (pid !== null || NO_SLOT.test(waitMessage ?? "")),
      ),
    );
  }
  const { taskId } = await createTask(app, board, "codex");
  await press(page, "Start an agent");
  // The task was made by a direct request after the page had opened, so the page is refreshed
  // before the form offers it.
  await press(page, "Refresh workspace");
  await prepare(page, taskId, /^Codex/);
  await press(page, "2. Run agent");
  const form = page.getByRole("region", { name: "Start an agent" });
  await form.getByText(NO_SLOT).waitFor();
  const panel = panelOf(page, taskId);
  await panel.getByText(NO_SLOT).waitFor();

  // Sought within the panel, because the other runs have Stop buttons, too. This one cancels a
  // start that has no process yet.
  await panel.getByRole("button", { name: "Stop" }).click();
  const reason = "Cancelled before the agent was started; nothing was spawned.";
  await form.getByText(`Run start was not confirmed: ${reason}`).waitFor();
  await panel.getByText(reason).waitFor();
});

/**
 * A script that starts several processes instead of becoming the agent: one leaves its process
 * group, and one ignores signals.
 */
const FAMILY = `setsid sleep 601 & (trap '' TERM; while :; do sleep 0.2; done) & sleep 600`;

/** Checks that the page shows the agent from before, and that its task can't run a second time. */
async function expectStillRunning(page: Page): Promise<void> {
  await panelOf(page, "TASK-0001").getByText("Still running from before").waitFor();
  await page.getByText("1 run process from a previous session may still be running.").waitFor();
  await press(page, "Start an agent");
  await chooseIn(page, "Task to run", /^TASK-0001 /);
  await chooseIn(page, "Agent to run", /^Codex/);
  await press(page, "1. Prepare handoff");
  await page
    .getByText("Nothing was started: Codex is already working on TASK-0001. Stop it, or wait")
    .waitFor();
}

test("offers to stop what a crash left running, and records its end", async () => {
  await installCodex(FAMILY);
  const app = await openRuns();
  // The pid is kept to recognise the same process after the restart.
  const { pid } = await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  // Killed while it holds the record's lock, it would leave one that the operator has to clear.
  const lock = join(board, ".tavrin", "events.jsonl.append.lock");
  await waitFor("a moment without the record's lock", async () => {
    // Freezes the app first and looks for the lock second. The other way round, the app could take
    // the lock between the look and the signal. If the lock is there, the app goes on and the test
    // tries again.
    process.kill(app.pid, "SIGSTOP");
    if (!existsSync(lock)) return true;
    process.kill(app.pid, "SIGCONT");
    return undefined;
  });
  // KILL also ends a frozen process and gives it no chance to clean up, so the agent's processes
  // stay behind as after a crash.
  process.kill(app.pid, "SIGKILL");
  await app.exited;

  const next = await openRuns();
  const { page } = next;
  const orphans = async () => (await next.ask("startupResourceSurvey"))?.corvaneOrphans;
  // Comparing with an array also fixes its length: exactly one process is reported, and it is the
  // one started before.
  expect(await orphans()).toMatchObject([{ pid, name: "codex" }]);
  await expectStillRunning(page);
  await press(page, "Reclaim");
  await page.getByText("Stopped 1 of 1.").waitFor();
  expect(await orphans()).toEqual([]);
  // Looks for all parts of the script, including the one outside its process group and the one
  // that ignores TERM.
  expect((await machine.processes()).join()).not.toMatch(/sleep|bin\/codex/);
  // Counts both states together: stopping one leftover is expected to add two entries to the
  // record.
  expect((await record()).match(/"state":"(?:PLANNED|RECLAIMED)"/g)).toHaveLength(2);
});

test("lists an agent that was left running, and frees its lane when it is stopped", async () => {
  await installCodex(FAMILY);
  const app = await openRuns();
  await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  // With this option the page asks before it closes, and the call doesn't wait for it to be gone.
  // The question can therefore be answered below.
  await app.page.close({ runBeforeUnload: true });
  const question = await app.otherPage("Agent runs still running");
  await clickToClose(question, "Keep them running and quit");
  await app.exited;
  const pictures = join(machine.home, "pictures-of-runs");
  // Starts the program once more in between, to take pictures of the board. The checks after it
  // show that this run left the agent and its entry alone.
  const capture = machine.launch([], { CV_CAPTURE_BOARD: board, CV_CAPTURE_OUT: pictures });
  // The second argument is the message for a failure, so the program's output is shown if the exit
  // code isn't 0.
  expect(await capture.exited, capture.output()).toBe(0);

  // Replaces the script for the next start only; the old processes go on. The word "again" then
  // proves that the new run is the one on the page.
  await installCodex("echo again; exec sleep 602");
  const { page } = await openRuns();
  await expectStillRunning(page);
  await press(page, "Stop it");
  await page.getByText("The agent was stopped. Its task can run now.").waitFor();
  expect((await machine.processes()).join()).not.toMatch(/sleep|bin\/codex/);
  const panel = panelOf(page, "TASK-0001");
  await panel.getByText("Stopped", { exact: true }).waitFor();
  await page.getByText(/from a previous session/).waitFor({ state: "detached" });
  // Task and agent are still chosen in the form from expectStillRunning, where the same button was
  // refused.
  await press(page, "1. Prepare handoff");
  await press(page, "2. Run agent");
  await panel.getByText("again").waitFor();
  await press(page, "Stop");
  // The panel already shows "Stopped" for the earlier run. Waiting for the second one avoids
  // passing too early.
  await panel.getByText("Stopped", { exact: true }).nth(1).waitFor();
});

test("quits without a question when an ended agent has left a program, and lists that again", async () => {
  // The sleep runs in the background with its output sent away, so it doesn't hold the agent's
  // output open. The agent itself can return and end while the sleep goes on.
  await installCodex(`sleep 603 > /dev/null 2>&1 &\n${printReturn}`);
  const app = await openRuns();
  await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  const left = /The agent left a process behind that still runs: sleep/;
  await panelOf(app.page, "TASK-0001").getByText(left).waitFor();
  // No window is answered here. If the app asked a question, it would not exit and the test would
  // time out.
  await app.page.close({ runBeforeUnload: true });
  await app.exited;

  const { page } = await openRuns();
  // The leftover must be known to the new session, too, although its agent ended in the old one.
  await panelOf(page, "TASK-0001").getByText(left).waitFor();
  await press(page, "End it");
  await panelOf(page, "TASK-0001").getByText(left).waitFor({ state: "detached" });
  expect((await machine.processes()).join()).not.toContain("sleep");
});

test("runs a custom agent only with exactly the approved command", async () => {
  // Prints its first argument, which shows which command was really run.
  await machine.installProgram("vendor", 'echo "ran with $1"; exec sleep 600');
  const { page } = await openRuns(1);
  await press(page, "Start an agent");
  await page.getByText("Add your agent").click();
  await page.getByRole("textbox", { name: "Agent name" }).fill("Vendor");
  await chooseIn(page, "Connection", /^CLI adapter/);
  await page.getByRole("textbox", { name: "Executable on PATH" }).fill("vendor");
  await page.getByRole("textbox", { name: "Arguments (JSON array)" }).fill('["one", "{prompt}"]');
  await press(page, "Save agent");
  await page.getByText(/^Vendor saved\./).waitFor();

  await prepare(page, "TASK-0001", /^Vendor/);
  const run = page.getByRole("button", { name: "2. Run agent" });
  // A saved agent can't be run yet: its command has to be approved first.
  expect(await run.getAttribute("aria-disabled")).toBe("true");
  const agents = join(board, ".tavrin", "agents.json");
  // Changes the command in the file behind the page's back. The page still offers to approve
  // "one", and that approval must not cover "two".
  await writeFile(agents, (await readFile(agents, "utf8")).replace('"one"', '"two"'));
  await press(page, "Approve this run command");
  await page.getByLabel("Start an agent").getByText('"two"').waitFor();
  // The page may or may not have noticed the change before the first click.
  const approve = page.getByRole("button", { name: "Approve this run command" });
  // Clicks until the approval is shown. A click may fail because the button has just gone, so its
  // error is ignored and the text is checked again.
  await waitFor("the approval", async () => {
    if (await page.getByText("Exact command approved.").isVisible()) return true;
    await approve.click({ timeout: 1000 }).catch(() => {});
    return undefined;
  });
  await run.click();
  // The output comes from the changed argument: the command that ran is the one shown at the
  // approval.
  await panelOf(page, "TASK-0001").getByText("ran with two").waitFor();
  await press(page, "Stop");
  await panelOf(page, "TASK-0001").getByText("Stopped", { exact: true }).waitFor();
});

test("stops a batch at the first agent that can't start", async () => {
  await installCodex("exec sleep 600");
  const { page } = await openRuns(3);
  await page.getByText("Run independent tasks with your band").click();
  await chooseIn(page, "Agent for TASK-0001", "Codex");
  // No program of this name is installed, so the second of the three starts has to fail.
  await chooseIn(page, "Agent for TASK-0002", /^Kimi/);
  await chooseIn(page, "Agent for TASK-0003", "Codex");
  await press(page, "Run 3 selected tasks");
  const notes = page.locator(".batch-tasks li");
  await notes
    .nth(0)
    .getByText(/^Supervisor recorded /)
    .waitFor();
  await notes
    .nth(1)
    .getByText(/^Ostrand can't run Kimi: kimi was not found on PATH/)
    .waitFor();
  // The failure must come before anything is recorded or copied for this agent: neither an entry
  // nor a worktree may exist.
  expect(await record()).not.toContain('"agentId":"kimi"');
  expect(existsSync(`${repository.top}-worktrees/kimi-TASK-0002`)).toBe(false);
  // The third task could have run, but the batch ends at the first failure and doesn't ask for it.
  await notes.nth(2).getByText("Not requested.").waitFor();
  await press(page, "Stop");
  await panelOf(page, "TASK-0001").getByText("Stopped", { exact: true }).waitFor();

  // Loads the page anew, so the second batch starts from a fresh form with just the two tasks not
  // yet run.
  await page.reload();
  await page.getByText("Run independent tasks with your band").click();
  for (const task of ["TASK-0002", "TASK-0003"]) {
    await chooseIn(page, `Agent for ${task}`, "Codex");
  }
  // Holds the checkout of the first task, so that the page is left while the batch is certainly
  // still busy.
  const checkout = await holdHook(repository, "post-checkout");
  await press(page, "Run 2 selected tasks");
  await checkout.begun();
  // Changing only the hash leads to another page without loading the app's window again.
  await page.evaluate(() => {
    location.hash = "#/";
  });
  await page.getByText("Every task on this board and where it stands.").waitFor();
  await checkout.goOn();
  // The first task was still being checked out when the page was left, so it doesn't count as
  // started, even though its checkout finishes afterwards.
  await page.getByText("The batch ended when its page was left: 0 of 2 tasks started.").waitFor();
});

test("shows on all pages that the usage limit was reached, and starts nothing more", async () => {
  // Reports 5,000 used tokens, above the ceiling of 4000 set below, and stays running so that the
  // page can show the warning beside it.
  await installCodex(`printf 'tokens used\\n5,000\\n'; exec sleep 600`);
  const app = await openRuns(1);
  const { page } = app;
  await app.ask("setBudgetCeiling", 4000);
  await app.ask("startAgentRun", await dispatchToCodex(app, board, repository));
  // The page was opened with one task, so the direct dispatch made the second, TASK-0002.
  await panelOf(page, "TASK-0002").getByText(/brake/).waitFor();
  await page.getByText(/A running agent \(Codex on TASK-0002\) reported usage that/).waitFor();
  await press(page, "Start an agent");
  await prepare(page, "TASK-0001", /^Codex/);
  await press(page, "2. Run agent");
  // The handoff could still be prepared; it is the start that is refused, with both the reported
  // usage and the ceiling in the message.
  await page.getByText(/^Ostrand didn't start Codex on TASK-0001: .*5000 tokens.*4000/).waitFor();
  await press(page, "Stop");
  await panelOf(page, "TASK-0002").getByText("Stopped", { exact: true }).waitFor();
  await app.ask("setBudgetCeiling", 0);
});

test("opens an agent's declaration from another page, but only once", async () => {
  const { page } = await openRuns();
  // pushState changes the address without telling the page, so the popstate event is sent by hand.
  // The state carries the agent whose declaration should open.
  await page.evaluate(() => {
    const state = { usr: { declareAgent: "Claude Code" }, key: "link", idx: 1 };
    history.pushState(state, "", "#/agents");
    dispatchEvent(new PopStateEvent("popstate", { state }));
  });
  const role = page.getByRole("textbox", { name: "Role" }).first();
  await role.fill("Auditor");
  await press(page, "Save");
  await page.getByText(/^Auditor · runs on Anthropic/).waitFor();
  expect(await record()).toContain('"type":"agent_config"');
  // The browser keeps the history state over a reload. The form would open a second time if the
  // page hadn't dropped the request.
  await page.reload();
  await page.getByText("Supervisor connected").waitFor();
  // count() doesn't wait, so it is asked only after the page has connected. On a page still
  // loading, 0 would prove nothing.
  expect(await page.getByText("Give an agent a task").count()).toBe(0);
});
