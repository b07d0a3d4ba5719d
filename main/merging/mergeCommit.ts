import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { BYTES } from "../copies/copyView.js";
import { withClosedFolder } from "../platform/closedFolder.js";
import { isPathInside } from "../platform/paths.js";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";
import { required } from "../repository/git/answers.js";
import { gitFoldersOf } from "../repository/git/folders.js";
import { gitFilePaths } from "../repository/git/gitFolder.js";
import { listOf, namesIn, utf8Name } from "../repository/git/lists.js";
import { askGit, OBSERVE_MAX_BUFFER, runGit } from "../repository/git/runner.js";
import { signsCommits } from "../repository/git/signatures.js";
import { requireCommitted } from "../repository/git/trueObjects.js";
import { failedMerge, putBackAfterHooks } from "./mergedFiles.js";
import { type LaneMerge, type MergePlan, refuseReplaced } from "./mergePlan.js";

interface CommitOptions {
  message: string;
  /** Aborted when nobody waits for the repository's hooks any more. */
  left: AbortSignal;
}

/**
 * Makes the commit of a merge, exactly as it was planned, and returns its id. The operator's branch
 * stays as it is, and so does his folder, unless the repository's hooks write there. He can go on with
 * his work while they run.
 */
export async function commitMerge(
  merge: LaneMerge,
  plan: MergePlan,
  options: CommitOptions,
): Promise<string> {
  const { repository, onto, commit } = merge;
  const message = await withMergeFolder(merge, plan, (folder) =>
    messageAfterHooks(merge, plan, folder, options),
  );
  const input = await runGit(repository, ["stripspace"], { input: message });
  const signed = (await signsCommits(repository)) ? ["-S"] : [];
  const make = ["commit-tree", `${plan.after}^{tree}`, "-p", onto, "-p", commit, ...signed];
  const made = await askGit(repository, make, { input, signal: options.left });
  options.left.throwIfAborted();
  if (!made.ok) throw await failedMerge(repository, made.said || made.message);
  const id = made.value.trim();
  // From now on it lies where no agent can write.
  await requireCommitted(repository, id).catch(refuseReplaced);
  return id;
}

/** Asks the repository's hooks, in git's order. They may refuse the merge, and change its message. */
async function messageAfterHooks(
  merge: LaneMerge,
  plan: MergePlan,
  folder: string,
  { message, left }: CommitOptions,
): Promise<Buffer> {
  const { repository, commit } = merge;
  const messageFile = path.join(folder, "MERGE_MSG");
  const ask = async (name: string, ...hookArguments: readonly string[]) => {
    // The files that a hook is to check stay visible. One for the message checks none.
    const visible = hookArguments.length > 0 ? [] : plan.merged.map((entry) => entry.name);
    await hideFromHookManager(merge, folder, name, new Set(visible));
    return await askHook(merge, folder, left, [name, ...hookArguments]);
  };
  const since = Date.now();
  let refusal = await ask("pre-merge-commit");
  if (refusal === null) {
    // Git writes these only now, and hooks tell a merge by them.
    await writeFile(messageFile, `${message}\n`);
    await writeFile(path.join(folder, "MERGE_HEAD"), `${commit}\n`);
    await writeFile(path.join(folder, "MERGE_MODE"), "no-ff");
    const named = asGitNames(messageFile, repository);
    refusal = (await ask("prepare-commit-msg", named, "merge")) ?? (await ask("commit-msg", named));
  }
  const written = { merged: plan.merged, since, isCutShort: left.aborted };
  await putBackAfterHooks(repository, written).catch(() => {});
  left.throwIfAborted();
  if (refusal !== null) throw await failedMerge(repository, refusal);
  await requireAsPlanned(merge, plan, folder);
  return await readRegularFile(messageFile);
}

/**
 * Gives the hooks a git folder in which the merge is under way. It lies within the repository's own
 * one, because settings can hold for some places only. If a crash leaves it, the next merge
 * replaces it.
 */
async function withMergeFolder<Result>(
  { repository, into }: LaneMerge,
  { after }: MergePlan,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const { own, common } = await gitFoldersOf(repository);
  const folder = path.join(own, "ostrand-merge");
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 3 });
  await remove();
  await mkdir(folder);
  try {
    await writeFile(path.join(folder, "commondir"), `${common}\n`);
    await writeFile(path.join(folder, "HEAD"), `ref: refs/heads/${into}\n`);
    // A hook that commits in another repository, but with this git folder, would move his branch. Git
    // now refuses that, before it runs the same hook again.
    await mkdir(path.join(folder, "COMMIT_EDITMSG"));
    // With the index comes what git knows of the unchanged files, or it would read all of them.
    for (const name of ["index", "config.worktree"]) {
      await copyFile(path.join(own, name), path.join(folder, name)).catch(() => {});
    }
    // A submodule's names its folder there, as seen from its own git folder.
    const place = ["--file", path.join(folder, "config.worktree"), "--unset-all", "core.worktree"];
    await askGit(repository, ["config", ...place]);
    const variables = { GIT_INDEX_FILE: path.join(folder, "index") };
    await runGit(repository, ["read-tree", "-i", "-m", after], {
      variables,
      settings: ITS_INDEX,
    });
    return await work(folder);
  } finally {
    await remove().catch(() => {});
  }
}

