import { useEffect, useState } from "react";
import type { HeldLane, LaneAssignment } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { laneOf } from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { hasVerifiedChainHead } from "../board/chainHead.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import {
  composingHolds,
  type LaneCommandTarget,
  pendingSteeringForLane,
  type ReassignTarget,
  reassignTargets,
  resolveLaneCommandTarget,
} from "../lanes/laneAssignments.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { checkAssignmentEpoch, laneCommandState } from "../lanes/uncertainCommand.js";
import { isWebShell } from "../lib/bridge.js";
import { useDraft } from "../lib/drafts.js";
import { begunPlace, changedMeanwhileText, writtenPlace } from "./acts/afterMove.js";
import { askForChanges } from "./acts/askForChanges.js";
import {
  type CommandDraft,
  type CommandIntent,
  type CommandPhase,
  commandTexts,
  followCommand,
  recordCommand,
  refreshCommand,
  uncertainText,
  unlockedText,
} from "./acts/commandLane.js";
import { type LanePlace, useLaneAct } from "./acts/laneActs.js";
import { laneDrafts } from "./acts/laneDrafts.js";
import { commandLimit, leftByReassign, MERGE_FIRST } from "./commandLimits.js";
import { LaneVerbDialog } from "./LaneVerbDialog.js";
import { queuedSteerNotesText } from "./laneTexts.js";
import { MovedNotice } from "./MovedNotice.js";

interface Props {
  boardFolderPath: string | null;
  target: LaneTarget;
  ops: OpsSnapshot | null;
  disabled?: boolean | undefined;
  disabledReason?: string | undefined;
  /** There is no room for the reason why a command is off. Its button has that too. */
  isNarrow?: boolean;
  /** Called after each attempt, to read the board again. */
  onRefresh: () => void;
}

