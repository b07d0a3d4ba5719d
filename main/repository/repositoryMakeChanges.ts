/*
 * Carries out a checked plan: creates the repository if it is new, writes the ignore rules and the
 * identity, stages the files, commits them and reads the commit back. Until the commit is made, a
 * problem ends the work by throwing `MakeStopped`, which carries the complete result for the
 * caller to return. After it, problems are part of the returned result, because the commit exists.
 * The order matters: files are staged only once the rules apply and the check for secrets has
 * passed.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type {
  FailedRepository,
  MakeRepositoryResult,
  RefusedRepository,
} from "../../common/repository/repository.js";
import { TIMED_OUT } from "../platform/deadlines.js";
import { appendToExclude, readExclude } from "./excludeFile.js";
import {
  addAllButSecrets,
  QUIET_LINE_ENDINGS,
  secretsTheCommitWouldSave,
  unstage,
  type WriteStep,
} from "./firstCommitFiles.js";
import {
  dependencyFolderOf,
  EXCLUDE_BLOCK,
  EXCLUDE_MARKER,
  excludingEnvironment,
  excludingFolder,
} from "./firstCommitRules.js";
import type { GitAnswer, GitFailure } from "./git/answers.js";
import { gitFilePaths } from "./git/gitFolder.js";
import { gitStep } from "./gitStep.js";
import { createNameReader, listNames, listSavedNames, NAMED_FILES } from "./listedNames.js";
import { GIT_QUESTION } from "./repositoryInspect.js";
import {
  GIT_PATHS_MISSING,
  type GitFiles,
  isThere,
  type MakePlan,
  MakeStopped,
  secretRefusal,
} from "./repositoryMakeChecks.js";

/**
 * The steps of "Make this a repository" that change something. A failed step is reported and not
 * undone, since that could mean deleting a folder; the next attempt continues from there. Git's
 * lock files are never removed, because nothing shows who owns them.
 */

const FIRST_COMMIT_MESSAGE = "First commit";
/** In a large folder, git's automatic clean-up after the commit could exceed the time limit. */
const NO_AUTO_CLEANUP = ["-c", "gc.auto=0", "-c", "maintenance.auto=false"];

/**
 * What a step knows about its own failure. `fail` adds the omitted fields, which are the same for
 * every step.
 */
type Failure = Omit<FailedRepository, "state" | "path" | "repository" | "initialized">;

type Refusal = Omit<RefusedRepository, "state" | "path" | "repository" | "initialized">;

export async function makeChanges(plan: MakePlan): Promise<MakeRepositoryResult> {
  const { folder, top, isNew, leftOut } = plan;
  let initialized = false;
  // Reads `initialized` when it is called: a failed `init` reports false, and any later failure in
  // a new repository reports true.
  const fail = (failure: Failure) =>
    new MakeStopped({ state: "failed", path: folder, repository: top, initialized, ...failure });

  const refuse = (refusal: Refusal) =>
    new MakeStopped({
      state: "refused",
      path: folder,
      repository: top,
      ...refusal,
      ...(initialized && { initialized: true }),
    });

  if (isNew) {
    const init = await gitStep(top, ["init"]);
    if (!init.ok) throw fail(failureAt("init", init));
    initialized = true;
  }
  // A new repository has no such paths before `init`, so they are asked for only now.
  const files = plan.files ?? (await filesAfterInit(top, fail));
  // For commands that write the index. Settings have a lock of their own, so `saveSetting` doesn't
  // use this.
  const write: WriteStep = (gitArguments, input) =>
    writeStep(top, files.indexLock, gitArguments, input);

  if (plan.writeExclude) {
    await writeExclude(top, files.exclude, fail);
    // Needed even with the rules in place, because a project's `.gitignore` outranks them: `!.env`
    // there brings the file back. It has to come before `git add`, which would store the content
    // in the repository.
    const check = await secretsTheCommitWouldSave(top);
    if (!check.ok) throw fail(failureAt("secret-check", check));
    const secrets = secretRefusal(check);
    if (secrets) throw refuse(secrets);
  }
  // Comes after the refusal above, which thus leaves the settings unchanged, and before the
  // commit, which needs a name and an email.
  for (const [setting, value] of plan.identityToSave) {
    const saved = await saveSetting(top, files, setting, value);
    if (!saved.ok) throw fail(failureAt("identity", saved));
  }
  await addFiles(top, write, fail, refuse);
  await checkWhatIsStaged(top, fail);
  // Without `--allow-empty`, git would fail in a folder that is empty or whose files are all left
  // out.
  const commit = ["commit", "--allow-empty", "-q", "-m", FIRST_COMMIT_MESSAGE];
  const committed = await write([...QUIET_LINE_ENDINGS, ...NO_AUTO_CLEANUP, ...commit]);
  if (!committed.ok) throw fail(failureAt("commit", committed));

  const identitySaved = plan.identityToSave.length > 0;
  const made = { path: folder, repository: top, initialized };
  return await readBack(top, { ...made, leftOut, identitySaved });
}

