/** One registered copy of a repository, as the clean-up judges it. */
export interface WorktreeReclaimEntry {
  path: string;
  branch: string | null;
  head: string | null;
  /** Null until the copy was examined. */
  dirtyFileCount: number | null;
  /** The first ten of them. */
  dirtySample: string[];
  idleHours: number | null;
  /** The folder is gone, but git still lists the copy. */
  staleRegistration: boolean;
  class: "spared" | "reclaimable";
  /** The rule because of which the copy was kept. */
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
