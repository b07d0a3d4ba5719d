import {
  acceptedStates,
  preDispatchStates,
  RETURN_ON_TABLE_STATES,
  type StateRead,
} from "../../common/board/packet/states.js";
import type { MarkState } from "../components/ui/Mark.js";

/**
 * The mark for a task's State. No mark says "working", because a State doesn't show whether anybody
 * is.
 */
export function packetStateMark(state: StateRead, acceptedWithOverride: boolean): MarkState {
  if (RETURN_ON_TABLE_STATES.has(state)) return "yours";
  if (acceptedStates.has(state)) return acceptedWithOverride ? "override" : "done";
  if (preDispatchStates.has(state)) return "waiting";
  if (state === "BLOCKED") return "caution";
  return state === "DEFERRED" ? "parked" : "plain";
}
