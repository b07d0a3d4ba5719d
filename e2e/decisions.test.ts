/*
 * Checks what becomes of the operator's standing rules: their order and number on the page, and
 * how the app holds them against what an agent returns. Rules are typed and read in the right
 * pane, by `addRules` and `rulesIn`, while the tests write criteria and returns straight into the
 * packet file. Each test gets a new workshop on the shared machine.
 */
import { appendFile, readFile } from "node:fs/promises";
import { beforeEach, expect, test } from "vitest";
import { type Machine, openOnBoard, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import { createTask, enterNotes, openWorkshop, type Workshop } from "./workshop.js";

let machine: Machine;
let workshop: Workshop;

beforeEach(async () => {
  machine = await sharedMachine();
  workshop = await openWorkshop(["true"], {}, machine);
});

const rulesIn = ({ page }: RunningApp) =>
  page.getByRole("complementary", { name: "Right pane" }).locator(".decision .quote");

async function openNotes(app: RunningApp): Promise<void> {
  await openOnBoard(app, workshop.board, { address: "#/ledger" });
  await enterNotes(app);
}

async function addRules({ page }: RunningApp, rules: readonly string[]): Promise<void> {
  const field = page
    .getByRole("complementary", { name: "Right pane" })
    .getByRole("textbox", { name: "Standing rule" });
  for (const rule of rules) {
    await field.fill(rule);
    await field.press("Enter");
  }
}

test("keeps the order of the operator's decisions when the page is opened again", async () => {
  const app = await machine.running();
  const { page } = app;
  const { filePath } = await createTask(app, workshop.board, "codex");
  const asked = Array.from({ length: 30 }, (_, at) => `- Criterion ${at}\n`).join("");
  await appendFile(filePath, `\n## Acceptance\n\n${asked}`);
  await openNotes(app);
  // `nth` counts from 0, so this waits until at least 25 rules from the packet are listed.
  await rulesIn(app).nth(24).waitFor();
  const own = Array.from({ length: 50 }, (_, at) => `Own rule ${at}`);
  await addRules(app, own);
  await page.getByText("Own rule 49").first().waitFor();
  // The newest rule stands first. The 50 own rules fill the whole list, so none of the criteria
  // may be left in it.
  const newestFirst = own.toReversed();
  for (let opening = 1; opening <= 10; opening += 1) {
    await page.keyboard.press("Control+1");
    await enterNotes(app);
    expect(await rulesIn(app).allTextContents()).toEqual(newestFirst);
  }

  const first = page.locator(".task-pane .decision").first();
  await first.getByRole("button", { name: "Lower priority" }).press("Enter");
  await page.keyboard.press("Enter");
  // The second Enter moves the same rule again, since the focus goes along with it: 49, 48, 47
  // becomes 48, 49, 47 and then 48, 47, 49.
  expect((await rulesIn(app).allTextContents()).slice(0, 3)).toEqual([
    "Own rule 48",
    "Own rule 47",
    "Own rule 49",
  ]);
  // A locator looks its element up on each use, so `first` is now "Own rule 48". Without it, 49
  // own rules and "Criterion 25" make 50 again.
  await first.getByRole("button", { name: "Remove" }).press("Enter");
  await first.getByRole("button", { name: "Remove this rule?" }).press("Enter");
  await page.reload();
  await rulesIn(app).filter({ hasText: "Criterion 25" }).waitFor();
  const kept = await rulesIn(app).allTextContents();
  expect(kept).toHaveLength(50);
  expect(kept).not.toContain("Own rule 48");
});

test("reminds an agent that goes against a decision once, and then tells the operator", async () => {
  let app = await machine.running();
  const task = await createTask(app, workshop.board, "codex");
  // Reads `app` when it is called, as `told` does too, so both use the new app after the restart.
  const dispatch = () =>
    app.ask("dispatchPacket", {
      ...task,
      agent: "Codex",
      sandboxRepoPath: workshop.repository.top,
    });
  await dispatch();
  await openNotes(app);
  const rule = "Don't do: send failed deliveries to a retry queue";
  await addRules(app, [rule]);

  const told = (label: string) =>
    app.page.getByRole("region", { name: "Task thread" }).getByText(label, { exact: true });
  // Plays the agent's part by appending a return to the packet, with a verdict that can go against
  // the rule.
  const returnWork = (verdict: string) =>
    appendFile(
      task.filePath,
      `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${task.taskId}\nagent=codex\nstate=RETURNED\nverdict=${verdict}\n\`\`\`\n`,
    );
  await returnWork("Sorted. I sent failed deliveries to a retry queue.");
  await told("Reminder queued").waitFor();
  await app.page.keyboard.press("Control+1");
  await enterNotes(app);
  await app.quit();
  app = await machine.running();
  await openNotes(app);
  // The reminder must outlast a restart without being given a second time, which the count further
  // down checks.
  await told("Reminder queued").waitFor();

  const { inboxPath } = await dispatch();
  const instructions = await readFile(inboxPath, "utf8");
  expect(instructions).toContain("## Reground Notes");
  expect(instructions).toContain(`“${rule}”`);
  // Has to be in place before the second return, or its notification would go out unrecorded.
  await app.page.evaluate(
    "Notification = function (title) { notices.push(title); }; notices = [];",
  );
  await returnWork("It still sends failed deliveries to a retry queue.");
  await told("Needs your review").waitFor();
  expect(await told("Reminder queued").count()).toBe(1);
  expect(await told("Needs your review").count()).toBe(1);
  // The expression stays undefined until a notice has come, which keeps `waitFor` asking.
  const notices = await waitFor("the notice", () =>
    app.page.evaluate<string[] | undefined>("notices.length > 0 ? notices : undefined"),
  );
  expect(notices).toEqual([`Codex may have gone against your decision again — ${task.taskId}`]);
});
