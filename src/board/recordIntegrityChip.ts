import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { Tone } from "../components/ui/tone.js";
import { laneControlVerified } from "./chainHead.js";
import { eventChainProblem, eventChainTexts } from "./eventChainProblem.js";

/** A few words on whether the board's record is intact. */
export function recordIntegrityChip(
  ops: OpsSnapshot | null,
  readError: string | null,
): { text: string; tone: Tone } {
  if (!ops) {
    return readError === null
      ? { text: "verifying chain…", tone: "faint" }
      : { text: eventChainTexts.unreadableReadout, tone: "alarm" };
  }
  if (laneControlVerified(ops)) return { text: "chain verified ✓", tone: "verified" };
  if (ops.laneControlIntegrity === "verified") {
    return { text: "no linked entries yet", tone: "faint" };
  }
  const problem = eventChainProblem(ops);
  if (problem === "unreadable") return { text: eventChainTexts.unreadableReadout, tone: "alarm" };
  const text = problem === "changed" ? eventChainTexts.changedReadout : "chain unverifiable";
  return { text, tone: "alarm" };
}
