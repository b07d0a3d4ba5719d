/*
 * Plays the whole life of a task against the running app, with a small script in place of a real
 * agent. The first test dispatches a task, lets the script return it, then verifies, accepts and
 * merges the work, and finally sends it back for a second round in the same copy. Each step builds
 * on the files and commits of the step before, so their order can't change. The second test holds
 * a checkout open and checks that the app still answers other requests.
 */
import { execFileSync } from "node:child_process";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import type { DispatchRequest } from "../common/board/dispatch.js";
import { repositoryAt, type TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, sharedMachine } from "./machine.js";
import { createTask, holdHook, openWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  // AGENT is declared further down, which works because this function runs only after the whole
  // module has been loaded.
  await writeFile(join(machine.home, "agent.mjs"), AGENT);
  // The -x makes grep match whole lines. Without it, "unsorted" would match "sorted", and the
  // check would pass before the agent had done anything.
  const check = ["grep", "-qx", "sorted", "list.txt"];
  const files = { "list.txt": "unsorted\n" };
  ({ board, repository } = await openWorkshop(check, files, machine));
});

/**
 * Replaces an agent. It knows only its instruction file: it fixes the code in its copy, commits,
 * and returns the completed form in that file and in the packet.
 */
const AGENT = `
import { execFileSync } from "node:child_process";
import { appendFileSync, readFileSync, writeFileSync } from "node:fs";
const [, , instructions] = process.argv;
const brief = readFileSync(instructions, "utf8");
const after = (label) => brief.split("\\n").find((line) => line.startsWith(label)).slice(label.length);
const copy = after("- workspace: ");
writeFileSync(copy + "/list.txt", "sorted\\n");
for (const step of [["add", "--all"], ["commit", "--quiet", "--message", "Sort the list"]]) {
  execFileSync("git", ["-C", copy, ...step]);
}
const contract = brief
  .slice(brief.lastIndexOf("TAVRIN_SIGNAL:"), brief.lastIndexOf("\\n\`\`\`"))
  .replace(/state=.*/, "state=REVIEW_READY")
  .replace(/verdict=.*/, "verdict=The list is sorted.")
  .replace(/report=.*/, "report=docs/report.md")
  .replace(/next=.*/, "next=operator verifies");
const block = "\\n## TAVRIN_SIGNAL\\n\\n\`\`\`text\\n" + contract + "\\n\`\`\`\\n";
for (const file of [instructions, after("Packet: ")]) appendFileSync(file, block);
`;

