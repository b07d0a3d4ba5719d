type UpdatePhase =
  "idle" | "checking" | "available" | "current" | "downloading" | "ready" | "error";

export interface UpdateState {
  phase: UpdatePhase;
  currentVersion: string;
  availableVersion: string | null;
  /** Progress of the download, as a whole number. */
  percent: number | null;
  message: string;
}
