/*
 * Runs lane lookups and command outcomes against snapshots read back from a board on which real
 * acts were recorded, so the expected values depend on the acts and the read model as well as on
 * the functions here. Several tests share one story: codex gets the task, is held and noted, then
 * loses it to claude. They take the snapshot from before the note, after it or after the move, and
 * change copies of it for states that the story doesn't reach. The last test needs no board.
 */
import { expect, test } from "vitest";
import type { AcceptedTask, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";
import type { Stage } from "../../common/board/standing.js";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import {
  composingHolds,
  laneTargetsForTask,
  pendingSteeringForLane,
  reassignTargets,
  resolveLaneCommandTarget,
  taskAssignmentSummaries,
} from "./laneAssignments.js";
import { lostReturns } from "./lostReturns.js";
import { standingAt } from "./testing/ledgerRows.js";
import {
  checkAssignmentEpoch,
  laneCommandOutcome,
  type UncertainLaneCommand,
} from "./uncertainCommand.js";

/**
 * The outer spaces of the note count: the tests below expect it back untrimmed, and use it
 * unchanged as the text of the lost command.
 */
const steer = {
  laneCommandAssignmentId: "d-1",
  laneCommandRequestId: "request-1",
  steeringNote: " Keep it small. ",
};
/**
 * It names the same assignment as the note but has its own request id, by which the two commands
 * are told apart later.
 */
const reassign = {
  operatorReason: "On leave.",
  reassignToAgent: "claude",
  laneCommandAssignmentId: "d-1",
  laneCommandRequestId: "request-2",
};

/**
 * Creates a board on which codex worked until the task was held, got a note, and was given to
 * claude.
 */
async function boardWithMove() {
  const board = await makeActBoard();
  const read = () => readOpsSnapshot(board.boardFolderPath);
  await board.dispatch("codex", { id: "d-1" });
  await board.act("operator_hold", { operatorReason: "Wait." });
  // Read after the hold and before the note, so its chain head can serve as the anchor of a note
  // whose answer was lost.
  const before = await read();
  await board.act("operator_steer", steer);
  const steered = await read();
  await board.act("operator_reassign", reassign);
  return { ...board, before, steered, after: await read() };
}

test("sends a command to the lane that the task was moved to", async () => {
  const { after: ops, filePath } = await boardWithMove();
  // Task id and agent are written in another case on purpose. Codex has no current assignment, so
  // the lookup follows the move from its lane and ends at claude's.
  const found = resolveLaneCommandTarget({ ops, taskId: "task-0042", agentId: "Codex" });
  if (found.kind !== "resolved") throw new Error(found.kind);
  const { assignment } = found;
  expect(found.target).toEqual({
    taskId: TASK,
    agentId: "claude",
    laneId: `claude::${TASK}`,
    packetPath: filePath,
  });
  expect(laneTargetsForTask(ops, TASK)).toEqual([found.target]);
  // The hold was placed while codex had the task, yet it still applies to claude's assignment.
  expect(composingHolds(ops, assignment)).toMatchObject([{ reason: "Wait." }]);
  expect(pendingSteeringForLane(ops, assignment)).toMatchObject([{ note: steer.steeringNote }]);
  // Claude is left out as the present holder. Codex is offered again, which also shows that the
  // hold is no longer listed under its lane, because held lanes are left out too.
  expect(reassignTargets(ops, assignment).map(({ id }) => id)).toEqual(["codex", "cursor", "kimi"]);
  // Claude has the task but wasn't started on it yet.
  expect(taskAssignmentSummaries(ops, [{ id: TASK }, { id: "TASK-1" }])).toEqual(
    new Map([
      [TASK, { reassigned: true, currentDispatches: [], dispatchCount: 1 }],
      ["TASK-1", { reassigned: false, currentDispatches: [], dispatchCount: 0 }],
    ]),
  );
});

test("names no agent for a lane without a verified record", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  await board.dispatch("kimi", { id: "d-2" });
  const ops = await readOpsSnapshot(board.boardFolderPath);
  // Without an agent or lane in the question both assignments match, and the lane ids come back
  // sorted rather than one being picked.
  expect(resolveLaneCommandTarget({ ops, taskId: TASK })).toMatchObject({
    kind: "ambiguous",
    laneIds: [`codex::${TASK}`, `kimi::${TASK}`],
  });
  // Only the integrity changes. The assignments are still in the snapshot, so the empty results
  // come from the failed verification and not from missing data.
  const broken: OpsSnapshot = { ...ops, laneControlIntegrity: "unverifiable" };
  expect(resolveLaneCommandTarget({ ops: broken, taskId: TASK }).kind).toBe("unverifiable");
  expect(laneTargetsForTask(broken, TASK)).toEqual([]);
  // Undefined rather than an empty map, although no packets were asked for: callers can tell an
  // unverified record from a task without work.
  expect(taskAssignmentSummaries(broken, [])).toBeUndefined();
});

