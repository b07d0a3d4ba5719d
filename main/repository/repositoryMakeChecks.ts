import { lstat } from "node:fs/promises";
import path from "node:path";
import type {
  FailedRepository,
  GitIdentity,
  RefusedRepository,
} from "../../common/repository/repository.js";
import { bounded, TIMED_OUT } from "../platform/deadlines.js";
import { earlierWritesAreDone, readExclude } from "./excludeFile.js";
import { type SecretCheck, secretsTheCommitWouldSave } from "./firstCommitFiles.js";
import { EXCLUDE_MARKER } from "./firstCommitRules.js";
import type { GitFailure } from "./git/answers.js";
import { gitFilePaths, isInGitFolder } from "./git/gitFolder.js";
import { askGit } from "./git/runner.js";
import { topFolder } from "./git/topFolder.js";
import { gitStep } from "./gitStep.js";
import { protectedFolder } from "./protectedFolders.js";
import { GIT_QUESTION, inspectRepository, STAT_TIMEOUT_MS } from "./repositoryInspect.js";

/**
 * The checks before "Make this a repository". Everything that can be refused is refused before the
 * first change.
 */

export interface MakeOptions {
  homeDir: string;
  wellKnownFolders: readonly string[];
  /** The operator's validated answer. */
  identity: GitIdentity | null;
}

/** Ends the operation from within any step, with its result. */
export class MakeStopped extends Error {
  constructor(readonly result: RefusedRepository | FailedRepository) {
    super(result.state);
  }
}

/** What the checks found out for the steps that follow. */
export interface MakePlan {
  folder: string;
  /** The folder whose files will be committed. */
  top: string;
  /** There is no repository yet. */
  isNew: boolean;
  /** The list of names to leave out still has to be written. */
  writeExclude: boolean;
  /** The list applies, whoever wrote it. */
  leftOut: boolean;
  /** Known when a repository exists. */
  files: GitFiles | null;
  identityToSave: [setting: "user.name" | "user.email", value: string][];
}

export interface GitFiles {
  exclude: string;
  indexLock: string;
  settingsLock?: string;
}

type Refusal = Omit<RefusedRepository, "state" | "path">;

export async function checkBeforeChanging(
  folder: string,
  options: MakeOptions,
): Promise<MakePlan | "already"> {
  const refuse = (refusal: Refusal) =>
    new MakeStopped({ state: "refused", path: folder, ...refusal });

  if (!(await earlierWritesAreDone())) throw refuse({ reason: "timeout" });
  const { state, detail } = await inspectRepository(folder);
  if (state === "ok") return "already";
  if (state !== "not-git" && state !== "no-commits") {
    throw refuse({ reason: state, ...(detail !== undefined && { detail }) });
  }
  const isNew = state === "not-git";
  const top = isNew ? folder : await topOf(folder, refuse);
  if (isNew) await refuseInsideGitDir(folder, refuse);

  const protectedAs = await protectedFolder(top, options.homeDir, options.wellKnownFolders);
  if (protectedAs === undefined) throw refuse({ reason: "timeout" });
  if (protectedAs) throw refuse({ reason: "home-or-root", repository: top, protectedAs });

  const refuseHere = (refusal: Refusal) => refuse({ repository: top, ...refusal });
  const files = isNew ? null : await filesOfRepository(top, refuseHere);
  const exclude = files ? await judgeExclude(top, files, refuseHere) : "to write";
  const writeExclude = exclude === "to write";
  if (files && !writeExclude) {
    // The existing ignore rules stay unchanged, so the result can be checked in advance.
    const check = await secretsTheCommitWouldSave(top);
    if (!check.ok) throw refuseHere(refusalOf(check));
    const secrets = secretRefusal(check);
    if (secrets) throw refuseHere(secrets);
  }
  return {
    folder,
    top,
    isNew,
    writeExclude,
    leftOut: exclude !== "own rules",
    files,
    identityToSave: await identityToSave(top, files, options.identity, { refuse, refuseHere }),
  };
}

type Refuse = (refusal: Refusal) => MakeStopped;

async function topOf(folder: string, refuse: Refuse): Promise<string> {
  const answer = await topFolder(folder, GIT_QUESTION);
  if (!answer.ok) throw refuse(refusalOf(answer));
  return path.resolve(answer.value);
}