async function filesAfterInit(
  top: string,
  fail: (failure: Failure) => MakeStopped,
): Promise<GitFiles> {
  const found = await gitFilePaths(top, ["info/exclude", "index.lock"], GIT_QUESTION);
  if (!found.ok) throw fail(failureAt("git-path", found));
  // The paths come in the order in which the names were given above.
  const [exclude, indexLock] = found.value;
  if (!exclude || !indexLock) throw fail({ step: "git-path", detail: GIT_PATHS_MISSING });
  return { exclude, indexLock };
}

async function writeExclude(
  top: string,
  file: string,
  fail: (failure: Failure) => MakeStopped,
): Promise<void> {
  const tooSlow = () => fail({ step: "exclude", detail: "", timedOut: true });
  const text = await readExclude(file);
  if (text === TIMED_OUT) throw tooSlow();
  // An earlier attempt has already added the rules, and appending them again would repeat them. No
  // search for folders takes place then either.
  if (text.includes(EXCLUDE_MARKER)) return;
  const made = await excludingMadeFolders(top);
  if (typeof made !== "string") throw fail(failureAt("exclude", made));
  // The `catch` turns a rejection into a value, so that an error, a timeout and success can be
  // told apart below.
  const written = await appendToExclude(file, EXCLUDE_BLOCK + made).catch((error: Error) => error);
  if (written instanceof Error) throw fail({ step: "exclude", detail: written.message });
  if (written === TIMED_OUT) throw tooSlow();
}

/**
 * Ignores the folders in which Python keeps a project's packages, whatever their names, and those in which
 * CMake builds it: a copy's would build the operator's own sources. Beginners also start CMake among
 * their sources, so such a folder must be called after building, and have no `CMakeLists.txt`.
 */
async function excludingMadeFolders(top: string): Promise<string | GitFailure> {
  // The first pattern finds `cmake-build-debug/CMakeCache.txt`, the second
  // `api/out/build/x64/CMakeCache.txt`. Neither finds `src/CMakeCache.txt`, which lies among
  // sources.
  const builds = ["*build*/CMakeCache.txt", "build/*/CMakeCache.txt"];
  const files = [":(glob)*/**/pyvenv.cfg", ...builds.map((name) => `:(glob,icase)**/${name}`)];
  const list = ["--others", "--exclude-standard", "--", ...files];
  const found = await listNames(top, list, { holdOthers: true });
  if (!found.ok) return found;
  const lines = found.others.map((name) => {
    const { dir: folder, base } = path.posix.parse(name.toString());
    // The name `a` is made up, to ask whether a file in this folder would lie in a dependency
    // folder. Such a folder needs no rule of its own.
    if (dependencyFolderOf(`${folder}/a`) !== null) return "";
    if (base === "pyvenv.cfg") return excludingEnvironment(folder);
    const holdsSources = existsSync(path.join(top, folder, "CMakeLists.txt"));
    return holdsSources ? "" : excludingFolder(folder);
  });
  return lines.join("");
}

async function saveSetting(
  top: string,
  files: GitFiles,
  setting: string,
  value: string,
): Promise<GitAnswer> {
  // A function, because finding the path takes another git command, which is worthwhile only after
  // a timeout.
  const lockOf = async () => {
    const found = await gitFilePaths(top, ["config.lock"], GIT_QUESTION);
    return found.ok ? found.value[0] : undefined;
  };
  const lock = files.settingsLock ?? lockOf;
  return await writeStep(top, lock, ["config", "--local", setting, value]);
}

/**
 * Runs one git command that writes. If it exceeds its time limit, the answer names the lock file
 * that it left.
 */
async function writeStep(
  top: string,
  lock: string | (() => Promise<string | undefined>),
  gitArguments: readonly string[],
  input?: Uint8Array,
): Promise<GitAnswer> {
  const answer = await gitStep(top, gitArguments, { input });
  if (answer.ok || !answer.timedOut) return answer;
  const lockFile = typeof lock === "string" ? lock : await lock();
  // Only a definite yes counts; any other answer names no lock file.
  const isLeft = lockFile !== undefined && (await isThere(lockFile)) === true;
  return isLeft ? { ...answer, lockFile } : answer;
}

