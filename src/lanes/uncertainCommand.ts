/**
 * Handles a note or a reassignment whose answer was lost. It may have been recorded, so it is sent
 * again only when the record shows that it wasn't.
 */
import type { LaneCommand } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { hasVerifiedChainHead } from "../board/chainHead.js";
import { normalizePathKey } from "./laneRecords.js";
import { normalizeTaskId } from "./laneTarget.js";

export interface UncertainLaneCommand {
  /** The message of the error. */
  message: string;
  intent: "steer" | "reassign";
  requestId: string;
  taskId: string;
  packetPath: string;
  /** The assignment for which the command's dialog was opened. */
  assignmentId: string;
  /** The note or the reason as typed. */
  operatorText: string;
  reassignToAgent?: string;
  /** The hash of the record's last entry when the command was sent. */
  chainHeadHash?: string;
  chainHeadPosition?: number;
  /** The snapshot was read after the failure. */
  refreshed: boolean;
}

type LaneCommandOutcome =
  | { kind: "landed"; recordId: string; chainHash: string }
  /** It wasn't recorded, so it can be sent again. */
  | { kind: "retryable" }
  /** The next snapshot will show what happened. */
  | { kind: "waiting" }
  | { kind: "blocked"; reason: string };

export function laneCommandOutcome(
  uncertain: UncertainLaneCommand,
  ops: OpsSnapshot | null,
): LaneCommandOutcome {
  const { chainHeadHash = "", chainHeadPosition: before = 0 } = uncertain;
  if (!ops || !hasVerifiedChainHead(ops) || !chainHeadHash.trim() || before < 1) {
    return blocked("a validated before/after chain anchor is unavailable");
  }
  const after = ops.chainHeadPosition ?? 0;
  const [command, another] = ops.recentLaneCommands.filter(
    ({ requestId }) => requestId === uncertain.requestId,
  );
  if (another) return blocked("its request identity is not unique on the validated projection");
  if (command) {
    const isNew = command.chainPosition > before && command.chainPosition <= after;
    return isNew && matchesLaneCommand(uncertain, command)
      ? { kind: "landed", recordId: command.id, chainHash: command.chainHash }
      : blocked(
          "its request identity is already bound to a different or pre-existing chain record",
        );
  }
  if (!uncertain.refreshed) return { kind: "waiting" };
  if (ops.chainHeadHash === chainHeadHash && after === before) return { kind: "retryable" };
  return {
    kind: "blocked",
    reason:
      "The verified chain advanced without a newer exact command record. Inspect Chain before retrying.",
  };
}

function blocked(why: string): LaneCommandOutcome {
  return { kind: "blocked", reason: `The command outcome is UNVERIFIABLE because ${why}.` };
}

function matchesLaneCommand(uncertain: UncertainLaneCommand, command: LaneCommand): boolean {
  const { assignmentId, operatorText } = uncertain;
  if (
    command.requestId !== uncertain.requestId ||
    command.taskId !== normalizeTaskId(uncertain.taskId) ||
    normalizePathKey(command.packetPath) !== normalizePathKey(uncertain.packetPath)
  ) {
    return false;
  }
  if (command.action === "operator_steer") {
    return (
      uncertain.intent === "steer" &&
      command.assignmentId === assignmentId &&
      command.note === operatorText
    );
  }
  return (
    uncertain.intent === "reassign" &&
    command.previousAssignmentId === assignmentId &&
    command.toAgent === uncertain.reassignToAgent &&
    command.reason === operatorText
  );
}

type AssignmentEpoch =
  { kind: "ready"; assignmentId: string; requestId: string } | { kind: "stale"; reason: string };

/** A command applies only to the assignment that the operator saw when he opened the dialog. */
export function checkAssignmentEpoch(command: {
  openedAssignmentId: string | undefined;
  requestId: string | undefined;
  currentAssignmentId: string | undefined;
}): AssignmentEpoch {
  const { openedAssignmentId: assignmentId, requestId, currentAssignmentId } = command;
  if (assignmentId && requestId && currentAssignmentId === assignmentId) {
    return { kind: "ready", assignmentId, requestId };
  }
  return {
    kind: "stale",
    reason:
      "The assignment epoch changed after this command opened. Refresh the exact lane target and submit a new deliberate command.",
  };
}

const COMMAND_STATES = ["refreshing", "submitting", "uncertain", "recorded", "disabled"] as const;
type LaneCommandState = (typeof COMMAND_STATES)[number] | "ready";

/** If several states apply, returns the one to show. */
export function laneCommandState(
  flags: Readonly<Record<(typeof COMMAND_STATES)[number], boolean>>,
): LaneCommandState {
  return COMMAND_STATES.find((state) => flags[state]) ?? "ready";
}
