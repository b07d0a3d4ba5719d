/** What a task or project is to be worked on. */
export type SourceKind = "none" | "repo" | "folder" | "url" | "app-export" | "automation" | "docs";

export interface SourceTarget {
  kind: SourceKind;
  /** A path, or an address. */
  target: string;
}

export interface SourceScanResult {
  ok: boolean;
  status: "ready" | "unsupported" | "missing";
  kind: string;
  root: string;
  message: string;
  packageName: string | null;
  packageVersion: string | null;
  packageManager: PackageManager;
  frameworks: string[];
  /** As the folder's `package.json` has them. */
  scripts: Record<string, unknown>;
  importantFiles: { path: string; present: boolean }[];
  git: SourceGitState;
  /** Suggested next steps, in order. */
  nextChecks: string[];
}

export type PackageManager = "pnpm" | "yarn" | "bun" | "npm" | "unknown";

export interface SourceGitState {
  isRepo: boolean;
  root: string | null;
  branch: string | null;
  changedFiles: number | null;
  status: "clean" | "dirty" | "unknown";
}

/** The short look at a source that the operator has named. */
export interface SourceInspection {
  ok: boolean;
  status: "unchecked" | "valid" | "invalid" | "missing";
  kind: string;
  target: string;
  targetType: "url" | "directory" | "file" | "unknown";
  message: string;
  signals: string[];
  canOpen: boolean;
}
