import type { RunRecord } from "../../common/runs/runs.js";
import type { AppWindow } from "../platform/desktop.js";

export type QuitAnswer = "stop" | "quit" | "cancel";
export type LiveRun = Pick<
  RunRecord,
  "runId" | "boardFolderPath" | "agent" | "taskId" | "status" | "leftProcesses"
>;

/** What quitting needs from the run supervisor. */
export interface LiveRuns {
  /** The runs that quitting now would affect. */
  listLiveRuns(): readonly LiveRun[];
  /** Ended runs whose agents left a program running. */
  listLeftRuns(): readonly LiveRun[];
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
  ask(
    runs: readonly LiveRun[],
    parent: AppWindow | undefined,
    after: { stopFailed: boolean },
  ): Promise<QuitAnswer>;
  log?(line: string): void;
  warn?(line: string, detail?: unknown): void;
}

/**
 * Asks what to do with active runs, completes their records, and then allows quitting. Closing a
 * window, quitting and installing an update share the same question. It is asked again when
 * something couldn't be stopped.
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

  /** Whether quitting now would leave anything running that agents have started. */
  wouldAbandonRuns(): boolean {
    return !this.settled && this.runsLeftBehind().length > 0;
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
    const { recordLiveRunsAtQuit, flushRunHistory } = this.dependencies;
    for (let stopFailed = false; this.wouldAbandonRuns(); stopFailed = true) {
      const answer = await this.ask(this.runsLeftBehind(), parent, { stopFailed });
      if (answer === "cancel") return false;
      if (answer === "quit") break;
      await this.stop();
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

  private runsLeftBehind(): readonly LiveRun[] {
    return [...this.dependencies.listLiveRuns(), ...this.dependencies.listLeftRuns()];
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
  wouldAbandonRuns: boolean;
}): "close" | "ask" {
  // On macOS the application keeps running without windows, and asks when it quits.
  if (state.platform === "darwin" || state.windowCount > 1) return "close";
  return state.wouldAbandonRuns ? "ask" : "close";
}
