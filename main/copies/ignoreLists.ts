import { existsSync } from "node:fs";
import { appendFile, mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";
import { attributesIn, type BoundGit } from "../repository/git/lists.js";
import type { CopyAtCommit, CopyView } from "./copyView.js";
import { withCopyView } from "./copyView.js";

/**
 * Evaluates `.gitignore` and `.gitattributes` as they are in a commit, so that an agent's later
 * additions don't count.
 */

/** The names that a commit's ignore lists exclude, or that belong to dependencies. */
export async function namesIgnoredAt(copy: CopyAtCommit, names: string[]): Promise<string[]> {
  return await withCopyView(copy, (view) => namesIgnoredBy(view, copy.commit, names));
}

/** The same for an open view, which can be one of another commit. */
export async function namesIgnoredBy(
  view: CopyView,
  commit: string,
  names: string[],
): Promise<string[]> {
  if (names.length === 0) return [];
  const variables = await layOutLists(view, commit, ".gitignore");
  // A pattern for a folder matches only if the folder exists, so a file inside it is asked about.
  const asked = names.map((name) => (name.endsWith("/") ? `${name}x` : name));
  const ignored = await ignoredNames(view.git, asked, variables);
  return names.filter((_, index) => ignored.has(asked[index] ?? ""));
}

/** The names that are ignored by the lists in git's current work tree. */
export async function ignoredNames(
  git: BoundGit,
  names: readonly string[],
  variables?: Record<string, string>,
): Promise<Set<string>> {
  if (names.length === 0) return new Set();
  const ask = ["check-ignore", "--no-index", "-z", "--stdin"];
  // Git fails when no name is ignored.
  const answer = await git(ask, { variables, input: names.join("\0") }).catch(() => "");
  return new Set(answer.split("\0"));
}

/** For each ignored name, the list that excludes it. */
export async function ignoringLists(
  git: BoundGit,
  names: readonly string[],
): Promise<ReadonlyMap<string, string>> {
  if (names.length === 0) return new Map();
  const ask = ["check-ignore", "--verbose", "-z", "--stdin"];
  // Git fails when no name is ignored.
  const answer = await git(ask, { input: names.join("\0") }).catch(() => "");
  // Four fields for each name: the list, its line number, the pattern and the name.
  const fields = answer.split("\0");
  const lists = new Map<string, string>();
  for (let at = 0; at + 3 < fields.length; at += 4) {
    lists.set(fields[at + 3] ?? "", fields[at] ?? "");
  }
  return lists;
}

/** The names that are ignored only because of lists that changed since the lane began. */
export async function newlyIgnored(view: CopyView, names: string[]): Promise<string[]> {
  const start = view.origin?.commit;
  if (!start || names.length === 0 || !(await haveChanged(view, start, ".gitignore"))) return [];
  const before = new Set(await namesIgnoredBy(view, start, names));
  const added = names.filter((name) => !before.has(name));
  const caches = await Promise.all(added.map((name) => isMarkedCache(path.join(view.top, name))));
  return added.filter((_, index) => !caches[index]);
}

/** Build tools put this into a folder whose content they can recreate. */
const CACHE_SIGNATURE = "Signature: 8a477f597d28d172789f06886806bc55";

/** CMake and older versions of Meson don't mark their build folder, but it has one of these. */
const BUILD_SIGNS = ["CMakeCache.txt", "meson-private"];

export async function isMarkedCache(folder: string): Promise<boolean> {
  if (BUILD_SIGNS.some((name) => existsSync(path.join(folder, name)))) return true;
  const tag = await readRegularFileUpTo(path.join(folder, "CACHEDIR.TAG"), 4096).catch(() => "");
  return tag.toString().startsWith(CACHE_SIGNATURE);
}

/** Attributes that make git store a file with different content. */
const CONVERTING = ["filter", "ident", "working-tree-encoding"];

/**
 * Files that differ from the commit and that git would convert because of attributes added since
 * the lane began. Such an attribute can hide any change.
 */
export async function newlyConverted(view: CopyView): Promise<string[]> {
  const start = view.origin?.commit;
  if (!start || !(await haveChanged(view, start, ".gitattributes"))) return [];
  const { git, tracked } = view;
  const regular = tracked.filter(({ mode }) => mode.startsWith("100"));
  const files = new Map(regular.map(({ name, id }) => [name, id]));
  const ask = ["check-attr", "-z", "--stdin", ...CONVERTING];
  const input = [...files.keys()].join("\0");
  const variables = await layOutLists(view, start, ".gitattributes");
  const before = new Set(attributesIn(await git(ask, { input, variables })).map(String));
  const added = attributesIn(await git(ask, { input })).filter((each) => !before.has(String(each)));
  const names = [...new Set(added.map(([name]) => name))];
  if (names.length === 0) return [];
  const ids = await unconvertedIds(view, names);
  return names.filter((name, index) => files.get(name) !== ids[index]);
}

/**
 * What git would store without those attributes. Line ends are still converted: where the operator's
 * settings write others, every file would seem to be changed.
 */
async function unconvertedIds({ git, own }: CopyView, names: readonly string[]): Promise<string[]> {
  // This list counts more than any other.
  const list = path.join(own, "info/attributes");
  const text = await readRegularFile(list);
  await appendFile(list, `* ${CONVERTING.map((attribute) => `!${attribute}`).join(" ")}\n`);
  try {
    const answer = await git(["hash-object", "--stdin-paths"], { input: names.join("\n") });
    return answer.split("\n");
  } catch {
    return [];
  } finally {
    await writeFile(list, text);
  }
}

async function haveChanged({ git }: CopyView, since: string, list: string): Promise<boolean> {
  return (await git(["diff", "--name-only", since, "HEAD", "--", `:(glob)**/${list}`])) !== "";
}

/**
 * Creates a folder that contains only a commit's files of one name. Returns the variables that make
 * git use it.
 */
async function layOutLists(
  { git, own }: CopyView,
  commit: string,
  list: string,
): Promise<Record<string, string>> {
  const folder = path.join(own, `${commit}${list}`);
  await mkdir(folder);
  const variables = { GIT_WORK_TREE: folder, GIT_INDEX_FILE: `${folder}.index` };
  await git(["read-tree", commit], { variables });
  const names = await git(["ls-files", "-z", "--", `:(glob)**/${list}`], { variables });
  await git(["checkout-index", "-z", "--stdin"], { variables, input: names });
  return variables;
}
