import { BYTES, type CommitView, gitAt } from "../copies/copyView.js";
import { required } from "../repository/git/answers.js";
import { ABSENT, SUBMODULE_MODE, shownName } from "../repository/git/lists.js";
import { storedObjects } from "../repository/git/objectIds.js";
import { askGit } from "../repository/git/runner.js";
import {
  type ObjectNames,
  objectNamesIn,
  ReplacedObjectsError,
  requireTrueObjects,
} from "../repository/git/trueObjects.js";

interface MergedCommits {
  /** The last commit of the operator's branch. */
  onto: string;
  /** The newest commit that both sides have in common, if any. */
  shared: string | null;
}

/**
 * Everything that a merge reads, and what stands beside each other in a comparison of its two sides.
 * Whoever uses them has to make sure that none was replaced: an agent could otherwise let the
 * operator see, and the checks judge, another text than the merge brings. Larger ones than `atMost`
 * bytes are left out. Of the operator's side only the commits and the last state matter, since his
 * branch can be far ahead.
 */
export async function objectsOfMerge(
  view: CommitView,
  { onto, shared }: MergedCommits,
  atMost = Number.POSITIVE_INFINITY,
): Promise<ObjectNames> {
  const { commit, top } = view;
  const base = shared ?? onto;
  const isPart = await isClonedInPart(view);
  const list = (...what: string[]) => gitAt(view, top)(["rev-list", ...what, `^${base}`], BYTES);
  const found = await Promise.all([
    list("--objects", ...(isPart ? ["--missing=allow-any"] : []), commit).then(objectNamesIn),
    list(onto).then(objectNamesIn),
    differingObjects(view, base, onto),
    differingObjects(view, base, commit),
  ]);
  const names = new Map(found.flatMap((objects) => [...objects]));
  const revisions = [...names.keys(), base, `${base}^{tree}`];
  const stored = required(await storedObjects(top, revisions, view.optionsAt(top)));
  const away = revisions.filter((_, at) => stored[at] === null);
  // What an agent took away for this moment could be there again for the merge, with another text.
  if (away.length > 0 && !isPart) {
    throw new ReplacedObjectsError(away.map((id) => [id, names.get(id) ?? ""]));
  }
  const present = stored.flatMap((each) => (each && each.size <= atMost ? [each] : []));
  return new Map(present.map(({ id }) => [id, names.get(id) ?? ""]));
}

/** Such a repository lacks earlier texts, and git fetches them when it needs them. */
async function isClonedInPart({ repository, top }: CommitView): Promise<boolean> {
  const settings = ["config", "--get-regexp", "\\.(promisor|partialclone)$"];
  return (await askGit(repository ?? top, settings)).ok;
}

/**
 * Packs these objects and what the merge will write, so that git's own merge reads nothing else,
 * whatever an agent does meanwhile.
 */
export async function packMerge(
  view: CommitView,
  objects: ObjectNames,
  { onto, after, into }: { onto: string; after: string; into: string },
): Promise<void> {
  const written = after === view.commit ? [] : await differingObjects(view, onto, after);
  const all = new Map([...objects, [after, ""], ...written]);
  await requireTrueObjects(into, all, { from: view.optionsAt(view.top) });
}

/** The files and folders that differ between two commits or trees, each as both sides have it. */
async function differingObjects(
  view: CommitView,
  from: string,
  to: string,
): Promise<[id: string, name: string][]> {
  const compare = ["diff-tree", "-r", "-t", "-z", "--no-renames", "--no-abbrev", from, to];
  const text = await gitAt(view, view.top)(compare, BYTES);
  return [...text.matchAll(/:([^\0]+) \w\0([^\0]+)\0/g)].flatMap(([, sides = "", name = ""]) => {
    const [oldMode, mode, oldId = "", id = ""] = sides.split(" ");
    const both: [mode: string | undefined, id: string][] = [
      [oldMode, oldId],
      [mode, id],
    ];
    return both.flatMap(([kind, each]): [string, string][] =>
      kind === ABSENT || kind === SUBMODULE_MODE ? [] : [[each, shownName(name)]],
    );
  });
}
