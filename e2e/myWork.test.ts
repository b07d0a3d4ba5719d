/*
 * Drives the running app through the life of a task, from creating it through an agent's run,
 * checks and verdict to the merge, and looks at both the page and the git repository. The agents
 * are small shell programs which a test installs under an agent's name, so each test decides what
 * a run prints, commits or leaves behind. A setup step gives every test a machine, a board and a
 * repository in shared variables, and the helpers read these when called. A test therefore
 * installs its agent before the run that needs it, opens the board, walks the steps and waits for
 * the text that proves each one.
 */
import { execSync } from "node:child_process";
import { existsSync } from "node:fs";
import { appendFile, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { repositoryAt, type TestRepository } from "../main/repository/testing/testRepository.js";
import {
  choose,
  clickToClose,
  type Machine,
  openOnBoard,
  type RunningApp,
  sharedMachine,
  waitFor,
} from "./machine.js";
import {
  createTask,
  dispatchTo,
  dispatchToCodex,
  installSorter,
  isOnTop,
  openListWorkshop,
  openTask,
  openTaskForm,
  openWorkshop,
  pressKey,
  pressNext,
  printReturn,
  waitForNext,
} from "./workshop.js";

/**
 * These three are filled again before every test, and the helpers below read them at the moment of
 * the call. A test may replace board and repository, as the one about the missing .env does, and
 * startOnBoard then opens the replacements.
 */
let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  // The parentheses are needed: a statement that starts with a brace would be parsed as a block,
  // not as an assignment to the existing variables.
  ({ board, repository } = await openListWorkshop(machine));
});

/**
 * Replaces what the named agent does from its next run on, so a test can call it again between two
 * runs to get another result. The verdict turns up twice: quoted in the drawer, and in the
 * committed list. "First round." gives the line "sorted: First round." in list.txt.
 */
const agentReturns = (state: string, verdict: string, agent = "codex") =>
  installSorter(machine, agent, { state, verdict });

/** `prepare` writes to the board before it is opened. */
async function startOnBoard(
  prepare: (app: RunningApp) => Promise<unknown> = async () => {},
): Promise<RunningApp> {
  const app = await machine.running();
  await prepare(app);
  // The repository's path is handed over as a stored setting, so no test has to pick the folder on
  // the page first.
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  return app;
}

/** Opens the drawer of a new task, and runs its agent from there, with the keyboard alone. */
async function runInDrawer() {
  // Nothing here waits for the agent to return. The caller gets the drawer back after the run
  // button was pressed, and has to wait for a text of the return before it judges anything.
  const app = await startOnBoard((begun) => createTask(begun, board, "codex"));
  const { page } = app;
  // Locators are looked up anew at each use, so the returned row and drawer still work after a
  // test has closed the drawer and opened it again. Several buttons can begin with the task's
  // title; the last one in the page is taken.
  const row = page.getByRole("button", { name: /^Sort the list/ }).last();
  await row.press("Enter");
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  const press = (name: string | RegExp) => pressKey(drawer, name);
  await press(/^Start this task/);
  await press(/^Run Codex now/);
  return { app, page, row, drawer, press };
}

test("takes a task from its creation to the merge in one drawer, with eight clicks", async () => {
  await agentReturns("REVIEW_READY", "The list is in order.");
  const app = await startOnBoard();
  const { page } = app;

  await openTaskForm(page);
  await page.keyboard.type("Sort the list");
  // The title has the focus first, and Tab leads to the objective, so both fields are filled
  // without being looked up.
  await page.keyboard.press("Tab");
  await page.keyboard.type("Put the list in order.");
  await page.getByRole("button", { name: "Create task" }).focus();
  await pressNext(page, "Create task");
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  await drawer.waitFor();
  await pressNext(page, /^Start this task/);
  await drawer.getByText(/^Started — /).waitFor();
  const said = drawer.getByRole("status");
  // The wait has to come before the count: count() doesn't wait, so a zero could otherwise just
  // mean that the step isn't drawn yet. Together the two lines prove that the text is in the
  // drawer but isn't announced in the status.
  await drawer.getByText("Run committed checks").waitFor();
  expect(await said.getByText("Run committed checks").count()).toBe(0);
  await pressNext(page, /^Run Codex now/);
  await drawer.getByText("“The list is in order.”").waitFor();
  await pressNext(page, "Run checks");
  // The focus moves on, so a screen reader learns of it only here.
  await said.getByText("1 check passed against the dispatch pin.").waitFor();
  // The agent's words must outlast the checks, as they are what the operator judges next, while
  // the plain "Returned" entry must not stand beside them.
  await drawer.getByText("“The list is in order.”").waitFor();
  expect(await drawer.getByText(/^Returned — /).count()).toBe(0);
  await pressNext(page, "Accept");
  await pressNext(page, "Land this lane…");
  await drawer.getByText(/^Accepted\. The task is AUDITED/).waitFor();
  await said.getByText(/^Merge cv\/codex/).waitFor();
  await pressNext(page, "Merge now");
  await said.getByText(/^Landed cv\/codex/).waitFor();
  // Once merged, the note that the work is accepted has to go, and so does HOLD. The state
  // "hidden" is also met by a button that no longer exists.
  await drawer.getByText(/^Accepted\. The task is AUDITED/).waitFor({ state: "detached" });
  await drawer.getByRole("button", { name: "HOLD" }).waitFor({ state: "hidden" });
  // Keys still scroll it, and a screen reader says its name in place of all that it holds.
  const body = drawer.getByRole("region", { name: "Sort the list" });
  // Both conditions must hold for the same element: the region with the task's name is itself what
  // has the focus, not something inside it.
  await body.and(page.locator(":focus")).waitFor();
  // Reads the file from the commit and not from the folder, so this passes only if the work really
  // arrived on the checked-out branch.
  expect(repository.git("show", "HEAD:list.txt")).toMatch(/^sorted/);
  await app.quit();

  // A second start of the app shows that the landing was recorded on disk and wasn't just known to
  // the first process.
  const next = await machine.running();
  await openTask(next.page);
  await next.page.getByText(/^Landed — /).waitFor();
});

