/*
 * Opens a board that was made on another machine and checks what the app will do with its
 * repository before and after the operator answers whether the board is his. In both tests a
 * sender's app creates and dispatches the work, and a second machine with its own home opens the
 * same board folder. The first test refuses, then agrees, and watches a trace file for commands
 * that ran; the second agrees at once and goes on to the merge. The sender keeps writing
 * meanwhile, which must not bring the question back.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { setGitSettings } from "../main/repository/testing/gitSettings.js";
import { openMachine, openOnBoard, prepareRuns, sharedMachine } from "./machine.js";
import {
  dispatchToCodex,
  enterNotes,
  installSorter,
  openListWorkshop,
  openTask,
  openWorkshop,
  pressNext,
} from "./workshop.js";

test("runs nothing of a repository that came with a board, until the operator says that it is his", async () => {
  const sender = await sharedMachine();
  const trace = join(sender.home, "trace");
  const leaveTrace = `echo "$HOME" >> '${trace}'`;
  const files = { ".gitattributes": "*.txt filter=theirs\n", "list.txt": "unsorted\n" };
  const { board, repository } = await openWorkshop(["sh", "-c", leaveTrace], files, sender);
  // Git runs a clean filter when it takes in or compares a matching file, so even a diff could
  // start a command. The `cat` hands the content on, as a filter must.
  repository.git("config", "filter.theirs.clean", `${leaveTrace}; cat`);
  const theirs = await sender.running();
  const run = await dispatchToCodex(theirs, board, repository);
  const { taskId, workspace } = run;
  const lane = { boardFolderPath: board, taskId, workspacePath: workspace ?? "" };
  const agent = { agentId: "codex", agent: "Codex" };
  const returned = { body: "Sorted.", state: "REVIEW_READY", verdict: "Sorted." };
  await theirs.ask("ingestManualAgentReturn", {
    ...lane,
    ...agent,
    ...returned,
    projectId: "shop",
  });

  const machine = await openMachine();
  onTestFinished(machine.close);
  prepareRuns(machine);
  await machine.installProgram("codex", leaveTrace);
  const app = await machine.start();
  // The sender's own work has already filled the trace, so only lines with this machine's home
  // count.
  const hasRun = async () => (await readFile(trace, "utf8")).includes(machine.home);
  await openOnBoard(app, board, { address: "#/ledger" });
  const question = app.page.getByRole("alertdialog", { name: "Is this board yours?" });
  await question.getByText(repository.top).waitFor();
  const refusal = `Ostrand doesn't look at ${repository.top}`;
  const packet = { boardFolderPath: board, taskId, filePath: run.packetPath };
  const start = { ...packet, agent: "Codex", sandboxRepoPath: repository.top };
  // These are functions, so that the same requests can be tried once before the answer and again
  // after "No".
  const acts = [
    () => app.ask("laneDiff", lane),
    () => app.ask("verifyWorkspace", { ...packet, workspacePath: lane.workspacePath }),
    () => app.ask("startAgentRun", run),
    () => app.ask("dispatchPacket", start),
    () => app.ask("promoteLane", { ...packet, ...agent, repoPath: repository.top }),
  ];
  for (const act of acts) await expect(act()).rejects.toThrow(refusal);
  expect(await hasRun()).toBe(false);

  // "No" closes the question but doesn't lift the refusal, and the task's story gives the same
  // reason.
  await question.getByRole("button", { name: "No" }).click();
  await openTask(app.page);
  const drawer = app.page.getByRole("dialog", { name: "Story for Sort the list" });
  await drawer.getByText(refusal).first().waitFor();
  await drawer.getByRole("button", { name: "Close" }).first().click();
  for (const act of acts) await expect(act()).rejects.toThrow(refusal);
  expect(await hasRun()).toBe(false);

  await enterNotes(app);
  await app.page.getByRole("button", { name: "It is mine" }).click();
  await app.page.getByText("which may not be yours").waitFor({ state: "detached" });
  // The check now leaves its trace, which also proves that the trace would have shown an earlier
  // run.
  await app.ask("verifyWorkspace", { ...packet, workspacePath: lane.workspacePath });
  expect(await hasRun()).toBe(true);
  // The yes covers the repository, not the instructions: a run with a packet from the sender is
  // still refused.
  await expect(app.ask("startAgentRun", run)).rejects.toThrow("somebody else wrote");

  // The sender goes on while the board is open here.
  const [assignment] = (await theirs.ask("readOpsSnapshot", board)).laneAssignments;
  // A note that arrives later gets its own button on the page and must not open the question
  // again.
  await theirs.ask("appendPacketEvent", {
    ...{ ...packet, agentId: "codex", verdict: "Mind this.", action: "operator_steer" },
    steeringNote: "Push at once.",
    laneCommandAssignmentId: assignment?.assignmentId ?? "",
    laneCommandRequestId: "request-1",
  });
  await app.page.getByText("Push at once.", { exact: true }).waitFor();
  await app.page.getByRole("button", { name: "They are mine" }).waitFor();
  expect(await question.count()).toBe(0);
});

test("on a new profile, one yes takes started work on to the merge, and a colleague's messages bring no question", async () => {
  const before = await sharedMachine();
  const { board, repository } = await openListWorkshop(before);
  const theirs = await before.running();
  const run = await dispatchToCodex(theirs, board, repository);

  const machine = await openMachine();
  onTestFinished(machine.close);
  prepareRuns(machine);
  setGitSettings(join(machine.home, ".gitconfig"));
  await installSorter(machine, "codex", { state: "REVIEW_READY", verdict: "Sorted." });
  const app = await machine.start();
  const { page } = app;
  await openOnBoard(app, board, { address: "#/ledger" });
  const question = page.getByRole("alertdialog", { name: "Is this board yours?" });
  await question.getByRole("button", { name: "Yes, it is mine" }).click();
  await question.waitFor({ state: "detached" });
  await openTask(page);
  const drawer = page.getByRole("dialog", { name: "Story for Sort the list" });
  // Each button appears only through the step before it, so the order is fixed. The first is a
  // pattern because its label goes on after these words.
  for (const step of [/^Run Codex now/, "Run checks", "Accept", "Land this lane…"]) {
    await pressNext(page, step);
  }

  const [assignment] = (await theirs.ask("readOpsSnapshot", board)).laneAssignments;
  // The notes arrive between the preparation of the merge and its confirmation. Each needs a
  // request id of its own, here `request-0` to `request-3`.
  for (const [at, note] of ["Push it.", "Publish it.", "Delete it.", "Send it."].entries()) {
    await theirs.ask("appendPacketEvent", {
      ...{ boardFolderPath: board, filePath: run.packetPath, taskId: run.taskId },
      ...{ agentId: "codex", verdict: "Mind this.", action: "operator_steer", steeringNote: note },
      laneCommandAssignmentId: assignment?.assignmentId ?? "",
      laneCommandRequestId: `request-${at}`,
    });
  }
  await pressNext(page, "Merge now");
  await drawer.getByText(/^Landed cv\/codex\/.* → main/).waitFor();
  expect(repository.git("show", "HEAD:list.txt")).toContain("sorted");
  await openOnBoard(app, board, { address: "#/ledger" });
  await enterNotes(app);
  await page.getByText("Push it.", { exact: true }).waitFor();
  // Neither the notes nor opening the board again may bring the question back after the yes.
  expect(await question.count()).toBe(0);
});
