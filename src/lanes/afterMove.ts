import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { type DraftForm, readDraft } from "../lib/drafts.js";
import { type LaneActName, type LanePlace, laneAct } from "./laneActs.js";
import { lanesBefore } from "./laneAssignments.js";
import { draftPlace } from "./laneDrafts.js";

/**
 * A task can be given to another agent while the operator is writing. This finds the draft and the
 * action that he began on the previous lane, so that he can continue.
 */
export function placesAfterMove(
  place: LanePlace,
  ops: OpsSnapshot | null,
  { draft, act }: { draft: DraftForm<string>; act: LaneActName },
): { written: string; begun: LanePlace } {
  const places = [...lanesBefore(ops, place.taskId, place.lane)].map((lane) => ({
    ...place,
    lane,
  }));
  return {
    written: draftPlace(places.find((each) => readDraft(draft, draftPlace(each))) ?? place),
    begun: places.find((each) => laneAct(act, each).phase()) ?? place,
  };
}

export function movedText(taskId: string, agent: string, verb: string): string {
  return `${taskId} was moved to ${agent} while you wrote. ${keptText(verb)}`;
}

export function startedAnewText(taskId: string, agent: string, verb: string): string {
  return `${agent} was started on ${taskId} again while you wrote. ${keptText(verb)}`;
}

const keptText = (verb: string) =>
  `Nothing was recorded. Your words are kept: press ${verb} again.`;