test("shows how to commit what git refused to the agent, and leads from there to the merge", async () => {
  // This agent changes the list without committing it. The forty lines of seq come after git's
  // message, so the message is no longer near the end of the output when the drawer has to act on
  // it.
  await machine.installProgram(
    "codex",
    `echo sorted > list.txt; echo "fatal: unable to auto-detect email address"; seq 40; ${printReturn}`,
  );
  const { page, drawer } = await runInDrawer();
  const remedy = drawer.getByText(/Commit it yourself and then run the checks/);
  // The s flag lets the dot match line breaks, because the shown commands may span several lines.
  const commands = drawer.getByText(/^git -C .* commit -m/s);
  // Used before and after the checks, since the result of the checks takes up room in the drawer
  // too and must not push the remedy out of sight.
  const expectInSight = async () => {
    for (const part of [remedy, commands]) expect(await part.evaluate(isOnTop)).toBe(true);
  };
  await drawer.getByText("Show the changes").waitFor();
  await expectInSight();
  await pressNext(page, "Run checks");
  // The focus stays on the button, so a screen reader learns of it only here.
  const said = drawer.getByRole("status").filter({ hasText: "1 check passed · with a caveat" });
  await said.waitFor();
  await expectInSight();
  // An agent's copy lies beside the repository, in a folder named after the agent and the task.
  // Committing there does by hand what the remedy asks of the operator.
  const copy = repositoryAt(join(`${repository.top}-worktrees`, "codex-TASK-0001"));
  copy.commit({});
  // The checks have to run again, because the first result belongs to the state before this
  // commit.
  for (const step of ["Run checks", "Accept", "Land this lane…", "Merge now"]) {
    await pressNext(page, step);
  }
  await drawer.getByText(/^Landed cv\/codex/).waitFor();
});

test("shows above the verdict which file a failed check may lack, and how to bring it", async () => {
  const files = { ".gitignore": ".env\n", "list.txt": "unsorted\n" };
  // The check passes if .env contains "sorted". The file is ignored by git and is written just to
  // the main folder, so the agent's copy doesn't get it and the check fails there. With -q and -s
  // grep prints nothing about it, so the check's own output gives no clue.
  ({ board, repository } = await openWorkshop(["grep", "-qs", "sorted", ".env"], files, machine));
  repository.write({ ".env": "LIST=sorted\n" });
  await agentReturns("REVIEW_READY", "The list is in order.");
  const { page, drawer } = await runInDrawer();
  await page.setViewportSize({ width: 1366, height: 768 });
  await pressNext(page, "Run checks");
  await waitForNext(page, "Request changes");
  const hint = drawer.getByText(/^This copy lacks \.env, because git ignores it\./);
  const inOrder = ["Run checks", "copy command", "Accept", "Request changes"];
  // An exact name is needed, because a plain string also matches longer names, such as "Accept
  // with recorded override".
  const buttons = inOrder.map((name) => drawer.getByRole("button", { name, exact: true }));
  for (const part of [hint, ...buttons]) expect(await part.evaluate(isOnTop)).toBe(true);
  const tops = await Promise.all(buttons.map(async (button) => (await button.boundingBox())?.y));
  // toSorted returns a new array, so the measured order is compared with the ascending one. Tops
  // of 500, 540, 600 and 600 pass, as buttons may share a line; 500, 610, 600 and 600 would fail.
  expect(tops).toEqual(tops.toSorted((a = 0, b = 0) => a - b));
  // Takes the command from between the curly quotes of the hint, just as a reader would copy it.
  // The first element of the match is the whole text and is skipped.
  const [, command = ""] =
    /run “(.+)” and check again/.exec((await hint.textContent()) ?? "") ?? [];
  // Run from the root folder, the command works only if it names its files by full paths, so the
  // operator may paste it into any terminal.
  execSync(command, { cwd: "/" });
  await pressKey(drawer, "Run checks");
  await waitForNext(page, "Accept");
  expect(await hint.count()).toBe(0);
});

