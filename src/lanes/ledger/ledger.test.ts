/*
 * Checks the ledger from the outside: most tests build a packet and some inputs, pass them through
 * `groupLedgerRows` and look at the row that comes out. The helpers at the top supply a verified,
 * empty board with a fixed clock, and each test overrides only what its case is about. They share
 * one task id, one agent and one dispatch id, so that packets, runs, holds and lanes match each
 * other unless a case changes them on purpose. A few tests call `overrideAcceptedTaskIds`,
 * `nextAction` and `parseStrictIsoTime` directly.
 */
import { expect, test } from "vitest";
import type { HeldLane } from "../../../common/board/lanes.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type { TaskFacts as StandingFacts } from "../../../common/board/standing.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { testPacket } from "../../board/testing/packets.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { nextAction } from "./boardAdvice.js";
import { groupLedgerRows } from "./ledger.js";
import type { LedgerInputs, LedgerRow } from "./ledgerRow.js";
import { overrideAcceptedTaskIds } from "./overrides.js";
import { parseStrictIsoTime } from "./strictIsoTime.js";

/**
 * The clock is fixed, so that cases which lie just inside or outside a time limit give the same
 * result on every computer.
 */
const NOW = Date.parse("2026-03-02T12:00:00Z");
/**
 * A negative number gives a time in the future: `minutesAgo(-5)` is 12:05, five minutes after
 * `NOW`.
 */
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString();

/**
 * The id has to stay `TASK-0001`, since the maps of runs, holds and report chains below are keyed
 * by it. The signals are given from oldest to newest.
 */
const packet = (state: string, ...signals: Record<string, string>[]) =>
  testPacket("TASK-0001", state, ...signals);

/**
 * By default the run is live and has printed something. A case for a silent death must therefore
 * set `childBytes` to 0 as well as a failing exit code.
 */
const run = (changes: Partial<RunRecord>) =>
  runRecord("r-1", { status: "running", exitCode: null, pid: 7, childBytes: 10, ...changes });

/**
 * An empty map of runs with a complete snapshot means that the list was read and has no run for
 * the task. That differs from `runsByTask: undefined`, where nothing is known yet and a missing
 * run must not raise an alarm.
 */
const EMPTY: Omit<LedgerInputs, "packets"> = {
  heldByTask: new Map(),
  laneControlIntegrity: "verified",
  needsOperatorTaskIds: new Set(),
  runsByTask: new Map(),
  runSnapshotComplete: true,
  overrideAcceptedTaskIds: new Set(),
  nowMs: NOW,
};

/**
 * `packets` is spread last, so the ledger holds exactly this one packet.
 */
function rowOf(record: PacketRecord, inputs: Partial<LedgerInputs> = {}): LedgerRow {
  // Groups without rows are left out of the result, so the first group is the one that holds the
  // row, whoever has to move.
  const { groups } = groupLedgerRows({ ...EMPTY, ...inputs, packets: [record] });
  const row = groups[0]?.cards[0];
  if (!row) throw new Error("No row was made.");
  return row;
}
const withRun = (changes: Partial<RunRecord>) => ({
  runsByTask: new Map([["TASK-0001", [run(changes)]]]),
});
/** The record says that the operator accepted the work, and perhaps that it was merged. */
const accepted = (kind: "waits" | "merged"): Partial<LedgerInputs> => ({
  // The lane is there too, because the standing is worked out from the acceptance and the lanes
  // together. Only `fate` differs between work that waits for its merge and work that was merged.
  factsOf: () => ({
    isVerified: true,
    accepted: { taskId: "TASK-0001", agent: "claude", chainPosition: 3, fate: { kind } },
    lanes: [lane({ hasCopy: true })],
  }),
});
/**
 * A lane that was given to the agent an hour ago, can run and has not returned. `changes` is
 * spread last and wins over each default, even where it sets a field to `undefined`.
 */
