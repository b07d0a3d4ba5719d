import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { filesSeenChanged } from "../../common/board/packet/returns.js";
import type { StateRead } from "../../common/board/packet/states.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { answerWithin } from "../lib/answerWithin.js";
import { acceptedWork, isOnlyReviewed } from "./acceptedWork.js";
import { latestLaneReturn } from "./laneRecords.js";
import { standingOnBoard } from "./standingOnBoard.js";
import { trustedDispatchPin } from "./verifyState.js";

/** The operator waits for the answer, and after large changes git takes long. */
const PATIENCE_MS = 1000;

/**
 * Whether the operator's branch lacks the work that he accepted on the task or, as long as he has
 * chosen none, changes that wait for his verdict.
 */
export async function isWorkUnmerged(
  ops: OpsSnapshot,
  { taskId, state }: { taskId: string; state: StateRead },
  diffOf: (workspacePath: string) => Promise<Pick<LaneDiff, "files">>,
): Promise<boolean> {
  const { lanes } = standingOnBoard({ ops, taskId, state, runs: null });
  const accepted = acceptedWork(ops, taskId);
  if (accepted && !isOnlyReviewed(accepted)) return lanes.some(({ stage }) => stage === "accepted");
  const answers = lanes.map(async ({ agent, stage }) => {
    const copy = trustedDispatchPin(ops, taskId, agent);
    if ((stage !== "returned" && stage !== "ended") || !copy.ok) return false;
    // He may have merged it by hand. If git can't tell, what it saw at the return counts.
    const diff = await answerWithin(PATIENCE_MS, diffOf(copy.workspacePath));
    const seen = filesSeenChanged(latestLaneReturn(ops, taskId, agent)?.scopeNote);
    return (diff?.files.length ?? seen) !== 0;
  });
  return (await Promise.all(answers)).includes(true);
}
