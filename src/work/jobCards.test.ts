/*
 * Pins down how ledger rows become cards, how projects claim them, and when the summary speaks.
 * The fixtures are partial rows that ledgerRowOf completes, so a test names only the fields that
 * matter to it. Tests that share a fixture spread it into a new object and leave the original as
 * it is. The first tests look at single cards; the later ones pass lists through buildJobCards and
 * groupJobCards, whose groups the summary reads.
 */
import { expect, test } from "vitest";
import type { LaneStanding, Stage, StandingAct } from "../../common/board/standing.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { ledgerRowOf, standingAt } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import {
  buildJobCards,
  groupJobCards,
  jobCardFromLedgerRow,
  limitCards,
  nothingNeedsYouSummary,
} from "./jobCards.js";

const running = runRecord("r", { status: "running", exitCode: null });
/**
 * The changes are spread last, so they win: working replaces the move "your" with "model".
 */
const at = (stage: Stage, changes: Partial<LedgerRow> = {}): Partial<LedgerRow> => ({
  ...{ standing: standingAt(stage), whoseMove: "your" },
  ...changes,
});
const working = at("working", { whoseMove: "model", run: running });
/**
 * Differs from working only in its run. Null there is what sets agentReportsWorking on a card at
 * work.
 */
const reported = at("working", { whoseMove: "model", run: null });
/**
 * Without an act, the lane gets an empty list of acts. The changes come last and can replace any
 * default, the agent included.
 */
const lane = (stage: Stage, act?: StandingAct, changes: Partial<LaneStanding> = {}) => ({
  ...{ agent: "codex", laneId: "", stage, state: "IN_PROGRESS" as const, acts: act ? [act] : [] },
  ...{ returned: undefined, isSentBack: false, isCommitRefused: false, isAcceptOutdated: false },
  ...changes,
});
const merged = at("merged", { whoseMove: "parked" });
const parked = at("returned", { standing: standingAt("returned", { state: "DEFERRED" }) });

// The rows "merged" and "merged, and held" differ only in whoseMove: "parked" gives proven, "your"
// gives needs-you. The override changes the state only through acceptedWithOverride.
test.each<[string, Partial<LedgerRow>, string]>([
  ["at work", working, "working"],
  ["parked", parked, "parked"],
  ["returned", at("returned"), "needs-you"],
  ["accepted, and still to be merged", at("accepted"), "needs-you"],
  ["merged", merged, "proven"],
  ["merged over failed checks", { ...merged, acceptedWithOverride: true }, "accepted-override"],
  ["merged, and held", at("merged"), "needs-you"],
  ["new", at("new", { awaitingDispatch: true }), "queued"],
])("a task that is %s", (_what, changes, state) => {
  expect(jobCardFromLedgerRow(ledgerRowOf("TASK-1", changes)).state).toBe(state);
});

test("says what each agent waits for, and marks what only an agent says", () => {
  const cardOf = (changes: Partial<LedgerRow>) =>
    jobCardFromLedgerRow(ledgerRowOf("TASK-1", changes));
  expect(cardOf(reported).agentReportsWorking).toBe(true);
  // The card leaves the key out instead of setting it to false, so the test asks for a missing
  // property.
  expect(cardOf(working)).not.toHaveProperty("agentReportsWorking");
  const queued = runRecord("r", { status: "queued", exitCode: null });
  expect(cardOf({ ...working, run: queued })).toMatchObject({ state: "working", isQueued: true });
  // The run is still queued, but isQueued needs its agent to be the row's owner, and here the
  // owner is another one.
  expect(cardOf({ ...working, run: queued, owner: "claude" })).not.toHaveProperty("isQueued");
  const parkedAtWork = standingAt("working", { state: "DEFERRED" });
  // DEFERRED does not always make a card parked. At the stage working the card stays at work, and
  // this flag tells of the parking.
  expect(cardOf({ standing: parkedAtWork }).isParkedAtWork).toBe(true);
  const waits = (...acts: StandingAct[]) =>
    cardOf({ whoseMove: "your", standing: standingAt("accepted", { acts }) }).waits;
  expect(waits("merge", "requestChanges")).toBe("to merge");
  // Only one act is put into words. With checks and merge both open, the card speaks of the
  // checks.
  expect(waits("checks", "merge")).toBe("to check again");
  const waitsOf = (...lanes: LaneStanding[]) =>
    cardOf({ whoseMove: "your", standing: standingAt("ended", { lanes }) }).waits;
  // Different waits are joined with a dot, equal ones are said once: two lanes to unblock give a
  // single "asks you". The act runAgain reads "run failed", "to run" or "no return", depending on
  // the lane's failed run and its return.
  expect([
    waitsOf(lane("returned", "accept"), lane("ended", "runAgain", { hasFailedRun: true })),
    waitsOf(
      lane("returned", "unblock"),
      lane("ended", "unblock", { returned: "BLOCKED", asksOperator: true }),
    ),
    waitsOf(lane("ended", "runAgain", { returned: "BLOCKED" }), lane("given", "handOver")),
    waitsOf(lane("ended", "runAgain")),
    waitsOf(lane("returned", "release")),
  ]).toEqual([
    "to review · run failed",
    "asks you",
    "to run · to hand over",
    "no return",
    "on hold",
  ]);
  // The row itself names the agent that is working.
  const lanes = [lane("working", undefined, { agent: "claude" }), lane("returned", "accept")];
  // The lane at work adds no words, and the wait of the other lane gets its agent's name in front.
  expect(cardOf({ standing: standingAt("working", { lanes }) }).waits).toBe("codex: to review");
});