const lane = (changes: Partial<StandingFacts["lanes"][number]> = {}) => ({
  ...{
    agent: "claude",
    laneId: "claude::TASK-0001",
    assignedAt: minutesAgo(60),
    dispatchId: "d-1",
  },
  ...{ hasCopy: true, canRun: true, isHeld: false, position: 1, lastReturn: undefined },
  ...{
    returned: undefined,
    lateReturn: undefined,
    goesOnAfterAccept: false,
    isSentBack: false,
    isAcceptOutdated: false,
    isMergeable: true,
  },
  ...{ lacksInstructions: false, ownsState: true },
  ...changes,
});
/**
 * The record says that the task was assigned, and nothing was accepted. Without this input the
 * ledger falls back to facts without lanes, and then it can't compare a run's dispatch with an
 * assignment.
 */
const given = (changes: Parameters<typeof lane>[0] = {}): Partial<LedgerInputs> => ({
  factsOf: () => ({ isVerified: true, accepted: undefined, lanes: [lane(changes)] }),
});
/**
 * The order matches the expected lists below: who has to move, the label of the pill, and how well
 * the record agrees with the run.
 */
const judged = (row: LedgerRow) => [row.whoseMove, row.lane.attention.label, row.truthGap];

/**
 * The newest instructions in most report cases. They are 60 minutes old, so a report from a few
 * minutes ago comes after them.
 */
const dispatch = {
  action: "dispatch",
  state: "IN_PROGRESS",
  dispatch_id: "d-1",
  agent: "claude",
  at: minutesAgo(60),
};
/**
 * A report names neither an agent nor a dispatch unless `fields` adds them. `fields` can also
 * replace the action, which turns the report into another kind of signal.
 */
const report = (minutes: number, fields: Record<string, string> = {}) => ({
  action: "progress",
  verdict: "Half way",
  at: minutesAgo(minutes),
  ...fields,
});

/**
 * The task id and the lane id match those of `packet` and `lane`. The hold only counts because
 * `EMPTY` marks the record of lane controls as verified.
 */
const hold: HeldLane = {
  id: "h-1",
  type: "operator_lane_control",
  action: "operator_hold",
  state: "HELD",
  laneId: "claude::TASK-0001",
  taskId: "TASK-0001",
  agent: "claude",
  packetPath: "/b/TASK-0001.md",
  reason: "Wait for the audit",
  level: "FULL_HUMAN",
  at: minutesAgo(1),
  chainHash: "h",
  chainPrev: null,
  chainPosition: 4,
};

