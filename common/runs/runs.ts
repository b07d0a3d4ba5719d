/** One supervised run of an agent program, in the form that every window gets. */

export const RUN_STATUSES = [
  "queued",
  "running",
  /** A stop was requested, but a process that the run started is still alive. */
  "stopping",
  "exited",
  "failed",
  "killed",
  /** The run was active when the application quit. It has ended since, with an unknown result. */
  "unknown-after-quit",
  /**
   * An earlier start of the application began the run, and it is still working. Nobody reads its
   * output.
   */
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

/** Whether the run's agent may be working, or will start without further action. */
export function isLiveStatus(status: RunStatus): boolean {
  return IS_LIVE[status];
}

/** Whether the run's agent follows the instructions of this dispatch. */
export function followsDispatch(
  { dispatchId, startedAt }: Pick<RunRecord, "dispatchId" | "startedAt">,
  dispatch: { id: string; at: string },
): boolean {
  if (dispatchId !== undefined) return dispatchId === dispatch.id;
  // Clocks can be wrong, so times decide only for runs that don't name their instructions.
  return Date.parse(startedAt) >= Date.parse(dispatch.at);
}

/** The newest first. Times don't tell, because the clock may have been set back. */
export function byNewestRun(a: Pick<RunRecord, "runId">, b: Pick<RunRecord, "runId">): number {
  if (a.runId === b.runId) return 0;
  return a.runId < b.runId ? 1 : -1;
}

/** A process that the run started. */
interface RunProcess {
  pid: number;
  /** The program's name without its folder. */
  name: string;
}

/** How much of a run's output its record keeps. */
export const RUN_TAIL_MAX_CHARS = 1600;

/** How much of the agent's own words its record keeps. */
export const RUN_WORDS_MAX_CHARS = 8000;

/** A longer log lacks its middle. */
export const RUN_LOG_MAX_BYTES = 1_000_000_000;

/** What the page sends to start a run. Other members of its request are dropped. */
export interface RunStartInput {
  /** An absolute path. */
  boardFolderPath: string;
  taskId: string;
  /** The agent's id in the board's agent list. */
  agent: string;
  /** The mode of the dispatch: `execute`, `review` or `continue`. */
  mode: string;
  /** The absolute path of the task packet. */
  packetPath: string;
  /** The absolute path of the instruction file that this dispatch wrote. */
  handoffPath: string;
  /** The lane's isolated copy. */
  workspace: string | null;
}

/** How the return got into the packet: written there by the agent, or taken from its output. */
export type RunReturnLane = "agent-direct" | "log-fallback";

export interface RunRecord {
  /**
   * Begins with the start time in base 36, or with a later one than the run before, so that the ids
   * of a board's runs sort by start.
   */
  runId: string;
  taskId: string;
  agent: string;
  mode: string;
  /** The dispatch whose instructions the agent follows. Missing in older records. */
  dispatchId?: string;
  boardFolderPath: string;
  workspace: string | null;
  logPath: string;
  /** This and the next member are set only in snapshots. Null means unknown, never zero. */
  logBytes: number | null;
  lastWriteAgeSec: number | null;
  /** When these values were read. */
  observedAtMs: number;
  /** How many bytes the agent has printed; null until it prints. */
  childBytes: number | null;
  pid: number | null;
  status: RunStatus;
  /** Also null when a signal ended the process. */
  exitCode: number | null;
  startedAt: string;
  endedAt: string | null;
  returnLane: RunReturnLane | null;
  /** The agent has ended, and its return is still being read. */
  awaitsReturn?: true;
  /** Why the return can't be written into the task yet. Part of a sentence. */
  returnProblem?: string | undefined;
  /** The end of the output, cut at any character. Show it through `cleanRunTail`. */
  tail: string;
  /**
   * The end of what the agent itself said, without its commands and what they printed. Set when its
   * output has ended.
   */
  words?: string;
  /** Why a queued run is waiting. */
  waitMessage: string | null;
  /** Why a run never had a process, or which signal ended it. */
  failureReason: string | null;
  /** The system couldn't start the program. */
  couldNotStart?: true;
  tempDir: string | null;
  /**
   * Processes of the run that are still alive: they resisted a stop, or the agent left them behind.
   * `stopAgentRun` ends them, whatever the run's status.
   */
  leftProcesses?: RunProcess[];
  /** The latest total of tokens that the agent reported. */
  reportedTokens?: number;
  /** Set when this run's usage brought the board to the start brake. */
  usageWarning?: string;
  /** The agent's last commit was refused. */
  commitRefused?: boolean | undefined;
  /** The system forbids Codex's sandbox, so none of its commands could run. */
  sandboxForbidden?: boolean | undefined;
  /** The finished run couldn't be saved. */
  historyError?: string;
  /** Read from the board's run history, which is only a local memory and proves nothing. */
  historical?: true;
}

/** A snapshot of the record, as windows and lists get it. */
export type RunEventPayload = RunRecord;

export interface RunCommandRequest {
  boardFolderPath: string;
  /** The agent's exact id in the board's agent list. */
  agentId: string;
}

export interface RunCheckRequest extends RunCommandRequest {
  /** Absent if the task will be created for this run. */
  taskId?: string | undefined;
}

export interface ApproveRunCommandRequest extends RunCommandRequest {
  /** Identifies the command that the operator was shown. */
  fingerprint: string;
}

/** Whether an agent's command that the board declares may run. */
export interface RunCommandDescription {
  needsApproval: boolean;
  approved: boolean;
  /** Identifies exactly this command for this board and agent. */
  fingerprint: string | null;
  command: { cmd: string; args: string[] } | null;
}
