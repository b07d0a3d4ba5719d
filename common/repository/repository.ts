/** Whether a folder can host agent work: every run begins with a copy of a repository's commit. */
export interface RepositoryInspection {
  state: RepositoryState;
  /** The folder as given, without blanks around it. */
  path: string;
  /** Git's reason; only with `git-error`. */
  detail?: string;
  /** Only with `no-commits`: the repository's top folder when the given one lies below it. */
  repository?: string;
}

export type RepositoryState =
  "ok" | "missing" | "timeout" | "git-missing" | "git-error" | "not-git" | "no-commits";

/** What became of "Make this a repository". Flags are there only when true. */
export type MakeRepositoryResult =
  | MadeRepository
  | { state: "already"; path: string }
  | RefusedRepository
  | FailedRepository
  | CommittedSecrets;

export interface MadeRepository {
  state: "made";
  path: string;
  /** The folder whose files the commit saves. */
  repository: string;
  /** `git init` ran in this make. */
  initialized: boolean;
  /** The list of names to leave out applies. */
  leftOut: boolean;
  identitySaved: boolean;
  /** The saved commit couldn't be read back whole. */
  savedUnchecked?: true;
  /** Dependency folders that are in the commit all the same. */
  savedDependencies?: string[];
  moreSavedDependencies?: true;
  /** Folders that are repositories themselves: the commit names their commit and holds no file. */
  innerRepositories?: string[];
}

/** Nothing was committed. */
export interface RefusedRepository {
  state: "refused";
  path: string;
  reason:
    | "missing"
    | "git-missing"
    | "git-error"
    | "timeout"
    | "inside-git-dir"
    | "home-or-root"
    | "git-busy"
    | "no-identity"
    | "secret-files"
    | "inner-repository";
  repository?: string;
  detail?: string;
  protectedAs?: ProtectedAs;
  /** A lock file of git that is there. It is never removed. */
  lockFile?: string;
  identity?: GitIdentityAsk;
  /** With `inner-repository` the folders that are repositories without a commit. */
  files?: string[];
  moreFiles?: true;
  staged?: true;
  incomplete?: true;
  initialized?: true;
}

/** Why a folder holds far more than one project; `contains`: one of the others lies in it. */
export type ProtectedAs = "drive" | "home" | "standard" | "contains";

/** A step after the checks failed; no commit was saved. */
export interface FailedRepository {
  state: "failed";
  path: string;
  repository: string;
  step: "init" | "git-path" | "exclude" | "identity" | "secret-check" | "add" | "commit";
  initialized: boolean;
  detail: string;
  timedOut?: true;
  busy?: true;
  lockFile?: string;
  stopUnconfirmed?: true;
  files?: string[];
  moreFiles?: true;
  notAdded?: true;
  staged?: true;
  unstaged?: boolean;
  incomplete?: true;
}

/** The commit was saved, and something that ran meanwhile put secret-looking files into it. */
export interface CommittedSecrets {
  state: "committed-secrets";
  path: string;
  repository: string;
  initialized: boolean;
  files: string[];
  moreFiles?: true;
}

/** What git knows of the person now; empty where it knows nothing. */
export interface GitIdentityAsk {
  repository: string;
  name: string;
  email: string;
}

export interface GitIdentity {
  name: string;
  email: string;
}

/** Which of a board's work folders belong to one repository. */
export interface RepoIdentitiesRequest {
  boardFolderPath: string;
  workspaces: string[];
  /** Further folders that may be looked at. */
  roots: string[];
}

/** An opaque id for each work folder; null when none was found in time. */
export type RepoIdentities =
  { ok: true; ids: Record<string, string | null> } | { ok: false; reason: string };
