import { safeAgentSlug } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { isProgressNote, type UnfilledReturn } from "../../../common/board/packet/returns.js";
import { TEMPLATE_LINES, unfilledLinesOf } from "./returnTemplate.js";
import { type FoundReturn, type FoundSignal, returnFromPayload } from "./signalRecord.js";

/**
 * Blocks with which an agent tried to return, although it left a placeholder of the template in
 * them. They aren't returns and stay off the record, but the operator learns of them.
 */

/** What such a block would report without its unfilled lines. Null for any other block. */
export function triedReturn(found: FoundSignal): FoundReturn | null {
  const { payload } = found;
  const unfilled = unfilledLinesOf(payload);
  // Instructions quote the whole template, with which nobody tried anything.
  const isTouched = TEMPLATE_LINES.some((key) => payload.has(key) && !unfilled.includes(key));
  if (unfilled.length === 0 || !isTouched) return null;
  const filled = new Map([...payload].filter(([key]) => !unfilled.includes(key)));
  // The console's own blocks always have a State.
  if (unfilled.includes("state")) filled.set("state", "RETURNED");
  const read = returnFromPayload({ ...found, payload: filled });
  const isReturn =
    read &&
    read.signal.sourceKind !== "report" &&
    !isConsoleAct(read.signal) &&
    !isProgressNote(read.signal.state);
  return isReturn ? read : null;
}

/** Such a block, and the instructions that it answers. */
export interface TriedReturn {
  taskId: string;
  dispatchId: string;
  lines: UnfilledReturn["lines"];
}

/** A dispatch or such a block, as a file tells of it. */
export interface ToldStep {
  /** Its place in the text. */
  at: number;
  agent: string;
  dispatchId: string | undefined;
  /** Absent for a dispatch. */
  tried?: Omit<TriedReturn, "dispatchId">;
}

/**
 * The newest of them for each dispatch. One that names no dispatch answers the last one before it in
 * the file. Without any, it is a part of the task's text.
 */
export function triedReturnsOf(steps: readonly ToldStep[]): TriedReturn[] {
  const newest = new Map<string, TriedReturn>();
  const sent = new Map<string, string>();
  let last: string | undefined;
  for (const { agent, tried, ...step } of steps.toSorted((a, b) => a.at - b.at)) {
    const slug = safeAgentSlug(agent);
    const dispatchId = step.dispatchId ?? sent.get(slug) ?? last;
    if (dispatchId === undefined) continue;
    if (tried) {
      newest.set(dispatchId, { ...tried, dispatchId });
    } else {
      sent.set(slug, dispatchId);
      last = dispatchId;
    }
  }
  return [...newest.values()];
}

/** Those that answer an agent's present instructions, which it hasn't answered otherwise. */
export function unfilledReturnsOf(
  tried: readonly TriedReturn[],
  {
    laneAssignments,
    latestLaneReturns,
  }: Pick<OpsSnapshot, "laneAssignments" | "latestLaneReturns">,
): UnfilledReturn[] {
  return tried.flatMap(({ taskId, dispatchId, lines }) => {
    const lane = laneAssignments.find(({ assignmentId }) => assignmentId === dispatchId);
    if (lane?.taskId !== taskId) return [];
    const agent = safeAgentSlug(lane.agent);
    const said = latestLaneReturns.find((each) => each.taskId === taskId && each.agent === agent);
    const isAnswered = (said?.work?.chainPosition ?? 0) > lane.chainPosition;
    return isAnswered ? [] : { taskId, agent, lines };
  });
}
