/*
 * Tells the operator how to finish returned work that isn't fully committed or pushed, with the
 * git commands for it. The lane's pin supplies the folder and the branch, so it is checked first.
 * The cases then run from the narrowest to the widest: a submodule that needs a push, a report
 * alone, and finally other uncommitted changes. The first that fits is shown.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { type LaneDiff, pushOf } from "../../common/verify/laneDiff.js";
import { leavesReport } from "../lanes/leftReport.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { escapedName } from "../lib/fileNames.js";
import { CommitCommands, GitCommands } from "./GitCommands.js";

export const uncommittedNote =
  "Some changes in this copy aren't committed. A merge leaves them out.";

interface Props {
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
  /**
   * Undefined reads like false, so the text then suggests requesting changes first.
   */
  isCommitRefused: boolean | undefined;
  /** Null until it is known. */
  diff: Pick<
    LaneDiff,
    "unpushed" | "toLeaveOut" | "workspace" | "onlyUncommitted" | "files"
  > | null;
}

/** For returned work that isn't committed. Its agent can do it in another round, or the operator. */
export function UncommittedReturn({ ops, taskId, agentId, isCommitRefused, diff }: Props) {
  // Without a valid pin there is no folder or branch for the commands, so only another round is
  // offered.
  const pin = trustedDispatchPin(ops, taskId, agentId);
  if (!pin.ok) {
    return <p className="pending">{uncommittedNote} Request changes to have them committed.</p>;
  }
  // Names one submodule at a time: of ["a", "b"] only a is shown. A null diff or an empty list
  // gives undefined and falls through to the next case.
  const [submodule] = diff?.unpushed ?? [];
  if (submodule !== undefined) {
    return (
      <div className="stack">
        <p className="pending">
          All is committed, but {submodule} is at a commit that only this copy has. Push it, and
          then run the checks:
        </p>
        <GitCommands
          folder={`${pin.workspacePath}/${submodule}`}
          commands={[pushOf(pin.branch)]}
          label="Command that pushes the commit"
        />
      </div>
    );
  }
  const commands = (
    <CommitCommands
      copy={pin.workspacePath}
      branch={pin.branch}
      taskId={taskId}
      toLeaveOut={diff?.toLeaveOut}
    />
  );
  // Has to come before the general case, whose note would present a missing report as work that
  // the merge loses.
  if (leavesReport(ops, taskId, agentId, diff)) {
    return (
      <div className="stack">
        <p>
          Only its report, {escapedName(diff?.onlyUncommitted ?? "")}, isn't committed, and it stays
          out of your branch. If you want it there, commit it and then run the checks:
        </p>
        {commands}
      </div>
    );
  }
  return (
    <div className="stack">
      <p className="pending">
        {uncommittedNote}{" "}
        {isCommitRefused
          ? "The agent's commit was refused. Commit it yourself and then run the checks, or request changes if a hook of the repository found fault with the work:"
          : "Request changes to have them committed, or commit them yourself and then run the checks:"}
      </p>
      {commands}
    </div>
  );
}