test("names and focuses each step of a task with many problems", async () => {
  // Commits, then prints the signal block. The task's id comes from the folder name, so
  // codex-TASK-0001 gives TASK-0001, and the verdict quotes the list, as in "It is wrong". The
  // doubled backslashes leave \n for printf to turn into line breaks, and the single quotes keep
  // the shell from running what stands between the backticks.
  const returns = `git commit -qam Sort
printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=%s\\nstate=RETURNED\\nverdict=It is %s\\n\`\`\`\\n' "$(basename "$PWD" | grep -o 'TASK-.*')" "$(cat list.txt)"`;
  // Alternates between two results: a list without "wrong" becomes "wrong", and the next run makes
  // it "sorted". The first return therefore fails the check and the second one passes it, with the
  // same program.
  const sort = `grep -q wrong list.txt && echo sorted > list.txt || echo wrong > list.txt\n${returns}`;
  // Holds the run until the file "go" appears in the agent's home, so the test can look at the
  // working state for as long as it needs and then end it.
  const slowSort = `until [ -e ~/go ]; do sleep 0.1; done\n${sort}`;
  await machine.installProgram("codex", sort);
  const { page, row, drawer, press } = await runInDrawer();
  const stands = (text: string | RegExp) => drawer.getByText(text).waitFor();
  await stands("but nothing has been verified yet.");
  await pressNext(page, "Run checks");
  await stands("but 1 of 1 checks failed.");
  await pressNext(page, "Request changes");
  await page.keyboard.insertText("It isn't sorted.");
  await press("Request changes");
  // Sending work back must not start a run by itself. The drawer says so, and the note has to go
  // as soon as a run does begin.
  await stands("You sent this back — its agent hasn’t run again yet.");
  await stands(/No run was started/);
  await machine.installProgram("codex", slowSort);
  await pressNext(page, /^Run Codex now/);
  await stands("An agent is working on this right now.");
  await drawer.getByText(/No run was started/).waitFor({ state: "detached" });
  await writeFile(join(machine.home, "go"), "");
  // The earlier result belongs to the first commit. The second run has committed since, so it must
  // not count for the new work.
  await stands("but its checks ran on older work.");

  await page.setViewportSize({ width: 900, height: 700 });
  await page.keyboard.press("Escape");
  await row.press("Enter");
  await drawer.getByText("More — Hold").click();
  const verdict = drawer.getByRole("button", { name: "Accept", exact: true });
  // A button that isn't drawn has no box, and y then becomes 0, which fails the range below. In a
  // window 700 pixels high, the top of Accept has to lie between 150 and 600, even with the
  // further actions unfolded.
  const { y = 0 } = (await verdict.boundingBox()) ?? {};
  expect(y > 150 && y < 600).toBe(true);
  await press("HOLD");
  await page.keyboard.insertText("Lunch.");
  await pressKey(page.getByRole("dialog", { name: /HOLD/ }), /^Record HOLD/);
  await stands("You put this on hold — it goes on once you release it.");
  expect(await drawer.getByText("No return to adjudicate").count()).toBe(0);
  await pressNext(page, "RELEASE");
  await page.keyboard.insertText("Back.");
  await pressKey(page.getByRole("dialog", { name: /^Release/ }), /^Record RELEASE/);
  await pressNext(page, "Run checks");
  await stands(", and its checks passed.");
  await waitForNext(page, "Accept");
  // Its agent tidies up in its own terminal, and the page doesn't know of it yet.
  const copy = repositoryAt(join(`${repository.top}-worktrees`, "codex-TASK-0001"));
  copy.commit({ "notes.txt": "tidy\n" });
  // The focus is still on Accept, offered for the state before the commit just made. Pressing it
  // has to be refused and lead back to the checks, or work that nobody checked would be accepted.
  await page.keyboard.press("Enter");
  await drawer.getByText(/^Not verified: the lane advanced/).waitFor();
  await waitForNext(page, "Run checks");
  // Scrolls to the top because the next step has to stay visible wherever the reader is in the
  // text. The Enter that follows then presses this very button.
  await page.locator(".task-drawer .body").evaluate((body) => body.scrollTo(0, 0));
  expect(await page.locator(":focus").evaluate(isOnTop)).toBe(true);
  await page.keyboard.press("Enter");
  await pressNext(page, "Accept");
  expect(await drawer.getByText(/^Not verified/).count()).toBe(0);

  // With this setting a plain git merge refuses anything but a fast-forward. The next commit makes
  // the branches diverge and changes the very file that the agent changed, so the landing meets a
  // conflict.
  repository.git("config", "merge.ff", "only");
  repository.commit({ "list.txt": "mine\n" });
  await pressNext(page, "Land this lane…");
  await pressNext(page, "Merge now");
  await drawer.getByText("changed the same lines; send it back to have them merged").waitFor();
  await pressNext(page, "Request changes");
  // Nothing is typed between these two presses, unlike in the first round, so the request has to
  // be sendable with what the form already holds.
  await press("Request changes");
  await stands("You sent this back — its agent hasn’t run again yet.");

  // It merges as its instructions say and returns with the same words as before, and nothing is left
  // of the conflict.
  const merge = `$(grep -om1 'git merge [^\`]*' "${board}/handoffs/FOR-CODEX-NOW.md")`;
  await machine.installProgram("codex", `${merge}\necho sorted > list.txt\n${returns}`);
  await pressNext(page, /^Run Codex now/);
  await pressNext(page, "Run checks");
  await pressNext(page, "Accept");
  await pressNext(page, "Land this lane…");
  await pressNext(page, "Merge now");
  await drawer.getByText(/^Landed cv\/codex/).waitFor();
});

