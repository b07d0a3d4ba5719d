import { byNewestRun, type RunRecord, type RunReturnLane } from "../../common/runs/runs.js";
import { isDispatchCurrent } from "../board/dispatch/runDispatchMatch.js";
import { errorCodeOf, pause, whyUnwritable } from "../platform/heldFiles.js";
import { activeRuns, emitRun, finishedRuns, queuedRuns, saveRunToHistory } from "./runRecords.js";

type WriteReturn = () => Promise<RunReturnLane | null>;

/** Writes an agent's return into its task, or notes why the disk doesn't take it. */
export async function takeReturn(run: RunRecord, write: WriteReturn): Promise<void> {
  run.returnProblem = undefined;
  run.returnLane = await write().catch((error) => {
    run.returnProblem = whyUnwritable(errorCodeOf(error));
    return null;
  });
}

const TRY_EVERY_MS = 5000;

/**
 * Tries again until the disk takes the return. It is dropped when the agent got the task again,
 * because then only its newer return counts.
 */
export async function takeReturnLater(
  run: RunRecord,
  write: WriteReturn,
  everyMs = TRY_EVERY_MS,
): Promise<void> {
  while (run.returnProblem !== undefined) {
    await pause(everyMs, { ref: false });
    const isNewest = !hasRunAgain(run) && (await isDispatchCurrent(run).catch(() => undefined));
    if (isNewest) await takeReturn(run, write);
    else if (isNewest === false) run.returnProblem = undefined;
  }
  emitRun(run);
  await saveRunToHistory(run);
}

function hasRunAgain(run: RunRecord): boolean {
  const active = [...activeRuns.values()].map(({ record }) => record);
  return [...queuedRuns.values(), ...active, ...finishedRuns].some(
    (other) => other.dispatchId === run.dispatchId && byNewestRun(other, run) < 0,
  );
}
