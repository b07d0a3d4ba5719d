/*
 * Builds short chains of board events and checks what evaluateGauntletRounds and
 * evaluateGauntletArming make of them. A verdict is made from its opened round and a confirmation
 * from its verdict, so the helpers have to run in that order. Both tables reduce a result to one
 * value, a number of rounds or a line of text, and to "unverifiable" when the evaluator calls the
 * chain invalid. The last test checks the wording of a refusal and needs no chain.
 */
import { expect, test } from "vitest";
import { reassignRecord } from "./commandRecords.js";
import { laneTarget } from "./fields.js";
import { formerAssigneeRefusal } from "./refusals.js";
import { evaluateGauntletArming } from "./reviewArming.js";
import {
  gauntletFromTrustedRecord,
  operatorVerifiedRecord,
  roundOpenedRecord,
  standDownRecord,
  verdictRecord,
} from "./reviewRecords.js";
import { evaluateGauntletRounds } from "./reviewRounds.js";
import { assignmentOf, chainOf, dispatchOf, packetOf } from "./testing/chain.js";

const TASK = "TASK-0005";
const builder = laneTarget(TASK, "claude", packetOf(TASK));
const HEAD = "0123456789abcdef0123456789abcdef01234567";

/**
 * The changes are laid over the finished record, so a row can hold values that were never given to
 * roundOpenedRecord, such as the builder as adversary.
 */
const open = (round: number, changes: object = {}) => ({
  ...roundOpenedRecord(builder, {
    adversary: "codex",
    round,
    reviewedHead: HEAD,
    priorState: "RETURNED",
  }),
  ...changes,
});
/**
 * Reads the record back from a chain of its own, at position 1, because verdicts and confirmations
 * are built from a record that was read and not from a raw one.
 */
const trusted = (record: object) => {
  const [chained] = chainOf(record);
  return chained && gauntletFromTrustedRecord(chained, 1);
};
const judge = (record: object, changes: object = {}) => {
  const opened = trusted(record);
  // Narrows the type, and stops at once if a test passes a record that can't be read as an opened
  // round.
  if (opened?.action !== "gauntlet_round_opened") throw new Error("not an opened round");
  const judgment = { verdict: "SAFE", findingsCount: 0, priorState: "RETURNED" } as const;
  // The changes come last, so a verdict can contradict the very round that it was made from.
  return { ...verdictRecord(builder, opened, judgment), ...changes };
};
const confirm = (record: object) => {
  const judged = trusted(record);
  if (judged?.action !== "gauntlet_verdict") throw new Error("not a verdict");
  return operatorVerifiedRecord(builder, judged, "RETURNED");
};

/**
 * The rows share these records. chainOf copies them through JSON, so what an evaluation does to
 * its lanes can't reach the next row.
 */
const first = open(1);
const safe = judge(first);
/**
 * Only the first zero is replaced. The head becomes "f123…", still 40 lower-case hex digits but
 * another commit than HEAD.
 */
const second = open(2, { reviewedHead: HEAD.replace("0", "f") });
/**
 * Events of another type, which the evaluation skips. They move the confirmation from position 3
 * to position 1003.
 */
const traffic = Array.from({ length: 1000 }, (_, index) => ({ id: `e-${index}`, type: "verify" }));

// The number counts the rounds on the builder's lane. A verdict must answer the last round, but a
// confirmation may reach back to an older one. A round must carry the next number: after round 1,
// open(3) fails because 2 is due.
test.each<[string, object[], number | "unverifiable"]>([
  ["no review", [], 0],
  ["an open round", [first], 1],
  ["a confirmed verdict, found after much else", [first, safe, ...traffic, confirm(safe)], 1],
  ["a second round after the first verdict", [first, safe, second], 2],
  ["an old verdict confirmed late", [first, safe, second, confirm(safe)], 2],
  ["a second round while the first is open", [first, second], "unverifiable"],
  ["a round left out", [first, safe, open(3)], "unverifiable"],
  ["a verdict without a round", [safe], "unverifiable"],
  ["a second verdict", [first, safe, judge(first)], "unverifiable"],
  [
    "a verdict on another commit",
    [first, judge(first, { reviewedHead: "f".repeat(40) })],
    "unverifiable",
  ],
  ["a verdict by another adversary", [first, judge(first, { adversary: "kimi" })], "unverifiable"],
  [
    "a verdict on the round before",
    [first, safe, second, judge(second, { roundRecordId: first.id })],
    "unverifiable",
  ],
  ["a verdict confirmed twice", [first, safe, confirm(safe), confirm(safe)], "unverifiable"],
  ["the builder as adversary", [open(1, { adversary: "claude" })], "unverifiable"],
  ["a head in capitals", [open(1, { reviewedHead: HEAD.toUpperCase() })], "unverifiable"],
  ["a broken record of another task", [first, open(1, { taskId: "TASK-0006" })], "unverifiable"],
])("rounds: %s", (_name, records, expected) => {
  const { valid, lanes } = evaluateGauntletRounds(chainOf(...records));
  // A chain without a review creates no lane, which counts as 0 rounds.
  const rounds = lanes.get(builder.laneId)?.rounds ?? [];
  // Validity decides first, because an invalid chain can leave lanes behind: for a second round
  // while the first is open, round 1 is still in the map.
  expect(valid ? rounds.length : "unverifiable").toBe(expected);
});

