import { lstat, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { isPathInside } from "../platform/paths.js";
import { namesIn } from "../repository/git/lists.js";
import { askGit } from "../repository/git/runner.js";

/** A package of Node.js that lies elsewhere than its copy says. */
export interface LinkedPackage {
  name: string;
  /** Where it really lies. */
  from: string;
  /** The link that leads out of the copy, relative to the copy. */
  link: string;
}

/**
 * A package that the copy's code would load from the operator's sources. In projects with several
 * packages, an installation links them to each other, and whoever links to the whole installation
 * gets these too. Packages that were downloaded are the same everywhere.
 */
export async function linkedPackage(
  copy: string,
  repository: string,
): Promise<LinkedPackage | null> {
  const files = await askGit(copy, ["ls-files", "-z", "--", ":(glob)**/package.json"]);
  const folders = files.ok ? namesIn(files.value).map((name) => path.posix.dirname(name)) : [];
  for (const folder of new Set([".", ...folders])) {
    const installed = path.join(folder, "node_modules");
    for (const name of await packageNames(path.join(copy, installed))) {
      const from = await realpath(path.join(copy, installed, name)).catch(() => copy);
      if (isPathInside(from, copy) || !isPathInside(from, repository)) continue;
      if (path.relative(repository, from).split(path.sep).includes("node_modules")) continue;
      return { name, from, link: await firstLink(copy, path.join(installed, name)) };
    }
  }
  return null;
}

/** Where the copy's packages really lie. Null if that is in the copy, or if there are none. */
export async function linkedInstallation(copy: string): Promise<string | null> {
  const installed = await realpath(path.join(copy, "node_modules")).catch(() => copy);
  return isPathInside(installed, copy) ? null : installed;
}

/** Only links can lead to another folder's sources. */
async function packageNames(installed: string): Promise<string[]> {
  const entries = await readdir(installed, { withFileTypes: true }).catch(() => []);
  const names: string[] = [];
  for (const entry of entries) {
    if (entry.name.startsWith("@")) {
      const scoped = await packageNames(path.join(installed, entry.name));
      names.push(...scoped.map((name) => `${entry.name}/${name}`));
    } else if (entry.isSymbolicLink()) names.push(entry.name);
  }
  return names;
}

async function firstLink(copy: string, place: string): Promise<string> {
  const parts = place.split(/[\\/]/);
  for (let count = 1; count < parts.length; count += 1) {
    const outer = path.join(...parts.slice(0, count));
    if ((await lstat(path.join(copy, outer))).isSymbolicLink()) return outer;
  }
  return place;
}
