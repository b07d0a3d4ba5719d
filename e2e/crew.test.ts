/*
 * Plays the work of Codex and Claude on one task, from the launch to the merge and on after a
 * restart. Both agents are one script that `installAgents` puts under two names, which has to
 * happen before a launch. `openNotes` creates the task and selects the agents by rewriting the
 * stored project. The tests then work through the lane of each agent, and compare the page with
 * the packets, the snapshot and the repository. `machine`, `board` and `repository` are set again
 * before each test.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { PROJECTS_KEY } from "../common/shell/pageValues.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine } from "./machine.js";
import { createTask, enterNotes, holdHook, openListWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  ({ board, repository } = await openListWorkshop(machine));
});

/**
 * Replaces an agent. It writes into the packet immediately, works in its copy, and returns as its
 * instructions say, in their file and in the packet.
 */
const AGENT = `
import { execFileSync } from "node:child_process";
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
const words = process.argv.join(" ");
const [, instructions] = /handoff at (.+?) and/.exec(words);
const [, packet] = /packet at (.+?), not/.exec(words);
appendFileSync(packet, "\\nSomebody is at work.\\n");
const brief = readFileSync(instructions, "utf8");
writeFileSync("list.txt", "sorted by " + process.argv[2] + (brief.includes("Downwards.") ? ", downwards" : ""));
execFileSync("git", ["add", "--all"]);
execFileSync("git", ["commit", "--quiet", "--allow-empty", "--message", "Sort the list"]);
const contract = brief
  .slice(brief.lastIndexOf("TAVRIN_SIGNAL:"), brief.lastIndexOf("\\n\`\`\`"))
  .replace(/state=.*/, "state=REVIEW_READY")
  .replace(/verdict=.*/, "verdict=The list is sorted.")
  .replace(/report=.*/, "report=docs/report.md")
  .replace(/next=.*/, "next=operator verifies");
const block = "\\n## TAVRIN_SIGNAL\\n\\n\`\`\`text\\n" + contract + "\\n\`\`\`\\n";
for (const file of [instructions, packet]) appendFileSync(file, block);
console.log(block);
`;

/**
 * Both names lead to the same script. The wrapper puts the name before the app's arguments, so the
 * script finds it in `process.argv[2]` and writes, for example, "sorted by codex" into `list.txt`.
 * `process.execPath` runs it with the Node.js of the test.
 */
async function installAgents(): Promise<void> {
  const program = join(machine.home, "agent.mjs");
  await writeFile(program, AGENT);
  for (const name of ["codex", "claude"]) {
    await machine.installProgram(name, `exec "${process.execPath}" "${program}" ${name} "$@"`);
  }
}

/** Opens the working notes of a new task for these agents. */
async function openNotes(app: RunningApp, agents: readonly string[]): Promise<string> {
  const { page } = app;
  const { taskId } = await createTask(app, board, "codex");
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  await enterNotes(app);
  for (const [key, text] of await storedProjects(app)) {
    // `agents` comes after the spread, so it replaces any selection that the project was stored
    // with.
    const project = { ...JSON.parse(text), agents };
    await app.ask("savePageValue", { key, text: JSON.stringify(project) });
  }
  // The values were changed behind the open page, which has to load them anew.
  await page.reload();
  await page.getByLabel("Task thread").waitFor();
  return taskId;
}

async function storedProjects(app: RunningApp) {
  const { values } = await app.ask("loadPageValues");
  return values.filter(([key]) => key.startsWith(PROJECTS_KEY));
}

const lane = (page: Page, agent: string) =>
  page.locator(`[data-testid=crew-lane][data-agent=${agent}]`);

