/**
 * Plays git for tests that take many steps: one repository, and the copies of its lanes. Each group
 * of functions stands in for the module of the same name.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import type { GitAnswer } from "../../../repository/git/answers.js";

/**
 * What is known of an agent's copy. Files aren't played: work exists only as a commit id and as
 * the clean flag. The functions below replace the commit and the flag but leave the branch as it
 * was bound.
 */
interface PlayedCopy {
  branch: string;
  commit: string;
  /** Everything in it is committed. */
  isClean: boolean;
}

let repository = "";
/** The last commit of the operator's branch. */
let main = "";
/** The parents of each commit. */
const parents = new Map<string, readonly string[]>();
/**
 * By workspace folder. `bindAgentCopy` fills it, and the functions for agents work only on folders
 * that are in it.
 */
const copies = new Map<string, PlayedCopy>();

/**
 * Must run before the other functions, as it gives `main` its first commit. Copies of an earlier
 * test are forgotten, but `parents` is kept, so ids go on counting and no id is used twice within
 * a run.
 */
export function beginRepository(folder: string): void {
  repository = folder;
  mkdirSync(path.join(folder, ".git"), { recursive: true });
  copies.clear();
  main = newCommit();
}

function newCommit(...from: readonly string[]): string {
  // The count of commits, filled up with zeros to the 40 digits of a git id: the first commit ends
  // in 1, the second in 2. It stays unique because nothing is ever removed from `parents`.
  const id = String(parents.size + 1).padStart(40, "0");
  parents.set(id, from);
  return id;
}

/**
 * A folder that was never bound throws here, so a mistaken path isn't taken for the operator's
 * repository as `idOf` would do.
 */
const copyAt = (folder: string): PlayedCopy => {
  const copy = copies.get(folder);
  if (!copy) throw new Error(`There is no copy ${folder}.`);
  return copy;
};

export const operatorCommits = () => {
  main = newCommit(main);
};
export const operatorMerges = (commit: string) => {
  // A commit that main already contains changes nothing, as with git. Otherwise main becomes the
  // first parent and the merged commit the second.
  if (!hasCommit(main, commit)) main = newCommit(main, commit);
};
export const commitOf = (copy: string) => copyAt(copy).commit;
export const agentWrites = (copy: string) => {
  copyAt(copy).isClean = false;
};
export const agentCommits = (copy: string) => {
  const { commit } = copyAt(copy);
  // The new commit has the copy's former one as its only parent, and all that was written counts
  // as committed.
  Object.assign(copyAt(copy), { commit: newCommit(commit), isClean: true });
};
/** As for the next task, which throws away all that is there. */
export const agentResets = (copy: string) => {
  Object.assign(copyAt(copy), { commit: main, isClean: true });
};

/** The command that the window shows for work that isn't on its branch. */
export const putOnBranch = (copy: string, commit: string) => {
  Object.assign(copyAt(copy), { commit, isClean: true });
};

/** A commit and all before it, the newest first. */
function historyOf(commit: string): ReadonlySet<string> {
  const history = new Set([commit]);
  // A Set's loop also visits what is added during the loop, so this reaches all ancestors without
  // a queue. A commit with two ways to it is added once. For a merge M of A and B the order is M,
  // A, B, then their parents.
  for (const id of history) for (const parent of parents.get(id) ?? []) history.add(parent);
  return history;
}

function hasCommit(branch: string, commit: string): boolean {
  return historyOf(branch).has(commit);
}

/**
 * Resolves HEAD, a full branch name or a commit id, and gives null for what isn't known. HEAD of a
 * folder without a copy is the operator's commit. A branch is looked up among the copies, so
 * "refs/heads/cv/codex/T" gives the commit of the copy bound to that branch.
 */
function idOf(folder: string, revision: string): string | null {
  if (revision === "HEAD") return copies.get(folder)?.commit ?? main;
  const branch = /^refs\/heads\/(.+)/.exec(revision)?.[1];
  if (branch === undefined) return parents.has(revision) ? revision : null;
  return [...copies.values()].find((copy) => copy.branch === branch)?.commit ?? null;
}

function answered(commit: string | null): GitAnswer {
  const detail = "no such commit";
  return commit === null
    ? { ok: false, detail, message: detail, said: "", code: 1 }
    : { ok: true, value: commit };
}

export const headCommit = {
  headCommit: async (folder: string) => answered(idOf(folder, "HEAD")),
  commitAt: async (folder: string, revision: string) => answered(idOf(folder, revision)),
};

export const objectIds = {
  // All ids here are commits already, so the suffix that asks git for a commit is cut off. An
  // unknown revision becomes null in its place, and the answer as a whole stays ok.
  objectIds: async (folder: string, revisions: readonly string[]) => ({
    ok: true,
    value: revisions.map((revision) => idOf(folder, revision.replace("^{commit}", ""))),
  }),
};