async function addFiles(
  top: string,
  write: WriteStep,
  fail: (failure: Failure) => MakeStopped,
  refuse: (refusal: Refusal) => MakeStopped,
): Promise<void> {
  const added = await addAllButSecrets(write, top);
  if (added.ok) return;
  // A refusal and not a failure: the folders are named.
  if (added.step === "inner-repository") {
    throw refuse({ reason: "inner-repository", files: added.folders });
  }
  if (added.step !== "secrets") throw fail(failureAt(added.step, added.failure));
  const { files, more, notAdded, staged } = added;
  // Without any names, the check itself didn't finish, which is reported as `incomplete` and not
  // as an empty list of secrets.
  throw fail(
    files.length === 0
      ? { step: "secret-check", detail: "", incomplete: true }
      : {
          step: "secret-check",
          detail: "",
          files,
          ...(more && { moreFiles: true }),
          ...(notAdded && { notAdded }),
          ...(staged && { staged }),
        },
  );
}

/** Another program may have staged files meanwhile. */
async function checkWhatIsStaged(
  top: string,
  fail: (failure: Failure) => MakeStopped,
): Promise<void> {
  const staged = await listNames(top, ["--cached"]);
  if (!staged.ok) throw fail(failureAt("secret-check", staged));
  const { kept, more, incomplete } = staged;
  if (kept.length === 0) {
    // An empty list proves nothing if it was cut short, so the commit doesn't go ahead.
    if (incomplete) throw fail({ step: "secret-check", detail: "", incomplete: true });
    return;
  }
  const takenOff = await unstage((gitArguments) => gitStep(top, gitArguments), kept);
  // Stops even if all the files were taken off the index. `unstaged` is true only if the list was
  // complete too, since files beyond it could still be staged.
  throw fail({
    step: "secret-check",
    detail: "",
    files: kept.slice(0, NAMED_FILES),
    ...((kept.length > NAMED_FILES || incomplete) && { moreFiles: true }),
    unstaged: takenOff.ok && !more && !incomplete,
  });
}

/** A hook that runs during the commit can add files after all checks. */
async function readBack(
  top: string,
  made: {
    path: string;
    repository: string;
    initialized: boolean;
    leftOut: boolean;
    identitySaved: boolean;
  },
): Promise<MakeRepositoryResult> {
  const list = ["ls-tree", "-r", "-z", "--full-tree", "--name-only", "HEAD"];
  const saved = await listSavedNames(top, list);
  // The commit is already made, so an unreadable or incomplete list doesn't turn success into
  // failure. The result only says that nobody checked what was saved.
  if (!saved.ok || saved.incomplete) return { state: "made", ...made, savedUnchecked: true };
  if (saved.kept.length > 0) {
    const { path: folder, repository, initialized } = made;
    return {
      state: "committed-secrets",
      path: folder,
      repository,
      initialized,
      files: saved.kept.slice(0, NAMED_FILES),
      ...(saved.kept.length > NAMED_FILES && { moreFiles: true }),
    };
  }
  const inner = await innerRepositories(top);
  // Saved dependency folders are mentioned only with `leftOut`, when they were meant to be left
  // out but got in all the same.
  return {
    state: "made",
    ...made,
    ...(inner.length > 0 && { innerRepositories: inner }),
    ...(made.leftOut &&
      saved.dependencies.length > 0 && {
        savedDependencies: saved.dependencies,
        ...(saved.moreDependencies && { moreSavedDependencies: true }),
      }),
  };
}

/**
 * Lists the first few folders that the commit contains only as a reference to another repository's
 * commit.
 */
async function innerRepositories(top: string): Promise<string[]> {
  const found: string[] = [];
  const reader = createNameReader((entry) => {
    // Mode 160000 marks a reference to another repository's commit. `160000 commit <id>`, a tab
    // and `tool` gives `tool`, while an ordinary file with mode 100644 doesn't match. The `s` flag
    // admits names with line breaks.
    const name = /^160000 [^\t]*\t(.+)$/s.exec(entry)?.[1];
    if (name !== undefined && found.length < NAMED_FILES) found.push(name);
  });
  const list = ["ls-tree", "-r", "-z", "--full-tree", "HEAD"];
  // The answer isn't looked at: if the command fails, the names read so far are returned.
  await gitStep(top, list, { onStdout: (chunk) => reader.take(chunk) });
  return found;
}

/**
 * Turns git's answer into the fields of a failed step. Optional fields are left out unless they
 * apply, so a plain error has only `step` and `detail`.
 */
function failureAt(step: Failure["step"], failure: GitFailure): Failure {
  const { detail, timedOut, busy, lockFile } = failure;
  return {
    step,
    detail,
    // A process that left git's process group may still be running.
    ...(timedOut && { timedOut, stopUnconfirmed: true }),
    ...(busy && { busy }),
    ...(lockFile !== undefined && { lockFile }),
  };
}
