import type { RunRecord } from "../../common/runs/runs.js";
import type { AppWindow } from "../platform/desktop.js";
import { STOP_PROCESSES_WITHIN_MS } from "../platform/processStops.js";

/** Allows for ending an agent that ignores the first request, and for recording that. */
const QUIT_STOP_WAIT_MS = STOP_PROCESSES_WITHIN_MS + 2000;

export type QuitAnswer = "stop" | "quit" | "cancel";
export type LiveRun = Pick<RunRecord, "runId" | "boardFolderPath" | "agent" | "taskId" | "status">;

/** What quitting needs from the run supervisor. */
export interface LiveRuns {
  /** The runs that quitting now would affect. */
  listLiveRuns(): readonly LiveRun[];
  stopLiveRuns(waitMs: number): Promise<{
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
  ask(runs: readonly LiveRun[], parent: AppWindow | undefined): Promise<QuitAnswer>;
  log?(line: string): void;
  warn?(line: string, detail?: unknown): void;
}

/**
 * Asks once what to do with active runs, completes their records, and then allows quitting. Closing
 * a window, quitting and installing an update share the same question.
 */
export class QuitSequence {
  private settled = false;
  private inFlight: Promise<boolean> | undefined;

  constructor(private readonly dependencies: QuitDependencies) {}

  isSettled(): boolean {
    return this.settled;
  }

  isInFlight(): boolean {
    return this.inFlight !== undefined;
  }

  wouldAbandonRuns(): boolean {
    return !this.settled && this.dependencies.listLiveRuns().length > 0;
  }

  /** True when quitting may continue, false when the operator cancelled it. */
  settle(parent?: AppWindow): Promise<boolean> {
    if (this.settled) return Promise.resolve(true);
    this.inFlight ??= this.run(parent).finally(() => {
      this.inFlight = undefined;
    });
    return this.inFlight;
  }

  private async run(parent: AppWindow | undefined): Promise<boolean> {
    const { listLiveRuns, recordLiveRunsAtQuit, flushRunHistory } = this.dependencies;
    const runs = listLiveRuns();
    if (runs.length > 0) {
      const answer = await this.ask(runs, parent);
      if (answer === "cancel") return false;
      if (answer === "stop") await this.stop();
    }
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

  /**
   * If the question can't be shown, quitting continues, because otherwise the operator couldn't
   * quit at all.
   */
  private async ask(runs: readonly LiveRun[], parent: AppWindow | undefined): Promise<QuitAnswer> {
    try {
      return await this.dependencies.ask(runs, parent);
    } catch (error) {
      this.dependencies.warn?.(
        "[run] quit prompt could not be shown; quitting without stopping runs",
        error,
      );
      return "quit";
    }
  }

  private async stop(): Promise<void> {
    const { stopped, unconfirmed, failed } =
      await this.dependencies.stopLiveRuns(QUIT_STOP_WAIT_MS);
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
  settled: boolean;
  liveRunCount: number;
}): "close" | "ask" {
  // On macOS the application keeps running without windows, and asks when it quits.
  if (state.platform === "darwin" || state.windowCount > 1) return "close";
  return state.settled || state.liveRunCount === 0 ? "close" : "ask";
}