// The confirmation arrives when round 2 is already the last one. It must still land on round 1,
// which is found by the id of its verdict.
test("a verdict and its confirmation belong to their round", () => {
  const { lanes } = evaluateGauntletRounds(chainOf(first, safe, second, confirm(safe)));
  expect(lanes.get(builder.laneId)?.rounds).toMatchObject([
    {
      round: 1,
      verdict: { verdict: "SAFE", reviewedHead: HEAD },
      operatorVerified: { verdictRecordId: safe.id },
    },
    { round: 2, opened: { id: second.id } },
  ]);
});

const dispatch = (id: string, changes: object = {}) => ({
  ...dispatchOf(TASK, "claude", { id }),
  ...changes,
});
const armed = dispatch("d-1", { reviewPolicy: "adversarial", adversary: "codex" });
/**
 * JSON drops an undefined member, so the chained record has no reviewPolicy at all. That differs
 * from the default of dispatchOf, "none", which is an explicit no.
 */
const silent = (id: string, changes = {}) => dispatch(id, { reviewPolicy: undefined, ...changes });
/**
 * A stand-down names the dispatch that armed the lane. The lane can be passed in, because after a
 * move it belongs to another agent.
 */
const standDown = (armedDispatchId: string, lane = builder) =>
  standDownRecord(lane, {
    armedDispatchId,
    adversary: "codex",
    reason: "Too small.",
    priorState: "RETURNED",
  });
const toKimi = reassignRecord(assignmentOf(TASK, "claude", "d-1"), {
  requestId: "request-1",
  priorState: "READY",
  toAgent: "kimi",
  reason: "On leave.",
});

// Silence is accepted until a dispatch of the lane has stated a policy. After "none" or an arming,
// a silent dispatch makes the chain invalid. An armed lane becomes free only through a stand-down
// that names its latest arming: with d-1 and d-2 both armed, standing down d-1 isn't enough.
test.each<[string, object[], string]>([
  ["older dispatches say nothing", [silent("d-1"), silent("d-2")], ""],
  ["armed", [armed], "claude::TASK-0005 armed by d-1 against codex"],
  ["no review", [dispatch("d-1")], "claude::TASK-0005 free"],
  [
    "armed anew",
    [armed, dispatch("d-2", { reviewPolicy: "adversarial", adversary: "kimi" })],
    "claude::TASK-0005 armed by d-2 against kimi",
  ],
  ["denied", [armed, dispatch("d-2")], "unverifiable"],
  ["dropped", [armed, silent("d-2")], "unverifiable"],
  ["dropped after a plain no", [dispatch("d-1"), silent("d-2")], "unverifiable"],
  ["another spelling", [dispatch("d-1", { reviewPolicy: "Adversarial" })], "unverifiable"],
  ["against the builder", [{ ...armed, adversary: "claude" }], "unverifiable"],
  ["stood down", [armed, standDown("d-1"), dispatch("d-2")], "claude::TASK-0005 free"],
  [
    "stood down from another arming",
    [armed, { ...armed, id: "d-2" }, standDown("d-1")],
    "unverifiable",
  ],
  ["stood down unarmed", [dispatch("d-1"), standDown("d-1")], "unverifiable"],
  ["moved with the task", [armed, toKimi], "kimi::TASK-0005 armed by d-1 against codex"],
  [
    "stood down after the move",
    [armed, toKimi, standDown("d-1", laneTarget(TASK, "kimi", packetOf(TASK)))],
    "kimi::TASK-0005 free",
  ],
  ["a lane nobody can name", [silent("d-1", { agentId: "No Slug" })], ""],
  ["a policy nobody can place", [dispatch("d-1", { agentId: "No Slug" })], "unverifiable"],
])("arming: %s", (_name, records, expected) => {
  const { valid, lanes } = evaluateGauntletArming(chainOf(...records));
  // Every lane is shown, so the rows with a move also prove that claude's lane is gone, and ""
  // means that there is no lane.
  const shown = [...lanes.values()].map((lane) =>
    lane.armed
      ? `${lane.laneId} armed by ${lane.armedDispatchId} against ${lane.adversary}`
      : `${lane.laneId} free`,
  );
  expect(valid ? shown.join() : "unverifiable").toBe(expected);
});

// The line break in the reason must come out as a space, so that the refusal stays on one line.
// The chain position is optional, and without it the words "at chain #…" are left out.
test("a former assignee is refused by name", () => {
  const former = {
    taskId: TASK,
    formerLaneId: "claude::TASK-0005",
    formerAgent: "claude",
    assignedLaneId: "kimi::TASK-0005",
    assignedAgent: "kimi",
    reassignRecordId: "reassign-1",
    reason: "On\nleave",
  };
  expect(formerAssigneeRefusal("dispatch", { ...former, chainPosition: 17 }).message).toBe(
    "dispatch refused: claude is a FORMER assignee for TASK-0005 at chain #17; the recorded assignee is kimi. Operator REASSIGN reason: On leave.",
  );
  expect(formerAssigneeRefusal("accept", former).message).toContain("for TASK-0005; the");
});
