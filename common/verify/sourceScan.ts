/** What a task or project works on. */
export type SourceKind = "none" | "repo" | "folder" | "url" | "app-export" | "automation" | "docs";

export interface SourceTarget {
  kind: SourceKind;
  /** A path or a web address. */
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
  /** The scripts of the folder's `package.json`. */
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

/** The result of a quick look at a source that the operator named. */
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
