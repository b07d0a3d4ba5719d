/*
 * Offers the steer and reassign commands for one lane and tells what became of the last one. The
 * snapshot settles whether the lane can take commands at all, the lane's standing limits each
 * verb, and the shared command phase blocks both verbs while an earlier command is unsettled. A
 * button only opens the lane dialog, with the assignment seen at that moment and a request id; the
 * outcome comes back through the phase. Refreshing the chain state is the way on from an uncertain
 * or blocked command.
 */
import { useState } from "react";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { laneOf } from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { hasVerifiedChainHead } from "../board/chainHead.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import {
  type LaneCommandTarget,
  pendingSteeringForLane,
  reassignTargets,
  resolveLaneCommandTarget,
} from "../lanes/laneAssignments.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { laneCommandState } from "../lanes/uncertainCommand.js";
import { isWebShell } from "../lib/bridge.js";
import { askForChanges } from "./acts/askForChanges.js";
import { type CommandPhase, queuedSteerNotesText, uncertainText } from "./acts/commandLane.js";
import { refreshCommand, unlockedText } from "./acts/followCommands.js";
import { type LanePlace, useLaneAct } from "./acts/laneActs.js";
import { type CommandIntent, openLaneDialog, useOpenDialog } from "./acts/laneDialog.js";
import { commandLimit, MERGE_FIRST, NEW_TASK } from "./commandLimits.js";

interface Props {
  boardFolderPath: string | null;
  target: LaneTarget;
  ops: OpsSnapshot | null;
  /** There is no room for the reason why a command is off. Its button has that too. */
  isNarrow?: boolean;
}

const NOBODY_ELSE = "No configured, unoccupied reassignment target is available.";

/** Lets the operator write a note for an agent's next start, or give the task to another agent. */
export function LaneCommandControl(props: Props) {
  const { boardFolderPath, target, ops } = props;
  const { taskId, laneId } = target;
  // Hooks must run on every render, so the place is built even when no board is connected. In that
  // case open and refresh return early and the buttons are off.
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane: laneId };
  const [phase, act] = useLaneAct("command", place);
  const dialog = useOpenDialog();
  const [isRefreshing, setIsRefreshing] = useState(false);
  const [refreshError, setRefreshError] = useState<string | null>(null);
  const state = useBoard((board) => board.packetsById.get(taskId)?.state) ?? "UNKNOWN";
  const refreshBoard = useBoard((board) => board.refresh);
  // Has to stay below the hooks, because React needs the same hooks in the same order on each
  // render.
  if (isWebShell()) return null;

  const lane = laneOf(standingOnBoard({ ops, taskId, state, runs: null }), target.agentId);
  const resolved = resolveLaneCommandTarget({ ops, ...target });
  const unavailable = unavailableReason(resolved, ops);
  // Without a resolved assignment both lists below stay empty, so no queued notes are mentioned.
  const assignment = resolved.kind === "resolved" ? resolved.assignment : null;
  const steering = assignment ? pendingSteeringForLane(ops, assignment) : [];
  const others = assignment ? reassignTargets(ops, assignment) : [];
  const awaited = phase?.kind === "recorded" ? phase : null;
  const isUncertain = phase?.kind === "uncertain" || phase?.kind === "blocked";

  const open = (verb: CommandIntent) => {
    if (resolved.kind !== "resolved" || !boardFolderPath) return;
    const { assignment: seen, target: lane } = resolved;
    // A retry of the same command keeps its request id. After an unlocked "steer" on one
    // assignment, opening "steer" for that assignment again reuses the id, while "reassign" or a
    // different assignment gets a new one. Both the verb and the assignment have to match, since
    // the id would otherwise stand for a different command.
    const tried = phase?.kind === "unlocked" ? phase.command : null;
    const isSame = tried?.intent === verb && tried.assignmentId === seen.assignmentId;
    const requestId = isSame ? tried.requestId : crypto.randomUUID();
    // Clears the old outcome before the dialog opens. The id was already taken from this render's
    // phase, so it isn't lost.
    act.set(undefined);
    setRefreshError(null);
    openLaneDialog(boardFolderPath, lane, { verb, assignment: seen, requestId }, ops);
  };
  const refresh = async () => {
    if (!boardFolderPath) return;
    setIsRefreshing(true);
    // The result is either an error text or null, so a refresh that works also clears the message
    // of an earlier failure.
    setRefreshError(await refreshCommand(act, boardFolderPath));
    setIsRefreshing(false);
    await refreshBoard();
  };
  // Null means that the verb has no limit, which is also the case when the lane isn't found in the
  // standing.
  const limits = {
    steer: lane ? commandLimit("steer", lane) : null,
    reassign: lane ? commandLimit("reassign", lane) : null,
  };
  const waits = boardFolderPath
    ? reasonToWait(phase)
    : "Connect the board before applying an operator verb.";
  // Holds what turns off both verbs. The limits aren't part of it, because they can differ between
  // steer and reassign.
  const isOff = unavailable !== null || waits !== null || isRefreshing;
  const button = (intent: CommandIntent, lacksAgent: string | null = null) => {
    // The first reason found becomes the tooltip, from the most general to the most particular:
    // the control as a whole, the limit of this verb, an unsettled command, then the lack of
    // another agent. Only reassign passes the last one.
    const reason = unavailable ?? limits[intent] ?? waits ?? lacksAgent;
    const name = nameOnBoard(target.agentId, ops?.agents);
    return (
      <Button
        small
        disabled={isOff || reason !== null}
        title={reason ?? `${intent.toUpperCase()} ${name} on ${taskId}`}
        onClick={() => open(intent)}
      >
        {intent.toUpperCase()}
      </Button>
    );
  };
  // The open dialog may belong to another lane, so its sending counts only when the lane ids
  // match.
  const commandState = laneCommandState({
    refreshing: isRefreshing,
    submitting: dialog?.target.laneId === laneId && dialog.isSending === true,
    uncertain: isUncertain,
    recorded: awaited !== null,
    disabled: isOff,
  });
  // The reassign limit is spelled out beside the buttons only if the control is available and
  // there is room. For two cases a link to request changes takes the place of the plain text: work
  // that must be merged first, if its lane allows that act, and otherwise a lane that can be
  // reopened.
  return (
    <div className="stack" data-testid="lane-command" data-lane={laneId} data-state={commandState}>
      <div className="line">
        {button("steer")}
        {button("reassign", others.length > 0 ? null : NOBODY_ELSE)}
        {!unavailable && !props.isNarrow && limits.reassign && (
          <span className="muted">
            {limits.reassign === MERGE_FIRST && lane?.acts.includes("requestChanges") ? (
              <MergeFirst place={place} />
            ) : lane?.isReopenable ? (
              <GoOnAfterMerge place={place} />
            ) : (
              limits.reassign
            )}
          </span>
        )}
        {!awaited && steering.length > 0 && (
          <span className="muted">{queuedSteerNotesText(steering.length)}</span>
        )}
        {awaited && <Receipt {...awaited} />}
      </div>
      {unavailable && <p className="faint">CONTROL UNAVAILABLE · {unavailable}</p>}
      <CommandOutcome {...{ phase, refreshError, isRefreshing }} onRefresh={refresh} />
    </div>
  );
}