// Each case gives a packet, the inputs that differ from `EMPTY`, and the result of `judged`. An
// explicit `undefined` matters here, as it overwrites the default: with `runsByTask: undefined`
// the same packet goes from "No run observed" to "Running". The last two cases mark the limit for
// silence: a report that is 30 minutes old still counts as work, and one of 30.1 minutes makes the
// agent quiet.
test.each<[string, PacketRecord, Partial<LedgerInputs>, string[]]>([
  [
    "no read model",
    packet("READY"),
    { laneControlIntegrity: undefined },
    ["your", "Fail closed", "aligned"],
  ],
  [
    "a return of a former assignee",
    packet("DONE"),
    { needsOperatorTaskIds: new Set(["TASK-0001"]) },
    ["your", "Needs operator", "aligned"],
  ],
  [
    "a held lane",
    packet("READY"),
    { heldByTask: new Map([["TASK-0001", [hold]]]) },
    ["your", "Held", "aligned"],
  ],
  ["ready", packet("READY"), {}, ["your", "Dispatch", "aligned"]],
  ["returned", packet("RETURNED"), {}, ["gate", "Gate open", "aligned"]],
  ["accepted", packet("AUDITED"), accepted("waits"), ["your", "To merge", "aligned"]],
  ["merged", packet("AUDITED"), accepted("merged"), ["parked", "Sealed", "aligned"]],
  [
    "no run in a list that was read",
    packet("IN_PROGRESS"),
    {},
    ["your", "No run observed", "unobserved"],
  ],
  [
    "the list wasn't read yet",
    packet("IN_PROGRESS"),
    { runsByTask: undefined, runSnapshotComplete: false },
    ["model", "Running", "aligned"],
  ],
  ["a live run", packet("IN_PROGRESS"), withRun({}), ["model", "Process alive", "aligned"]],
  [
    "a queued run",
    packet("IN_PROGRESS"),
    withRun({ status: "queued" }),
    ["model", "Queued", "aligned"],
  ],
  [
    "a run that ended",
    packet("IN_PROGRESS"),
    withRun({ status: "exited", exitCode: 0 }),
    ["your", "Run ended", "drifted"],
  ],
  [
    "a run whose end nobody saw",
    packet("IN_PROGRESS"),
    withRun({ status: "unknown-after-quit" }),
    ["your", "Outcome unknown", "unobserved"],
  ],
  [
    "a run without output",
    packet("IN_PROGRESS"),
    withRun({ status: "failed", exitCode: 1, childBytes: 0 }),
    ["your", "Died without output", "died_silently"],
  ],
  [
    "the agent reports",
    packet("IN_PROGRESS", dispatch, report(30)),
    {},
    ["model", "Agent reports working", "unobserved"],
  ],
  [
    "the agent went quiet",
    packet("IN_PROGRESS", dispatch, report(30.1)),
    {},
    ["your", "No word from the agent", "unobserved"],
  ],
])("%s", (_case, record, inputs, expected) => {
  // All three values are compared at once, since they come from the same observation and should
  // tell one story in the row.
  expect(judged(rowOf(record, inputs))).toEqual(expected);
});

// The newest signal with a State is compared with the packet's State. In the first case the
// dispatch claims `IN_PROGRESS` while the packet says `RETURNED`, but a pasted return explains
// that step, so there is no conflict. After an accept or a parking, an agent's later return is
// passed over, and the operator's own block, which agrees with the packet, is compared instead.
test.each<[string, StateRead, Record<string, string>[], boolean]>([
  ["a pasted return leaves the dispatch as the newest block", "RETURNED", [dispatch], false],
  [
    "an agent's own claim differs",
    "RETURNED",
    [{ action: "submit", agent: "claude", state: "DONE" }],
    true,
  ],
  ["a State after an accept", "RETURNED", [{ action: "accept", state: "AUDITED" }], true],
  [
    "another agent returns after the accept",
    "AUDITED",
    [
      { action: "accept", state: "AUDITED" },
      { action: "submit", agent: "claude", state: "REVIEW_READY" },
    ],
    false,
  ],
  [
    "an agent returns after its task was parked",
    "DEFERRED",
    [
      { action: "operator_parked", state: "DEFERRED" },
      { action: "submit", agent: "claude", state: "REVIEW_READY" },
    ],
    false,
  ],
  [
    "a hold says nothing of the State",
    "READY",
    [{ action: "operator_hold", state: "HELD" }],
    false,
  ],
  [
    "a word that is no State",
    "READY",
    [{ action: "note", agent: "claude", state: "thinking" }],
    true,
  ],
])("%s: conflict %s", (_case, state, signals, conflicts) => {
  // Only the presence of a conflict is tested, not its wording.
  expect(rowOf(packet(state, ...signals)).lane.conflict !== null).toBe(conflicts);
});

// An acceptance that the record refutes is a conflict in itself. One that is merely unproven
// raises none, and the task is then judged like any other returned work.
test("asks the operator to act if the record refutes an acceptance", () => {
  const unprovenAccept = { packetSays: "AUDITED", isRefuted: true };
  // `unprovenAccept` is put on a copy of the packet, because it isn't part of the signals from
  // which `packet` builds its record.
  const record = { ...packet("RETURNED_UNREVIEWED"), unprovenAccept };
  expect(judged(rowOf(record))).toEqual(["your", "Records disagree", "drifted"]);
  // Only `isRefuted` changes, so the move from the operator to the gate can have no other cause.
  const unclear = { ...record, unprovenAccept: { ...unprovenAccept, isRefuted: false } };
  expect(judged(rowOf(unclear))).toEqual(["gate", "Gate open", "aligned"]);
});

