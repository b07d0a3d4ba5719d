import { readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { isPathInside } from "../platform/paths.js";
import { namesIn } from "../repository/git/lists.js";
import { askGit } from "../repository/git/runner.js";

/** A package of Node.js that the copy's code would load from the operator's sources. */
export interface LinkedPackage {
  name: string;
  /** Where it really lies. */
  from: string;
  /** All links to remove before anything is installed in the copy, relative to it. */
  links: string[];
}

/**
 * In projects with several packages, an installation links them to each other, and whoever links to
 * the whole installation gets these too. Packages that were downloaded are the same everywhere.
 */
export async function linkedPackage(
  copy: string,
  repository: string,
): Promise<LinkedPackage | null> {
  for (const installed of await installationsIn(copy)) {
    for (const name of await linksIn(path.join(copy, installed))) {
      const from = await realpath(path.join(copy, installed, name)).catch(() => copy);
      if (isPathInside(from, copy) || !isPathInside(from, repository)) continue;
      if (path.relative(repository, from).split(path.sep).includes("node_modules")) continue;
      const links = await linkedInstallations(copy);
      if (!links.includes(installed)) links.push(`${installed}/${name}`);
      return { name, from, links };
    }
  }
  return null;
}

/**
 * The folders for installed packages that really lie outside the copy. An installation would delete
 * what is there.
 */
export async function linkedInstallations(copy: string): Promise<string[]> {
  const places = await Promise.all(
    (await installationsIn(copy)).map(async (installed) => {
      const place = await realpath(path.join(copy, installed)).catch(() => copy);
      return isPathInside(place, copy) ? [] : [installed];
    }),
  );
  return places.flat();
}

/** Where the packages of the project and of its parts are installed. */
async function installationsIn(copy: string): Promise<string[]> {
  const files = await askGit(copy, ["ls-files", "-z", "--", ":(glob)**/package.json"]);
  const parts = files.ok ? namesIn(files.value).map((name) => path.posix.dirname(name)) : [];
  return [...new Set([".", ...parts])].map((part) => path.posix.join(part, "node_modules"));
}

/** The packages that are links. No others can lead to sources elsewhere. */
async function linksIn(installed: string): Promise<string[]> {
  const entries = await readdir(installed, { withFileTypes: true }).catch(() => []);
  const names: string[] = [];
  for (const entry of entries) {
    if (entry.name.startsWith("@")) {
      const scoped = await linksIn(path.join(installed, entry.name));
      names.push(...scoped.map((name) => `${entry.name}/${name}`));
    } else if (entry.isSymbolicLink()) names.push(entry.name);
  }
  return names;
}
