import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { standingOnBoard } from "./standingOnBoard.js";
import { trustedDispatchPin } from "./verifyState.js";

/**
 * Whether the operator's branch lacks accepted work on the task, or changes that wait for his
 * verdict. What came back once he had chosen another agent's work doesn't count.
 */
export async function isWorkUnmerged(
  ops: OpsSnapshot,
  { taskId, state }: { taskId: string; state: StateRead },
  diffOf: (workspacePath: string) => Promise<Pick<LaneDiff, "files">>,
): Promise<boolean> {
  const { lanes } = standingOnBoard({ ops, taskId, state, runs: null });
  const answers = lanes.map(async ({ agent, stage, lateReturn }) => {
    if (stage === "accepted") return true;
    const isReturned = stage === "returned" || stage === "ended";
    const copy = trustedDispatchPin(ops, taskId, agent);
    if (!isReturned || lateReturn || !copy.ok) return false;
    // He may have merged it by hand.
    const { files } = await diffOf(copy.workspacePath).catch(() => ({ files: [] }));
    return files.length > 0;
  });
  return (await Promise.all(answers)).includes(true);
}
