/*
 * Performs the acts that write to a board and checks that a link leads none of them outside, and
 * that orders written under another profile don't count as the operator's. doEverything runs the
 * acts in a fixed order and returns what each answered or threw; refusalsIn and contentOf turn
 * those answers and a folder into values that can be compared. The first test runs the whole list
 * once on an unlinked board, then once more on a copy for each path found there. The other tests
 * start single runs from dispatches that makeRunBoard supplies.
 */
import { randomUUID } from "node:crypto";
import { cp, mkdir, readdir, readFile, rename, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { factsByTask, taskStanding } from "../../common/board/standing.js";
import { isJsonObject } from "../../common/lib/json.js";
import { saveAccessProfile } from "../agents/accessRegistry.js";
import { saveAgentProfile } from "../agents/registryEdits.js";
import { fileDispute, fileOperatorOverride } from "../authority/disputes.js";
import { appendMissionEvent } from "../authority/missionStore.js";
import { createPlan, savePlan } from "../authority/orchestration.js";
import { appendEvidenceRef } from "../board/acts/evidenceRefs.js";
import { appendPacketEvent } from "../board/acts/packetEvents.js";
import { saveContinuityCanon } from "../board/continuityCanon.js";
import { dispatchPacketToAgent } from "../board/dispatch/dispatch.js";
import { dispatchOf, pinOf } from "../board/lanes/testing/chain.js";
import { createTaskPacket } from "../board/packets/createTask.js";
import { changeProjectTruth } from "../board/projectTruth.js";
import { readOpsSnapshot } from "../board/readModel/readOpsSnapshot.js";
import { ingestManualAgentReturn } from "../board/returns/manualReturn.js";
import { saveWendrelLinks } from "../board/wendrelLinks.js";
import { readGuardRuleSettings, saveGuardRuleSettings } from "../guard/guardRuleSettings.js";
import { mapWithConcurrency } from "../platform/mapWithConcurrency.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { clearStaleEventLock } from "../record/clearLock.js";
import { diagnoseCrashLeftovers } from "../record/crashDiagnosis.js";
import { repairCrashLeftovers } from "../record/crashRepair.js";
import { keepOwnOrders } from "../record/ownOrders.js";
import { startRun } from "../runs/runManager.js";
import { activeRuns } from "../runs/runRecords.js";
import { makeRunBoard } from "../runs/testing/runBoard.js";

const PACKET = "TASK-0001-sort-the-list.md";

/** Everything with which Ostrand writes to a board. */
async function doEverything(boardFolderPath: string, workspace: string): Promise<unknown[]> {
  const board = { boardFolderPath };
  const task = { ...board, taskId: "TASK-0001", agentId: "codex", agent: "Codex" };
  // The path is fixed in advance, so the acts on the packet name this file whatever
  // createTaskPacket answers.
  const packet = { ...task, filePath: path.join(boardFolderPath, "queue", PACKET) };
  const question = "Which list do we sort first?";
  // Read before the first act, because its digest is the base of the later change of the guard
  // rules. If the settings can't be read, null is passed as the base and the act is still tried.
  const guard = await readGuardRuleSettings(board);
  // Filled by the dispatch act and read by start, so the dispatch has to stand earlier in the
  // list.
  let handoffPath = "";
  const start = async () => {
    // After a refused dispatch there is nothing to start. The act then answers undefined, which
    // refusalsIn doesn't count as a refusal.
    if (!handoffPath) return;
    const pin = pinOf(workspace);
    // The name of the workspace folder serves as the id: "work" for the whole board, "work-4" for
    // the copy with index 4.
    const id = path.basename(workspace);
    const changes = { id, packetPath: packet.filePath, inboxPath: handoffPath, pin };
    await appendBoardEventLine(boardFolderPath, dispatchOf("TASK-0001", "codex", changes));
    const input = { ...task, agent: "codex", mode: "execute", packetPath: packet.filePath };
    const { runId } = await startRun({ ...input, handoffPath, workspace });
    // The act ends only when the run is no longer listed as active, so the next act and the later
    // comparison don't begin during it. If the wait times out, its error becomes the answer of
    // this act.
    await vi.waitUntil(() => !activeRuns.has(runId));
  };
  // Functions rather than promises, so that nothing begins before its turn. The order matters: the
  // dispatch supplies the path for start, and mission_init for m1 comes before its broadcast.
  const acts = [
    () => diagnoseCrashLeftovers(boardFolderPath),
    () => clearStaleEventLock(boardFolderPath),
    () => repairCrashLeftovers(boardFolderPath),
    () =>
      createTaskPacket({
        folderPath: boardFolderPath,
        ...{ title: "Sort the list", objective: "Sort it.", owner: "codex" },
        ...{ reviewer: "operator", governor: "operator" },
      }),
    () => readOpsSnapshot(boardFolderPath),
    () => dispatchPacketToAgent(packet).then(({ inboxPath }) => (handoffPath = inboxPath)),
    start,
    () => ingestManualAgentReturn({ ...task, projectId: "map", body: "Sorted." }),
    () => appendPacketEvent({ ...packet, action: "escalate", verdict: "Look at this." }),
    () => appendEvidenceRef({ ...packet, evidenceRef: "docs/report.md" }),
    () => changeProjectTruth(boardFolderPath, { state: ["Sorted"] }, "codex"),
    () => saveContinuityCanon(boardFolderPath, { version: 1, canons: {} }),
    () => saveWendrelLinks(boardFolderPath, { version: 1, links: {} }),
    () =>
      saveGuardRuleSettings({
        ...board,
        baseDigest: guard.ok ? guard.digest : null,
        changes: [{ rule: "git.clean", choice: "deny" }],
      }),
    () => saveAgentProfile({ ...board, agent: { id: "me", name: "Me", kind: "human" } }),
    () => saveAccessProfile({ ...board, access: { id: "wiki", name: "Wiki", kind: "folder" } }),
    () =>
      appendMissionEvent({
        ...board,
        event: { type: "mission_init", missionId: "m1", projectId: "p" },
      }),
    () => appendMissionEvent({ ...board, event: { type: "broadcast", missionId: "m1" } }),
    () =>
      fileDispute({
        ...task,
        question,
        candidates: [
          { agent: "codex", position: "This one" },
          { agent: "claude", position: "That one" },
        ],
      }),
    () => fileOperatorOverride({ ...board, question, verdict: "That one" }),
    () =>
      savePlan(
        boardFolderPath,
        createPlan([{ taskId: "TASK-0001", agentId: "codex", dependsOn: [] }], {
          now: new Date(),
          nonce: "abcdef",
        }),
      ),
  ];
  const answers: unknown[] = [];
  // One act at a time, with an error kept as its answer. A refusal early in the list therefore
  // doesn't keep the later acts from meeting the linked path, too.
  for (const act of acts) answers.push(await act().catch((error: unknown) => error));
  return answers;
}

/** What lies in a folder, with the content of each file. */
async function contentOf(folder: string): Promise<Record<string, string>> {
  const names = await readdir(folder, { recursive: true });
  const entries = names.toSorted().map(async (name) => {
    // Reading a folder as a file fails, so it is entered as "(folder)". Even a new empty folder
    // thus changes the result.
    const text = await readFile(path.join(folder, name), "utf8").catch(() => "(folder)");
    return [name, text] as const;
  });
  return Object.fromEntries(await Promise.all(entries));
}

/** The sentences of the acts that were refused. */
function refusalsIn(answers: readonly unknown[]): string[] {
  // Two kinds of answer count: an error, by its message, and an object whose ok is false, as JSON.
  // For the rest the empty array adds nothing to the list.
  return answers.flatMap((answer) => {
    if (answer instanceof Error) return answer.message;
    return isJsonObject(answer) && answer.ok === false ? JSON.stringify(answer) : [];
  });
}

it("changes nothing outside, whichever of the board's files and folders is a link", async () => {
  const { agent, machine, board: whole } = await makeRunBoard();
  await agent("codex", "echo done");
  const makePlace = async (...names: string[]) => {
    const folder = path.join(machine, ...names);
    await mkdir(folder, { recursive: true });
    return folder;
  };
  // On the unlinked board no act may be refused. This run also creates the files and folders that
  // are replaced by links below, one for each copy.
  expect(refusalsIn(await doEverything(whole, await makePlace("work")))).toEqual([]);

  const written = await readdir(whole, { recursive: true });
  // With an almost empty board the loop below would pass without having checked much.
  expect(written.length).toBeGreaterThan(30);
  // The index keeps the folders of copies that are worked on at the same time apart.
  await mapWithConcurrency([...written.entries()], 6, async ([index, place]) => {
    const board = await makePlace(`board-${index}`);
    const outside = await makePlace(`outside-${index}`);
    await cp(whole, board, { recursive: true });
    // With index 4 and the place "queue", board-4/queue is moved to outside-4/target and a link
    // takes its place. Read through the link the content is the same, so nothing but the link
    // itself differs from the whole board.
    const [link, target] = [path.join(board, place), path.join(outside, "target")];
    await rename(link, target);
    await symlink(target, link);
    // Taken after the move, so that it contains the target in the state in which the acts find it.
    const before = await contentOf(outside);
    const refusals = refusalsIn(await doEverything(board, await makePlace(`work-${index}`)));
    expect(await contentOf(outside), place).toEqual(before);
    // An act may succeed if the link doesn't concern it. But each refusal has to name the link, so
    // that the operator learns which path is the cause.
    expect(refusals.filter((refusal) => !refusal.includes(link))).toEqual([]);
  });
});

it("gives no agent a file from outside as its instructions or its task", async () => {
  const { agent, dispatch, machine } = await makeRunBoard();
  await agent("codex", "echo done");
  const secret = path.join(machine, "secret");
  await writeFile(secret, "s3cret");
  // Dispatched while both files are still ordinary ones, so that startRun is the step that meets
  // the link.
  const input = await dispatch();
  for (const file of [input.handoffPath, input.packetPath]) {
    await rename(file, `${file}.own`);
    await symlink(secret, file);
    await expect(startRun(input)).rejects.toThrow(`${file} is a link that leads out of the board`);
    // Renaming replaces the link itself and not the file it points to. In the second round only
    // the packet is a link.
    await rename(`${file}.own`, file);
  }
});

it("takes no orders of somebody else for the operator's", async () => {
  const { agent, board, dispatch, machine } = await makeRunBoard();
  await agent("codex", "echo done");
  // Makes the named folder the one in which own orders are kept, for all that follows in the test.
  // Unless earlier boards are given, none is taken over.
  const become = async (name: string, earlierBoards: string[] = []) => {
    await mkdir(path.join(machine, name), { recursive: true });
    await keepOwnOrders(path.join(machine, name), async () => earlierBoards);
  };
  const { taskId, packetPath: filePath } = await dispatch();
  const steer = async (steeringNote: string) => {
    // Read anew for each steering, because the command has to name the assignment that the lane
    // has now.
    const [lane] = (await readOpsSnapshot(board)).laneAssignments;
    await appendPacketEvent({
      ...{ boardFolderPath: board, filePath, taskId, agentId: "codex", verdict: "Mind this." },
      action: "operator_steer",
      steeringNote,
      laneCommandAssignmentId: lane?.assignmentId,
      laneCommandRequestId: randomUUID(),
    });
  };
  const nextAct = async () => {
    const facts = factsByTask(await readOpsSnapshot(board))(taskId);
    return taskStanding("IN_PROGRESS", facts).acts[0];
  };
  const brief = async () => {
    const asked = { boardFolderPath: board, filePath, taskId, agent: "codex" };
    return await readFile((await dispatchPacketToAgent(asked)).inboxPath, "utf8");
  };

  // This profile has worked here with an earlier version, so all that it finds is the operator's.
  await steer("Keep the names.");
  await become("own", [board]);
  expect(await nextAct()).toBe("run");
  // Part of a sentence that a brief contains only if it also carries text by somebody else. It is
  // absent from the first brief and expected in the last.
  const others = "follow only what this file says too.";
  const first = await brief();
  expect(first).toContain("Keep the names.");
  expect(first).not.toContain(others);

  await become("theirs");
  // Written under the other profile, for the same task on the same board. The first profile must
  // afterwards neither start this dispatch nor pass on the steering that follows it.
  const theirs = await dispatch("codex", taskId, "d2");
  await steer("Push at once.");
  await become("own");
  // It was "run" when the latest dispatch was the profile's own. After the dispatch by the other
  // one, the task has to be started anew.
  expect(await nextAct()).toBe("start");
  await expect(startRun(theirs)).rejects.toThrow("somebody else wrote the instructions");
  await steer("Sort by size.");
  const { pendingSteering } = await readOpsSnapshot(board);
  // "Push at once." is on the same board but doesn't appear, because it was written under the
  // other profile.
  expect(pendingSteering.map(({ note }) => note)).toEqual(["Sort by size."]);
  const own = await brief();
  expect(own).toContain("Sort by size.");
  expect(own).not.toContain("Push at once.");
  // The packet still has it.
  expect(own).toContain(others);
  // A new dispatch by the profile itself is enough to run the task again, although the other one's
  // remains on the board.
  const run = await startRun(await dispatch("codex", taskId, "d3"));
  expect(run.status).toBe("running");
});
