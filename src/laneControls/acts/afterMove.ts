/**
 * A task can be given to another agent while the operator is writing. These functions find the
 * draft and the action that he began on the previous lane, so that he can continue.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { lanesBefore } from "../../lanes/laneAssignments.js";
import { type DraftForm, readDraft } from "../../lib/drafts.js";
import { type LaneActName, type LanePlace, laneAct } from "./laneActs.js";
import { draftPlace } from "./laneDrafts.js";

type Ops = OpsSnapshot | null;

/** The lane on which the action began. */
export function begunPlace(name: LaneActName, place: LanePlace, ops: Ops): LanePlace {
  return placesOf(place, ops).find((each) => laneAct(name, each).phase()) ?? place;
}

/** Where the draft is stored. */
export function writtenPlace(form: DraftForm<string>, place: LanePlace, ops: Ops): string {
  const places = placesOf(place, ops).map(draftPlace);
  return places.find((each) => readDraft(form, each)) ?? draftPlace(place);
}

const placesOf = (place: LanePlace, ops: Ops) =>
  [...lanesBefore(ops, place.taskId, place.lane)].map((lane) => ({ ...place, lane }));

/** `change` says what happened to the lane, and `written` is the operator's draft. */
export function changedMeanwhileText(change: string, verb: string, written: string): string {
  const kept = written.trim() && ` Your words are kept: press ${verb} again.`;
  return `${change} meanwhile. Nothing was recorded.${kept}`;
}
