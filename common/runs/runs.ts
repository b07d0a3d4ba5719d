/** One supervised run of an agent program, as every window follows it. */

export const RUN_STATUSES = [
  "queued",
  "running",
  /** It was asked to stop, and something that it started still lives. */
  "stopping",
  "exited",
  "failed",
  "killed",
  /** It was live when the application ended. Nothing of it lives now, and no outcome is claimed. */
  "unknown-after-quit",
  /** An earlier start of the application began it, and it still works. Nobody reads its output. */
  "running-from-before",
] as const;

export type RunStatus = (typeof RUN_STATUSES)[number];

const IS_LIVE: Readonly<Record<RunStatus, boolean>> = {
  queued: true,
  running: true,
  stopping: true,
  exited: false,
  failed: false,
  killed: false,
  "unknown-after-quit": false,
  "running-from-before": true,
};

/** The run's agent may be at work, or will start by itself. */
export function isLiveStatus(status: RunStatus): boolean {
  return IS_LIVE[status];
}

/** One that a run started. */
interface RunProcess {
  pid: number;
  /** Of its program, without the folder. */
  name: string;
}

/** How much of a run's output its record keeps. */
export const RUN_TAIL_MAX_CHARS = 1600;

/** What the page sends to start a run. Nothing else of its request reaches the start. */
export interface RunStartInput {
  /** Absolute. */
  boardFolderPath: string;
  taskId: string;
  /** The agent's id in the board's list. */
  agent: string;
  /** The dispatch's mode: `execute`, `review` or `continue`. */
  mode: string;
  /** Absolute path of the task packet. */
  packetPath: string;
  /** Absolute path of the instruction file that this dispatch made. */
  handoffPath: string;
  /** The lane's isolated worktree. */
  workspace: string | null;
}

/** How a return reached the packet: the agent wrote it there, or it was taken from its output. */
export type RunReturnLane = "agent-direct" | "log-fallback";

export interface RunRecord {
  /** Begins with the start time in base 36, so that names sort by start. */
  runId: string;
  taskId: string;
  agent: string;
  mode: string;
  boardFolderPath: string;
  workspace: string | null;
  logPath: string;
  /** This and the next one are filled in snapshots only; null means unknown, never zero. */
  logBytes: number | null;
  lastWriteAgeSec: number | null;
  /** When these facts were observed. */
  observedAtMs: number;
  /** What the agent printed, in bytes; null until it prints. */
  childBytes: number | null;
  pid: number | null;
  status: RunStatus;
  /** Null also for a process that a signal ended. */
  exitCode: number | null;
  startedAt: string;
  endedAt: string | null;
  returnLane: RunReturnLane | null;
  /** The end of the output, cut anywhere: show it through `cleanRunTail`. */
  tail: string;
  /** Why a queued run waits. */
  waitMessage: string | null;
  /** Why a run was refused or cancelled before any process existed. */
  failureReason: string | null;
  tempDir: string | null;
  /**
   * What the run started and what lives on: it resisted a stop, or the agent left it behind when it
   * ended. `stopAgentRun` ends it, whatever the run's status.
   */
  leftProcesses?: RunProcess[];
  /** The running total of tokens that the agent reported last. */
  reportedTokens?: number;
  /** This run's usage brought the board to the start brake. */
  usageWarning?: string;
  /** The finished run could not be saved. */
  historyError?: string;
  /** Read back from the board's run history: a local memory, never proof of anything. */
  historical?: true;
}

/** The snapshot of a record that windows and listings get. */
export type RunEventPayload = RunRecord;

export interface RunCommandRequest {
  boardFolderPath: string;
  /** The agent's exact id in the board's list. */
  agentId: string;
}

export interface ApproveRunCommandRequest extends RunCommandRequest {
  /** Of the command that the operator was shown. */
  fingerprint: string;
}

/** What an agent's own command on the board needs before it may run. */
export interface RunCommandDescription {
  needsApproval: boolean;
  approved: boolean;
  /** Names exactly this command for this board and agent. */
  fingerprint: string | null;
  command: { cmd: string; args: string[] } | null;
}

interface QuitChoices {
  message: string;
  detail: string;
  buttons: [stop: string, quit: string, cancel: string];
}

/** What the operator is asked when a quit would leave live runs behind. */
export function describeQuitChoices(
  live: readonly Pick<RunRecord, "agent" | "taskId" | "status">[],
  platform: string,
): QuitChoices {
  const queued = live.filter((run) => run.status === "queued").length;
  const runs = live
    .map((run) => `${run.agent} on ${run.taskId} (${run.status.replaceAll("-", " ")})`)
    .join("\n");
  const windows = platform === "win32";
  const stop = "Stop and quit: each running process is stopped and recorded as stopped.";
  const quit = windows
    ? "Quit without stopping them: the process Ostrand started ends with it. An agent behind an npm launcher (or a .cmd run through cmd.exe), and anything it spawned, may keep running unobserved. Each running process is recorded as unknown after quit."
    : "Keep them running and quit: each running process continues on its own, Ostrand stops watching it, its output is no longer captured, and it is recorded as unknown after quit.";
  return {
    message: liveRunsMessage(live.length, queued),
    detail: [runs, stop + queuedNote(queued), quit + queuedNote(queued)].join("\n\n"),
    buttons: [
      "Stop and quit",
      windows ? "Quit without stopping them" : "Keep them running and quit",
      "Cancel",
    ],
  };
}

function liveRunsMessage(live: number, queued: number): string {
  const running = live - queued;
  const runs = live === 1 ? "1 agent run is" : `${live} agent runs are`;
  if (queued === 0) return `${runs} still running.`;
  if (running === 0) return `${runs} still queued.`;
  return `${runs} still live: ${running} running, ${queued} queued.`;
}

function queuedNote(queued: number): string {
  if (queued === 0) return "";
  if (queued === 1) {
    return " The queued run has not started: quitting cancels it before any process starts and records that cancellation.";
  }
  return ` The ${queued} queued runs have not started: quitting cancels them before any process starts and records those cancellations.`;
}
