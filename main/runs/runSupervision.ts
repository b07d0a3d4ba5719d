import type { Readable } from "node:stream";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { RUN_TAIL_MAX_CHARS, RUN_WORDS_MAX_CHARS, type RunRecord } from "../../common/runs/runs.js";
import { startsCodex } from "../agents/agentProcess.js";
import { pause } from "../platform/heldFiles.js";
import { hasExited } from "../platform/processes.js";
import { type OutputReader, type Printed, plainOutput, whyGivenUp } from "./agentOutput.js";
import { takeReportedUsage } from "./budget/brakeReservations.js";
import { isSandboxForbidden, tooOldFor } from "./command/headlessCommand.js";
import { endWithoutExit, finishRun, type RunMeans } from "./finishRun.js";
import { handOverAtExit } from "./outputHandover.js";
import { wasCommitRefused } from "./refusedCommit.js";
import { PrintedReturn, type PrintedSignals } from "./returns/printedReturn.js";
import { printedReturnReader } from "./returns/runReturn.js";
import { supervisorNote } from "./runLog.js";
import { type ActiveRun, closingLogs, emitRun } from "./runRecords.js";
import { showLeftProcesses } from "./runStops.js";

/**
 * How long to wait for further output after the agent has ended, if another process keeps the pipes
 * open.
 */
const RUN_DRAIN_GRACE_MS = 2000;

const HELD_OUTPUT_NOTE = supervisorNote(
  `[The agent ended, but a program it started still held its output open ${RUN_DRAIN_GRACE_MS / 1000} s later. Anything that program wrote after this point was not recorded.]`,
);

/**
 * Supervises a run until its end. The end of the program, the end of its output and errors are
 * separate events, and the last output often follows the program's end.
 */
export function superviseRun(run: ActiveRun, means: RunMeans): void {
  const { record, child, log } = run;
  let exitSeen = false;

  const stopListening = takeOutput(run, means);
  handOverAtExit(child);
  const outputEnded = new Promise<true>((resolve) => child.on("close", () => resolve(true)));

  child.on("exit", async (code, signal) => {
    exitSeen = true;
    if (record.status === "stopping") await untilNothingLives(run);
    record.exitCode = code;
    record.endedAt = new Date().toISOString();
    record.status = record.status === "stopping" ? "killed" : code === 0 ? "exited" : "failed";
    if (record.status === "exited") record.awaitsReturn = true;
    if (record.status === "failed" && signal) {
      record.failureReason = `The agent was ended by the signal ${signal}.`;
    }
    delete record.leftProcesses;
    closingLogs.add(record.runId);
    emitRun(record);
    const outputWasHeld = !(await outputEndsSoon(run, outputEnded));
    const printed = stopListening();
    if (record.status === "failed") {
      record.failureReason ??= tooOldFor(record.tail) ?? whyGivenUp(record.tail);
    }
    if (outputWasHeld) addToTail(record, HELD_OUTPUT_NOTE);
    await finishRun(run, means, printed, outputWasHeld ? HELD_OUTPUT_NOTE : "");
  });
  child.on("error", (error) => {
    log.write(supervisorNote(`[process error] ${error}`));
    // This can be a failed signal, after which the program ends later.
    const lives = child.pid !== undefined && !hasExited(child);
    if (exitSeen || lives) return;
    stopListening();
    record.failureReason = errorMessageOf(error);
    void endWithoutExit(run, means);
  });
}

const LOOK_AGAIN_MS = 1000;

/** Waits until no process of a stopped run is alive, or the stop turned out to be unnecessary. */
async function untilNothingLives(run: ActiveRun): Promise<void> {
  for (;;) {
    await run.stop?.catch(() => {});
    if (run.record.status !== "stopping") return;
    const living = await run.findProcesses().catch(() => null);
    if (living?.length === 0) return;
    if (living) showLeftProcesses(run.record, living);
    await pause(LOOK_AGAIN_MS);
  }
}

/** Whether the output closes soon. Another program that the agent started may keep it open. */
async function outputEndsSoon(
  { child, log }: ActiveRun,
  outputEnded: Promise<true>,
): Promise<boolean> {
  for (;;) {
    const tooLate = pause(RUN_DRAIN_GRACE_MS).then(() => false);
    if (await Promise.race([outputEnded, tooLate])) return true;
    // Output that is already waiting in the pipes is still read.
    await new Promise(setImmediate);
    // If reading is paused because the disk is slow, the wait isn't over.
    if (!child.stdout.isPaused()) return false;
    await log.whenReady();
  }
}

/**
 * Reads both outputs until the returned function is called, which answers with the agent's return.
 * After that they are still emptied, so that programs which write to them aren't blocked.
 */
function takeOutput(
  { record, child, log }: ActiveRun,
  { brake, output, packetAtStart, program }: RunMeans,
): () => PrintedSignals {
  const outputs = [child.stdout, child.stderr];
  // The return is read from the output itself, so it doesn't depend on the log. Each output has its
  // own reader, because a warning may come in the middle of a return.
  const readReturn = printedReturnReader(record, packetAtStart);
  const take = ({ text, words }: Printed, printed: PrintedReturn) => {
    if (text === "") return;
    if (!log.write(text)) {
      for (const stream of outputs) stream.pause();
      void log.whenReady().then(() => {
        for (const stream of outputs) stream.resume();
      });
    }
    record.childBytes = (record.childBytes ?? 0) + Buffer.byteLength(text);
    // A sign may arrive in two parts.
    const recent = record.tail + text;
    record.commitRefused = wasCommitRefused(recent) ?? record.commitRefused;
    if (startsCodex(program)) record.sandboxForbidden ??= isSandboxForbidden(recent);
    addToTail(record, text);
    takeReportedUsage(record, brake, text);
    printed.push(words);
    emitRun(record);
  };
  // All programs tell there what they do, and here what they have to say.
  let words = "";
  const listen = (stream: Readable, reader: OutputReader) => {
    const printed = new PrintedReturn(readReturn);
    const onPrinted = (piece: Printed) => {
      if (stream === child.stdout) words = endOf(words, piece.words, RUN_WORDS_MAX_CHARS);
      take(piece, printed);
    };
    const onPiece = (piece: string) => onPrinted(reader.push(piece));
    stream.setEncoding("utf8").on("data", onPiece);
    return () => {
      stream.off("data", onPiece).resume();
      onPrinted(reader.end());
      return printed.end();
    };
  };
  const endings = [listen(child.stdout, output), listen(child.stderr, plainOutput)];
  return () => {
    const [said, told] = endings.map((end) => end());
    record.words = words;
    return { ...said, returned: said?.returned ?? told?.returned };
  };
}

function addToTail(record: RunRecord, text: string): void {
  record.tail = endOf(record.tail, text, RUN_TAIL_MAX_CHARS);
}

/** The end of a text that grows. */
function endOf(text: string, more: string, length: number): string {
  return (text + more.slice(-length)).slice(-length);
}