// Each case varies one reason why a report may not belong to the current work: its dispatch, its
// agent, its place among the signals, its action or its time. The reports are at most 9 minutes
// old, so none is dropped for age. A time slightly in the future is accepted, with 5 minutes as
// the last that counts and 5.1 as too far.
test.each<[string, Record<string, string>[], Partial<LedgerInputs>, boolean]>([
  ["of another dispatch", [dispatch, report(1, { dispatch_id: "d-0" })], {}, false],
  ["of another agent", [dispatch, report(1, { dispatch_id: "d-1", agent: "codex" })], {}, false],
  ["before a change request", [dispatch, report(9), { action: "request_changes" }], {}, false],
  [
    "untagged after a second dispatch",
    [dispatch, { ...dispatch, dispatch_id: "d-2" }, report(1)],
    {},
    false,
  ],
  [
    "of a lane that reports through its run",
    [dispatch, { action: "ignition" }, report(1)],
    {},
    false,
  ],
  ["that is the operator's own act", [dispatch, report(1, { action: "claim" })], {}, false],
  ["more than 5 minutes ahead", [dispatch, report(-5.1)], {}, false],
  ["up to 5 minutes ahead", [dispatch, report(-5)], {}, true],
])("a report %s counts: %s", (_case, signals, inputs, counts) => {
  // No run is given, and the list of runs counts as read. Otherwise the ledger wouldn't look for a
  // report at all, and each case would give null.
  expect(rowOf(packet("IN_PROGRESS", ...signals), inputs).agentReport !== null).toBe(counts);
});

// Here the dispatches come from `agentReportChains` instead of being worked out from the packet's
// signals alone.
test("with assignments from the record, counts reports only for the current dispatch", () => {
  // The report names its dispatch `d-1` but no agent, which the last expectation relies on.
  const record = packet("IN_PROGRESS", dispatch, report(1, { dispatch_id: "d-1" }));
  const reportWith = (id: string, agent: string | null, reassigned = false) => {
    const summary = { reassigned, currentDispatches: [{ id, agent }], dispatchCount: 1 };
    return rowOf(record, { agentReportChains: new Map([["TASK-0001", summary]]) }).agentReport;
  };
  // The report is one minute old and names the current dispatch, so it counts without naming an
  // agent.
  expect(reportWith("d-1", "claude")?.status).toBe("working");
  // The packet still shows `d-1`, but the record says that `d-2` is current, and the record
  // decides.
  expect(reportWith("d-2", "claude")).toBeNull();
  // After a reassignment, a report must name its agent.
  expect(reportWith("d-1", "claude", true)).toBeNull();
});

// Covers the order within a group, the order of the groups, the counts and the reuse of rows.
test("groups the rows, newest first, and keeps their objects while nothing changes", () => {
  // The agent is named so that the signal's time can date the row. `TASK-0002` has an empty time
  // and is expected after the dated rows.
  const at = (id: string, time: string) => testPacket(id, "READY", { agent: "claude", at: time });
  const packets = [
    at("TASK-0001", minutesAgo(9)),
    at("TASK-0002", ""),
    at("TASK-0003", minutesAgo(1)),
    testPacket("TASK-0005", "RETURNED", { agent: "claude", at: minutesAgo(20) }),
  ];
  // The closed task has no signals and still gets a row, in the last group.
  const inputs = { ...EMPTY, packets: [...packets, testPacket("TASK-0004", "CLOSED")] };
  const before = groupLedgerRows(inputs);
  expect(
    before.groups.map(({ label, cards }) => [label, cards.map(({ taskId }) => taskId)]),
  ).toEqual([
    ["Your move", ["TASK-0003", "TASK-0001", "TASK-0002"]],
    ["Gate's move", ["TASK-0005"]],
    ["Parked", ["TASK-0004"]],
  ]);
  // The counts include a zero for `model`, although that group is missing from the list above.
  expect(before.counts).toEqual({ your: 3, model: 0, gate: 1, parked: 1 });
  // The packets are the same objects as before, which the reuse depends on, and only the clock
  // moves by 30 seconds. `toBe` in the next line checks for the identical row, as an equal copy
  // would be rendered again.
  const after = groupLedgerRows({ ...inputs, nowMs: NOW + 30_000 });
  expect(after.groups[0]?.cards[0]).toBe(before.groups[0]?.cards[0]);
  // A board without packets gives no groups and sets `empty`.
  expect(groupLedgerRows({ ...EMPTY, packets: [] })).toMatchObject({ groups: [], empty: true });
});