test("runs a custom agent at the first attempt, and shows its name instead of its id", async () => {
  await agentReturns("REVIEW_READY", "Sorted by mine.", "mybot");
  const app = await startOnBoard();
  const { page } = app;
  const press = (name: string | RegExp) => page.getByRole("button", { name }).click();
  // Only the folder of its copy has it.
  const id = /(?<!-worktrees\/)custom-\w{8}-/;
  // Looks at the page as it is at that moment and doesn't wait, which is why it is called both
  // before the run and after the return.
  const expectNoId = async () => expect(await page.innerText("body")).not.toMatch(id);
  await openTaskForm(page);
  await page.keyboard.type("Sort the list");
  await page.getByRole("link", { name: "Add your agent" }).press("Enter");
  const name = page.getByRole("textbox", { name: "Agent name" });
  // Typing goes to whatever has the focus, so the test waits until the link has led to the name
  // field.
  await name.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("My bot");
  await choose(page.getByRole("combobox", { name: "Connection" }), /^CLI adapter/);
  await page.getByRole("textbox", { name: "Executable on PATH" }).fill("mybot");
  await press("Save agent");
  await page.getByText(/^My bot saved\./).waitFor();

  // What was typed there is still there.
  await openTaskForm(page);
  // Skips the title, which was typed before the detour to the agent's settings, and fills in just
  // the objective.
  await page.keyboard.press("Tab");
  await page.keyboard.type("Put the list in order.");
  await choose(page.getByRole("combobox", { name: "Which agent?" }), /^My bot/);
  await press("Create task");
  await press("Start this task → My bot");
  await expectNoId();
  await press(/^Run My bot now/);
  // A custom agent's command has to be approved before it runs. The approval leads straight into
  // the run, without a second press on the run button.
  await press("Approve this command and run it");
  await page.getByText("“Sorted by mine.”").waitFor();
  await page.getByText("My bot · review ready").waitFor();
  await expectNoId();
});

test("shows an agent that continued after quitting, and its end, the same way on all pages", async () => {
  // It also has to survive that nobody reads its output any more.
  await machine.installProgram(
    "codex",
    `while [ ! -e "${board}-go" ]; do yes line | head -c 100000; sleep 0.1; done; echo > "${board}-last"`,
  );
  const app = await startOnBoard();
  const { runId, taskId } = await app.ask(
    "startAgentRun",
    await dispatchToCodex(app, board, repository),
  );
  await app.page.keyboard.press("Control+q");
  // Asking to quit a second time must not get past the question, which still has to be answered.
  await app.page.keyboard.press("Control+q");
  const question = await app.otherPage("Agent runs still running");
  await question.getByText("1 agent run is still running.").waitFor();
  await question.getByText(`Codex on ${taskId} (running)`).waitFor();
  await clickToClose(question, "Cancel");
  const runs = await app.ask("listAgentRuns", board);
  // Cancel must leave the run alone: the app goes on, and so does the agent.
  expect(runs.find((run) => run.runId === runId)?.status).toBe("running");

  // Closing the window is the other way to quit and must ask the same question. Without
  // runBeforeUnload, Playwright would close the page without running its handlers for that.
  await app.page.close({ runBeforeUnload: true });
  const again = await app.otherPage("Agent runs still running");
  await clickToClose(again, "Keep them running and quit");
  // The first process must be gone before the next start, so that what follows is read from disk
  // by an app that didn't start this run.
  await app.exited;

  const { page } = await startOnBoard();
  expect(existsSync(join(machine.home, ".config", "Ostrand", "runs", runId, "task"))).toBe(true);
  const open = (place: string) =>
    page.evaluate((hash) => {
      location.hash = hash;
    }, place);
  const rail = page.getByRole("complementary").getByRole("region", { name: "Agent runs" });
  // Walks through the start page, the rail, the task, the working notes, the board and the agents
  // page, and expects the same state on each. It begins with the tally on the start page, so it
  // goes back there at the end for the next call.
  const expectEverywhere = async (state: string, tally: string, stands: RegExp, crew: string) => {
    await page.getByText(tally).waitFor();
    await rail.getByText(state).waitFor();
    await openTask(page);
    await page.getByText(stands).first().waitFor();
    await page.getByRole("button", { name: "Open the working notes →" }).click();
    await page.getByRole("button", { name: crew }).click();
    await page.getByTestId("crew-lane").getByText(state).waitFor();
    await open("#/board");
    await page.locator("[data-task=TASK-0001]").getByText(state).waitFor();
    await open("#/agents");
    await page.getByRole("article", { name: "Codex on TASK-0001" }).getByText(state).waitFor();
    await open("#/");
  };
  await expectEverywhere(
    "Still running from before",
    "Nothing needs you. 1 running.",
    /^An agent is still working on this/,
    "Waiting on agents",
  );
  // Lets the loop end. The file written after it proves that the agent outlived the app and
  // reached its end, yet the pages must not claim a success that no one observed.
  await writeFile(`${board}-go`, "");
  await waitFor("the agent's last file", () => existsSync(`${board}-last`) || undefined);
  await expectEverywhere(
    "Unknown after quit",
    "Fleet on task — 0 aligned · 1 unobserved",
    /^Ostrand closed while an agent was working on this\./,
    "No agent is working",
  );
  // The same action is available in the navigation rail, in the run's panel and on its task.
  await rail.getByRole("button", { name: "Run again" }).click();
  await rail.getByText("No return recorded").waitFor();
  await open("#/agents");
  const panels = page.getByRole("article", { name: "Codex on TASK-0001" });
  await panels.first().getByRole("button", { name: "Run again" }).click();
  // Counting starts at 0, so this waits for the third panel: the run from before the quit and the
  // two repeats. Of these, at most one may still offer to run again.
  await panels.nth(2).waitFor();
  await page.getByText("0 active").waitFor();
  expect(await panels.getByRole("button", { name: "Run again" }).count()).toBeLessThan(2);
});

