import { RUN_TAIL_MAX_CHARS, type RunRecord } from "../../common/runs/runs.js";
import { hasExited, type StartedProgram } from "../platform/processes.js";
import { type BrakeReservation, dropReservation, takeReportedUsage } from "./brakeReservations.js";
import { handOverAtExit } from "./outputHandover.js";
import { PrintedReturn } from "./printedReturn.js";
import type { RunSlotTicket } from "./resourceGovernor.js";
import { type RunLog, supervisorNote } from "./runLog.js";
import {
  activeRuns,
  closingLogs,
  emitRun,
  recordFinishedRun,
  stopRequested,
} from "./runRecords.js";
import { ingestRunReturn, printedReturnReader } from "./runReturn.js";
import { removeRunTempDir } from "./runTempLifecycle.js";

/** How long output may still come after the exit, when something holds the pipes open. */
const RUN_DRAIN_GRACE_MS = 2000;

const HELD_OUTPUT_NOTE = supervisorNote(
  `[The agent ended, but a program it started still held its output open ${RUN_DRAIN_GRACE_MS / 1000} s later. Anything that program wrote after this point was not recorded.]`,
);

/** A run whose program was just started, with everything that its end gives back. */
export interface SpawnedRun {
  record: RunRecord;
  child: StartedProgram;
  /** While the marker of the temp folder is being written, that folder can't be removed. */
  childRecorded: Promise<unknown> | undefined;
  log: RunLog;
  brake: BrakeReservation;
  slot: RunSlotTicket;
  packetPath: string;
  packetAtStart: string;
  stagedPacketPath: string | null;
}

/**
 * Follows a run to its end. The program's exit, the end of its output and an error are three
 * events; the last lines often come after the exit.
 */
export function superviseRun(run: SpawnedRun): void {
  const { record, child, log } = run;
  let exitSeen = false;
  let finishing = false;
  let grace: NodeJS.Timeout | undefined;

  // Nothing of the return depends on the log.
  const printed = new PrintedReturn(printedReturnReader(record, run.packetAtStart));
  const stopListening = takeOutput(run, printed);
  handOverAtExit(child);

  const finish = async (outputWasHeld: boolean) => {
    if (!exitSeen || finishing) return;
    finishing = true;
    clearTimeout(grace);
    stopListening();
    if (outputWasHeld) addToTail(record, HELD_OUTPUT_NOTE);
    await finishRun(run, printed.end(), outputWasHeld ? HELD_OUTPUT_NOTE : "");
  };

  const awaitOutputEnd = () => {
    // What waits in the pipes by then is still read.
    grace = setTimeout(() => setImmediate(lookAtOutput), RUN_DRAIN_GRACE_MS);
  };
  const lookAtOutput = () => {
    // While the disk is behind, it is this side that holds up the output.
    if (child.stdout.isPaused()) void log.whenReady().then(awaitOutputEnd);
    else void finish(true);
  };

  child.on("exit", (code) => {
    exitSeen = true;
    record.exitCode = code;
    record.endedAt = new Date().toISOString();
    record.status = stopRequested.has(record.runId) ? "killed" : code === 0 ? "exited" : "failed";
    closingLogs.add(record.runId);
    emitRun(record);
    awaitOutputEnd();
  });
  child.on("close", () => void finish(false));
  child.on("error", (error) => {
    log.write(supervisorNote(`[process error] ${error}`));
    // Such as a signal that the system refused: the real exit comes later.
    const lives = child.pid !== undefined && !hasExited(child);
    if (exitSeen || lives) return;
    stopListening();
    void endWithoutExit(run);
  });
}

/** Reads both pipes until told to stop; then they are still emptied, for whoever writes to them. */
function takeOutput(run: SpawnedRun, printed: PrintedReturn): () => void {
  const { record, child, log, brake } = run;
  const outputs = [child.stdout, child.stderr];
  const onChunk = (text: string) => {
    if (!log.write(text)) {
      for (const output of outputs) output.pause();
      void log.whenReady().then(() => {
        for (const output of outputs) output.resume();
      });
    }
    record.childBytes = (record.childBytes ?? 0) + Buffer.byteLength(text);
    addToTail(record, text);
    takeReportedUsage(record, brake, text);
    printed.push(text);
    emitRun(record);
  };
  for (const output of outputs) output.setEncoding("utf8").on("data", onChunk);
  return () => {
    for (const output of outputs) output.off("data", onChunk).resume();
  };
}

function addToTail(record: RunRecord, text: string): void {
  record.tail = (record.tail + text.slice(-RUN_TAIL_MAX_CHARS)).slice(-RUN_TAIL_MAX_CHARS);
}

async function finishRun(
  run: SpawnedRun,
  printedReturn: string | undefined,
  lastNote: string,
): Promise<void> {
  const { record, log, brake, slot, packetPath, packetAtStart, stagedPacketPath } = run;
  await log.close(lastNote + supervisorNote(`[exit ${record.exitCode}]`));
  closingLogs.delete(record.runId);
  dropReservation(brake);
  emitRun(record);
  // Before the packet's turn: a queued start need not wait for it.
  slot.release();
  record.returnLane = await ingestRunReturn(record, packetPath, packetAtStart, {
    printedReturn,
    stagedPacketPath,
  }).catch(() => null);
  await run.childRecorded;
  await removeRunTempDir(record.runId);
  record.tempDir = null;
  leave(record);
}

/** The process never started, or ended without a report. Nothing was returned. */
async function endWithoutExit({ record, log, brake, slot }: SpawnedRun): Promise<void> {
  record.status = "failed";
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

function leave(record: RunRecord): void {
  activeRuns.delete(record.runId);
  stopRequested.delete(record.runId);
  recordFinishedRun(record);
  emitRun(record);
}
