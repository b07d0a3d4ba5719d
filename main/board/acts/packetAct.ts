import {
  type LaneAssignment,
  type LaneProjection,
  OPERATOR_TEXT_MAX,
} from "../../../common/board/lanes.js";
import type { SignalFields } from "../../../common/board/packet/signalBlock.js";
import type { PacketEventResult } from "../../../common/board/packetEvents.js";
import type { JsonObject } from "../../../common/lib/json.js";
import { singleLine } from "../../../common/lib/signalText.js";
import type { AppendedEvent, NewBoardEvent } from "../../record/appendEvent.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { isBlank } from "../lanes/fields.js";
import { formerAssigneeRefusal, laneRefusal } from "../lanes/refusals.js";
import { isPacketFile } from "../packets/packetPlace.js";
import type { PacketTarget } from "../packets/packetRequest.js";

/** One action, after the request was validated and the packet read. */
export interface PacketAct extends PacketTarget {
  /** The action in lower case, as refusals name it. */
  name: string;
  request: JsonObject;
  /** The packet's text at the start of the action. */
  packet: string;
  eventPath: string;
  append<Event extends NewBoardEvent>(record: Event): Promise<AppendedEvent>;
}

/** The effect of an action on the packet and on the answer. */
export interface ActOutcome {
  /** Values that this action adds to the packet's signal block. */
  block?: Partial<SignalFields>;
  echo: Partial<PacketEventResult>;
  warning?: string;
  /** The record already existed, so the packet may already have its signal block. */
  mayRepeat?: boolean;
}

export function refusal({ name }: PacketAct, reason: string): Error {
  return laneRefusal(name, reason);
}

/** The text of a field on one line; empty when the field isn't a string. */
export function lineOf(value: unknown): string {
  return typeof value === "string" ? singleLine(value) : "";
}

/** The operator's own text, recorded unchanged. Empty when it is blank. */
export function operatorText(value: unknown): string {
  const text = typeof value === "string" ? value.slice(0, OPERATOR_TEXT_MAX) : "";
  return isBlank(text) ? "" : text;
}

/** The id of the lane's agent. `what` completes the refusal when the request names none. */
export async function requiredAgent(act: PacketAct, what = "the governed lane"): Promise<string> {
  const agentId = lineOf(act.request.agentId);
  if (agentId === "") throw new Error(`${act.name} requires agentId so ${what} is explicit.`);
  return await resolveStableAgentId(act.boardFolderPath, "", agentId);
}

/** The lane's current assignment. Refuses a lane without one, or with one for another packet. */
export async function requiredAssignment(
  act: PacketAct,
  lanes: LaneProjection,
  laneId: string,
  advice = "Refresh the exact lane target.",
): Promise<LaneAssignment> {
  const assignment = await boundAssignment(act, lanes, laneId);
  if (assignment) return assignment;
  throw refusal(act, `${laneId} has no current chain-projected assignment. ${advice}`);
}

/** Like `requiredAssignment`, for actions that allow a lane without an assignment. */
export async function boundAssignment(
  act: PacketAct,
  lanes: LaneProjection,
  laneId: string,
): Promise<LaneAssignment | undefined> {
  const { name, boardFolderPath, filePath } = act;
  const assignment = lanes.assignments.find((current) => current.laneId === laneId);
  const former = lanes.formerAssignees.find(({ formerLaneId }) => formerLaneId === laneId);
  if (!assignment && former) throw formerAssigneeRefusal(name, former);
  if (assignment && !(await isPacketFile(filePath, boardFolderPath, assignment))) {
    throw refusal(
      act,
      `${laneId} is bound to ${assignment.packetPath}, not ${filePath}. Refresh the exact lane target.`,
    );
  }
  return assignment;
}
