import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { type MergeObstacle, mergeObstacles } from "../lanes/mergeObstacle.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { GitCommands } from "./GitCommands.js";

interface Props {
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
  obstacle: MergeObstacle;
  /** What git finds in its copy. */
  diff: LaneDiff;
}

/** What keeps an agent's work from being merged, and the commands with which the operator mends it. */
export function ObstacleNote({ ops, taskId, agentId, obstacle, diff }: Props) {
  const pin = trustedDispatchPin(ops, taskId, agentId);
  if (!pin.ok) return null;
  const copy = { taskId, folder: pin.workspacePath, branch: pin.branch, diff };
  const remedy = mergeObstacles[obstacle].remedy?.(copy);
  if (!remedy) return null;
  const { text, ...commands } = remedy;
  return (
    <div className="stack">
      <p className={obstacle === "onlyReport" ? undefined : "pending"}>{text}</p>
      <GitCommands {...commands} />
    </div>
  );
}