test("shows each task once, and a project by its most informative one", () => {
  const crew = (...taskIds: string[]) =>
    taskIds.map((taskId) => ({ id: taskId, status: "sent" as const, taskId }));
  const returned = (id: string, day: number) =>
    ledgerRowOf(id, { chainTruth: { state: "RETURNED", at: `2026-03-0${day}` } });
  const rows = [
    returned("TASK-1", 1),
    ledgerRowOf("TASK-2", working),
    returned("TASK-3", 3),
    returned("TASK-4", 2),
  ];
  const begun = { id: "kimi", status: "selected" as const, lastEventAt: "2026-03-02" };
  // The projects cover four cases: two tasks of which one leads, a single task, no task yet, and
  // tasks that have no row. The last one must yield no card at all. The ids of p-1 are in lower
  // case and still have to find their rows.
  const projects = [
    { id: "p-1", title: "Shop", crewStatus: crew("task-1", "task-2") },
    { id: "relaunched", title: "Again", crewStatus: crew("TASK-4") },
    { id: "p-4", title: "New", agents: ["kimi"], crewStatus: [begun] },
    { id: "deleted", title: "Its file is gone", taskId: "TASK-8", crewStatus: crew("TASK-9") },
  ];
  // Cards without a task come first, then the rows in their own order. TASK-2 leads p-1 because
  // working ranks before needs-you, so it takes the project's id as jobId, while TASK-1 keeps its
  // own and gets only the projectId.
  expect(buildJobCards(projects, rows)).toMatchObject([
    { jobId: "p-4", state: "needs-you", agents: ["kimi"], lastEventAt: "2026-03-02" },
    { jobId: "TASK-1", projectId: "p-1", title: "Title of TASK-1", state: "needs-you" },
    { jobId: "p-1", projectId: "p-1", title: "Title of TASK-2", taskId: "TASK-2" },
    { jobId: "TASK-3", taskId: "TASK-3" },
    { jobId: "relaunched", taskId: "TASK-4", state: "needs-you" },
  ]);
});

test("lists the groups in order, with the newest card first", () => {
  const card = (id: string, at: string | null, changes: Partial<LedgerRow> = {}) =>
    jobCardFromLedgerRow(ledgerRowOf(id, { chainTruth: { state: "", at }, ...changes }));
  const cards = [
    card("TASK-1", null, merged),
    card("TASK-2", null),
    card("TASK-3", "2026-03-02"),
    card("TASK-4", "2026-03-03"),
  ];
  // Groups without cards are left out. Within a group, a card without a time comes after the dated
  // ones, as TASK-2 does.
  expect(groupJobCards(cards).map((group) => group.cards.map(({ jobId }) => jobId))).toEqual([
    ["TASK-4", "TASK-3", "TASK-2"],
    ["TASK-1"],
  ]);
  expect(limitCards([1, 2, 3], false, 2)).toEqual({ shown: [1, 2], hidden: 1 });
  expect(limitCards([1, 2, 3], true, 2).hidden).toBe(0);
});

test("summarizes the work when nothing waits for the operator", () => {
  const reporting = ledgerRowOf("TASK-1", reported);
  const summaryOf = (...rows: LedgerRow[]) =>
    nothingNeedsYouSummary(groupJobCards(buildJobCards([], rows)));
  // The reported card is subtracted from those at work, which leaves 0 running, and counts of 0
  // are not mentioned.
  expect(summaryOf(reporting, ledgerRowOf("TASK-2", merged), ledgerRowOf("TASK-3", merged))).toBe(
    "Nothing needs you. 1 reported working by its agent · 2 accepted.",
  );
  // Parked cards have no count in the summary, so only its first sentence remains.
  expect(summaryOf(ledgerRowOf("TASK-1", parked))).toBe("Nothing needs you.");
  // Null has two causes here: there are no cards at all, or one still waits for the operator.
  expect([summaryOf(), summaryOf(ledgerRowOf("TASK-1"))]).toEqual([null, null]);
  const besides = (...others: LaneStanding[]) =>
    ledgerRowOf("TASK-1", {
      ...working,
      standing: standingAt("working", { lanes: [lane("working"), ...others] }),
    });
  // A lane that is at work adds no wait even if it can be released, so this row counts as running
  // like the one without a second lane.
  const held = besides(lane("working", "release"));
  expect([besides(), held].map((row) => summaryOf(row))).toEqual([
    "Nothing needs you. 1 running.",
    "Nothing needs you. 1 running.",
  ]);
  // One lane is at work, but the other waits for its checks, and that is enough to withhold the
  // summary.
  expect(summaryOf(besides(lane("returned", "checks")))).toBeNull();
});
