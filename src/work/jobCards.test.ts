import { expect, test } from "vitest";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { ledgerRowOf } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import {
  buildJobCards,
  groupJobCards,
  jobCardFromLedgerRow,
  limitCards,
  nothingNeedsYouSummary,
} from "./jobCards.js";

const accepted = { chainClaimVerified: true, overrideAcceptedTaskIds: new Set(["TASK-OVER"]) };
const working = { status: "working", at: "2026-03-02T10:00:00.000Z", ageSec: 5 } as const;
const running = runRecord("r", { status: "running", exitCode: null });
const merged: Partial<LedgerRow> = { state: "MERGED", whoseMove: "parked" };

test.each<[string, Partial<LedgerRow>, string]>([
  ["TASK-1", { ...merged, run: running }, "working"],
  ["TASK-1", { state: "DEFERRED", whoseMove: "your" }, "parked"],
  ["TASK-1", {}, "needs-you"],
  ["TASK-1", { whoseMove: "model", agentReport: working }, "working"],
  ["TASK-1", { whoseMove: "your", agentReport: working }, "needs-you"],
  ["TASK-1", merged, "proven"],
  ["TASK-OVER", merged, "accepted-override"],
  ["TASK-1", { state: "READY", whoseMove: "your", awaitingDispatch: true }, "queued"],
])("%s with %o is %s", (taskId, changes, state) => {
  expect(jobCardFromLedgerRow(ledgerRowOf(taskId, changes), accepted).state).toBe(state);
});

test("counts nothing as accepted without the record, and marks what only an agent says", () => {
  const unproven = { ...accepted, chainClaimVerified: false };
  expect(jobCardFromLedgerRow(ledgerRowOf("TASK-1", merged), unproven).state).toBe("needs-you");
  const reported = ledgerRowOf("TASK-1", { whoseMove: "model", agentReport: working });
  expect(jobCardFromLedgerRow(reported, accepted).agentReportsWorking).toBe(true);
  const alive = ledgerRowOf("TASK-1", { run: running });
  expect(jobCardFromLedgerRow(alive, accepted)).not.toHaveProperty("agentReportsWorking");
});

test("shows a project by its most informative task, and other tasks on their own", () => {
  const crew = (...taskIds: string[]) =>
    taskIds.map((taskId, hour) => ({
      id: taskId,
      status: "sent" as const,
      taskId,
      lastEventAt: `2026-03-02T0${hour}:00:00.000Z`,
    }));
  const rows = [
    ledgerRowOf("TASK-1"),
    ledgerRowOf("TASK-2", { run: running }),
    ledgerRowOf("TASK-3"),
  ];
  const projects = [
    { id: "p-1", title: "Shop", crewStatus: crew("task-1", "task-2") },
    { id: "p-2", title: "", crewStatus: crew("TASK-1") },
    { id: "p-3", title: "New", agents: ["kimi"], crewStatus: crew("TASK-8", "TASK-9") },
  ];
  expect(buildJobCards(projects, rows, accepted)).toMatchObject([
    { jobId: "p-1", title: "Shop", taskId: "TASK-2", state: "working" },
    { jobId: "p-2", title: "Title of TASK-1", taskId: "TASK-1", state: "needs-you" },
    { jobId: "p-3", state: "needs-you", agents: ["kimi"], lastEventAt: "2026-03-02T01:00:00.000Z" },
    { jobId: "TASK-3", taskId: "TASK-3" },
  ]);
});

test("lists the groups in order, with the newest card first", () => {
  const card = (id: string, at: string | null, changes: Partial<LedgerRow> = {}) =>
    jobCardFromLedgerRow(ledgerRowOf(id, { chainTruth: { state: "", at }, ...changes }), accepted);
  const cards = [
    card("TASK-1", null, merged),
    card("TASK-2", null),
    card("TASK-3", "2026-03-02"),
    card("TASK-4", "2026-03-03"),
  ];
  expect(groupJobCards(cards).map((group) => group.cards.map(({ jobId }) => jobId))).toEqual([
    ["TASK-4", "TASK-3", "TASK-2"],
    ["TASK-1"],
  ]);
  expect(limitCards([1, 2, 3], false, 2)).toEqual({ shown: [1, 2], hidden: 1 });
  expect(limitCards([1, 2, 3], true, 2).hidden).toBe(0);
});

test("summarizes the work when nothing waits for the operator", () => {
  const reporting = ledgerRowOf("TASK-1", {
    whoseMove: "model",
    agentReport: { status: "working", at: "", ageSec: 1 },
  });
  const summaryOf = (...rows: LedgerRow[]) =>
    nothingNeedsYouSummary(groupJobCards(buildJobCards([], rows, accepted)));
  expect(summaryOf(reporting, ledgerRowOf("TASK-2", merged), ledgerRowOf("TASK-3", merged))).toBe(
    "Nothing needs you. 1 reported working by its agent · 2 accepted.",
  );
  expect(summaryOf(ledgerRowOf("TASK-1", { state: "CLOSED" }))).toBe("Nothing needs you.");
  expect([summaryOf(), summaryOf(ledgerRowOf("TASK-1"))]).toEqual([null, null]);
});
