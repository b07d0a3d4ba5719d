import { useEffect, useState } from "react";
import { FULL_HUMAN_HOLD_LEVEL } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { autonomyLevelLabel } from "../board/stateLabels.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import type { LaneHoldView } from "../lanes/laneHold.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { isWebShell } from "../lib/bridge.js";
import { dropSentDraft, useDraft } from "../lib/drafts.js";
import { begunPlace, changedMeanwhileText, writtenPlace } from "./acts/afterMove.js";
import { type HoldMode, holdModeOf, holdModes, recordHold } from "./acts/holdLane.js";
import { laneAct, useLaneAct } from "./acts/laneActs.js";
import { laneDrafts } from "./acts/laneDrafts.js";
import { LaneVerbDialog } from "./LaneVerbDialog.js";
import { MovedNotice } from "./MovedNotice.js";

interface Props {
  boardFolderPath: string | null;
  target: LaneTarget;
  holdView: LaneHoldView;
  ops: OpsSnapshot | null;
  agentLabel?: string | undefined;
  /** Another button on the page is the main one. */
  isSecond?: boolean;
  disabled?: boolean | undefined;
  disabledReason?: string | undefined;
  /** Called after each attempt, to read the board again. */
  onRefresh: () => void;
}

const level = autonomyLevelLabel(FULL_HUMAN_HOLD_LEVEL);

/** Lets the operator hold a lane, release it, or repair a hold that can't be read. */
export function LaneHoldControl(props: Props) {
  const { boardFolderPath, target, holdView, ops, onRefresh } = props;
  const { taskId, laneId } = target;
  /** The mode of the open dialog. It doesn't change when the board does. */
  const [mode, setMode] = useState<HoldMode | null>(null);
  const currentMode = holdModeOf(holdView);
  const form = laneDrafts[mode ?? currentMode];
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane: laneId };
  const begun = begunPlace("hold", place, ops);
  const written = writtenPlace(form, place, ops);
  const [reason, setReason] = useDraft(form, written);
  const [phase, act] = useLaneAct("hold", begun);

  const receipt = phase?.kind === "recorded" ? phase : null;
  const isShown =
    receipt !== null &&
    (holdView.kind === holdModes[receipt.mode].shownAs ||
      ops?.recentLaneControls.some(({ id }) => id === receipt.recordId) === true);
  useEffect(() => {
    if (isShown) act.set(undefined);
  });

  const isMoved =
    begun.lane !== laneId && (phase?.kind === "draft" || (phase && "message" in phase));
  useEffect(() => {
    if (!isMoved) return;
    const change = `${taskId} was moved to ${nameOnBoard(target.agentId, ops?.agents)}`;
    const { trigger } = holdModes[currentMode];
    act.set({ kind: "moved", text: changedMeanwhileText(change, trigger, reason) });
    setMode(null);
  });

  if (isWebShell()) return null;
  const awaited = receipt && !isShown ? receipt : null;
  const label = awaited ? `${awaited.mode.toUpperCase()} recorded` : holdModes[currentMode].trigger;
  const isMatched = holdView.laneId === laneId;
  const isSending = phase?.kind === "submitting";

  const hint = () => {
    if (props.disabledReason) return props.disabledReason;
    if (!isMatched) {
      return "The rendered lane and operator target do not match. Refresh before applying an operator verb.";
    }
    if (!boardFolderPath) return "Connect the board before applying an operator verb.";
    if (awaited) {
      return `${awaited.mode.toUpperCase()} is recorded; awaiting the verified chain projection.`;
    }
    return `${label} ${nameOnBoard(target.agentId, ops?.agents)} on ${taskId}`;
  };
  const show = (next: HoldMode | null) => {
    act.set(undefined);
    if (next) laneAct("hold", place).set({ kind: "draft" });
    setMode(next);
  };
  const submit = async () => {
    // If the lane's record became unreadable or readable meanwhile, another action is needed than
    // the one in the dialog.
    if (!boardFolderPath || !mode || (mode === "repair") !== (currentMode === "repair")) return;
    if (await recordHold(act, boardFolderPath, target, { mode, reason })) {
      dropSentDraft(form, written, reason);
      setMode(null);
    }
    onRefresh();
  };

  const held = holdView.kind === "held" ? holdView.hold : null;
  const problem = phase && "message" in phase ? phase.message : undefined;
  return (
    <div className="line" data-testid="lane-hold" data-lane={laneId} data-state={holdView.kind}>
      <Button
        small
        kind={held && !awaited && !props.isSecond ? "primary" : "plain"}
        busy={isSending}
        disabled={props.disabled || !isMatched || !boardFolderPath || awaited !== null}
        title={hint()}
        onClick={() => show(currentMode)}
      >
        {label}
      </Button>
      {held && !awaited && (
        <span className="pending cut" title={held.reason}>
          HELD · {held.reason}
        </span>
      )}
      {awaited && (
        <span role="status">
          {label}
          {awaited.recordId && ` · ${awaited.recordId}`}; awaiting the verified chain projection.
        </span>
      )}
      {awaited?.warning && <span className="pending">{awaited.warning}</span>}
      {phase?.kind === "moved" && <MovedNotice text={phase.text} />}
      {problem && !mode && (
        <span className="alarm" role="alert">
          {problem}
        </span>
      )}
      {mode && (
        <LaneVerbDialog
          eyebrow={`Operator lane control${held ? ` · ${level}` : ""}`}
          closeLabel={`Cancel ${mode}`}
          title={holdModes[mode].title}
          description={`${holdModes[mode].description} It does not stop or tear down the runner.`}
          facts={[
            ["TASK", taskId],
            ["LANE", laneId],
            ["AGENT", props.agentLabel ?? nameOnBoard(target.agentId, ops?.agents)],
            ["LEVEL", level],
          ]}
          fieldLabel="Typed operator reason"
          placeholder={holdModes[mode].placeholder}
          help="Required. Stored verbatim on the tamper-evident event chain; this does not authenticate who typed it."
          text={reason}
          onChangeText={setReason}
          problem={problem}
          isSending={isSending}
          canSend={reason.trim() !== "" && phase?.kind !== "error"}
          submit={phase?.kind === "error" ? "Refresh before retry" : holdModes[mode].submit}
          onSubmit={() => void submit()}
          onClose={() => show(null)}
        >
          {held && (
            <Banner tone="pending" title="Current HOLD">
              <p>{held.reason}</p>
              <p className="hint">
                position #{held.chainPosition} · {held.at}
              </p>
            </Banner>
          )}
        </LaneVerbDialog>
      )}
    </div>
  );
}
