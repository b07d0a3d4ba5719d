import path from "node:path";
import { SECRET_PATHSPECS } from "./firstCommitRules.js";
import type { GitAnswer, GitFailure } from "./git/answers.js";
import { headCommit } from "./git/headCommit.js";
import { gitStep, MAKE_STEP } from "./gitStep.js";
import { listNames, NAMED_FILES } from "./listedNames.js";

/**
 * Finds and stages the files of a first commit. Files that look like secrets are found by name, and
 * git never reads them.
 */

/** Runs one git command that writes to the repository. */
export type WriteStep = (gitArguments: readonly string[], input?: Uint8Array) => Promise<GitAnswer>;

/** Suppresses git's warning for each file whose line ends it would convert. */
export const QUIET_LINE_ENDINGS = ["-c", "core.safecrlf=false"] as const;

/** Removes names from the index. The files stay, and git doesn't read them. */
const UNSTAGE = ["--literal-pathspecs", "rm", "--cached", "-f", "-q", "--ignore-unmatch"] as const;

export interface SecretCheck {
  ok: true;
  /** Up to five names, staged ones first. */
  files: string[];
  more: boolean;
  /** Some of the files are already staged. */
  staged: boolean;
  incomplete: boolean;
}

/**
 * Looks for files that usually hold passwords or keys among those that a first commit would
 * contain. Runs before anything is staged.
 */
export async function secretsTheCommitWouldSave(top: string): Promise<SecretCheck | GitFailure> {
  const find = (...listed: string[]) => listNames(top, [...listed, "--", ...SECRET_PATHSPECS]);
  const cached = await find("--cached");
  if (!cached.ok) return cached;
  let stagedNames = cached.kept;
  let incomplete = cached.incomplete;
  if (stagedNames.length > 0 && !cached.more) {
    // Staging everything will remove deleted files from the index.
    const deleted = await find("--deleted");
    if (!deleted.ok) return deleted;
    stagedNames = stagedNames.filter((name) => !deleted.kept.includes(name));
    incomplete ||= deleted.incomplete;
  }
  const others = await find("--others", "--exclude-standard");
  if (!others.ok) return others;
  incomplete ||= others.incomplete;
  const found = [...stagedNames, ...others.kept];
  return {
    ok: true,
    files: found.slice(0, NAMED_FILES),
    more:
      found.length > NAMED_FILES || cached.more || others.more || (incomplete && found.length > 0),
    staged: stagedNames.length > 0 || cached.more,
    incomplete,
  };
}

type AddAnswer =
  | { ok: true }
  | { ok: false; step: "secret-check" | "add"; failure: GitFailure }
  /** Git can't add an inner repository that has no commit. */
  | { ok: false; step: "inner-repository"; folders: string[] }
  | AddStoppedBySecrets;

interface AddStoppedBySecrets {
  ok: false;
  step: "secrets";
  files: string[];
  more: boolean;
  incomplete: boolean;
  /** Some of the files are staged. Also false when git couldn't tell. */
  staged: boolean;
  notAdded: boolean;
}

/** Stages all changes, or nothing at all if there is a secret among them. */
export async function addAllButSecrets(write: WriteStep, top: string): Promise<AddAnswer> {
  const wouldAdd = ["--others", "--modified", "--exclude-standard"];
  const listed = await listNames(top, wouldAdd, { holdOthers: true });
  if (!listed.ok) return { ok: false, step: "secret-check", failure: listed };
  const stop = (files: string[], incomplete: boolean) =>
    stoppedBySecrets(top, files, { more: listed.more, incomplete });
  if (listed.incomplete || listed.more) return await stop(listed.kept, true);
  if (listed.kept.length > 0) {
    const deleted = await listNames(top, ["--deleted"]);
    if (!deleted.ok) return { ok: false, step: "secret-check", failure: deleted };
    if (deleted.incomplete || deleted.more) return await stop(listed.kept, true);
    const present = listed.kept.filter((name) => !deleted.kept.includes(name));
    if (present.length > 0) return await stop(present, false);
    const unstaged = await unstage(write, listed.kept);
    if (!unstaged.ok) return { ok: false, step: "add", failure: unstaged };
  }
  const folders = await innerRepositoriesWithoutCommit(top, listed.others);
  if (folders.length > 0) return { ok: false, step: "inner-repository", folders };
  const added = await stageByName(write, listed.others);
  return added.ok ? { ok: true } : { ok: false, step: "add", failure: added };
}

