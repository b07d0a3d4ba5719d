import type { RunRecord } from "../../common/runs/runs.js";
import { pause } from "../platform/heldFiles.js";
import type { Merges } from "./runningMerges.js";

export type QuitAnswer = "stop" | "quit" | "cancel";
export type LiveRun = Pick<
  RunRecord,
  "runId" | "boardFolderPath" | "agent" | "taskId" | "status" | "leftProcesses"
>;

/** What quitting needs from the run supervisor. */
export interface LiveRuns {
  /** The runs that quitting now would affect. */
  listLiveRuns(): readonly LiveRun[];
  /** Stops all of them. */
  stopLiveRuns(): Promise<{
    stopped: string[];
    unconfirmed: string[];
    failed: { runId: string; error: string }[];
  }>;
  /** Never rejects. */
  recordLiveRunsAtQuit(): Promise<{
    exitObserved: string[];
    cancelledQueued: string[];
    unknownAfterQuit: string[];
  }>;
  flushRunHistory(): Promise<void>;
}

interface QuitDependencies extends LiveRuns {
  merges: Merges;
  ask(runs: readonly LiveRun[], after: { stopFailed: boolean }): Promise<QuitAnswer>;
  /** Says that quitting waits for a merge, until `over`. The operator may answer earlier. */
  tellOfMerge(over: Promise<unknown>): Promise<"quit" | "cancel">;
  log?(line: string): void;
  warn?(line: string, detail?: unknown): void;
}

/** Most merges are done by then, and nothing has to be said. */
const TELL_OF_MERGE_AFTER_MS = 500;

/**
 * Asks what to do with active runs, waits for merges, completes the runs' records, and then allows
 * quitting. Closing a window, quitting and installing an update share the same question. It is
 * asked again when something couldn't be stopped.
 */
export class QuitSequence {
  private settled = false;
  private ending = false;
  /** The operator doesn't want to wait for a merge. */
  private leavesMerge = false;
  private inFlight: Promise<boolean> | undefined;
  /** Ends the wait for merges. Set while the operator can read that quitting waits for them. */
  private stopWaiting: (() => void) | undefined;

  constructor(private readonly dependencies: QuitDependencies) {}

  isSettled(): boolean {
    return this.settled;
  }

  isInFlight(): boolean {
    return this.inFlight !== undefined;
  }

  /** The operator was asked everything, so the process ends as soon as its work is done. */
  isEnding(): boolean {
    return this.ending;
  }

  /** Whether the operator has to be told something before the last window may close. */
  needsWindow(): boolean {
    return !this.settled && (this.runsLeftBehind().length > 0 || this.waitsForMerge());
  }

  /**
   * True when quitting may continue, false when the operator cancelled it. Whoever quits again while
   * he reads that a merge is awaited doesn't want to wait.
   */
  settle(): Promise<boolean> {
    if (this.settled) return Promise.resolve(true);
    this.stopWaiting?.();
    this.inFlight ??= this.run().finally(() => {
      this.inFlight = undefined;
      this.ending = this.settled;
    });
    return this.inFlight;
  }

  private async run(): Promise<boolean> {
    const { merges, recordLiveRunsAtQuit, flushRunHistory } = this.dependencies;
    this.leavesMerge = false;
    /** The runs that the operator leaves running. */
    const left = new Set<string>();
    // During a merge, more runs may begin.
    while (this.runsLeftBehind(left).length > 0 || this.waitsForMerge()) {
      this.ending = false;
      if (!(await this.settleRuns(left))) return false;
      this.ending = true;
      if (!(await this.waitForMerges())) return false;
    }
    this.ending = true;
    merges.close();
    const { exitObserved, cancelledQueued, unknownAfterQuit } = await recordLiveRunsAtQuit();
    if (exitObserved.length + cancelledQueued.length + unknownAfterQuit.length > 0) {
      this.dependencies.log?.(
        `[run] quit accounting: ${exitObserved.length} exit(s) observed, ${cancelledQueued.length} queued run(s) cancelled, ${unknownAfterQuit.length} recorded as unknown-after-quit`,
      );
    }
    await flushRunHistory();
    this.settled = true;
    return true;
  }

  /** False when the operator cancelled. */
  private async settleRuns(left: Set<string>): Promise<boolean> {
    let stopFailed = false;
    while (this.runsLeftBehind(left).length > 0) {
      const runs = this.runsLeftBehind();
      const answer = await this.ask(runs, { stopFailed });
      if (answer === "cancel") return false;
      if (answer === "quit") {
        for (const { runId } of runs) left.add(runId);
      } else {
        await this.stop();
        stopFailed = true;
      }
    }
    return true;
  }

  private runsLeftBehind(known: ReadonlySet<string> = new Set()): readonly LiveRun[] {
    return this.dependencies.listLiveRuns().filter(({ runId }) => !known.has(runId));
  }

  private waitsForMerge(): boolean {
    return !this.leavesMerge && this.dependencies.merges.areUnderWay();
  }

  /** False when the operator cancelled. */
  private async waitForMerges(): Promise<boolean> {
    const done = this.dependencies.merges.whenDone();
    await Promise.race([done, pause(TELL_OF_MERGE_AFTER_MS)]);
    if (!this.waitsForMerge()) return true;
    const stopped = new Promise<void>((resolve) => {
      this.stopWaiting = resolve;
    });
    const over = Promise.race([done, stopped]);
    // If it can't be said, quitting waits nevertheless.
    const told = this.dependencies.tellOfMerge(over).catch((error: unknown) => {
      this.dependencies.warn?.("[window] can't say that quitting waits for a merge", error);
      return over;
    });
    const answer = await Promise.race([told, over]);
    this.stopWaiting = undefined;
    this.leavesMerge = answer !== "cancel" && this.dependencies.merges.areUnderWay();
    return answer !== "cancel";
  }

  /**
   * If the question can't be shown, quitting continues, because otherwise the operator couldn't
   * quit at all.
   */
  private async ask(...question: Parameters<QuitDependencies["ask"]>): Promise<QuitAnswer> {
    try {
      return await this.dependencies.ask(...question);
    } catch (error) {
      this.dependencies.warn?.(
        "[run] quit prompt could not be shown; quitting without stopping runs",
        error,
      );
      return "quit";
    }
  }

  private async stop(): Promise<void> {
    const { stopped, unconfirmed, failed } = await this.dependencies.stopLiveRuns();
    if (unconfirmed.length + failed.length === 0) return;
    this.dependencies.warn?.(
      `[run] stop before quit: ${stopped.length} stopped, ${unconfirmed.length} unconfirmed, ${failed.length} failed`,
      failed,
    );
  }
}

/** Whether a window may close immediately, or the operator has to be asked first. */
export function lastWindowCloseAction(state: {
  platform: NodeJS.Platform;
  windowCount: number;
  needsWindow: boolean;
}): "close" | "ask" {
  // On macOS the application keeps running without windows, and asks when it quits.
  if (state.platform === "darwin" || state.windowCount > 1) return "close";
  return state.needsWindow ? "ask" : "close";
}