export const mergeBase = {
  // The first commit in the history of `one` that `other` has too. Histories without a common
  // commit give a failed answer.
  mergeBase: async (_: string, one: string, other: string) => {
    const history = historyOf(other);
    return answered([...historyOf(one)].find((commit) => history.has(commit)) ?? null);
  },
};

export const containsCommit = {
  // Both must be commit ids, because names such as HEAD aren't resolved here.
  containsCommit: async (_: string, revision: string, commit: string) =>
    hasCommit(revision, commit),
};

export const mergedCommits = {
  // Merged means contained in the operator's commit; `into` is only handed back. A revision that
  // can't be resolved maps to null.
  mergedCommits: async (folder: string, into: string | undefined, revisions: readonly string[]) => {
    const commits = new Map(
      revisions.map((revision) => {
        const commit = idOf(folder, revision);
        return [revision, commit && { commit, isMerged: hasCommit(main, commit) }];
      }),
    );
    return { ok: true, value: { into: into ?? null, onto: main, isCheckedOut: true, commits } };
  },
};

export const currentBranch = { currentBranch: async () => ({ ok: true, value: "main" }) };

export const worktrees = {
  readWorktrees: async () => Array.from(copies, ([path, { branch }]) => ({ path, branch })),
};

export const topFolder = {
  // Unknown revisions are dropped, so `commits` can be shorter than `revisions` and the positions
  // needn't match.
  workTreeOf: async (top: string, revisions: readonly string[] = []) => ({
    ok: true,
    value: { top, commits: revisions.flatMap((revision) => idOf(top, revision) ?? []) },
  }),
};

export const copyContent = {
  readContentBeyond: async ({ folder }: { folder: string }) =>
    copyAt(folder).isClean ? [] : [{ code: "??", name: "notes.txt", source: null }],
};

export const scopeNote = {
  // Finds the copy by the start of its folder's name, which `bindAgentCopy` builds as agent,
  // hyphen, task. Work that main lacks counts as one changed file and merged work as none. Without
  // a copy there is no note.
  scopeNoteOf: async (_board: string, _: unknown, { signal }: { signal: { agent: string } }) => {
    const copy = [...copies].find(([folder]) => path.basename(folder).startsWith(signal.agent));
    const count = copy && !hasCommit(main, copy[1].commit) ? 1 : 0;
    return copy && `observed ${count} changed file(s) — packet declares no scope`;
  },
};

export const readyBranch = { readyBranch: async () => "main" };

export const laneMerge = {
  // A plan without conflicts or obstacles. `onto` is the operator's commit at the time of the
  // call.
  planMerge: async ({ commit }: { commit: string }) => ({
    ...{ into: "main", onto: main, changes: [], merged: [], conflicts: [], submodules: [] },
    ...{ obstacle: null, unpulled: null, isMerged: hasCommit(main, commit) },
  }),
};

export const mergeCommit = {
  // Makes the merge commit but leaves main where it is. Only `fastForward` moves main, so the two
  // steps stay separate as in a real merge.
  commitMerge: async ({ onto, commit }: { onto: string; commit: string }) =>
    newCommit(onto, commit),
};

export const fastForward = {
  requireUnmoved: async () => {},
  fastForward: async (_merge: object, _plan: object, commit: string) => {
    main = commit;
  },
};

/** Each lane has one copy, which begins at the operator's commit. */
export const agentCopy = {
  makeAgentCopy: async () => ({ copy: null, revisionRepo: undefined }),
  bindAgentCopy: async (_made: object, { taskId }: { taskId: string }, agentId: string) => {
    const workspace = path.join(`${repository}-worktrees`, `${agentId}-${taskId}`);
    mkdirSync(workspace, { recursive: true });
    const branch = `cv/${agentId}/${taskId}`;
    // A later dispatch to the same lane finds its copy with the agent's commits still in it, and
    // the pin then names that commit as the head, not main.
    const copy = copies.get(workspace) ?? { branch, commit: main, isClean: true };
    copies.set(workspace, copy);
    const config = { present: true, sha256: "0".repeat(64) };
    const pin = {
      ...{ sandboxWorkspace: workspace, sandboxBranch: branch, sandboxHeadCommit: copy.commit },
      ...{ verifyConfig: config, policyConfig: { present: false, sha256: null } },
    };
    const known = {
      conflict: null,
      laterChecks: null,
      emptySubmodules: [],
      hasChecks: true,
      hasPathRules: false,
      install: null,
      edits: null,
      repo: repository,
      newFiles: [],
    };
    return { briefed: { workspace, branch, ...known }, pin };
  },
};