test("tells of a former agent's return until the operator's next act", async () => {
  const { after } = await boardWithMove();
  const { chainPosition = 0 } = after.laneAssignments[0] ?? {};
  // Position 90 lies after the move in this short record, so by default the return counts as late.
  const returned = (changes: object) =>
    ({
      taskId: TASK,
      returningAgent: "codex",
      chainPosition: 90,
      verdict: "Done.",
      ...changes,
    }) as OpsSnapshot["formerAssigneeReturns"][number];
  const told = (entry: object, changes: Partial<OpsSnapshot> = {}) =>
    lostReturns({ ...after, formerAssigneeReturns: [returned(entry)], ...changes })(
      TASK,
      standingAt("returned"),
    ).map(({ label }) => label);
  expect(told({ assignmentStatus: "former_assignee" })).toEqual(["Codex returned late"]);
  // A return that names its dispatch is withheld for another reason.
  expect(told({ assignmentStatus: "assignment_unbound" })).toEqual(["Codex returned late"]);
  expect(told({ returningAgent: "Codex" })).toEqual(["Codex returned late"]);
  // Claude has the task now, so its return isn't that of a former agent.
  expect(told({ returningAgent: "claude" })).toEqual([]);
  // One position before the current assignment, the return came before the move and isn't late.
  expect(told({ chainPosition: chainPosition - 1 })).toEqual([]);
  // Accepted at 91, just after the return at 90, which settles it.
  const accepted: AcceptedTask = { taskId: TASK, chainPosition: 91, fate: { kind: "waits" } };
  expect(told({}, { acceptedTasks: [accepted] })).toEqual([]);
});

test("tells of a return with a placeholder while its lane waits for one", async () => {
  // Taken before the move, while codex still has the lane whose return is unfilled.
  const { before } = await boardWithMove();
  const unfilledReturns = [{ taskId: TASK, agent: "codex", lines: ["report", "next"] }];
  const lane = { agent: "codex", laneId: "", state: "IN_PROGRESS", acts: [] } as const;
  const told = (stage: Stage, returned?: StateRead) => {
    const own = {
      ...lane,
      stage,
      returned,
      isSentBack: false,
      isCommitRefused: false,
      isAcceptOutdated: false,
    };
    const standing = standingAt(stage, { lanes: [own] });
    return lostReturns({ ...before, unfilledReturns })(TASK, standing).map(({ text }) => text);
  };
  expect(told("ended")).toEqual([
    "Codex tried to return this, but left the template’s text in “report”, “next”, so it doesn’t count: have it return again with that filled in.",
  ]);
  expect(told("given")).toHaveLength(1);
  // A return that was read for the lane replaces the complaint about the unfilled one, even at the
  // same stage.
  expect(told("ended", "BLOCKED")).toEqual([]);
  expect(told("working")).toEqual([]);
});

test("finds a command whose answer was lost in the record", async () => {
  const { before, steered, after, filePath } = await boardWithMove();
  const { chainHeadHash = "", chainHeadPosition = 0 } = before;
  const lost: UncertainLaneCommand = {
    message: "The bridge closed.",
    intent: "steer",
    requestId: "request-1",
    taskId: TASK,
    packetPath: filePath,
    assignmentId: "d-1",
    operatorText: steer.steeringNote,
    chainHeadHash,
    chainHeadPosition,
    refreshed: false,
  };
  const refreshed = { ...lost, refreshed: true };
  // Gives the reason for a blocked outcome, so that the cases below can tell one block from
  // another.
  const outcome = (uncertain: UncertainLaneCommand, ops: OpsSnapshot) => {
    const judged = laneCommandOutcome(uncertain, ops);
    return judged.kind === "blocked" ? judged.reason : judged.kind;
  };
  expect(outcome(lost, steered)).toBe("landed");
  // The later reassignment doesn't hide the note's record.
  expect(outcome(lost, after)).toBe("landed");
  // The same snapshot gives two answers: an absent record means waiting until the board was read
  // again, and only then may the command be repeated.
  expect(outcome(lost, before)).toBe("waiting");
  expect(outcome(refreshed, before)).toBe("retryable");
  // Here the chain has moved on without this request, so a repeat is blocked instead of offered.
  expect(outcome({ ...refreshed, requestId: "request-9" }, steered)).toMatch(/^The verified chain/);
  // A matching request id isn't enough: the recorded text must agree as well, and so must the
  // anchor in the next case.
  expect(outcome({ ...lost, operatorText: "Else." }, steered)).toMatch(/already bound to a diff/);
  expect(outcome({ ...lost, chainHeadPosition: 3 }, steered)).toMatch(/already bound to a diff/);
  expect(outcome({ ...lost, chainHeadHash: "" }, steered)).toMatch(/chain anchor is unavailable/);
  const moved: UncertainLaneCommand = {
    ...lost,
    intent: "reassign",
    requestId: "request-2",
    operatorText: reassign.operatorReason,
    reassignToAgent: "claude",
  };
  expect(outcome(moved, after)).toBe("landed");
});

test("applies a command only to the assignment that the operator saw", () => {
  const command = { openedAssignmentId: "d-1", requestId: "request-1" };
  // The request id is the same in both calls, so the assignment alone decides.
  expect(checkAssignmentEpoch({ ...command, currentAssignmentId: "d-1" }).kind).toBe("ready");
  expect(checkAssignmentEpoch({ ...command, currentAssignmentId: "d-2" }).kind).toBe("stale");
});
