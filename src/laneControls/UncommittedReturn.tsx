import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { RunRecord } from "../../common/runs/runs.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { Log } from "../components/ui/Log.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { useBoardRuns } from "../runs/useRuns.js";
import { gitCommand } from "./acts/promotion.js";

export const uncommittedNote =
  "Some changes in this copy aren't committed. A merge leaves them out.";

interface Props {
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
}

/** Git refused the commit of the agent itself, so that only the operator can make it. */
function isCommitRefused(
  ops: OpsSnapshot | null,
  runs: readonly RunRecord[] | null,
  { taskId, agentId }: Pick<Props, "taskId" | "agentId">,
): boolean {
  const pin = trustedDispatchPin(ops, taskId, agentId);
  const run = runs?.find((run) => run.taskId === taskId && run.agent === agentId);
  return Boolean(pin.ok && run?.commitRefused && run.startedAt >= pin.dispatchAt);
}

/** Whether the agent has to commit its work before anything else helps. */
export function mustCommit(
  diff: LaneDiff | null,
  runs: readonly RunRecord[] | null,
  { ops, ...lane }: Props,
): boolean {
  return diff?.uncommitted === true && !isCommitRefused(ops, runs, lane);
}

/** For returned work that isn't committed: who can commit it, the agent or only the operator. */
export function UncommittedReturn({ ops, taskId, agentId }: Props) {
  const pin = trustedDispatchPin(ops, taskId, agentId);
  const isRefused = isCommitRefused(ops, useBoardRuns(), { taskId, agentId });
  if (!pin.ok || !isRefused) {
    return <p className="pending">{uncommittedNote} Request changes to have them committed.</p>;
  }
  const { workspacePath } = pin;
  const add = gitCommand(workspacePath, "add --all");
  const commit = gitCommand(workspacePath, `commit -m "${taskId}"`);
  return (
    <div className="stack">
      <p className="pending">
        {uncommittedNote} The agent's commit was refused, so make it yourself
        {add && commit ? ":" : ` in ${workspacePath}.`}
      </p>
      {add && commit && (
        <Log aria-label="Commands that commit the changes">{`${add}\n${commit}`}</Log>
      )}
    </div>
  );
}
