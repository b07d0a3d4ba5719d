/*
 * Drives the page at #/authority in the running app and compares what it shows with guard.json,
 * with the board's event record and with the answers of the hook program. The setup opens a
 * workshop, starts the app, creates one task and only then shows the page, leaving the board path
 * and the app in shared variables. The tests switch between acting as the operator in the page and
 * changing files behind its back. They wait for a message on the page before they read a file or
 * count elements, since neither of those waits by itself.
 */
import { appendFile, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { PROJECTS_KEY } from "../common/shell/pageValues.js";
import { builtProgram } from "../companions/testing/hookCalls.js";
import { runProgram } from "../main/platform/processes.js";
import { appendBoardEventLine } from "../main/record/appendEvent.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let app: RunningApp;

beforeEach(async () => {
  machine = await sharedMachine();
  ({ board } = await openWorkshop(["true"], {}, machine));
  app = await machine.running();
  await createTask(app, board, "claude");
  await openOnBoard(app, board, { address: "#/authority" });
});

/**
 * A function and not a constant, because the board path is only assigned in the setup before each
 * test.
 */
const guardFile = () => join(board, ".tavrin", "guard.json");
const guardJson = async () => JSON.parse(await readFile(guardFile(), "utf8"));

test("relaxes a rule from the guard's list of refusals, but never overwrites a file changed by hand", async () => {
  const { page } = app;
  const rules = page.getByRole("region", { name: "Guard rules" });
  // The text is itself a check: it is found only while none of the 26 rules differs from its
  // shipped setting.
  await rules.getByText("Every rule (26): all as shipped").click();
  const reset = rules.getByRole("group", { name: "git reset --hard" });
  await reset.getByRole("button", { name: "Refuse" }).click();
  // The message marks the end of saving. Reading guard.json straight after the click could still
  // find the old content.
  await rules.getByText("Saved: git reset --hard is refused.").waitFor();
  expect(await guardJson()).toMatchObject({ decisions: { "git.reset_hard": "deny" } });
  // The pressed button must still have the focus after saving, so that someone at the keyboard
  // doesn't lose their place.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Refuse");

  // Records a refusal as an entry of its own, without running a command. Its rule is the one just
  // set to "deny", so the buttons beside the entry act on a decision that is already in
  // guard.json.
  await appendBoardEventLine(board, {
    id: "guard-1",
    type: "guard",
    decision: "deny",
    rule: "git.reset_hard",
    title: "git reset --hard",
    toolName: "Bash",
    at: new Date().toISOString(),
  });
  // The app reads the board at once when this folder changes. For a change to the record alone,
  // that could take half a minute.
  await writeFile(join(board, "handoffs", "a.md"), "");
  const activity = page.getByRole("region", { name: "Command guard activity" });
  // Playwright refuses to act on a locator that matches several elements, so the steps below also
  // require that exactly one refusal is listed.
  const refusal = activity.getByRole("listitem");
  await refusal.getByText("Denied").waitFor();
  await refusal.getByRole("button", { name: "Ask me instead" }).click();
  await refusal.getByText(/The change is on the board's record \(entry 3\)/).waitFor();

  // The window keeps the focus, so the page doesn't notice this change made by hand.
  const byHand = { decisions: { "git.clean": "deny" } };
  // Replaces the whole file, so the decision saved from the page is gone from the disk while the
  // page still holds what it read earlier.
  await writeFile(guardFile(), JSON.stringify(byHand));
  await refusal.getByRole("button", { name: "Allow this kind" }).focus();
  // The key is pressed and not released. Playwright marks a further press of the same key as a
  // repeat, which is how the second one below plays a held-down key.
  await page.keyboard.down("Enter");
  await refusal.getByText("That kind of command then runs without a stop").waitFor();
  // A held-down key repeats, and must not answer the question.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  // The button can be clicked only if the question is still open, so this also shows that the
  // repeated key didn't answer it.
  await refusal.getByRole("button", { name: "Turn it off" }).click();
  await refusal.getByText("guard.json changed after this page read it").waitFor();
  // Compares the whole content, unlike the looser match above. Neither the rejected change nor the
  // earlier decision about git.reset_hard may have been merged into the file.
  expect(await guardJson()).toEqual(byHand);
  // The page has now taken over the file changed by hand. Only git.clean differs in it, hence 1;
  // the earlier change to git reset --hard no longer counts.
  await rules.getByText("Every rule (26): 1 not as shipped").waitFor();

  // Even far down the list, the result of a change is visible.
  const power = rules.getByRole("group", { name: "shutdown / reboot" });
  await power.getByRole("button", { name: "Refuse" }).click();
  const saved = await rules.getByText("Saved: shutdown / reboot is refused.").boundingBox();
  // The position is measured from the top of the viewport, so a message scrolled out above would
  // have a negative y. Without a box the value is undefined, and that fails as well.
  expect(saved?.y).toBeGreaterThan(0);
});

test("lets a board make the guard milder once the operator agrees", async () => {
  const { page } = app;
  // Asks the built hook program in a process of its own, so the answer rests on what is stored and
  // not on the state of the page. Command and board are the same each time; only what was saved in
  // between can change the answer.
  const askGuard = async () => {
    const args = ["guard", "--check", "git push --force origin x", "--board", board];
    const { environment } = machine;
    return (await runProgram(builtProgram("corvane-hook"), args, { environment })).stdout.text;
  };
  await writeFile(guardFile(), JSON.stringify({ disabled: ["git.push_force"] }));
  // Opens the page again after the file was written, so that it starts from the new content.
  await openOnBoard(app, board, { address: "#/authority" });
  const question = page
    .getByRole("status")
    .filter({ hasText: "This board makes the guard milder" });
  await question.getByText("git push --force: Off").waitFor();
  // Until the operator agrees, the board's own file isn't enough to switch the rule off: the hook
  // answers with a question instead of letting the command through.
  expect(await askGuard()).toMatch(/^ASK: .*confirm it in Ostrand, under Approvals/);
  await question.getByRole("button", { name: "Yes, it may" }).click();
  await page.getByText("Saved: git push --force is off.").waitFor();
  // The count doesn't wait. It is reliable here because the message about saving has already
  // appeared.
  expect(await question.count()).toBe(0);
  expect(await askGuard()).toMatch(/^allowed/);
});

/** Files a disagreement between Claude and Codex. */
async function fileDispute(page: Page, taskId: string, question: string): Promise<void> {
  // Both positions have the same label, so they are told apart by their order: the first is
  // Claude's and the last is Codex's.
  await page.getByLabel("Task id").fill(taskId);
  await page.getByLabel("Question").fill(question);
  await page.getByLabel("Position").first().fill("Redirect.\nWith a signed link.");
  // The tags in this position are expected back as plain characters in the verdict "codex wins",
  // so the page must show positions as text and not as markup.
  await page.getByLabel("Position").last().fill("Serve <b>the file</b>.");
  // Doesn't wait for the dispute to be listed, because one test expects the filing to fail.
  // Callers wait for whatever result they expect.
  await page.getByRole("button", { name: "File dispute" }).click();
}

test("lets the operator decide a dispute that no rule settles, and files nothing twice", async () => {
  const question = "Should old links redirect?";
  let { page } = app;
  // Built from the current page at each call, because the variable gets another page after the
  // restart.
  const disputes = () => page.locator("article");
  await fileDispute(page, "task-0001", question);
  await disputes().getByRole("button", { name: "Resolve via cascade" }).click();
  await disputes().getByText("Operator decision required (cascade exhausted)").waitFor();
  await disputes().getByLabel("Your ruling").fill("Redirect them.");
  await disputes().getByRole("button", { name: "Settle by this ruling" }).click();
  await disputes().getByText("Operator override: Redirect them.").waitFor();

  // The wording differs from the first question only in its capital letter and question mark. The
  // ruling given for the first dispute must therefore settle this one too, without asking the
  // operator.
  await fileDispute(page, "TASK-0002", "should old links redirect");
  // The newest dispute stands first in the list, so first() is the one just filed and last() is
  // the oldest.
  await disputes().first().getByRole("button", { name: "Resolve via cascade" }).click();
  const settled = page.getByText("Operator override: Redirect them.");
  // One ruling was typed and the other was taken over by the cascade, which makes 2. The poll is
  // needed because a plain count would be taken before the second one is shown.
  await expect.poll(() => settled.count()).toBe(2);

  // A ruling can be corrected. Then the other dispute about the question can be settled again.
  await disputes().first().getByText("Rule on it yourself").click();
  await disputes().first().getByLabel("Your ruling").fill("Redirect them for good.");
  await disputes().first().getByRole("button", { name: "Settle by this ruling" }).click();
  await page.getByText("Operator override: Redirect them for good.").waitFor();
  // The oldest dispute still shows the former ruling. Running the cascade again must pick up the
  // corrected text, so that both disputes show it.
  await disputes().last().getByRole("button", { name: "Resolve via cascade" }).click();
  const corrected = page.getByText("Operator override: Redirect them for good.");
  await expect.poll(() => corrected.count()).toBe(2);

  // The same question for another task counts as a new one. The operator can also overrule a rule's
  // verdict.
  await fileDispute(page, "TASK-0002", "Should old links of partners redirect?");
  await disputes().first().getByRole("button", { name: "Resolve via cascade" }).click();
  await disputes().first().getByText("Operator decision required (cascade exhausted)").waitFor();
  await mkdir(join(board, "canon"));
  // Gives the cascade a text to decide by. The next question is about serving files, and the text
  // agrees with the second position, so a verdict comes without the operator.
  await writeFile(join(board, "canon", "files.md"), "## Serving files\n\nServe the file itself.\n");
  await fileDispute(page, "TASK-0002", "How is the file served?");
  await disputes().first().getByRole("button", { name: "Resolve via cascade" }).click();
  await disputes().first().getByText("codex wins: Serve <b>the file</b>.").waitFor();
  await disputes().first().getByText("Rule on it yourself").click();
  await disputes().first().getByLabel("Your ruling").fill("By a signed link.");
  await disputes().first().getByRole("button", { name: "Settle by this ruling" }).click();
  await disputes().first().getByText("Operator override: By a signed link.").waitFor();
  await app.quit();

  // Starts the app anew on the same board. Locators of the closed page are of no use now, so both
  // the page and the locator are made again, and the two rulings must come from what was stored.
  app = await machine.running();
  await openOnBoard(app, board, { address: "#/authority" });
  ({ page } = app);
  const kept = page.getByText("Operator override: Redirect them for good.");
  await expect.poll(() => kept.count()).toBe(2);
});

test("accuses no ruling after a crash, and files the dispute typed meanwhile once the record is repaired", async () => {
  const { page } = app;
  // A project tied to the first task. The export at the end of the test asks for it by this id.
  const project = { id: "p-1", title: "Links", taskId: "TASK-0001", workflow: "build", chat: [] };
  await openOnBoard(app, board, {
    address: "#/authority",
    stored: { [`${PROJECTS_KEY}/p-1`]: JSON.stringify(project) },
  });
  await fileDispute(page, "TASK-0001", "Should old links redirect?");
  // Picks a dispute by a part of its question, since two of them are listed later on.
  const dispute = (question: string) => page.locator("article").filter({ hasText: question });
  await dispute("old links").getByRole("button", { name: "Resolve via cascade" }).click();
  await dispute("old links")
    .getByText(/^Operator decision required/)
    .waitFor();
  const log = join(board, ".tavrin", "events.jsonl");
  // Half an entry, with neither a closing quote nor a line end, as a crash in the middle of a
  // write leaves it.
  await appendFile(log, '{"id":"half');
  await page.getByRole("button", { name: "Refresh" }).click();
  const note = page.getByText("nothing can be settled before it is repaired");
  await note.waitFor();
  // While the record can't be read, the page must neither claim that something is missing from it
  // nor offer to settle anything. Both counts are taken after the note has appeared; before that,
  // they could be zero too early.
  expect(await page.getByText(/not on the record/i).count()).toBe(0);
  expect(await page.getByRole("button", { name: "Resolve via cascade" }).count()).toBe(0);

  await fileDispute(page, "TASK-0001", "Which runner should it use?");
  await page.locator("form").getByRole("alert").waitFor();
  // The failed filing must leave the typed text in the form, because it is sent again below
  // without being filled in a second time.
  expect(await page.getByLabel("Question").inputValue()).toBe("Which runner should it use?");
  expect(await dispute("Which runner").count()).toBe(0);
  await page.getByRole("button", { name: "Repair" }).click();
  await note.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "File dispute" }).click();
  await dispute("Which runner").getByRole("button", { name: "Resolve via cascade" }).click();
  await dispute("Which runner")
    .getByText(/^Operator decision required/)
    .waitFor();
  const pack = await app.ask("evidenceExport", {
    ...{ projectId: "p-1", projectName: "Links", projectKind: "build", boardFolderPath: board },
  });
  // Two disputes were filed and each went through the cascade once: 2 + 2 = 4. The attempt made
  // while the record was damaged must not add to that.
  expect(pack).toMatchObject({ ok: true, authorityEventCount: 4 });
});
