/** One registered copy of a repository, as a clean-up judges it. */
export interface WorktreeReclaimEntry {
  path: string;
  branch: string | null;
  head: string | null;
  /** Null until somebody looked. */
  dirtyFileCount: number | null;
  /** The first ten of them. */
  dirtySample: string[];
  idleHours: number | null;
  /** Its folder is gone; only git still knows it. */
  staleRegistration: boolean;
  class: "spared" | "reclaimable";
  /** The rule that spared it. */
  sparedBy?: string;
  /** One sentence for the operator. */
  summary: string;
}

interface WorktreeReclaimBase {
  repo: string;
  /** The folder that holds the copies; empty when the repository couldn't be read. */
  root: string;
  ok: boolean;
  error?: string;
}

export interface WorktreeReclaimPlan extends WorktreeReclaimBase {
  entries: WorktreeReclaimEntry[];
}

export interface WorktreeRemoval {
  path: string;
  branch: string | null;
  head: string | null;
  removed: boolean;
  refusedReason?: string;
}

export interface WorktreeReclaimResult extends WorktreeReclaimBase {
  removed: WorktreeRemoval[];
  spared: WorktreeReclaimEntry[];
}