/** Why no other command can be given yet. */
function reasonToWait(phase: CommandPhase | undefined): string | null {
  switch (phase?.kind) {
    case "recorded":
      return `${phase.intent.toUpperCase()} is recorded; awaiting the verified chain projection.`;
    case "uncertain":
    case "blocked":
      return "Refresh the verified chain state before retrying.";
    // No phase at all and "unlocked" both end here, so a command can be given again after a
    // successful unlock.
    default:
      return null;
  }
}

function Receipt({ intent, recordId, warning }: Extract<CommandPhase, { kind: "recorded" }>) {
  return (
    <>
      <span role="status">
        {intent.toUpperCase()} recorded
        {recordId && ` · ${recordId}`}; awaiting the verified chain projection.
      </span>
      {warning && <span className="pending">{warning}</span>}
    </>
  );
}

interface OutcomeProps {
  phase: CommandPhase | undefined;
  refreshError: string | null;
  isRefreshing: boolean;
  onRefresh: () => void;
}

/** Says what became of a command that wasn't simply recorded. */
function CommandOutcome({ phase, refreshError, isRefreshing, onRefresh }: OutcomeProps) {
  // An uncertain or blocked command comes before a failed refresh, since it is what keeps the
  // buttons off. A refresh error also outranks the unlocked message.
  const alert =
    phase?.kind === "uncertain"
      ? uncertainText(phase.command)
      : phase?.kind === "blocked"
        ? phase.reason
        : refreshError && `Chain refresh failed: ${refreshError}`;
  // A recorded command without a refresh error shows nothing here, because Receipt already reports
  // it.
  if (!alert && phase?.kind !== "unlocked") return null;
  return (
    <Banner
      tone={alert ? "pending" : undefined}
      role={alert ? "alert" : "status"}
      action={
        <Button small busy={isRefreshing} onClick={onRefresh}>
          {isRefreshing ? "Refreshing chain…" : "Refresh chain state"}
        </Button>
      }
    >
      <p>{alert || unlockedText}</p>
    </Banner>
  );
}

/** Accepted work has no button of its own for changes, because its next step is the merge. */
function MergeFirst({ place }: { place: LanePlace }) {
  // Once a request for changes has begun, the link gives way to the plain limit, so that it isn't
  // started twice from here.
  const [asked] = useLaneAct("changes", place);
  if (asked) return MERGE_FIRST;
  return (
    <>
      Merge it or <LinkButton onClick={() => askForChanges(place)}>request changes</LinkButton>{" "}
      first.
    </>
  );
}

/** Also a merge that the operator has reverted leaves its task finished, until he sends it back. */
function GoOnAfterMerge({ place }: { place: LanePlace }) {
  // As in MergeFirst, a request already begun leaves only the plain text.
  const [asked] = useLaneAct("changes", place);
  if (asked) return NEW_TASK;
  return (
    <>
      <LinkButton onClick={() => askForChanges(place)}>Request changes</LinkButton>, or create a new
      task for what should follow.
    </>
  );
}

/**
 * Null means available. The reason why the lane didn't resolve comes first; the chain head is
 * looked at only for a resolved lane.
 */
function unavailableReason(resolved: LaneCommandTarget, ops: OpsSnapshot | null): string | null {
  if (resolved.kind !== "resolved") return resolved.reason;
  return hasVerifiedChainHead(ops)
    ? null
    : "A verified chain head is required before applying an operator command.";
}
