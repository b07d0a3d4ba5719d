import { existsSync } from "node:fs";
import path from "node:path";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { namesInFolder } from "../../platform/wholeFiles.js";
import { AgentBridgeError } from "../agentBridgeError.js";
import { required } from "./answers.js";
import { gitFoldersOf } from "./folders.js";
import { utf8Name } from "./lists.js";
import { areSinglesWhole, takeIntoPacks, withPacksAlone } from "./packs.js";
import { askGit, type GitOptions, OBSERVE_MAX_BUFFER } from "./runner.js";

/**
 * Refuses a commit of whose files git lacks one, or holds another text than was committed. From then
 * on, no agent can replace them.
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
  const isFound = found.get(question)?.every((name) => present.has(name));
  if (isFound && (await areSinglesWhole(folder))) return;
  const wrong = await takeIntoPacks(folder);
  const names = await packNames();
  await withPacksAlone(folder, commit, async (packs) => {
    const list = ["rev-list", "--objects", "--missing=print", commit, ...range];
    const missing = await withoutUnfetched(folder, await missingIn(folder, list, packs, wrong));
    if (missing.length === 0) return;
    const paths = await pathsOf(folder, commit, packs);
    throw new ReplacedObjectsError(
      missing.map((id) => paths.get(id) ?? `object ${id.slice(0, 8)}`),
    );
  });
  // Otherwise all of it lies in another repository, which may lose it.
  if (names.length > 0) found.set(question, names);
}

const OPTIONS = { atMost: OBSERVE_MAX_BUFFER, encoding: "latin1" } as const;

/** The ids that git doesn't find in packs, or of which it would read something else. */
async function missingIn(
  folder: string,
  list: readonly string[],
  packs: GitOptions,
  wrong: readonly string[],
): Promise<string[]> {
  const answer = await askGit(folder, list, { ...packs, ...OPTIONS });
  // It names only the first missing commit, and ends.
  const [, commit] = answer.ok ? [] : (MISSING_COMMIT.exec(answer.said) ?? []);
  if (commit !== undefined) return [commit];
  const listed = required(answer);
  const missing = Array.from(listed.matchAll(/^\?([\da-f]+)$/gm), ([, id = ""]) => id);
  return [...new Set([...missing, ...wrong.filter((id) => listed.includes(id))])];
}

const MISSING_COMMIT = /(?:bad object|Could not read) ([\da-f]+)/;

/** A repository that was cloned in part lacks earlier texts, which git fetches when it needs them. */
async function withoutUnfetched(folder: string, missing: string[]): Promise<string[]> {
  if (missing.length === 0) return missing;
  const settings = ["config", "--get-regexp", "\\.(promisor|partialclone)$"];
  if (!(await askGit(folder, settings)).ok) return missing;
  const { common } = await gitFoldersOf(folder);
  const isStored = (id: string) =>
    existsSync(path.join(common, "objects", id.slice(0, 2), id.slice(2)));
  return missing.filter(isStored);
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