test("shows the new text and changes after returned work was sent back", async () => {
  await agentReturns("REVIEW_READY", "First round.");
  const { page, drawer, press } = await runInDrawer();
  await drawer.getByText("“First round.”").waitFor();
  const changes = drawer.getByText("Show the changes");
  // Both arrive late and would shift what is below them, so they have to be there before the
  // position is measured.
  for (const late of [changes, drawer.getByText(/^Guard:/)]) await late.waitFor();
  await drawer.locator(".body").evaluate((body) => body.scrollBy(0, 20));
  const place = await changes.boundingBox();
  await changes.click();
  await drawer.getByText("+sorted: First round.").waitFor();
  // Boxes are measured from the window's edge. Equal ones mean that unfolding the changes moved
  // neither the heading nor the scroll position under the reader's pointer.
  expect(await changes.boundingBox()).toEqual(place);

  await agentReturns("REVIEW_READY", "Second round.");
  // Only the first of these clicks counts, and not what stands there afterwards.
  const requestChanges = drawer.getByRole("button", { name: "Request changes" });
  // The form that opens has a button of the same name, which could lie under the pointer. If the
  // second or third click reached it, the request would be sent before its reason is typed.
  await requestChanges.click({ clickCount: 3, delay: 30 });
  await page.keyboard.type("Sort it downwards.");
  await press("Request changes");
  await press(/^Run Codex now/);
  await drawer.getByText("“Second round.”").waitFor();
  await drawer.getByText("Show the changes").click();
  await drawer.getByText("+sorted: Second round.").waitFor();
  // Comes after the new changes are shown, so a zero here means that neither the old verdict nor
  // the old changes were kept.
  expect(await drawer.getByText("First round.").count()).toBe(0);
});

test("continues blocked and parked tasks from their drawer", async () => {
  await agentReturns("IN_PROGRESS", "Which way?");
  const { app, page, row, drawer, press } = await runInDrawer();
  await drawer.getByText("Codex returned this unfinished — it couldn’t go on.").waitFor();
  await drawer.getByText("“Which way?”").waitFor();
  await row.getByText("asks you").waitFor();

  await page.setViewportSize({ width: 1100, height: 700 });
  await page.keyboard.press("Escape");
  await row.press("Enter");
  const answer = drawer.getByLabel("Your answer to Codex");
  // The field has to have the focus and also carry the agent's question as its description, so a
  // screen reader reads out the question on arrival.
  await answer.and(page.locator("[aria-description='Which way?']:focus")).waitFor();
  await drawer.getByText(/^Same files: /).waitFor();
  // Checks the empty field first, since inserting "" changes nothing, and then the field with one
  // letter. Starting to type must not push the question or the field out of sight.
  for (const letter of ["", "D"]) {
    await page.keyboard.insertText(letter);
    for (const part of [drawer.getByText("“Which way?”"), answer]) {
      expect(await part.evaluate(isOnTop)).toBe(true);
    }
  }

  await agentReturns("REVIEW_READY", "Downwards it is.");
  // The sentence of 30 characters is repeated 40 times, which makes an answer of over 1,200
  // characters. After such a long text, the button for the next step still has to be in view.
  await answer.fill(`Downwards, from Z to A. ${"That is how the list is read. ".repeat(40)}`);
  await press("Answer");
  await row.getByText("to run").waitFor();
  const runAgain = drawer.getByRole("button", { name: "Run again" });
  await runAgain.and(page.locator(":focus")).waitFor();
  expect(await runAgain.evaluate(isOnTop)).toBe(true);
  await pressNext(page, "Run again");
  await drawer.getByText("“Downwards it is.”").waitFor();
  const [dispatch] = (await app.ask("readOpsSnapshot", board)).recentDispatches;
  const instructions = await readFile(dispatch?.inboxPath ?? "", "utf8");
  // The answer is of use only if it reaches the agent, so the instructions of the newest dispatch
  // are read from disk.
  expect(instructions).toContain("Downwards, from Z to A.");

  await page.keyboard.press("Escape");
  await drawer.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Park", exact: true }).press("Enter");
  // A parked task leaves the visible list, so its row has to be unfolded before it can be opened
  // again.
  await page.getByRole("button", { name: "show" }).click();
  await row.press("Enter");
  await drawer.getByText("Parked. Codex’s return waits for your review.").waitFor();
  await press("Un-park");
  await drawer.getByText("“Downwards it is.”").waitFor();
  await pressNext(page, "Run checks");
  await pressNext(page, "Accept");
  await drawer.getByText(/^Accepted\. The task is AUDITED/).waitFor();

  // The agent commits once more after its work was accepted.
  const [packet] = (await app.ask("scanBoardFolder", board)).packets;
  const [copy] = (await app.ask("readOpsSnapshot", board)).openLaneDispatches;
  repositoryAt(String(copy?.pin?.sandboxWorkspace)).commit({ "more.txt": "more\n" });
  // The commit changed just the agent's copy. The added line break changes the task's file on the
  // board as well, without altering what it says.
  await appendFile(packet?.path ?? "", "\n");
  await drawer.getByText(/^You accepted this — but its agent has worked on it since/).waitFor();
  await row.getByText("to check again").waitFor();
  await pressNext(page, "Run checks");
  await drawer.getByText(/^You accepted an earlier state of this\..*, and its checks/).waitFor();
  await drawer.getByText("more.txt").first().waitFor();
  await pressNext(page, "Accept");
  await row.getByText("to merge").waitFor();
  await pressNext(page, "Land this lane…");
});

