/**
 * The first version that can tell what a merge would change. With an older one, agents could work,
 * and nothing of it could be merged.
 */
export const OLDEST_GIT = "2.38";

/** Whether a folder can host agent work. Every run begins with a copy of a repository's commit. */
export interface RepositoryInspection {
  state: RepositoryState;
  /** The given folder, trimmed. */
  path: string;
  /**
   * With `git-error`, git's error message; with `git-outdated`, its version; with `unknown` and
   * `declined`, why git wasn't asked.
   */
  detail?: string;
  /**
   * With `no-commits`, the top folder of the repository, if the given folder lies below it. With
   * `ok`, the repository to which an isolated copy belongs.
   */
  repository?: string;
}

export type RepositoryState =
  | "ok"
  /** Only a board names it, and the operator hasn't said that it is his. */
  | "unknown"
  | "missing"
  | "timeout"
  | "git-missing"
  | "git-outdated"
  | "git-error"
  | "not-git"
  | "no-commits";

/** The result of "Make this a repository". Flags are present only when true. */
export type MakeRepositoryResult =
  | MadeRepository
  | { state: "already"; path: string }
  | RefusedRepository
  | FailedRepository
  | CommittedSecrets;

export interface MadeRepository {
  state: "made";
  path: string;
  /** The folder whose files were committed. */
  repository: string;
  /** The action ran `git init`. */
  initialized: boolean;
  /** The list of files to leave out was applied. */
  leftOut: boolean;
  identitySaved: boolean;
  /** The commit was saved but couldn't be read back completely. */
  savedUnchecked?: true;
  /** Dependency folders that are in the commit nevertheless. */
  savedDependencies?: string[];
  moreSavedDependencies?: true;
  /**
   * Folders that are repositories themselves. The commit refers to their latest commit and doesn't
   * contain their files.
   */
  innerRepositories?: string[];
}

/** Nothing was committed. */
export interface RefusedRepository {
  state: "refused";
  path: string;
  reason:
    | "unknown"
    | "missing"
    | "git-missing"
    | "git-outdated"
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
  /** An existing lock file of git. It is never removed. */
  lockFile?: string;
  identity?: GitIdentityAsk;
  /** With `inner-repository`, the folders that are repositories without a commit. */
  files?: string[];
  moreFiles?: true;
  staged?: true;
  incomplete?: true;
  initialized?: true;
}

/**
 * Why a folder holds much more than one project. `contains` means that one of the others lies in
 * it.
 */
export type ProtectedAs = "drive" | "home" | "standard" | "contains";

/** A step after the checks failed, and no commit was saved. */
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

/** The commit was saved, but something that ran meanwhile added files that look like secrets. */
export interface CommittedSecrets {
  state: "committed-secrets";
  path: string;
  repository: string;
  initialized: boolean;
  files: string[];
  moreFiles?: true;
}

/** The name and email that git has for the operator; empty where it has none. */
export interface GitIdentityAsk {
  repository: string;
  name: string;
  email: string;
}

export interface GitIdentity {
  name: string;
  email: string;
}

/** Asks which of a board's work folders belong to the same repository. */
export interface RepoIdentitiesRequest {
  boardFolderPath: string;
  workspaces: string[];
  /** Further folders that may be inspected. */
  roots: string[];
}

/** An opaque id for each work folder, or null if none was found in time. */
export type RepoIdentities =
  { ok: true; ids: Record<string, string | null> } | { ok: false; reason: string };
