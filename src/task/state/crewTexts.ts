/*
 * Chooses the short label and colour tone for an agent's lane. `crewStatusLabel` looks only at the
 * lane's status, while `returnedLaneLabel` refines a return with the state of its checks and with
 * the work accepted on the task. Both hand out shared constant objects where the text is fixed, so
 * callers must not change them.
 */
import { safeAgentSlug } from "../../../common/board/lanes.js";
import type { AcceptedTask } from "../../../common/board/opsSnapshot.js";
import type { Tone } from "../../components/ui/tone.js";
import { isOnlyReviewed } from "../../lanes/acceptedWork.js";
import { beganWithoutChecks, type VerifyState } from "../../lanes/verifyState.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";

export interface LaneLabel {
  label: string;
  tone: Tone;
}

const NOT_CHECKED: LaneLabel = {
  label: "Result received — not checked yet",
  tone: "neutral",
};

const NOT_SENT: LaneLabel = { label: "Not sent yet", tone: "neutral" };

/**
 * The `Record` type demands an entry for each status, so a new status doesn't compile until it has
 * a label here.
 */
const STATUS_LABELS: Readonly<Record<CrewLaneStatus["status"], LaneLabel>> = {
  selected: NOT_SENT,
  "ready-to-brief": NOT_SENT,
  sent: { label: "Handoff sent", tone: "neutral" },
  opened: { label: "Opened / needs return", tone: "hud" },
  returned: NOT_CHECKED,
  stale: { label: "Stale", tone: "pending" },
  // The lane's note says why.
  "not-configured": { label: "Not sent", tone: "pending" },
};

const FAILED: LaneLabel = { label: "Result received — checks failed", tone: "pending" };
const RECEIVED: LaneLabel = { label: "Result received", tone: "neutral" };
/** Without passed checks, so that it isn't shown like proven work. */
const ACCEPTED: LaneLabel = { label: "Result accepted", tone: "muted" };

export const BLOCKED: LaneLabel = { label: "BLOCKED", tone: "alarm" };
export const SENT_BACK: LaneLabel = { label: "Sent back", tone: "neutral" };

export function crewStatusLabel(status: CrewLaneStatus["status"]): LaneLabel {
  return STATUS_LABELS[status];
}

/**
 * A return only means that something arrived. The label says more only if checks have ended or the
 * operator has accepted work on the task.
 */
export function returnedLaneLabel(
  agent: string,
  checks: VerifyState | undefined,
  accepted: AcceptedTask | undefined,
): LaneLabel {
  // Passed checks outrank an acceptance, which therefore only matters inside this branch.
  if (checks?.kind !== "passed") {
    const taken = accepted?.agent;
    // The accepted name is turned into a slug first, because `agent` is compared as one.
    if (taken !== undefined && safeAgentSlug(taken) === agent) return ACCEPTED;
    // Another agent's work was taken. This lane then shows the plain "Result received" even if its
    // own checks failed, as nobody has to act on it any more.
    const isSettled = taken !== undefined && !isOnlyReviewed(accepted);
    if (isSettled || beganWithoutChecks(checks)) return RECEIVED;
    return checks?.kind === "failed" ? FAILED : NOT_CHECKED;
  }
  // An empty list of caveats counts as none.
  const caveat = checks.caveats?.length ? ", with a caveat" : "";
  return { label: `Result received — checks passed${caveat}`, tone: "verified" };
}
