/*
 * Takes a parked task through a new start, a pasted return, its check and the acceptance. It asks
 * the app directly instead of using the page, and each request relies on the state that the
 * previous one left.
 */
import { expect, test } from "vitest";
import { repositoryAt } from "../main/repository/testing/testRepository.js";
import { sharedMachine } from "./machine.js";
import { createTask, openWorkshop } from "./workshop.js";

test("starts a parked task again, and accepts its pasted return", async () => {
  const machine = await sharedMachine();
  const { board, repository } = await openWorkshop(["test", "-e", "done.txt"], {}, machine);
  const app = await machine.running();
  const task = await createTask(app, board, "codex");
  // Both events spread these fields, so the acceptance carries the same verdict and replaces only
  // the action and the state.
  const act = { ...task, agentId: "codex", verdict: "Later." };
  await app.ask("appendPacketEvent", { ...act, action: "operator_parked", state: "DEFERRED" });

  const { sandbox } = await app.ask("dispatchPacket", {
    ...task,
    agent: "Codex",
    sandboxRepoPath: repository.top,
  });
  const [packet] = (await app.ask("scanBoardFolder", board)).packets;
  expect(packet?.content).toContain("\nState: IN_PROGRESS\n");

  const workspacePath = sandbox?.workspace ?? "";
  // The board's check is `test -e done.txt`, which passes only once this file is in the agent's
  // copy.
  repositoryAt(workspacePath).commit({ "done.txt": "done\n" });
  await app.ask("ingestManualAgentReturn", {
    boardFolderPath: board,
    projectId: "shop",
    taskId: task.taskId,
    agentId: "codex",
    agent: "Codex",
    body: "The list is sorted, see docs/report.md.",
    state: "REVIEW_READY",
    verdict: "Sorted.",
  });
  expect(await app.ask("verifyWorkspace", { ...task, workspacePath })).toMatchObject({
    allPassed: true,
  });
  const accepted = await app.ask("appendPacketEvent", {
    ...act,
    workspacePath,
    action: "accept",
    state: "AUDITED",
  });
  // The checks had passed, so accepting needed no override.
  expect(accepted.overrideRecorded).toBe(false);
});
