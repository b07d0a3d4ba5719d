/** What earlier runs left behind on this computer, and what became of it. */
import type { WorktreeReclaimEntry, WorktreeReclaimResult } from "../verify/worktreeReclaim.js";

/** What can't be read is null, never zero. */
export interface ProcessSample {
  pid: number;
  ppid: number | null;
  /** Without its folder. */
  name: string;
  startedAt: string | null;
  cpuSeconds: number | null;
  /** Open handles: Windows only. */
  handles: number | null;
  rssBytes: number | null;
  /** Windows only. */
  commandLine: string | null;
}

type ProcessClass =
  /** Never touched. */
  | "protected"
  /** Proven to be a run's process whose application is gone. */
  | "corvane-orphan"
  /** Somebody else's, and it looks abandoned. */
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
    /** It outlived the run's own process. */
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
  /** The run that left it, of an own leftover. */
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
  /** Why it goes, or why it stays. */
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
  /** False: no process could be judged. */
  inventoryOk: boolean;
  inventoryError?: string;
  /** What this platform can't tell. */
  inventoryLimits: string;
  processCount: number;
  deniedCount: number;
  corvaneOrphans: ProcessJudgement[];
  foreignOrphans: ProcessJudgement[];
  protectedCount: number;
  /** The first of them. */
  protectedSamples: ProcessJudgement[];
  insufficientEvidenceCount: number;
  tempRoot: string;
  reclaimableTempDirs: RunTempFolder[];
  worktrees: WorktreeSurvey[];
}

/** The operator's word for one process that isn't ours, as it was shown. */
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
  /** Taken right before acting. */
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
  /** The plan was recorded, but nothing was done: why. */
  notActed?: string;
  /** It was done, but its record failed. */
  resultNotRecorded?: string;
  warning?: string;
}