/** Lets the operator write a note for an agent's next start, or give the task to another agent. */
export function LaneCommandControl(props: Props) {
  const { boardFolderPath, target, ops, onRefresh } = props;
  const { taskId, laneId } = target;
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane: laneId };
  const [phase, act] = useLaneAct("command", begunPlace("command", place, ops));
  const draft = draftOf(phase);
  const form = laneDrafts[draft?.intent ?? "steer"];
  const written = writtenPlace(form, place, ops);
  const [text, setText] = useDraft(form, written);
  const [isOpen, setIsOpen] = useState(false);
  const [isRefreshing, setIsRefreshing] = useState(false);
  const [refreshError, setRefreshError] = useState<string | null>(null);

  const resolved = resolveLaneCommandTarget({ ops, ...target });
  const assignment = resolved.kind === "resolved" ? resolved.assignment : null;
  const identity = resolved.kind === "resolved" ? resolved.target : null;
  const steering = assignment ? pendingSteeringForLane(ops, assignment) : [];
  const others = assignment ? reassignTargets(ops, assignment) : [];
  const holds = assignment ? composingHolds(ops, assignment) : [];

  const state = useBoard((board) => board.packetsById.get(taskId)?.state) ?? "UNKNOWN";
  const lane = laneOf(standingOnBoard({ ops, taskId, state, runs: null }), target.agentId);
  const limits = {
    steer: lane ? commandLimit("steer", lane) : null,
    reassign: lane ? commandLimit("reassign", lane) : null,
  };

  const receipt = phase?.kind === "recorded" ? phase : null;
  const isShown =
    receipt !== null &&
    (ops?.recentLaneCommands.some(({ id }) => id === receipt.recordId) ||
      steering.some(({ id }) => id === receipt.recordId) ||
      (receipt.intent === "reassign" && assignment?.assignmentId !== receipt.assignmentId));
  useEffect(() => {
    if (isShown) act.set(undefined);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new snapshot, which may contain the command
  useEffect(() => followCommand(act, ops), [ops]);

  // If the assignment has ended since the dialog was opened, the command no longer applies.
  const epoch = checkAssignmentEpoch({
    openedAssignmentId: draft?.assignment.assignmentId,
    requestId: draft?.requestId,
    currentAssignmentId: assignment?.assignmentId,
  });
  const isWritten = phase?.kind === "draft" || phase?.kind === "refused";
  useEffect(() => {
    if (!isWritten || epoch.kind !== "stale" || !draft) return;
    const change = changeOf(draft.assignment, assignment, ops);
    const told = change && changedMeanwhileText(change, draft.intent.toUpperCase(), text);
    act.set({ kind: "moved", text: told ?? epoch.reason });
    setIsOpen(false);
  });

  if (isWebShell()) return null;
  const unavailable = unavailableReason(resolved, ops);
  const awaited = receipt && !isShown ? receipt : null;
  const isUncertain = phase?.kind === "uncertain" || phase?.kind === "blocked";
  const isSending = phase?.kind === "submitting";
  const isDisabled = Boolean(
    props.disabled || !boardFolderPath || unavailable || awaited || isUncertain || isRefreshing,
  );
  const hint = (intent: CommandIntent) => {
    if (props.disabledReason) return props.disabledReason;
    if (unavailable) return unavailable;
    if (!boardFolderPath) return "Connect the board before applying an operator verb.";
    if (limits[intent]) return limits[intent];
    if (awaited) {
      return `${awaited.intent.toUpperCase()} is recorded; awaiting the verified chain projection.`;
    }
    if (isUncertain) return "Refresh the verified chain state before retrying.";
    return intent === "reassign" && others.length === 0
      ? "No configured, unoccupied reassignment target is available."
      : `${intent.toUpperCase()} ${nameOnBoard(target.agentId, ops?.agents)} on ${taskId}`;
  };

  const open = (asked: CommandIntent) => {
    if (!assignment) return;
    const isSame = draft?.intent === asked && epoch.kind === "ready";
    act.set({
      kind: "draft",
      draft: isSame
        ? draft
        : { intent: asked, toAgent: null, assignment, requestId: crypto.randomUUID() },
    });
    setRefreshError(null);
    setIsOpen(true);
  };
  const submit = async () => {
    if (!boardFolderPath || !identity || !draft) return;
    await recordCommand(act, { boardFolderPath, identity, draft, text, written, ops });
    if (act.phase()?.kind !== "refused") setIsOpen(false);
    onRefresh();
  };
  const refresh = async () => {
    if (!boardFolderPath) return;
    setIsRefreshing(true);
    setRefreshError(await refreshCommand(act, boardFolderPath));
    setIsRefreshing(false);
    onRefresh();
  };

  const commandState = laneCommandState({
    refreshing: isRefreshing,
    submitting: isSending,
    uncertain: isUncertain,
    recorded: awaited !== null,
    disabled: isDisabled,
  });
  const alert =
    phase?.kind === "uncertain"
      ? uncertainText(phase.command)
      : phase?.kind === "blocked"
        ? phase.reason
        : refreshError && `Chain refresh failed: ${refreshError}`;
  const isUnlocked = phase?.kind === "unlocked";
  return (
    <div className="stack" data-testid="lane-command" data-lane={laneId} data-state={commandState}>
      <div className="line">
        <Button
          small
          busy={isSending && draft?.intent === "steer"}
          disabled={isDisabled || limits.steer !== null}
          title={hint("steer")}
          onClick={() => open("steer")}
        >
          STEER
        </Button>
        <Button
          small
          busy={isSending && draft?.intent === "reassign"}
          disabled={isDisabled || limits.reassign !== null || others.length === 0}
          title={hint("reassign")}
          onClick={() => open("reassign")}
        >
          REASSIGN
        </Button>
        {!unavailable && !props.isNarrow && limits.reassign && (
          <span className="muted">
            {limits.reassign === MERGE_FIRST && lane?.acts.includes("requestChanges") ? (
              <MergeFirst place={place} />
            ) : (
              limits.reassign
            )}
          </span>
        )}
        {!awaited && steering.length > 0 && (
          <span className="muted">{queuedSteerNotesText(steering.length)}</span>
        )}
        {awaited && (
          <span role="status">
            {awaited.intent.toUpperCase()} recorded
            {awaited.recordId && ` · ${awaited.recordId}`}; awaiting the verified chain projection.
          </span>
        )}
        {awaited?.warning && <span className="pending">{awaited.warning}</span>}
      </div>
      {unavailable && <p className="faint">CONTROL UNAVAILABLE · {unavailable}</p>}
      {phase?.kind === "moved" && <MovedNotice text={phase.text} />}
      {phase?.kind === "refused" && !isOpen && (
        <p className="alarm" role="alert">
          {phase.message}
        </p>
      )}
      {(alert || isUnlocked) && (
        <Banner
          tone={alert ? "pending" : undefined}
          role={alert ? "alert" : "status"}
          action={
            <Button small busy={isRefreshing} onClick={refresh}>
              {isRefreshing ? "Refreshing chain…" : "Refresh chain state"}
            </Button>
          }
        >
          <p>{alert || unlockedText}</p>
        </Banner>
      )}
      {isOpen && draft && identity && assignment && (
        <CommandDialog
          draft={draft}
          text={text}
          onChangeText={setText}
          problem={phase?.kind === "refused" ? phase.message : undefined}
          facts={[
            ["TASK", identity.taskId],
            ["LANE", identity.laneId],
            ["ASSIGNEE", assignment.agent],
            ["ASSIGNMENT", assignment.assignmentId],
          ]}
          left={lane && draft.intent === "reassign" ? leftByReassign(ops, taskId, lane) : null}
          holds={holds}
          others={others}
          isSending={isSending}
          onChange={(changed) => act.set({ kind: "draft", draft: changed })}
          onSubmit={submit}
          onClose={() => {
            act.set(undefined);
            setIsOpen(false);
          }}
        />
      )}
    </div>
  );
}

/** Accepted work has no button of its own for changes, because its next step is the merge. */
function MergeFirst({ place }: { place: LanePlace }) {
  const [asked] = useLaneAct("changes", place);
  if (asked) return MERGE_FIRST;
  return (
    <>
      Merge it or <LinkButton onClick={() => askForChanges(place)}>request changes</LinkButton>{" "}
      first.
    </>
  );
}

interface CommandDialogProps {
  draft: CommandDraft;
  text: string;
  onChangeText: (text: string) => void;
  problem: string | undefined;
  /** What the command leaves behind. */
  left: string | null;
  facts: readonly (readonly [string, string])[];
  holds: readonly HeldLane[];
  others: readonly ReassignTarget[];
  isSending: boolean;
  onChange: (draft: CommandDraft) => void;
  onSubmit: () => void;
  onClose: () => void;
}

function CommandDialog({ draft, left, holds, others, onChange, ...rest }: CommandDialogProps) {
  const { intent, toAgent } = draft;
  const texts = commandTexts[intent];
  const isReady = intent === "steer" || others.some(({ id }) => id === toAgent);
  return (
    <LaneVerbDialog
      {...rest}
      eyebrow={`Operator lane command · ${intent.toUpperCase()}`}
      closeLabel={`Cancel ${intent}`}
      title={texts.title}
      description={texts.description}
      fieldLabel={texts.label}
      placeholder={texts.placeholder}
      help="Required. Stored verbatim on the tamper-evident event chain; filesystem access does not authenticate who typed it."
      canSend={rest.text.trim() !== "" && isReady}
      submit={texts.submit}
    >
      {left && (
        <Banner tone="pending">
          <p>{left}</p>
        </Banner>
      )}
      {holds.length > 0 && (
        <Banner tone="pending" title="HOLD composition">
          <p>{texts.heldNote}</p>
          {holds.map(({ laneId, level, reason }) => (
            <p key={laneId} className="hint">
              {laneId} · {level} · {reason}
            </p>
          ))}
        </Banner>
      )}
      {intent === "reassign" && (
        <Field label="New configured assignee">
          <SelectControl
            value={toAgent}
            placeholder="Choose an exact agent…"
            options={others.map(({ id, label }) => ({ value: id, name: label }))}
            onChange={(id) => onChange({ ...draft, toAgent: id })}
          />
        </Field>
      )}
    </LaneVerbDialog>
  );
}

function unavailableReason(resolved: LaneCommandTarget, ops: OpsSnapshot | null): string | null {
  if (resolved.kind !== "resolved") return resolved.reason;
  return hasVerifiedChainHead(ops)
    ? null
    : "A verified chain head is required before applying an operator command.";
}

/** Says what happened to the assignment that the operator saw. Null if nothing did. */
function changeOf(
  seen: LaneAssignment,
  now: LaneAssignment | null,
  ops: OpsSnapshot | null,
): string | null {
  if (!now) return null;
  const agent = nameOnBoard(now.agent, ops?.agents);
  return now.agent === seen.agent
    ? `${agent} was started on ${now.taskId} again`
    : `${now.taskId} was moved to ${agent}`;
}

function draftOf(phase: CommandPhase | undefined): CommandDraft | undefined {
  return phase && "draft" in phase ? phase.draft : undefined;
}
