import { existsSync } from "node:fs";
import path from "node:path";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { namesInFolder } from "../../platform/wholeFiles.js";
import { AgentBridgeError } from "../agentBridgeError.js";
import { required } from "./answers.js";
import { gitFoldersOf } from "./folders.js";
import { type BoundGit, utf8Name } from "./lists.js";
import { deleteReplaced, singleIn, takeIntoPacks, withPacksAlone } from "./packs.js";
import { askGit, type GitOptions, OBSERVE_MAX_BUFFER, runGit } from "./runner.js";

/**
 * Refuses a commit of whose files git lacks one, or holds another text than was committed. From then
 * on, no agent can replace them for whoever reads packs alone.
 */
export async function requireCommitted(folder: string, commit: string): Promise<void> {
  await requireInPacks(folder, commit, ["--no-walk"]);
}

/** The same for all that was committed since another commit, or ever. */
export async function requireHistory(
  folder: string,
  commit: string,
  since: string | null,
): Promise<void> {
  await requireInPacks(folder, commit, since === null ? [] : [`^${since}`]);
}

/** The same before git itself reads all of the commit's files, for example to make a copy of them. */
export async function requireReadableCommit(folder: string, commit: string): Promise<void> {
  await requireCommitted(folder, commit);
  const replaced = await deleteReplaced(folder);
  if (replaced.length === 0) return;
  const ids = await withPacksAlone(folder, commit, (packs) =>
    idsWithin((ask) => runGit(folder, ask, { ...packs, ...OPTIONS }), commit),
  );
  refuseAny(replaced.filter((id) => ids.has(id)));
}

/**
 * Called before git itself reads these objects in the repository, since it could prefer what agents
 * have put there.
 */
export async function requireReadable(folder: string, ids: ReadonlySet<string>): Promise<void> {
  refuseAny(await deleteReplaced(folder, ids));
}

function refuseAny(replaced: readonly string[]): void {
  if (replaced.length > 0) throw new ReplacedObjectsError(replaced.map(shortName));
}

/** The ids of commits or trees, and of all that they hold. Options of `git rev-list` can leave some out. */
export async function idsWithin(git: BoundGit, ...revisions: string[]): Promise<Set<string>> {
  const list = ["rev-list", "--objects", "--no-walk", "--missing=print"];
  const text = await git([...list, ...revisions]);
  // A question mark stands before those that git lacks.
  return new Set(Array.from(text.matchAll(/^\??([\da-f]+)/gm), ([, id = ""]) => id));
}

const shortName = (id: string) => `object ${id.slice(0, 8)}`;

/**
 * What was found whole, by repository, with the packs that were there. No agent can change or delete
 * these, and git gives a pack with other content another name.
 */
const found = new Map<string, readonly string[]>();

async function requireInPacks(
  folder: string,
  commit: string,
  range: readonly string[],
): Promise<void> {
  const { common } = await gitFoldersOf(folder);
  const packNames = () => namesInFolder(path.join(common, "objects", "pack"));
  const question = JSON.stringify([common, commit, ...range]);
  const present = new Set(await packNames());
  if (found.get(question)?.every((name) => present.has(name))) return;
  await takeIntoPacks(folder);
  const names = await packNames();
  await withPacksAlone(folder, commit, async (packs) => {
    const list = ["rev-list", "--objects", "--missing=print", commit, ...range];
    const missing = await withoutUnfetched(folder, await missingIn(folder, list, packs));
    if (missing.length === 0) return;
    const paths = await pathsOf(folder, commit, packs);
    throw new ReplacedObjectsError(missing.map((id) => paths.get(id) ?? shortName(id)));
  });
  // Otherwise all of it lies in another repository, which may lose it.
  if (names.length > 0) found.set(question, names);
}

const OPTIONS = { atMost: OBSERVE_MAX_BUFFER, encoding: "latin1" } as const;

/** The ids that git doesn't find in packs. */
async function missingIn(
  folder: string,
  list: readonly string[],
  packs: GitOptions,
): Promise<string[]> {
  const answer = await askGit(folder, list, { ...packs, ...OPTIONS });
  // It names only the first missing commit, and ends.
  const [, commit] = answer.ok ? [] : (MISSING_COMMIT.exec(answer.said) ?? []);
  if (commit !== undefined) return [commit];
  return [...required(answer).matchAll(/^\?([\da-f]+)$/gm)].map(([, missing = ""]) => missing);
}

const MISSING_COMMIT = /(?:bad object|Could not read) ([\da-f]+)/;

/** A repository that was cloned in part lacks earlier texts, which git fetches when it needs them. */
async function withoutUnfetched(folder: string, missing: string[]): Promise<string[]> {
  if (missing.length === 0) return missing;
  const settings = ["config", "--get-regexp", "\\.(promisor|partialclone)$"];
  if (!(await askGit(folder, settings)).ok) return missing;
  const { common } = await gitFoldersOf(folder);
  return missing.filter((id) => existsSync(singleIn(common, id)));
}

/** The names of a commit's files and folders by their ids, as far as git can read them. */
async function pathsOf(
  folder: string,
  commit: string,
  packs: GitOptions,
): Promise<Map<string, string>> {
  const list = ["ls-tree", "-r", "-t", "-z", commit];
  const answer = await askGit(folder, list, { ...packs, ...OPTIONS });
  const text = answer.ok ? answer.value : (answer.stdout ?? "");
  const entries = text.matchAll(/\d+ \w+ ([\da-f]+)\t([^\0]+)\0/g);
  return new Map(Array.from(entries, ([, id = "", name = ""]) => [id, utf8Name(name)]));
}

export class ReplacedObjectsError extends AgentBridgeError {
  constructor(names: readonly string[]) {
    super(
      `git no longer has ${namesInWords(names)} as committed, so an agent may have replaced or deleted it. Go on in a fresh clone or a backup of the repository.`,
    );
  }
}