// The override is at position 12 of the chain. A change request at 10 came earlier and leaves it
// standing, while one at 14 cancels it unless the task is still accepted at 12. An acceptance at
// 16 is a newer one, so the work no longer rests on the override.
test.each([
  ["an older change request", 10, 12, true],
  ["a later change request", 14, undefined, false],
  ["a later change request to another agent", 14, 12, true],
  ["a later accept of checked work", 10, 16, false],
])("an override after %s", (_case, changeRequest, accepted, counts) => {
  // The times are left empty, because positions in the chain decide the order.
  const overridden = overrideAcceptedTaskIds({
    acceptOverrides: [{ taskId: "T", chainPosition: 12, at: "" }],
    changeRequests: [{ taskId: "T", chainPosition: changeRequest }],
    acceptedTasks: accepted
      ? [{ taskId: "T", chainPosition: accepted, fate: { kind: "waits" } }]
      : [],
  });
  expect(overridden.has("T")).toBe(counts);
});

// In the first case the returned State decides the next step although the newest action is a
// dispatch. In the second the action decides, and it is recognised despite a capital letter and a
// zero-width space in front of it.
test.each<[StateRead, Record<string, string>, string]>([
  ["REVIEW_READY", { action: "dispatch" }, "Operator: review the returned agent output"],
  ["IN_PROGRESS", { action: "\u200bBlock" }, "Owner: resolve blocker before continuing"],
  ["AUDITED", { action: "accept_mergeable" }, "Governor: merge now"],
])("the next step of a task that is %s after %j", (state, signal, text) => {
  expect(nextAction(state, packet(state, signal).signals).text).toBe(text);
});

// The first two cases show that the offset is subtracted, so that 23:59 at +01:00 is 22:59 UTC,
// and that digits beyond the millisecond are kept as a fraction. The others look almost right but
// must give null: a 29 February outside a leap year, hour 24, a small `z`, a space for the `T`, an
// offset of 24 hours and the year 0.
test.each([
  ["2024-02-29T23:59:59.5+01:00", Date.parse("2024-02-29T22:59:59.500Z")],
  ["2024-01-01T10:00:00.1234Z", Date.parse("2024-01-01T10:00:00Z") + 123.4],
  ["2023-02-29T00:00:00Z", null],
  ["2024-01-01T24:00:00Z", null],
  ["2024-01-01T10:00:00z", null],
  ["2024-01-01 10:00:00Z", null],
  ["2024-01-01T10:00:00+24:00", null],
  ["0000-01-01T00:00:00Z", null],
])("parses the time %s as %s", (text, time) => {
  expect(parseStrictIsoTime(text)).toBe(time);
});

// The owner follows the assignment, not the last run: claude ran the task, and codex has it now.
test("shows a task with the agent that has it, and a held one with the reason for the hold", () => {
  const ran = withRun({ agent: "claude", status: "exited" });
  // `withRun` and `given` set different inputs, so they can be spread together without one
  // replacing the other.
  const taken = { ...ran, ...given({ agent: "codex" }) };
  expect(rowOf(packet("IN_PROGRESS"), taken).owner).toBe("codex");
  const held = rowOf(packet("IN_PROGRESS"), { heldByTask: new Map([["TASK-0001", [hold]]]) });
  expect(held.lane.blockedReason).toBe("Wait for the audit");
});