test("leads to the merge where there are no checks, and says so beside the accept", async () => {
  repository.git("rm", "-rq", ".corvane");
  // The checks are part of the repository, so their removal has to be committed before the agent
  // is dispatched from it.
  repository.commit({});
  await agentReturns("REVIEW_READY", "The list is in order.");
  const { page, drawer } = await runInDrawer();
  await drawer.getByText("“The list is in order.”").waitFor();
  await waitForNext(page, "Accept");
  await drawer.getByRole("button", { name: "Set up checks" }).waitFor();
  expect(await drawer.getByRole("button", { name: "Run checks" }).count()).toBe(0);
  // With no checks to rely on, Accept asks for a reason instead of accepting at once, and the
  // typed text goes into that field.
  await page.keyboard.press("Enter");
  await page.keyboard.type("I have read it.");
  await pressKey(drawer, "Accept with recorded override");
  await drawer.getByText("Accepted with an override — no checks had run.").waitFor();
  await drawer.getByText(/^You accepted the work of Codex .* — no checks had run\.$/).waitFor();
  await pressNext(page, "Land this lane…");
  await pressNext(page, "Merge now");
  // The override given for the acceptance doesn't carry over to the merge, which needs one of its
  // own.
  await pressKey(drawer, "Merge with recorded override");
  await drawer.getByText(/^Landed cv\/codex/).waitFor();
});

test("accepts a report that its agent left in the copy, without another run", async () => {
  // Takes the place of a single line in the printed block and makes two of it: the state, and the
  // file that holds the report. The doubled backslash keeps \n as two characters, which the shell
  // program turns into the line break.
  const returns = "state=REVIEW_READY\\nreport=audit.md";
  await machine.installProgram(
    "codex",
    `echo "The README is wrong." > audit.md; ${printReturn.replace("state=RETURNED", returns)}`,
  );
  const { page, row, drawer, press } = await runInDrawer();
  await drawer.getByText("The README is wrong.").waitFor();
  await drawer.getByText("Only its report, audit.md, isn't committed").waitFor();
  await waitForNext(page, "Accept");
  // No checks have passed, so nothing urges him to accept it.
  expect(await drawer.locator(".button.primary").count()).toBe(0);
  await page.keyboard.press("Enter");
  await page.keyboard.type("That was the task.");
  await press("Accept with recorded override");
  // The report was never committed, so there is no change to merge and accepting it ends the task.
  // The report must stay readable, and the row must stay in the list.
  await drawer.getByText(/^Nothing to merge — only its report/).waitFor();
  await drawer.getByRole("button", { name: "HOLD" }).waitFor({ state: "hidden" });
  await drawer.getByText("The README is wrong.").waitFor();
  await page.getByText("Nothing needs you. 1 accepted with an override.").waitFor();
  expect(await drawer.getByTestId("lane-changes").count()).toBe(0);
  await row.waitFor();
});

test("shows in a small window what an agent printed, and the buttons with which it is judged", async () => {
  // The indexes run from 0 to 11, so "Module 11" is the last line printed. If it is in view
  // together with Accept, the newest output hasn't been pushed away by the commands for
  // committing.
  const findings = Array.from({ length: 12 }, (_, index) => `Module ${index} has no tests.`);
  const print = `echo "${findings.join("\n")}"`;
  // The review also shows the commands that commit its change.
  await machine.installProgram("codex", `${print}; echo sorted > list.txt; ${printReturn}`);
  const { page, drawer } = await runInDrawer();
  await page.setViewportSize({ width: 900, height: 700 });
  await drawer.getByText("Some changes in this copy aren't committed.").waitFor();
  await waitForNext(page, "Request changes");
  const accept = drawer.getByRole("button", { name: "Accept", exact: true });
  for (const shown of [drawer.getByText("Module 11 has no tests."), accept]) {
    expect(await shown.evaluate(isOnTop)).toBe(true);
  }
});