test("lets two agents work on one task in separate copies, and merges their work", async () => {
  await installAgents();
  const app = await machine.running();
  const { page } = app;
  const taskId = await openNotes(app, ["codex", "claude"]);
  await page.getByRole("textbox", { name: "Message" }).fill("Downwards.");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Ready to launch" }).click();
  await page.getByRole("button", { name: "Start local agents" }).click();
  for (const agent of ["codex", "claude"]) {
    await lane(page, agent).getByText("Result received — not checked yet").waitFor();
    // With only one return to send back, the button below would open its form.
    await lane(page, agent).getByRole("button", { name: "Request changes" }).waitFor();
  }
  await page.locator(".mission-status").getByText("All selected agents returned · 0/2").waitFor();
  const messages = await page.getByLabel("Messages").innerText();
  // With the `m` flag, `^` matches at the start of each line, so this counts the lines that report
  // a result of Codex. Without a match, `match` gives null and the assertion fails too.
  expect(messages.match(/^Codex · Result received/gm)).toHaveLength(1);
  const { packets } = await app.ask("scanBoardFolder", board);
  // Two agents share one task, so there is one packet. A second one would make the list longer and
  // fail the comparison, whatever its name.
  expect(packets.map(({ filename }) => filename.slice(0, taskId.length))).toEqual([taskId]);

  const thread = page.getByLabel("Messages");
  await thread.getByText("This makes a second task.").waitFor();
  // Whoever goes on pressing Enter changes nothing.
  await thread.getByRole("button", { name: "Relaunch agents" }).press("Enter");
  const question = page.getByRole("alertdialog", { name: "Make a second task?" });
  await question.getByText("A new task beside it goes to Codex and Claude").waitFor();
  await question.getByText(`The work on ${taskId} isn’t merged yet`).waitFor();
  await page.keyboard.press("Enter");
  await question.waitFor({ state: "hidden" });
  await thread.getByRole("button", { name: "Request changes" }).press("Enter");
  // Both agents have returned, so Enter opens no form and only moves the focus to a button in the
  // panel. `:focus` waits for that move.
  await page.locator(".task-panel button:focus").filter({ hasText: "Request changes" }).waitFor();

  const codex = lane(page, "codex");
  // `exact` matters for "Accept": a name otherwise matches as a part, so "Accepted" would fit as
  // well.
  const press = (name: string) => codex.getByRole("button", { name, exact: true }).click();
  await press("Run checks");
  await codex.getByText("Result received — checks passed").waitFor();
  await press("Accept");
  await codex.getByText(/^Accepted\. /).waitFor();
  // `count` doesn't wait. Before the acceptance has appeared, a count of 0 would prove nothing.
  expect(await codex.getByText(`The work on ${taskId} was accepted.`).count()).toBe(0);
  await lane(page, "claude").getByText(`${taskId} was accepted with the work of Codex.`).waitFor();
  expect(await page.getByText(/Run each lane’s committed checks/).count()).toBe(0);
  // Another window may still send Claude's work back. That says nothing about Codex's.
  await app.ask("appendPacketEvent", {
    ...{ boardFolderPath: board, taskId, filePath: packets[0]?.path ?? "", agentId: "claude" },
    ...{ action: "request_changes", state: "IN_PROGRESS", verdict: "More." },
    changeRequestReason: "Add a test.",
  });
  const { acceptedTasks } = await app.ask("readOpsSnapshot", board);
  // This compares the length of the list too: Claude's event must neither remove the acceptance of
  // Codex nor add another.
  expect(acceptedTasks).toMatchObject([{ taskId, agent: "codex" }]);
  await press("Land this lane…");
  await press("Merge now");
  await codex.getByText(/^Landed cv\/codex.* gate green$/).waitFor();
  // The script adds ", downwards" only if its instructions contain "Downwards.", so this also
  // shows that the message sent before the launch reached Codex.
  expect(repository.git("show", "HEAD:list.txt")).toBe("sorted by codex, downwards");

  // Taken before the page moves on, because the restarted app is led back to the same notes by
  // this hash.
  const address = new URL(page.url()).hash;
  await page.getByRole("button", { name: "My work" }).click();
  await page.getByText("Accepted").first().waitFor();
  await app.quit();

  const next = await machine.running();
  await next.page.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await next.page.getByText(/^1\/1 task accepted\./).waitFor();
  expect(await next.page.getByText(/amber notice/).count()).toBe(0);
  await next.page.getByRole("button", { name: "Accepted", exact: true }).click();
  await lane(next.page, "codex")
    .getByText(/^Landed — the work of Codex/)
    .waitFor();
});

test("continues an interrupted launch, and gets new work after sending it back", async () => {
  await installAgents();
  // Git runs this hook after a checkout. Holding it keeps the launch unfinished until `goOn`, so
  // the reload falls in the middle of it.
  const checkout = await holdHook(repository, "post-checkout");
  const app = await machine.running();
  const { page } = app;
  const taskId = await openNotes(app, ["codex", "claude"]);
  await page.getByRole("button", { name: "Ready to launch" }).click();
  await page.getByRole("button", { name: "Start local agents" }).click();
  await lane(page, "claude").getByText(taskId, { exact: true }).waitFor();
  await page.reload();
  await checkout.goOn();
  const codex = lane(page, "codex");
  const press = (name: string | RegExp) => codex.getByRole("button", { name }).click();
  await page.getByRole("button", { name: "No agent is working" }).click();
  await press(/^Run Codex now/);

  const decided = ["Keep the table", "Keep the old names"];
  // Each round adds a rule before sending the work back, and the new instructions must hold the
  // rules decided so far. In round 0, `at <= round` expects "Keep the table" but not "Keep the old
  // names"; in round 1, it expects both.
  for (const [round, rule] of decided.entries()) {
    const field = page.locator(".task-panel").getByRole("textbox", { name: "Standing rule" });
    await field.fill(rule);
    await field.press("Enter");
    // The first press opens the form, since only Codex has returned. The typed text goes to
    // whatever has the focus, so the form must have taken it. The second press sends it.
    await press("Request changes");
    await page.keyboard.type("Downwards.");
    await press("Request changes");
    await codex.getByText(/^Changes requested\./).waitFor();
    await codex.getByText("Sent back").waitFor();
    const [latest] = (await app.ask("readOpsSnapshot", board)).recentDispatches;
    const instructions = await readFile(latest?.inboxPath ?? "", "utf8");
    for (const [at, each] of decided.entries()) {
      expect(instructions.includes(each)).toBe(at <= round);
    }
    // Round 1 needs new work to send back. After the last round, Codex isn't run again until
    // Claude has returned.
    if (round === 0) await press(/^Run Codex now/);
  }
  await lane(page, "claude")
    .getByRole("button", { name: `Send ${taskId} to Claude` })
    .click();
  await lane(page, "claude").getByText("Result received — not checked yet").waitFor();
  await press(/^Run Codex now/);
  await codex.getByText("Result received — not checked yet").waitFor();
  expect(await codex.getByText(/^Changes requested\./).count()).toBe(0);
  await codex.getByRole("button", { name: "Accept", exact: true }).waitFor();

  // An idle page must leave its stored projects alone: ten seconds later, the same keys and texts
  // are expected in the same order.
  const before = await storedProjects(app);
  await page.waitForTimeout(10_000);
  expect(await storedProjects(app)).toEqual(before);
});
