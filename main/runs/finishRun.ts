import { RUN_TAIL_MAX_CHARS, RUN_WORDS_MAX_CHARS, type RunRecord } from "../../common/runs/runs.js";
import { deleteReplaced, takeIntoPacks } from "../repository/git/packs.js";
import type { OutputReader } from "./agentOutput.js";
import { type BrakeReservation, dropReservation } from "./budget/brakeReservations.js";
import type { RunSlotTicket } from "./budget/resourceGovernor.js";
import { closeReturn, readOpenReturn } from "./command/stagedTaskFiles.js";
import { removeRunTempDir } from "./leftovers/runTempLifecycle.js";
import { watchWhatIsLeft } from "./leftovers/unwatchedRuns.js";
import { takeReturn, takeReturnLater } from "./returns/lateReturns.js";
import type { PrintedSignals } from "./returns/printedReturn.js";
import { closingSignalInCopy, ingestRunReturn } from "./returns/runReturn.js";
import { supervisorNote } from "./runLog.js";
import {
  type ActiveRun,
  activeRuns,
  closingLogs,
  emitRun,
  recordFinishedRun,
} from "./runRecords.js";

/** What a run needs at its end, to process the return and release what it holds. */
export interface RunMeans {
  /** The temporary folder can't be removed while its marker is being written. */
  childRecorded: Promise<unknown>;
  brake: BrakeReservation;
  slot: RunSlotTicket;
  packetPath: string;
  packetAtStart: string;
  stagedPacketPath: string | null;
  /** The program's name, as the command has it. */
  program: string;
  /** Reads the program's standard output. */
  output: OutputReader;
}

/** Takes the return, and removes the run's temporary folder unless something may still need it. */
export async function finishRun(
  { record, log, findProcesses }: ActiveRun,
  { childRecorded, brake, slot, packetPath, packetAtStart, stagedPacketPath }: RunMeans,
  printed: PrintedSignals,
  lastNote: string,
): Promise<void> {
  await brake.usageChecked;
  await log.close(lastNote + supervisorNote(`[exit ${record.exitCode}]`));
  closingLogs.delete(record.runId);
  dropReservation(brake);
  emitRun(record);
  // Released before the packet is updated, so that a waiting run can start.
  slot.release();
  const agentOutput = { printed, stagedPacketPath };
  const write = () => ingestRunReturn(record, packetPath, packetAtStart, agentOutput);
  await takeReturn(record, write);
  delete record.awaitsReturn;
  await childRecorded;
  const left = await findProcesses().catch(() => []);
  const leaveFolder = async ({ tempDir }: RunRecord) => {
    if (left.length === 0) await removeRunTempDir(record.runId);
    else if (tempDir !== null) await closeReturn(tempDir);
  };
  // The return may lie there.
  const isWritten = record.returnProblem === undefined;
  if (isWritten) {
    if (record.returnLane === null) await showUnreadReturn(record);
    await leaveFolder(record);
    if (left.length === 0) record.tempDir = null;
  }
  if (record.workspace !== null) await secureCommits(record.workspace).catch(() => {});
  const ended = leave(record);
  if (left.length > 0) watchWhatIsLeft({ record: ended, findProcesses, living: left });
  if (isWritten) return;
  await takeReturnLater(ended, write);
  await leaveFolder(ended);
}

/** What the agent has committed is out of the reach of others from now on. */
async function secureCommits(workspace: string): Promise<void> {
  // The operator's own git could read what the agent has put beside the packs.
  await deleteReplaced(workspace);
  await takeIntoPacks(workspace);
}

/**
 * Adds what the agent wrote in its copy of the packet as a return, and nobody could read, to its
 * output. Otherwise it would be deleted unseen.
 */
async function showUnreadReturn(record: RunRecord): Promise<void> {
  const open = record.tempDir === null ? undefined : await readOpenReturn(record.tempDir);
  const unread = open && (await closingSignalInCopy(open));
  if (unread === undefined) return;
  record.tail = `${record.tail}\n${unread}\n`.slice(-RUN_TAIL_MAX_CHARS);
  record.words = `${record.words ?? ""}\n${unread}\n`.slice(-RUN_WORDS_MAX_CHARS);
}

/** The process never started, or ended without an exit event. There is no return. */
export async function endWithoutExit(
  { record, log }: ActiveRun,
  { brake, slot }: RunMeans,
): Promise<void> {
  record.status = "failed";
  if (record.pid === null) record.couldNotStart = true;
  record.endedAt = new Date().toISOString();
  closingLogs.add(record.runId);
  leave(record);
  slot.release();
  void removeRunTempDir(record.runId);
  await log.close();
  closingLogs.delete(record.runId);
  dropReservation(brake);
  emitRun(record);
}

function leave(record: RunRecord): RunRecord {
  activeRuns.delete(record.runId);
  const ended = recordFinishedRun(record);
  emitRun(record);
  return ended;
}
