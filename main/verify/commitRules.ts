import { mkdir } from "node:fs/promises";
import path from "node:path";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { type BoundGit, trackedEntries } from "../repository/git/lists.js";
import type { CopyAtCommit, CopyView } from "./copyView.js";
import { withCopyView } from "./copyView.js";

/**
 * What a commit's own lists say of names: `.gitignore` and `.gitattributes`, as they stood before an
 * agent could add to them.
 */

/** Those of the names that a commit's ignore lists leave out, or that lie among dependencies. */
export async function namesIgnoredAt(copy: CopyAtCommit, names: string[]): Promise<string[]> {
  return await withCopyView(copy, (view) => namesIgnoredBy(view, copy.commit, names));
}

async function namesIgnoredBy(view: CopyView, commit: string, names: string[]): Promise<string[]> {
  const variables = await layOutLists(view, commit, ".gitignore");
  // A folder that isn't there is only known by what lies in it.
  const asked = names.map((name) => (name.endsWith("/") ? `${name}x` : name));
  const ignored = await ignoredNames(view.git, asked, variables);
  return names.filter((_, index) => ignored.has(asked[index] ?? ""));
}

/** Those of the names that the ignore lists leave out which git has in sight. */
export async function ignoredNames(
  git: BoundGit,
  names: readonly string[],
  variables?: Record<string, string>,
): Promise<Set<string>> {
  if (names.length === 0) return new Set();
  const ask = ["check-ignore", "--no-index", "-z", "--stdin"];
  // It fails when it has none to name.
  const answer = await git(ask, { variables, input: names.join("\0") }).catch(() => "");
  return new Set(answer.split("\0"));
}

/** The list by which git ignores each of the names. */
export async function ignoringLists(
  git: BoundGit,
  names: readonly string[],
): Promise<ReadonlyMap<string, string>> {
  if (names.length === 0) return new Map();
  const ask = ["check-ignore", "--verbose", "-z", "--stdin"];
  // It fails when it has none to name.
  const answer = await git(ask, { input: names.join("\0") }).catch(() => "");
  // Of each name: the list, the line there, the pattern in it, and the name.
  const fields = answer.split("\0");
  const lists = new Map<string, string>();
  for (let at = 0; at + 3 < fields.length; at += 4) {
    lists.set(fields[at + 3] ?? "", fields[at] ?? "");
  }
  return lists;
}

/** Those of the names that git ignores only by what was added to its lists since the lane began. */
export async function newlyIgnored(view: CopyView, names: string[]): Promise<string[]> {
  const start = view.origin?.commit;
  if (!start || names.length === 0 || !(await haveChanged(view, start, ".gitignore"))) return [];
  const before = new Set(await namesIgnoredBy(view, start, names));
  const added = names.filter((name) => !before.has(name));
  const caches = await Promise.all(added.map((name) => isMarkedCache(path.join(view.top, name))));
  return added.filter((_, index) => !caches[index]);
}

/** Build tools mark a folder so when they can make everything in it again. */
const CACHE_SIGNATURE = "Signature: 8a477f597d28d172789f06886806bc55";

async function isMarkedCache(folder: string): Promise<boolean> {
  const tag = await readRegularFileUpTo(path.join(folder, "CACHEDIR.TAG"), 4096).catch(() => "");
  return tag.toString().startsWith(CACHE_SIGNATURE);
}

/** The attributes by which git stores another text than the file's. */
const CONVERTING = ["filter", "ident", "working-tree-encoding"];

/**
 * Files that git would store converted by attributes that were added since the lane began, and that
 * don't hold the commit's own bytes. Such an attribute can hide any edit.
 */
export async function newlyConverted(view: CopyView): Promise<string[]> {
  const start = view.origin?.commit;
  if (!start || !(await haveChanged(view, start, ".gitattributes"))) return [];
  const { git } = view;
  const tracked = await trackedEntries(git);
  const regular = tracked.filter(({ mode }) => mode.startsWith("100"));
  const files = new Map(regular.map(({ name, id }) => [name, id]));
  const ask = ["check-attr", "-z", "--stdin", ...CONVERTING];
  const input = [...files.keys()].join("\0");
  const variables = await layOutLists(view, start, ".gitattributes");
  const before = new Set(attributesIn(await git(ask, { input, variables })).map(String));
  const converted = new Set<string>();
  for (const attribute of attributesIn(await git(ask, { input }))) {
    const [name, , value] = attribute;
    const converts = value !== "unspecified" && value !== "unset";
    if (converts && !before.has(String(attribute))) converted.add(name);
  }
  const names = [...converted];
  if (names.length === 0) return [];
  const hash = ["hash-object", "--no-filters", "--stdin-paths"];
  const ids = (await git(hash, { input: names.join("\n") }).catch(() => "")).split("\n");
  return names.filter((name, index) => files.get(name) !== ids[index]);
}

function attributesIn(answer: string): [name: string, attribute: string, value: string][] {
  const fields = answer.split("\0");
  const found: [string, string, string][] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [name = "", attribute = "", value = ""] = fields.slice(at, at + 3);
    found.push([name, attribute, value]);
  }
  return found;
}

async function haveChanged({ git }: CopyView, since: string, list: string): Promise<boolean> {
  return (await git(["diff", "--name-only", since, "HEAD", "--", `:(glob)**/${list}`])) !== "";
}

/** Makes a folder with nothing but a commit's lists of one name. Answers what points git to it. */
async function layOutLists(
  { git, own }: CopyView,
  commit: string,
  list: string,
): Promise<Record<string, string>> {
  const folder = path.join(own, `lists${list}`);
  await mkdir(folder);
  const variables = { GIT_WORK_TREE: folder, GIT_INDEX_FILE: `${folder}.index` };
  await git(["read-tree", commit], { variables });
  const names = await git(["ls-files", "-z", "--", `:(glob)**/${list}`], { variables });
  await git(["checkout-index", "-z", "--stdin"], { variables, input: names });
  return variables;
}