// The run started 90 minutes ago and the lane was assigned 60 minutes ago, so by the clock the run
// would be too old. Its dispatch id decides instead.
test("ignores a run that followed older instructions, whatever the clock says", () => {
  const after = (changes: Partial<RunRecord>) =>
    rowOf(packet("IN_PROGRESS"), {
      ...given(),
      ...withRun({ agent: "claude", startedAt: minutesAgo(90), ...changes }),
    });
  const failed = { status: "failed", exitCode: 1 } as const;
  // The run names the lane's own dispatch, so it counts although it seems to have started before
  // the assignment.
  expect(judged(after({ ...failed, dispatchId: "d-1" }))[1]).toBe("Run ended");
  // With the former dispatch `d-0`, the failure says nothing about the newest instructions.
  const row = after({ ...failed, dispatchId: "d-0" });
  expect(judged(row)).toEqual(["your", "No run observed", "unobserved"]);
  // The older run is hidden from `run`, which the row is judged by, but stays available as
  // `lastRun`.
  expect([row.run, row.lastRun?.status]).toEqual([null, "failed"]);
  // A run that is still live is shown even if it follows older instructions, since its process is
  // at work on the task.
  expect(judged(after({ dispatchId: "d-0" }))[1]).toBe("Process alive");
});

test("leaves nothing to do on work that was merged", () => {
  // Both calls use the same packet, so the different actors come from the fate of the accepted
  // work alone.
  const nextOf = (inputs: Partial<LedgerInputs>) =>
    rowOf(packet("AUDITED"), inputs).nextAction.actor;
  expect([nextOf(accepted("merged")), nextOf(accepted("waits"))]).toEqual(["nobody", "governor"]);
});

// The packet's signal has no time. The row is therefore dated by the packet's creation until
// `taskTimes` gives the time of a later event.
test("dates a task by its last event, not by its packet", () => {
  const returned = packet("RETURNED", { state: "RETURNED", agent: "codex", verdict: "Sorted." });
  const old = { ...returned, created: "2026-02-21 12:00" };
  const timeOf = (inputs: Partial<LedgerInputs>) => rowOf(old, inputs).chainTruth.at;
  expect(timeOf({})).toBe(old.created);
  const taskTimes = { [old.id]: { last: minutesAgo(1) } };
  expect(timeOf({ taskTimes })).toBe(minutesAgo(1));
});

// Claude's return is the newest signal and its lane comes first, but codex still waits for an
// answer, so the row has to name codex and quote its question.
test("a task that waits for an answer names the agent that asked, not another one that returned", () => {
  const asking = { agent: "codex", laneId: "codex::TASK-0001", returned: "BLOCKED" as const };
  const lanes = [lane({ returned: "RETURNED" }), lane(asking)];
  const factsOf = () => ({ isVerified: true, accepted: undefined, lanes });
  // The newest signal says `REVIEW_READY` while the packet says `BLOCKED`. The open question
  // explains that difference, which is why the row is expected to be "aligned".
  const blocked = packet(
    "BLOCKED",
    { agent: "codex", state: "BLOCKED", verdict: "English or German?" },
    { agent: "claude", state: "REVIEW_READY", verdict: "Wrote it." },
  );
  expect(rowOf(blocked, { factsOf })).toMatchObject({
    owner: "codex",
    truthGap: "aligned",
    nextAction: { reason: "Blocked: English or German?" },
    lane: { blockedReason: "English or German?" },
  });
  // With the same lanes but a packet that says `RETURNED`, the question no longer has priority and
  // the first lane is named.
  expect(rowOf(packet("RETURNED"), { factsOf }).owner).toBe("claude");
});
