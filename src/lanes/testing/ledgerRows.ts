/*
 * Builds whole standings and ledger rows for tests, which name only what matters to them. A row
 * takes its standing from `standingAt`, and in both functions `changes` is spread last and wins.
 * The spread is shallow, so a changed `lane` or `standing` replaces the whole default object.
 */
import type { Stage, TaskStanding } from "../../../common/board/standing.js";
import type { LedgerRow } from "../ledger/ledgerRow.js";

/** A task of which nothing but its stage matters. */
export function standingAt(stage: Stage, changes: Partial<TaskStanding> = {}): TaskStanding {
  // Both states stay RETURNED whatever the stage is, so a test that reads them has to change them
  // too.
  const state = "RETURNED";
  const nothing = { acts: [], actsOfOthers: [], formerAgents: [], heldAgents: [], lanes: [] };
  return { stage, state, resumedState: state, ...nothing, ...changes };
}

/** The row of a task that was just returned and waits for review. */
export function ledgerRowOf(taskId: string, changes: Partial<LedgerRow> = {}): LedgerRow {
  // Changing `state` alone leaves RETURNED in the standing, `chainTruth` and `lane`.
  return {
    taskId,
    title: `Title of ${taskId}`,
    state: "RETURNED",
    packetPath: `/board/queue/${taskId}.md`,
    owner: "codex",
    ownerName: "Codex",
    standing: standingAt("returned"),
    whoseMove: "your",
    awaitingDispatch: false,
    chainTruth: { state: "RETURNED", at: "2026-03-02T10:00:00.000Z" },
    run: null,
    lastRun: null,
    truthGap: "aligned",
    burn: { tokens: null },
    nextAction: { verb: "", text: "", actor: "governor", tone: "idle", reason: "" },
    lane: {
      taskId,
      title: null,
      recordAt: null,
      packetState: "RETURNED",
      attention: { bucket: "needs", label: "Gate open", pillClass: "gate" },
      attentionReason: "awaiting-review",
      conflict: null,
      proof: { kind: "plain", compact: "", sentence: "" },
      livery: { key: "codex", name: "Codex" },
      held: false,
      blockedReason: null,
    },
    acceptedWithOverride: false,
    agentReport: null,
    lostReturns: [],
    ...changes,
  };
}
