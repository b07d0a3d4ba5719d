import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { Log } from "../components/ui/Log.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { gitCommand } from "./acts/promotion.js";

export const uncommittedNote =
  "Some changes in this copy aren't committed. A merge leaves them out.";

interface Props {
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
  isCommitRefused: boolean | undefined;
}

/** For returned work that isn't committed: who can commit it, the agent or only the operator. */
export function UncommittedReturn({ ops, taskId, agentId, isCommitRefused }: Props) {
  const pin = trustedDispatchPin(ops, taskId, agentId);
  if (!pin.ok || !isCommitRefused) {
    return <p className="pending">{uncommittedNote} Request changes to have them committed.</p>;
  }
  const { workspacePath } = pin;
  const add = gitCommand(workspacePath, "add --all");
  const commit = gitCommand(workspacePath, `commit -m "${taskId}"`);
  return (
    <div className="stack">
      <p className="pending">
        {uncommittedNote} The agent's commit was refused, so make it yourself
        {add && commit
          ? ", and then run the checks:"
          : ` in ${workspacePath}, and then run the checks.`}
      </p>
      {add && commit && (
        <Log aria-label="Commands that commit the changes">{`${add}\n${commit}`}</Log>
      )}
    </div>
  );
}
