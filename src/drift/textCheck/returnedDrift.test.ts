/*
 * Follows drift in returned work from its detection to the messages about it. The first test runs
 * `detectDriftOnReturns` on several lanes and passes its results on to `escalationNotices`. The
 * other two check the wording of the first notification and the gate that decides which tasks get
 * a reminder. In the first test the order of calls matters, because `input` holds one set of
 * checked signals that the later calls share.
 */
import { expect, it, vi } from "vitest";
import type { StateRead } from "../../../common/board/packet/states.js";
import { expectMessages } from "../../../common/lib/testing/expectMessages.js";
import { emptyContinuityCanon } from "../../project/canonChanges.js";
import {
  createReminderGate,
  escalationNotices,
  firstDriftNotification,
} from "../driftNotifications.js";
import { detectDriftOnReturns } from "./returnedDrift.js";

const at = "2026-03-02T10:00:00Z";
const decision = {
  id: "a",
  decisionText: "auth uses server sessions",
  alternatives: ["JWT bearer tokens in the API layer"],
  decidedAt: at,
  origin: "choose" as const,
};

it("checks each return once, with its report, and sends one notification per task", async () => {
  // The warning comes twice because "gone.md" is tried once with the reworded decision and once in
  // the main call. The repeated call skips the signal before reading.
  const unread = "sync report read failed (falling back to verdict+next): gone";
  expectMessages(unread, unread);
  const signal = (id: string, taskId: string, report: string) => ({
    id,
    taskId,
    agent: "Codex CLI",
    at,
    // The agent writes `at`, but this time comes from Ostrand.
    ingestedAt: id === "5" ? "2026-03-02T09:59:59Z" : at,
    verdict: "Done.",
    report,
  });
  // Every report that can be read contains the rejected alternative, so a return without a finding
  // was left out for another reason.
  const readReport = vi.fn(async (path: string) => {
    if (path === "gone.md") throw new Error("gone");
    return "It has JWT bearer tokens in the API layer.";
  });
  // TASK-3 has no matching signal, because its lane's last event is one millisecond later than the
  // signal's `at`. TASK-5 is read, but its signal arrived one second before the decision, which
  // therefore doesn't apply to it.
  const input = {
    canon: { ...emptyContinuityCanon("p"), decisions: [decision] },
    updates: ["TASK-1", "task-1", "TASK-2", "TASK-3", "TASK-5"].map((taskId) => ({
      id: "codex",
      status: "returned" as const,
      taskId,
      lastEventAt: taskId === "TASK-3" ? "2026-03-02T10:00:00.001Z" : at,
    })),
    signals: [
      signal("1", "TASK-1", "r.md"),
      signal("2", "task-1", "r.md"),
      signal("3", "TASK-2", "gone.md"),
      signal("4", "TASK-3", "r.md"),
      signal("5", "TASK-5", "before the decision.md"),
    ],
    checkedSignalIds: new Set<string>(),
    readReport,
  };
  expect(await detectDriftOnReturns({ ...input, canon: null })).toEqual([]);
  // The new wording is one second later than the newest signal, so the decision is left out for
  // all of them. This call gets its own set of checked signals, since otherwise the main call
  // below would skip them all.
  const reworded = { ...decision, rewordedAt: "2026-03-02T10:00:01Z" };
  const canon = { ...input.canon, decisions: [reworded] };
  const checkedSignalIds = new Set<string>();
  expect(await detectDriftOnReturns({ ...input, canon, checkedSignalIds })).toEqual([]);
  // Forgets the reads of the call above, so that the count below covers only the two calls with
  // `input`.
  readReport.mockClear();
  const results = await detectDriftOnReturns(input);
  expect(results.map(({ signalId }) => signalId)).toEqual(["1", "2"]);
  expect(await detectDriftOnReturns(input)).toEqual([]);
  // The four reads are for signals 1, 2, 3 and 5. Signal 4 matches no lane, and the second call
  // reads nothing.
  expect(readReport).toHaveBeenCalledTimes(4);

  const notices = (escalated: string[]) =>
    escalationNotices({
      results,
      remindedSignalIds: new Set(["1", "2"]),
      escalatedSignalIds: new Set(escalated),
      projectId: "p",
      agentLabel: () => "Claude",
    });
  // Both results were reminded of, but "TASK-1" and "task-1" are the same task, so one notice is
  // left.
  expect(notices([]).map(({ title }) => title)).toEqual([
    "Claude's result may go against your decision — TASK-1",
  ]);
  expect(notices(["1", "2"])).toEqual([]);
});

it("shortens a long decision, and counts the others", () => {
  const flag = (decisionQuote: string) => ({
    contradictedDecisionId: "a",
    decisionText: "",
    recordedAt: at,
    evidence: { decisionQuote, returnQuote: "" },
    explanation: "",
    source: "deterministic" as const,
  });
  const result = { signalId: "1", agentId: "Codex", taskId: "TASK-1", returnBody: "" };
  const body = (...quotes: string[]) =>
    firstDriftNotification({ ...result, flags: quotes.map(flag) }, "p").body;
  // The quote of 150 characters is cut to 119 and the ellipsis, 120 in all. The other two flags
  // appear only in the count.
  expect(body("x".repeat(150), "", "")).toContain(`“${"x".repeat(119)}…” (+2 more) (local`);
  expect(body("", "")).toContain("Codex' result may go against 2 decisions you made on TASK-1 (");
});

it("reminds only of tasks that still wait for the operator", () => {
  const states = new Map<string, StateRead>([
    ["TASK-1", "RETURNED"],
    ["TASK-2", "AUDITED"],
    ["TASK-3", "UNKNOWN"],
    ["TASK-4", "RETURNED"],
  ]);
  const waiting = (assignedTaskIds: string[], packetStates: typeof states | null = states) =>
    ["task-1", "TASK-2", "TASK-3", "TASK-4", "TASK-5"].filter(
      createReminderGate({
        trackedTaskIds: ["TASK-1", "TASK-2", "TASK-3"],
        syncedTaskIds: ["task-4", "TASK-5"],
        assignedTaskIds,
        packetStates,
      }),
    );
  // Tasks match whatever the case of their letters. TASK-2 and TASK-3 are in other states, and
  // TASK-5 has no state at all.
  expect(waiting([])).toEqual(["task-1", "TASK-4"]);
  expect(waiting(["task-4"])).toEqual(["TASK-4"]);
  expect(waiting([], null)).toEqual([]);
});
