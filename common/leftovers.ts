/** What earlier runs left behind on this computer. */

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