async function stoppedBySecrets(
  top: string,
  files: string[],
  { more, incomplete }: { more: boolean; incomplete: boolean },
): Promise<AddStoppedBySecrets> {
  const onList = await onGitsList(top, files);
  return {
    ok: false,
    step: "secrets",
    files: files.slice(0, NAMED_FILES),
    more: files.length > NAMED_FILES || more || (incomplete && files.length > 0),
    incomplete,
    staged: onList !== null && files.some((name) => onList.has(name)),
    notAdded: onList !== null && files.some((name) => !onList.has(name)),
  };
}

/** Removes names from the index without reading the files. */
export function unstage(write: WriteStep, names: readonly string[]): Promise<GitAnswer> {
  return inBatches((batch) => write([...UNSTAGE, "--", ...batch]), names);
}

/** The names that are in the index, or null when git couldn't tell. */
async function onGitsList(top: string, names: readonly string[]): Promise<Set<string> | null> {
  const found = new Set<string>();
  let whole = true;
  const answer = await inBatches(async (batch) => {
    const list = ["--literal-pathspecs", "ls-files", "-z", "--cached", "--", ...batch];
    const listed = await gitStep(top, list);
    if (!listed.ok) return listed;
    whole &&= !listed.cut;
    for (const name of listed.value.split("\0")) found.add(name);
    return listed;
  }, names);
  return answer.ok && whole ? found : null;
}

/** Returns the first few. Git lists a repository inside another one as "sub/". */
async function innerRepositoriesWithoutCommit(
  top: string,
  names: readonly Buffer[],
): Promise<string[]> {
  const found: string[] = [];
  for (const name of names) {
    if (!isInnerRepository(name) || found.length === NAMED_FILES) continue;
    const folder = name.subarray(0, -1).toString();
    const answer = await headCommit(path.join(top, folder), MAKE_STEP);
    if (!answer.ok && !answer.missing && !answer.timedOut) found.push(folder);
  }
  return found;
}

function isInnerRepository(name: Buffer): boolean {
  return name.length > 1 && name.at(-1) === 0x2f;
}

/** Stages exactly these names. They are passed as bytes, because a name needn't be valid UTF-8. */
async function stageByName(write: WriteStep, names: readonly Buffer[]): Promise<GitAnswer> {
  if (names.length === 0) return { ok: true, value: "" };
  const end = Buffer.from([0]);
  const input = names.flatMap((name) => [
    isInnerRepository(name) ? name.subarray(0, -1) : name,
    end,
  ]);
  const update = ["update-index", "--add", "--remove", "-z", "--stdin"];
  return await write([...QUIET_LINE_ENDINGS, ...update], Buffer.concat(input));
}

/** Windows limits a command line to 32,767 characters. */
const BATCH_CHARS = 8000;

/** Runs a command for as many names at a time as fit a command line. Stops at the first failure. */
export async function inBatches(
  run: (names: readonly string[]) => Promise<GitAnswer>,
  names: readonly string[],
): Promise<GitAnswer> {
  let answer: GitAnswer = { ok: true, value: "" };
  let batch: string[] = [];
  let size = 0;
  for (const name of names) {
    if (batch.length > 0 && size + name.length + 1 > BATCH_CHARS) {
      answer = await run(batch);
      if (!answer.ok) return answer;
      batch = [];
      size = 0;
    }
    batch.push(name);
    size += name.length + 1;
  }
  return batch.length === 0 ? answer : await run(batch);
}