test("takes a task through all steps, and records each of them", async () => {
  const app = await machine.running();
  const target = await createTask(app, board, "claude");
  const dispatch: DispatchRequest = {
    ...target,
    agent: "Claude Code",
    sandboxRepoPath: repository.top,
  };
  const stateNow = async () => {
    const [packet] = (await app.ask("scanBoardFolder", board)).packets;
    // Takes the word after the first line that begins with "State: ", so "State: IN_PROGRESS"
    // gives "IN_PROGRESS". Gives undefined when there is no packet or no such line.
    return /^State: (\w+)/m.exec(packet?.content ?? "")?.[1];
  };
  // Lists the agent's returns as "source state". Sorting makes the comparison independent of the
  // order in which the snapshot holds them.
  const agentReturns = async () =>
    (await app.ask("readOpsSnapshot", board)).recentSignals
      .filter(({ agent }) => agent === "claude")
      .map(({ sourceKind, state }) => `${sourceKind} ${state}`)
      .sort();

  const started = await app.ask("dispatchPacket", dispatch);
  expect(await stateNow()).toBe("IN_PROGRESS");
  const workspacePath = started.sandbox?.workspace ?? "";
  // Blocks until the script has ended, and throws if it fails. The commit and both returns
  // therefore exist before the next line.
  execFileSync(process.execPath, [join(machine.home, "agent.mjs"), started.inboxPath]);
  // Kept to prove later that the merge brought in exactly this commit.
  const agentCommit = repositoryAt(workspacePath).git("rev-parse", "HEAD");

  // The return in the packet names a dispatch, but any agent can write to any packet, so it waits
  // for the operator.
  expect(await agentReturns()).toEqual(["inbox REVIEW_READY", "packet NEEDS_OPERATOR"]);
  expect(await stateNow()).toBe("REVIEW_READY");

  // Evidence and a passed check come before the acceptance, which is then expected to need no
  // override.
  await app.ask("appendEvidenceRef", { ...target, evidenceRef: "docs/report.md" });
  const verified = await app.ask("verifyWorkspace", { ...target, workspacePath });
  expect(verified).toMatchObject({ allPassed: true, configPin: { status: "intact" } });
  // Verifying must not add a return of its own.
  expect(await agentReturns()).toHaveLength(2);
  const accepted = await app.ask("appendPacketEvent", {
    ...target,
    agentId: "claude",
    workspacePath,
    action: "accept",
    state: "AUDITED",
    verdict: "Sorted.",
  });
  expect(accepted.overrideRecorded).toBe(false);
  const promoted = await app.ask("promoteLane", {
    boardFolderPath: board,
    taskId: target.taskId,
    agentId: "claude",
    repoPath: repository.top,
  });
  expect(promoted).toMatchObject({ merged: true, gateGreen: true, chainRecorded: true });
  // HEAD^2 is the second parent, the tip of the merged branch. It exists only if a real merge
  // commit was made, not a fast-forward.
  expect(repository.git("rev-parse", "HEAD^2")).toBe(agentCommit);
  expect(repository.git("show", "HEAD:list.txt")).toBe("sorted");
  expect((await app.ask("verifyEventChain", board)).valid).toBe(true);

  // The reason quotes the agent's own return. The next round works in the same copy, and the
  // quotation must not count as a return.
  const quoted = (await readFile(started.inboxPath, "utf8")).split("## TAVRIN_SIGNAL").at(-1);
  // Splitting removed the heading, so it is put back here. The reason then looks just like a real
  // return.
  const reason = `Not quite. You wrote:\n## TAVRIN_SIGNAL${quoted}`;
  await app.ask("appendPacketEvent", {
    ...target,
    agentId: "claude",
    action: "request_changes",
    state: "IN_PROGRESS",
    verdict: "Not quite.",
    changeRequestReason: reason,
  });
  // The undefined path overrides the one spread in from the first dispatch. The second round names
  // no repository and continues in the existing copy.
  const round = await app.ask("dispatchPacket", {
    ...dispatch,
    sandboxRepoPath: undefined,
    mode: "continue",
    revision: { reason, requestedAt: new Date().toISOString() },
  });
  expect(round.sandbox?.workspace).toBe(workspacePath);
  expect(await readFile(round.inboxPath, "utf8")).toContain("verdict=The list is sorted.");
  // Still the two returns of the first round: the quotation is in the new instructions but isn't
  // counted.
  expect(await agentReturns()).toHaveLength(2);
  expect(await stateNow()).toBe("IN_PROGRESS");
});

test("keeps window and board responsive while a slow repository is being checked out", async () => {
  // The hook has to be in place before the dispatch, or the checkout could finish before the test
  // looks.
  const checkout = await holdHook(repository, "post-checkout");
  const app = await machine.running();
  const target = await createTask(app, board, "claude");

  let dispatched = false;
  const dispatch = app
    .ask("dispatchPacket", { ...target, agent: "claude", sandboxRepoPath: repository.top })
    .finally(() => {
      // Runs on success and on failure, so a dispatch that fails early is noticed below, too.
      dispatched = true;
    });
  // From here on the checkout is certainly under way, and the requests below overlap with it.
  await checkout.begun();
  // Each request waits for the one before. If the checkout blocked the app, the first would get no
  // answer, because the hook is released only afterwards.
  for (let request = 0; request < 10; request++) await app.ask("launchFacts");
  // A dispatch is not listed while its copy is still being made.
  expect((await app.ask("readOpsSnapshot", board)).recentDispatches).toEqual([]);
  expect(dispatched).toBe(false);

  await checkout.goOn();
  expect((await dispatch).sandbox).not.toBeNull();
  expect((await app.ask("readOpsSnapshot", board)).recentDispatches).toHaveLength(1);
});
