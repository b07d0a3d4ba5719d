import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import type { VerifyState } from "../../lanes/verifyState.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { type ActFailure, sendAct } from "../../lib/sendAct.js";
import type { LaneAct } from "./actProgress.js";

/** Undefined until the operator has pressed anything. */
export type AcceptPhase =
  | { kind: "submitting" }
  /** The work doesn't count as verified, so nothing was written. */
  | { kind: "refused"; reason: string }
  /** The operator is typing why he accepts the work anyway. */
  | { kind: "draft" }
  | { kind: "error"; text: string }
  | {
      kind: "accepted";
      withOverride: boolean;
      /** Why the operator accepted it without passed checks. */
      reason?: string | undefined;
      /** The result of the lane's checks when the work was accepted. */
      verifyKind: VerifyState["kind"];
      warning?: string | undefined;
    };

/**
 * Accepts one agent's work. Work that isn't verified needs a reason, and the record says so.
 * Returns whether the task is accepted.
 */
export async function acceptLane(
  act: LaneAct<AcceptPhase>,
  request: Omit<PacketEventRequest, "verdict">,
  verifyKind: VerifyState["kind"],
  onAccepted: (withOverride: boolean) => void,
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "submitting") return false;
  act.set({ kind: "submitting" });
  const outcome = await sendAct(() =>
    bridge.appendPacketEvent({
      ...request,
      state: "AUDITED",
      action: "accept",
      verdict: "Operator accepted this lane.",
    }),
  );
  if (outcome.kind === "done") {
    const withOverride = outcome.answer.overrideRecorded;
    const { warning } = outcome;
    if (outcome.answer.unfinished && warning) {
      // The task still counts as returned. Accepting it a second time writes what is missing.
      act.finish({ kind: "error", text: warning }, warning);
      return false;
    }
    const reason = request.overrideReason;
    act.finish(
      { kind: "accepted", withOverride, reason, verifyKind, warning },
      acceptedText(withOverride),
    );
    onAccepted(withOverride);
    return true;
  }
  const phase = failedPhase(outcome, request.overrideReason !== undefined);
  act.finish(phase, phase.kind === "error" ? phase.text : notVerified(phase));
  return false;
}

export function acceptedText(withOverride: boolean): string {
  return withOverride
    ? "Accepted with a recorded override — the reason is on the event chain."
    : "Accepted. The task is AUDITED on the record, backed by the chain-recorded check run.";
}

export const notVerified = ({ reason }: { reason: string }) => `Not verified: ${reason}`;

function failedPhase(failure: ActFailure, overrideSent: boolean) {
  const { message, code, detail } = failure;
  if (code === "WORK_NOT_VERIFIED") return { kind: "refused" as const, reason: detail ?? message };
  const why = failureText(failure);
  const outcome = `Accept did not complete${why ? `: ${why}` : "."}`;
  const isRefused = code !== undefined;
  return { kind: "error" as const, text: `${outcome} ${leftBehind(isRefused, overrideSent)}` };
}

const UNRETURNED_STATES: ReadonlySet<string | undefined> = new Set([
  "PROPOSED",
  "READY",
  "IN_PROGRESS",
]);

function failureText({ message, code, detail: state }: ActFailure): string {
  if (code === "ILLEGAL_TRANSITION" && UNRETURNED_STATES.has(state)) {
    return "the task has not been moved to a returned state yet (returns that arrive by file scan do not advance it). Use Paste return to land the return on the task, or update its state, then accept.";
  }
  if (code === "ILLEGAL_TRANSITION" && state === "AUDITED") {
    return "this task was already accepted.";
  }
  return sentenceText(message);
}

function leftBehind(isRefused: boolean, overrideSent: boolean): string {
  if (isRefused) return "This try accepted and recorded nothing.";
  return overrideSent
    ? "Ostrand can't tell whether your override reason was saved to the record or the task was accepted. Check the task's state and the record before trying again."
    : "Ostrand can't tell whether the task was accepted. Check the task's state before trying again.";
}
