import { existsSync } from "node:fs";
import path from "node:path";
import { namesIn } from "../repository/git/lists.js";
import { type CopyView, ownIgnores } from "./copyView.js";
import { ignoringLists, isMarkedCache } from "./ignoreLists.js";
import { changeTimes } from "./leftByChecks.js";

/** Enough to tell who wrote a folder. */
const LOOKED_AT = 100;

/**
 * New sources that only the operator's own ignore list names, such as `lib/`. `git add --all` passes over
 * them, so checks see what a merge would lack. What was written since the checks began is theirs.
 */
export async function ignoredSources(
  { git, top, own, repository, tracked }: CopyView,
  ignored: readonly string[],
  began: number,
): Promise<string[]> {
  const kinds = new Set(tracked.map(({ name }) => path.extname(name)));
  // Compiled programs often have no ending.
  kinds.delete("");
  const isSource = (name: string) => kinds.has(path.extname(name)) && !/(?:^|\/)\./.test(name);
  const isFolder = (name: string) => name.endsWith("/");
  const asked = ignored.filter((name) => isFolder(name) || isSource(name));
  const found: string[] = [];
  for (const [name, list] of await ignoringLists(git, asked)) {
    if (list !== ownIgnores(own)) continue;
    // What the operator's folder has too comes from a build or an installation.
    if (repository !== null && existsSync(path.join(repository, name))) continue;
    if (await isMarkedCache(path.join(top, name))) continue;
    const inside = ["ls-files", "-z", "--others", "--", `:(literal)${name}`];
    const files = isFolder(name) ? namesIn(await git(inside)) : [name];
    const times = await changeTimes(top, files.filter(isSource).slice(0, LOOKED_AT));
    if ([...times.values()].some(({ at }) => at !== null && at < began)) found.push(name);
  }
  return found;
}