/** A repository in a `.git` folder would become part of another one's data. */
async function refuseInsideGitDir(folder: string, refuse: Refuse): Promise<void> {
  const answer = await isInGitFolder(folder, GIT_QUESTION);
  if (answer.ok && answer.value) throw refuse({ reason: "inside-git-dir" });
  if (answer.ok) return;
  // This question fails outside of any repository, which is what is wanted here.
  if (answer.missing) throw refuse({ reason: "git-missing" });
  if (answer.timedOut) throw refuse({ reason: "timeout" });
}

export const GIT_PATHS_MISSING = "it didn't say where the repository keeps its files";

async function filesOfRepository(top: string, refuse: Refuse): Promise<GitFiles> {
  const names = ["info/exclude", "index.lock", "config.lock"];
  const found = await gitFilePaths(top, names, GIT_QUESTION);
  if (!found.ok) throw refuse(refusalOf(found));
  const [exclude, indexLock, settingsLock] = found.value;
  if (!exclude || !indexLock || !settingsLock) {
    throw refuse({ reason: "git-error", detail: GIT_PATHS_MISSING });
  }
  const locked = await isThere(indexLock);
  if (locked === TIMED_OUT) throw refuse({ reason: "timeout" });
  if (locked) throw refuse({ reason: "git-busy", lockFile: indexLock });
  return { exclude, indexLock, settingsLock };
}

async function judgeExclude(
  top: string,
  { exclude }: GitFiles,
  refuse: Refuse,
): Promise<"to write" | "written before" | "own rules"> {
  const text = await readExclude(exclude);
  if (text === TIMED_OUT) throw refuse({ reason: "timeout" });
  if (text.includes(EXCLUDE_MARKER)) return "written before";
  const staged = await gitStep(top, ["ls-files", "-z", "--cached"]);
  // With no commit and nothing staged, the repository is treated like a plain folder.
  const isUntouched = staged.ok && staged.value === "";
  return isUntouched ? "to write" : "own rules";
}

/** Settings that git still needs for a commit. None when it already has a name and email. */
async function identityToSave(
  top: string,
  files: GitFiles | null,
  given: GitIdentity | null,
  { refuse, refuseHere }: { refuse: Refuse; refuseHere: Refuse },
): Promise<MakePlan["identityToSave"]> {
  const ask = (...question: string[]) => askGit(top, question, GIT_QUESTION);
  let answer = await ask("var", "GIT_AUTHOR_IDENT");
  if (answer.ok) answer = await ask("var", "GIT_COMMITTER_IDENT");
  if (answer.ok) return [];
  if (answer.missing) throw refuse({ reason: "git-missing" });
  if (answer.timedOut) throw refuse({ reason: "timeout" });
  // A `.git` file refers to a repository that no longer exists, so asking for a name and email
  // wouldn't help.
  if (/^not a git repository/i.test(answer.detail)) throw refuse(refusalOf(answer));

  const setting = async (name: string) => {
    const value = await ask("config", "--get", name);
    return value.ok ? value.value.trim() : "";
  };
  const [name, email] = [await setting("user.name"), await setting("user.email")];
  if (files?.settingsLock !== undefined) {
    const locked = await isThere(files.settingsLock);
    if (locked === TIMED_OUT) throw refuseHere({ reason: "timeout" });
    if (locked) throw refuseHere({ reason: "git-busy", lockFile: files.settingsLock });
  }
  if (given === null) {
    throw refuseHere({ reason: "no-identity", identity: { repository: top, name, email } });
  }
  const parts: MakePlan["identityToSave"] = [];
  if (given.name !== name) parts.push(["user.name", given.name]);
  if (given.email !== email) parts.push(["user.email", given.email]);
  return parts;
}

function refusalOf(failure: GitFailure): Refusal {
  if (failure.missing) return { reason: "git-missing" };
  if (failure.timedOut) return { reason: "timeout" };
  const { detail, lockFile } = failure;
  return failure.busy
    ? { reason: "git-busy", ...(lockFile !== undefined && { lockFile }) }
    : { reason: "git-error", detail };
}

/**
 * Null when everything could be read and the commit would contain nothing that looks like a secret.
 */
export function secretRefusal({ files, more, staged, incomplete }: SecretCheck): Refusal | null {
  if (files.length === 0) {
    return incomplete ? { reason: "secret-files", files, incomplete: true } : null;
  }
  return {
    reason: "secret-files",
    files,
    ...(more && { moreFiles: true }),
    ...(staged && { staged: true }),
  };
}

export async function isThere(file: string): Promise<boolean | typeof TIMED_OUT> {
  const look = () =>
    lstat(file).then(
      () => true,
      () => false,
    );
  return await bounded(look, STAT_TIMEOUT_MS);
}
