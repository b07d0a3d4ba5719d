/*
 * Shows a lane's hold state with one button, whose mode follows from the hold view. The button
 * records nothing itself: it opens the shared dialog, and the outcome comes back through the
 * `hold` act stored for the same folder, task and lane. While that act awaits the chain, the
 * button is off and a status line stands in for the hold.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { Button } from "../components/ui/Button.js";
import type { LaneHoldView } from "../lanes/laneHold.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { isWebShell } from "../lib/bridge.js";
import { holdModeOf, holdModes } from "./acts/holdLane.js";
import { useLaneAct } from "./acts/laneActs.js";
import { openLaneDialog } from "./acts/laneDialog.js";

interface Props {
  boardFolderPath: string | null;
  target: LaneTarget;
  holdView: LaneHoldView;
  ops: OpsSnapshot | null;
  /** Another button on the page is the main one. */
  isSecond?: boolean;
}

/** Lets the operator hold a lane, release it, or repair a hold that can't be read. */
export function LaneHoldControl({ boardFolderPath, target, holdView, ops, isSecond }: Props) {
  const { taskId, laneId, agentId } = target;
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane: laneId };
  // This hook runs before the early return for the web shell, so that the order of hooks is the
  // same at each render. That is why `place` needs a string even without a folder.
  const [awaited] = useLaneAct("hold", place);
  if (isWebShell()) return null;

  const mode = holdModeOf(holdView);
  // Used only where `awaited` is set.
  const recorded = `${awaited?.mode.toUpperCase()} recorded`;
  const label = awaited ? recorded : holdModes[mode].trigger;
  // View and target arrive as separate props and can disagree; the button is then disabled, so no
  // verb lands on a lane other than the one shown.
  const isMatched = holdView.laneId === laneId;
  // The first three answers explain a disabled button, in order of precedence. The last one
  // describes what a press will do.
  const hint = () => {
    if (!isMatched) {
      return "The rendered lane and operator target do not match. Refresh before applying an operator verb.";
    }
    if (!boardFolderPath) return "Connect the board before applying an operator verb.";
    if (awaited) {
      return `${awaited.mode.toUpperCase()} is recorded; awaiting the verified chain projection.`;
    }
    return `${label} ${nameOnBoard(agentId, ops?.agents)} on ${taskId}`;
  };
  // The view still tells of the time before the recorded act, so its hold is hidden until the
  // board catches up: after a release it would otherwise go on showing HELD.
  const held = awaited ? null : holdView.hold;
  return (
    <div className="line" data-testid="lane-hold" data-lane={laneId} data-state={holdView.kind}>
      <Button
        small
        kind={held && !isSecond ? "primary" : "plain"}
        disabled={!isMatched || !boardFolderPath || awaited !== undefined}
        title={hint()}
        onClick={() =>
          boardFolderPath && openLaneDialog(boardFolderPath, target, { verb: mode }, ops)
        }
      >
        {label}
      </Button>
      {held && (
        <span className="pending cut" title={held.reason}>
          HELD · {held.reason}
        </span>
      )}
      {awaited && (
        <span role="status">
          {recorded}
          {awaited.recordId && ` · ${awaited.recordId}`}; awaiting the verified chain projection.
        </span>
      )}
      {awaited?.warning && <span className="pending">{awaited.warning}</span>}
    </div>
  );
}