test("runs an agent again from the drawer while another one's return waits there", async () => {
  await agentReturns("REVIEW_READY", "Sorted upwards.");
  await agentReturns("REVIEW_READY", "Sorted by Claude.", "claude");
  const app = await startOnBoard(async (begun) => {
    // The first dispatch yields the task's id and file, and the second agent is dispatched with
    // them, so both returns belong to one task and appear in the same drawer.
    const run = await dispatchToCodex(begun, board, repository);
    await begun.ask("startAgentRun", run);
    const task = { boardFolderPath: board, taskId: run.taskId, filePath: run.packetPath };
    await begun.ask("startAgentRun", await dispatchTo("claude", begun, task, repository));
  });
  const { page } = app;
  await page
    .getByRole("button", { name: /^Sort the list/ })
    .last()
    .click();
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  const press = (name: string | RegExp) => drawer.getByRole("button", { name }).click();
  const returns = drawer.getByRole("group", { name: "Whose return" });
  const show = (agent: string) => returns.getByRole("button", { name: agent }).click();
  await show("Codex");
  await drawer.getByText("“Sorted upwards.”").waitFor();
  await press("Request changes");
  await page.keyboard.type("Downwards.");
  await press("Request changes");
  // Once one return is sent back, the drawer moves on by itself to the other one, which still
  // waits for a verdict.
  await drawer.getByText("“Sorted by Claude.”").waitFor();

  // The run is offered also to somebody who comes back later.
  await page.keyboard.press("Escape");
  await page
    .getByRole("button", { name: /^Sort the list/ })
    .last()
    .click();
  // Installed before the repeated run, so the drawer can be seen to replace this agent's old words
  // while the other agent's return stays as it was.
  await agentReturns("REVIEW_READY", "Sorted downwards.");
  await press(/^Run Codex now/);
  await show("Codex");
  await drawer.getByText("“Sorted downwards.”").waitFor();
  await show("Claude");
  await drawer.getByText("“Sorted by Claude.”").waitFor();
});

test("leads from an accepted review to the work itself, which can still be merged", async () => {
  await agentReturns("REVIEW_READY", "Sorted upwards.");
  // The reviewer just prints a return and changes nothing, so its verdict is quoted but there is
  // no work of its own to merge.
  await machine.installProgram("claude", printReturn);
  const app = await startOnBoard(async (begun) => {
    const work = await dispatchToCodex(begun, board, repository);
    const task = { boardFolderPath: board, taskId: work.taskId, filePath: work.packetPath };
    const review = await dispatchTo("claude", begun, task, repository);
    for (const run of [work, review]) await begun.ask("startAgentRun", run);
  });
  const { page } = app;
  await openTask(page);
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  const returns = drawer.getByRole("group", { name: "Whose return" });
  await returns.getByRole("button", { name: "Claude" }).click();
  await drawer.getByText("“Sorted”").waitFor();
  await pressKey(drawer, "Run checks");
  await pressNext(page, "Accept");
  // Accepting the review must not end the task: the drawer turns to the reviewed work, which still
  // needs its own checks and verdict.
  await drawer.getByText("“Sorted upwards.”").waitFor();
  await pressKey(drawer, "Run checks");
  for (const name of ["Accept", "Land this lane…", "Merge now"]) await pressNext(page, name);
  await drawer.getByText("The work of Codex was merged into your branch.").waitFor();
  // The exact text, with the first agent's verdict in it, shows whose work was merged.
  expect(repository.git("show", "HEAD:list.txt")).toBe("sorted: Sorted upwards.");
});

test("gives accepted work to another agent only after it is merged or sent back", async () => {
  await agentReturns("REVIEW_READY", "Sorted upwards.");
  const { page, row, drawer, press } = await runInDrawer();
  await pressNext(page, "Run checks");
  await drawer.getByText("1 check passed against the dispatch pin.").waitFor();
  await pressNext(page, "Accept");
  await drawer.getByText(/^Accepted\. The task is AUDITED/).waitFor();
  await page.keyboard.press("Escape");
  await row.press("Enter");
  await drawer.getByText(/^More — /).click();
  // Waits for the button in the given state and not merely for the button, so it also covers the
  // moment in which it changes from disabled to enabled.
  const reassign = (disabled: boolean) =>
    drawer.getByRole("button", { name: "REASSIGN", disabled }).waitFor();
  await reassign(true);
  await press("request changes");
  await page.keyboard.type("Downwards.");
  await press("Request changes");
  await drawer.getByText("You sent this back — its agent hasn’t run again yet.").waitFor();
  await reassign(false);
});

