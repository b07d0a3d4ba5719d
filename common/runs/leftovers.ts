/**
 * Processes and copies that earlier runs left on this computer, and the result of cleaning them up.
 */
import type { WorktreeReclaimEntry, WorktreeReclaimResult } from "../verify/worktreeReclaim.js";

/** Values that can't be read are null, never zero. */
export interface ProcessSample {
  pid: number;
  ppid: number | null;
  /** The program's name without its folder. */
  name: string;
  startedAt: string | null;
  cpuSeconds: number | null;
  /** Open handles, on Windows only. */
  handles: number | null;
  rssBytes: number | null;
  /** On Windows only. */
  commandLine: string | null;
}

type ProcessClass =
  /** Never ended. */
  | "protected"
  /** Proven to belong to a run whose application is gone. */
  | "corvane-orphan"
  /** Belongs to something else, but looks abandoned. */
  | "foreign-orphan"
  | "foreign-active"
  | "insufficient-evidence";

export type ProtectedBy =
  | "self"
  | "ancestor-of-self"
  | "system-critical"
  | "has-live-children"
  | "mcp-rail"
  | "live-corvane-child"
  | "evidence-unreadable";

export interface ProcessEvidence {
  kind:
    | "recorded-child"
    | "command-line-matched"
    | "start-mark-matched"
    /** Started by a run, and still alive after it. */
    | "started-by-run"
    | "owner-instance-gone"
    | "live-children"
    | "parent-gone"
    | "no-cpu-since-start"
    | "idle-handles";
  detail: string;
}

export interface ProcessJudgement extends Omit<ProcessSample, "commandLine"> {
  class: ProcessClass;
  /** For Ostrand's own leftovers: the run that left it. */
  runId?: string;
  protectedBy?: ProtectedBy;
  evidence: ProcessEvidence[];
  /** One sentence for the operator. */
  summary: string;
}

export interface RunTempFolder {
  path: string;
  runId: string | null;
  ownerPid: number | null;
  /** Why the process is ended or kept. */
  reason: string;
  removed: boolean;
  sizeBytes: number | null;
}

export interface RunTempSweepResult {
  root: string;
  removed: RunTempFolder[];
  skipped: RunTempFolder[];
  reclaimedBytes: number;
}

export interface WorktreeSurvey {
  repo: string;
  root: string;
  ok: boolean;
  error?: string;
  reclaimable: WorktreeReclaimEntry[];
  spared: WorktreeReclaimEntry[];
}

export interface ReclaimSurvey {
  at: string;
  platform: string;
  /** False when no process could be examined. */
  inventoryOk: boolean;
  inventoryError?: string;
  /** What can't be determined on this platform. */
  inventoryLimits: string;
  processCount: number;
  deniedCount: number;
  corvaneOrphans: ProcessJudgement[];
  foreignOrphans: ProcessJudgement[];
  protectedCount: number;
  /** The first few of them. */
  protectedSamples: ProcessJudgement[];
  insufficientEvidenceCount: number;
  tempRoot: string;
  reclaimableTempDirs: RunTempFolder[];
  worktrees: WorktreeSurvey[];
}

/** The operator's approval to end one process that isn't Ostrand's, as it was shown. */
export interface ForeignKillApproval {
  pid: number;
  startedAt: string | null;
}

export interface ReclaimRequest {
  boardFolderPath: string;
  repoPaths?: string[];
  approvedForeignKills?: ForeignKillApproval[];
}

export interface KillOutcome {
  pid: number;
  name: string;
  killed: boolean;
  refusedReason?: string;
  evidence: ProcessEvidence[];
}

export interface ReclaimOutcome {
  /** Made immediately before acting. */
  survey: ReclaimSurvey;
  ownProcessesKilled: KillOutcome[];
  approvedForeignOutcomes: KillOutcome[];
  tempSweep: RunTempSweepResult;
  worktreeReclaims: WorktreeReclaimResult[];
  planRecordId?: string;
  planChainHash?: string;
  resultRecordId?: string;
  resultChainHash?: string;
  /** There was nothing to do, and nothing was recorded. */
  noop: boolean;
  /** Why nothing was done although the plan was recorded. */
  notActed?: string;
  /** Everything was done, but recording the result failed. */
  resultNotRecorded?: string;
  warning?: string;
}
