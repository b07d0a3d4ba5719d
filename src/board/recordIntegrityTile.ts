import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { eventChainProblem, eventChainTexts } from "./eventChainProblem.js";
import { integrityLabels } from "./stateLabels.js";

interface IntegrityTile {
  valueText: string;
  caption?: string;
  tone?: "ok" | "bad";
}

const NOT_READ: IntegrityTile = { valueText: "—", caption: eventChainTexts.unreadableCaption };

/** Never claims more than the record's snapshot has shown. */
export function recordIntegrityTile(
  ops: OpsSnapshot | null,
  readError: string | null,
): IntegrityTile {
  if (!ops) return readError ? NOT_READ : { valueText: "—", caption: "verifying…" };
  if (ops.laneControlIntegrity !== "verified") {
    const problem = eventChainProblem(ops);
    if (problem === "unreadable") return NOT_READ;
    const valueText =
      problem === "changed" ? eventChainTexts.changedTile : integrityLabels.unverifiable;
    return { valueText, tone: "bad" };
  }
  return (ops.chainHeadPosition ?? 0) > 0
    ? { valueText: integrityLabels.verified, tone: "ok" }
    : { valueText: "—", caption: "no linked entries yet" };
}
