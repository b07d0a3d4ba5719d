/*
 * Records one step of an adversarial review as an event on the task's packet. The step is first
 * translated into the event's fields, the receipt that must come back and the sentence for the
 * operator. The write counts as done only if the answer carries that receipt. The phase of the act
 * guards against a second send while one is under way.
 */
import type { PacketEventRequest, PacketEventResult } from "../../../common/board/packetEvents.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sendAct } from "../../lib/sendAct.js";
import type { LaneAct } from "./actProgress.js";

/** Undefined if nothing is sent and nothing went wrong. */
export type ReviewPhase = { kind: "failed"; message: string } | { kind: "submitting" };

/** One step of an adversarial review, as the operator records it. */
export type ReviewAct =
  | { name: "gauntlet_round_opened"; adversary: string; head: string }
  | { name: "gauntlet_verdict"; verdict: "SAFE" | "UNSAFE"; findings: number }
  | { name: "gauntlet_operator_verified"; verdictId: string };

interface ReviewedLane {
  boardFolderPath: string;
  packetPath: string;
  taskId: string;
  agent: string;
}

/** Returns whether the step was recorded. */
export async function reviewLane(
  act: LaneAct<ReviewPhase>,
  { boardFolderPath, packetPath, taskId, agent }: ReviewedLane,
  step: ReviewAct,
  onRecorded: () => void,
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "submitting") return false;
  act.set({ kind: "submitting" });
  // `request` is spread last into the event below, which is where its required `verdict` text
  // comes from.
  const { receipt, done, request } = recordOf(step);
  const outcome = await sendAct(() =>
    bridge.appendPacketEvent({
      boardFolderPath,
      filePath: packetPath,
      taskId,
      agentId: agent,
      action: step.name,
      ...request,
    }),
  );
  // The phase `failed` doesn't block the guard above, so the operator can send the step again.
  const fail = (message: string) => {
    act.finish({ kind: "failed", message }, message);
    return false;
  };
  if (outcome.kind !== "done") return fail(outcome.message || "Unknown error.");
  // A write can succeed without recording this step, so success alone isn't enough: opening a
  // round must be answered with `round_opened`.
  if (outcome.answer.gauntletRecorded !== receipt) {
    return fail("The write returned without a receipt. Read the task again before trying again.");
  }
  // Clears the phase before the caller is told. A warning takes the place of the usual sentence.
  act.finish(undefined, outcome.warning ?? done);
  onRecorded();
  return true;
}

interface ReviewRecord {
  receipt: PacketEventResult["gauntletRecorded"];
  done: string;
  /**
   * Only `verdict` is required, because the other fields differ from step to step.
   */
  request: Partial<PacketEventRequest> & Pick<PacketEventRequest, "verdict">;
}

/**
 * There is no default case, so in strict mode a new kind of step fails to compile until it is
 * handled here.
 */
function recordOf(step: ReviewAct): ReviewRecord {
  switch (step.name) {
    case "gauntlet_round_opened":
      return {
        receipt: "round_opened",
        done: "the review round is open.",
        request: {
          verdict: `Operator opened a review round for ${step.adversary}.`,
          gauntletAdversary: step.adversary,
          gauntletReviewedHead: step.head,
        },
      };
    // An `UNSAFE` verdict with 3 findings becomes `gauntletVerdict: "UNSAFE"` and
    // `gauntletFindingsCount: 3`, and expects the receipt `verdict`.
    case "gauntlet_verdict":
      return {
        receipt: "verdict",
        done: "the adversary's verdict was recorded.",
        request: {
          verdict: `Operator recorded the adversary's verdict: ${step.verdict}.`,
          gauntletVerdict: step.verdict,
          gauntletFindingsCount: step.findings,
        },
      };
    case "gauntlet_operator_verified":
      return {
        receipt: "operator_verified",
        done: "the verdict was confirmed.",
        request: {
          verdict: "Operator confirmed the adversary's verdict.",
          gauntletVerdictRecordId: step.verdictId,
        },
      };
  }
}
