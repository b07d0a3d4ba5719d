import { existsSync } from "node:fs";
import { symlink } from "node:fs/promises";
import path from "node:path";
import { sameFolder } from "../platform/paths.js";
import { tryGit } from "../repository/git/runner.js";

/**
 * Committed files can name a folder beside the repository, such as `../shared`. A copy lies one folder
 * deeper, so the folder of copies gets links to these neighbours.
 */
export async function linkNeighbours(repository: string, copy: string): Promise<void> {
  const said = await tryGit(copy, WAYS_UP, { timeLimitMs: SEARCH_LIMIT_MS });
  const names = new Set((said ?? "").split("\n").flatMap(neighbourIn));
  const copies = path.dirname(copy);
  for (const name of names) {
    const place = path.join(path.dirname(repository), name);
    // Through a link to the operator's own folder, checks would test that.
    if (!existsSync(place) || sameFolder(place, repository) || sameFolder(place, copies)) continue;
    await symlink(place, path.join(copies, name), "junction").catch(() => {});
  }
}

/** Deeper folders hold most files of a large repository, and hardly ever name a neighbour. */
const WAYS_UP = [
  ...["grep", "-I", "-z", "--only-matching", "--no-line-number", "--no-column", "--no-color"],
  ...["--max-depth", "2", "-E", "(\\.\\./)+[^][/\"'`:;,()<>{}[:space:]]+"],
];
const SEARCH_LIMIT_MS = 5000;

/** The name of a file, and a way that leads from it to somewhere above. */
function neighbourIn(found: string): string[] {
  const [file = "", way = ""] = found.split("\0");
  const steps = way.split("../").length - 1;
  return steps === file.split("/").length ? [way.slice("../".length * steps)] : [];
}
