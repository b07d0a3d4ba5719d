import { byNewestRun, type RunRecord, type RunReturnLane } from "../../../common/runs/runs.js";
import { isDispatchCurrent } from "../../board/dispatch/runDispatchMatch.js";
import { errorCodeOf, pause, whyUnwritable } from "../../platform/heldFiles.js";
import { requireStartedBoard } from "../../record/boardPathSafety.js";
import { closeReturn, isUntouched, readOpenReturn } from "../command/stagedTaskFiles.js";
import { readRunHistory } from "../runHistory.js";
import { activeRuns, emitRun, finishedRuns, queuedRuns, saveRunToHistory } from "../runRecords.js";
import { ingestRunReturn } from "./runReturn.js";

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
    const isNewest = await isNewestRun(run);
    if (isNewest) await takeReturn(run, write);
    else if (isNewest === false) run.returnProblem = undefined;
  }
  emitRun(run);
  await saveRunToHistory(run);
}

/**
 * Takes the return of an agent that nobody watched until its end, from the run's folder. False if it
 * has to stay there, because the board can't be read or written now. Never rejects.
 */
export async function takeLeftReturn(run: RunRecord): Promise<boolean> {
  const { tempDir } = run;
  const open = tempDir === null ? undefined : await readOpenReturn(tempDir);
  if (tempDir === null || !open) return true;
  const { packetPath, packetAtStart, stagedPacketPath } = open;
  const isNewest = await isNewestRun(run);
  // The board may be gone for good.
  if (isNewest === undefined) return await isUntouched(open);
  if (isNewest) {
    await takeReturn(run, () =>
      ingestRunReturn(run, packetPath, packetAtStart, { stagedPacketPath }),
    );
    if (run.returnProblem !== undefined) return false;
    if (run.returnLane) await noteReturn(run).catch(() => {});
  }
  await closeReturn(tempDir);
  return true;
}

/** The history may know more of the run, such as when the application quit. */
async function noteReturn(run: RunRecord): Promise<void> {
  const { boardFolderPath, runId, returnLane } = run;
  const known = (await readRunHistory(boardFolderPath)).find((other) => other.runId === runId);
  await saveRunToHistory({ ...run, ...known, returnLane });
}

/** Whether the agent hasn't got the task again since. Undefined if the board doesn't tell. */
async function isNewestRun(run: RunRecord): Promise<boolean | undefined> {
  const { boardFolderPath, dispatchId } = run;
  try {
    // It may lie on a disk that isn't connected.
    await requireStartedBoard(boardFolderPath);
    const active = [...activeRuns.values()].map(({ record }) => record);
    const ended = [...finishedRuns, ...(await readRunHistory(boardFolderPath))];
    const hasRunAgain = [...queuedRuns.values(), ...active, ...ended].some(
      (other) => other.dispatchId === dispatchId && byNewestRun(other, run) < 0,
    );
    return !hasRunAgain && (await isDispatchCurrent(run));
  } catch {
    return undefined;
  }
}