/** Settings for whoever uses the merge's index. */
const ITS_INDEX = {
  // The other part of a split index would be looked for in another folder.
  "core.splitIndex": "false",
  // Where the operator has only some folders checked out, git would take back the marks of files
  // that are there.
  "sparse.expectFilesOutsideOfPatterns": "true",
};

/**
 * `pre-commit` takes every difference between index and folder for edits that aren't staged, and
 * resets the folder while it runs. That would delete what the operator saves meanwhile. Git neither
 * compares nor resets files with this mark. Other hook managers wouldn't find their settings in them,
 * so only the hooks that `pre-commit` wrote get it.
 */
async function hideFromHookManager(
  { repository }: LaneMerge,
  folder: string,
  hook: string,
  visible: ReadonlySet<string>,
): Promise<void> {
  const settings = await hookManagerSettings(repository, hook);
  if (settings === null) return;
  const variables = { GIT_INDEX_FILE: path.join(folder, "index") };
  const options = { ...BYTES, variables, settings: ITS_INDEX, atMost: OBSERVE_MAX_BUFFER };
  const names = namesIn(await runGit(repository, ["ls-files", "-z"], options));
  // It refuses to run when these differ.
  const hidden = names.filter((name) => name === settings || !visible.has(name));
  const mark = ["update-index", "--skip-worktree", "-z", "--stdin"];
  await runGit(repository, mark, { ...options, input: listOf(hidden) });
}

/**
 * The command in the hooks that `pre-commit` writes, which was a list of Python for years. `prek`, which
 * does the same, names its settings only if they lie elsewhere than usual.
 */
const HOOK_MANAGER = /\bhook-impl[' ](?:.*?--config="?(.+?)['"]?,? '?--)?/;
const HOOK_MAX_BYTES = 64 * 1024;

/** The settings of `pre-commit`, or null if this hook isn't its own. */
async function hookManagerSettings(repository: string, hook: string): Promise<string | null> {
  const [file = ""] = required(await gitFilePaths(repository, [`hooks/${hook}`]));
  const text = await readRegularFileUpTo(file, HOOK_MAX_BYTES).catch(() => null);
  const found = HOOK_MANAGER.exec(text?.toString(BYTES.encoding) ?? "");
  // This is how a quoted name has an apostrophe.
  return found && (found[1] ?? ".pre-commit-config.yaml").replaceAll(`'"'"'`, "'");
}

/** Hooks that change to a subfolder put `../` before the name that git gives them. */
function asGitNames(file: string, repository: string): string {
  if (!isPathInside(file, repository)) return file;
  return path.relative(repository, file).split(path.sep).join("/");
}

/** Runs one of the repository's hooks, if it has it. Returns why that refuses the merge, or null. */
async function askHook(
  { repository, commit }: LaneMerge,
  folder: string,
  signal: AbortSignal,
  [name = "", ...hookArguments]: readonly string[],
): Promise<string | null> {
  const variables = {
    GIT_INDEX_FILE: path.join(folder, "index"),
    GIT_EDITOR: ":",
    GIT_REFLOG_ACTION: `merge ${commit}`,
    // The hook without a message may run the project's tests. They can make repositories of their
    // own, for which these variables would stand.
    ...(hookArguments.length > 0 && { GIT_DIR: folder }),
  };
  const call = ["hook", "run", "--ignore-missing", name, "--", ...hookArguments];
  // A program that the hook leaves running may keep its output open.
  const answer = await withClosedFolder((outputFolder) =>
    askGit(repository, call, { variables, settings: ITS_INDEX, signal, outputFolder }),
  );
  return answer.ok ? null : answer.said || `the ${name} hook refused it`;
}

/** A hook can stage other content for the merge's files. */
async function requireAsPlanned(
  { repository }: LaneMerge,
  { merged, after }: MergePlan,
  folder: string,
): Promise<void> {
  const compare = ["diff-index", "--cached", "--name-only", "-z", "--no-renames", after];
  const variables = { GIT_INDEX_FILE: path.join(folder, "index") };
  const options = { ...BYTES, variables, atMost: OBSERVE_MAX_BUFFER };
  const staged = new Set(namesIn(await runGit(repository, compare, options)));
  const changed = merged.flatMap(({ name }) => (staged.has(name) ? utf8Name(name) : []));
  if (changed.length === 0) return;
  throw new Error(
    `Nothing was merged: a hook of the repository changes ${namesInWords(changed)} in the merge, which would then hold something else than you were shown. Send it back to have it committed as the hook wants it. If it already is, merge it by hand.`,
  );
}
