import { isSecretFile } from "../../common/lib/secretFileNames.js";
import { dependencyFolderOf } from "./firstCommitRules.js";
import type { GitFailure } from "./git/answers.js";
import { gitStep } from "./gitStep.js";

/** Reads git's lists name by name, so that a folder of any size can be checked completely. */

/** How many files or folders a message names. */
export const NAMED_FILES = 5;
const MAX_LISTED_NAME_BYTES = 64 * 1024;
const MAX_KEPT_SECRET_NAMES = 1000;
/** Enough for about half a million names. */
const MAX_KEPT_OTHER_NAME_BYTES = 32 * 1024 * 1024;

/** Gets each name as text and as the exact bytes from git. */
type Judge = (name: string, raw: Buffer) => void;

interface NameReader {
  take(chunk: Buffer): void;
  /** False when a name was too long to read, so that the list is incomplete. */
  end(): boolean;
}

/** Passes on the names of a list in which each ends with a zero byte. */
export function createNameReader(judge: Judge): NameReader {
  let pieces: Buffer[] = [];
  let size = 0;
  let whole = true;
  const add = (piece: Buffer) => {
    size += piece.length;
    // A shortened name could be that of another file.
    if (size > MAX_LISTED_NAME_BYTES) pieces = [];
    else pieces.push(piece);
  };
  const finishName = () => {
    if (size > MAX_LISTED_NAME_BYTES) whole = false;
    else if (size > 0) {
      const raw = Buffer.concat(pieces);
      judge(raw.toString("utf8"), raw);
    }
    pieces = [];
    size = 0;
  };
  return {
    take(chunk) {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        add(chunk.subarray(start, end));
        finishName();
        start = end + 1;
      }
      add(chunk.subarray(start));
    },
    end() {
      finishName();
      return whole;
    },
  };
}

interface SecretListing {
  ok: true;
  /** Names that usually mean passwords or keys, a thousand at most. */
  kept: string[];
  /** There were more of them. */
  more: boolean;
  /** Something couldn't be read. Never treat this as free of secrets. */
  incomplete: boolean;
  /** All other names, if they were requested. */
  others: Buffer[];
}

interface SavedListing extends SecretListing {
  dependencies: string[];
  moreDependencies: boolean;
}

/** Examines the output of a git command that lists names in the `-z` format. */
export async function listSavedNames(
  folder: string,
  gitArguments: readonly string[],
  { holdOthers = false }: { holdOthers?: boolean } = {},
): Promise<SavedListing | GitFailure> {
  const kept: string[] = [];
  const others: Buffer[] = [];
  const dependencies = new Set<string>();
  let [more, moreDependencies, overflow] = [false, false, false];
  let otherBytes = 0;
  const reader = createNameReader((name, raw) => {
    const dependency = dependencyFolderOf(name);
    if (dependency !== null && !dependencies.has(dependency)) {
      if (dependencies.size < NAMED_FILES) dependencies.add(dependency);
      else moreDependencies = true;
    }
    if (isSecretFile(name)) {
      if (kept.length < MAX_KEPT_SECRET_NAMES) kept.push(name);
      else more = true;
    } else if (holdOthers) {
      otherBytes += raw.length;
      if (otherBytes > MAX_KEPT_OTHER_NAME_BYTES) overflow = true;
      else others.push(raw);
    }
  });
  const answer = await gitStep(folder, gitArguments, {
    onStdout: (chunk) => reader.take(chunk),
  });
  if (!answer.ok) return answer;
  return {
    ok: true,
    kept,
    more,
    incomplete: !reader.end() || overflow,
    others,
    dependencies: [...dependencies],
    moreDependencies,
  };
}

/** The same for `git ls-files`. */
export function listNames(
  folder: string,
  listArguments: readonly string[],
  options?: { holdOthers?: boolean },
): Promise<SecretListing | GitFailure> {
  return listSavedNames(folder, ["ls-files", "-z", ...listArguments], options);
}