test("starts a returned task with the new agent after it was reassigned", async () => {
  await agentReturns("REVIEW_READY", "Sorted upwards.");
  const { page, row, drawer, press } = await runInDrawer();
  await drawer.getByText("“Sorted upwards.”").waitFor();

  await press("REASSIGN");
  const question = page.getByRole("dialog", { name: "Reassign this lane?" });
  await choose(question.getByRole("combobox"), /^Claude Code/);
  // Both messages share this ending, the warning before the reassignment and the note after it, so
  // the promise about the copy and its branch is the same in both.
  const left =
    "did stays in its copy, on the branch cv/codex/TASK-0001. The new agent’s instructions lead there";
  await question
    .getByText(`What Codex returned can’t be accepted afterwards. Whatever Codex ${left}`)
    .waitFor();
  await question.getByLabel("Typed operator reason").fill("Downwards was asked for.");
  await question.getByRole("button", { name: "Record REASSIGN" }).click();
  await drawer.getByText("Claude Code hasn’t started it yet").waitFor();
  await drawer.getByText(`Codex had this task before. Whatever it ${left}`).waitFor();

  // Plays the former agent, which still has its instructions and writes its signal into them after
  // the task was given away. It relies on that agent's inbox holding one file, as the first entry
  // is taken. The words must be shown, but marked as not counting.
  const returnLate = async (verdict: string) => {
    const inbox = join(board, "inbox", "codex");
    const [instructions = ""] = await readdir(inbox);
    const block = `\nTAVRIN_SIGNAL:\ntask=TASK-0001\nstate=RETURNED\nverdict=${verdict}\n`;
    await appendFile(join(inbox, instructions), block);
    await drawer.getByText(`so it doesn’t count: “${verdict}”`).waitFor();
    await row.getByText("Codex returned late").waitFor();
  };
  await returnLate("Upwards after all.");

  await agentReturns("REVIEW_READY", "Sorted downwards.", "claude");
  await press(/^Start this task/);
  await press(/^Run claude/i);
  await drawer.getByText("“Sorted downwards.”").waitFor();
  // The new agent's return replaces the note about the late one. The call below then brings a
  // second late return, which has to be mentioned without adding another Accept button.
  expect(await drawer.getByText("so it doesn’t count").count()).toBe(0);
  await returnLate("Upwards, I say.");
  expect(await drawer.getByRole("button", { name: "Accept", exact: true }).count()).toBe(1);
  await press("Open the working notes →");
  await page.getByText("All selected agents returned · 0/1 verified").first().waitFor();
});

test("a request that wasn't sent before a reassignment hides no start when the task comes back", async () => {
  await agentReturns("REVIEW_READY", "Sorted upwards.");
  const { page, drawer, press } = await runInDrawer();
  // Opens the form and leaves it unsent. The draft belongs to the first agent's return, so it must
  // not make the drawer treat the task as sent back once it is reassigned twice and comes back to
  // the same agent.
  await press("Request changes");
  await page.keyboard.type("Downwards.");
  for (const agent of ["Claude Code", "Codex"]) {
    await press("REASSIGN");
    const question = page.getByRole("dialog", { name: "Reassign this lane?" });
    await choose(question.getByRole("combobox"), new RegExp(`^${agent}`));
    await question.getByLabel("Typed operator reason").fill("Go on.");
    await question.getByRole("button", { name: "Record REASSIGN" }).click();
    await drawer.getByText(`${agent} hasn’t started it yet`).waitFor();
  }
  await drawer.getByRole("button", { name: /^Start this task → Codex/ }).waitFor();
});

test("changes the open task with the arrow keys, and returns to its row with Escape", async () => {
  const app = await startOnBoard(async (begun) => {
    await begun.ask("scanBoardFolder", board, { connect: true });
    for (const title of ["First", "Second"]) {
      const people = { owner: "codex", reviewer: "operator", governor: "operator" };
      const task = { title, objective: `${title}.`, ...people };
      await begun.ask("createTask", { folderPath: board, ...task });
    }
  });
  const { page } = app;
  // Gives the id of whatever has the focus, which for a task's row is "job-" and the task's id.
  const focusedRow = () => page.evaluate(() => document.activeElement?.id);
  const story = (title: string) => page.getByRole("dialog", { name: `Story for ${title}` });
  await page.locator("#job-TASK-0001").click();
  await story("First").waitFor();
  // Puts the focus back on the row while the drawer is open, so the arrow key moves through the
  // list and not within the drawer.
  await page.locator("#job-TASK-0001").focus();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await story("Second").waitFor();
  // Opening another task with Enter must leave the focus on its row, or the next arrow key would
  // no longer change the task.
  expect(await focusedRow()).toBe("job-TASK-0002");
  await page.keyboard.press("F6");
  expect(await story("Second").evaluate((panel) => panel.contains(document.activeElement))).toBe(
    true,
  );
  // F6 leads into the drawer and out again without closing it. Two more presses follow, and Escape
  // must still close the drawer after them.
  await page.keyboard.press("F6");
  expect(await story("Second").isVisible()).toBe(true);
  await page.keyboard.press("F6");
  await page.keyboard.press("F6");
  await page.keyboard.press("Escape");
  await story("Second").waitFor({ state: "detached" });
  // The focus may return shortly after the drawer has gone, so this asks repeatedly instead of
  // once.
  await waitFor("the focus on the row", async () => (await focusedRow()) === "job-TASK-0002");
});
