import { existsSync } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { isPathInside } from "../../platform/paths.js";
import { foldersWith } from "../../repository/git/foldersWith.js";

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
 * Composer's packages that really lie in the repository. The project's own classes are loaded from
 * beside them. Null if there are none.
 */
export async function linkedVendor(
  copy: string,
  repository: string,
): Promise<{ from: string; folder: string } | null> {
  for (const vendor of await linkedInstallations(copy, "composer.json")) {
    const folder = path.join(copy, path.dirname(vendor));
    const from = await realpath(path.join(copy, vendor));
    // Other languages have folders of this name too.
    const isComposers = existsSync(path.join(folder, "composer.json"));
    if (isComposers && isPathInside(from, repository)) return { from, folder };
  }
  return null;
}

/**
 * The folders for installed packages that really lie outside the copy. An installation would delete
 * what is there.
 */
export async function linkedInstallations(copy: string, list?: PackageList): Promise<string[]> {
  const places = await Promise.all(
    (await installationsIn(copy, list)).map(async (installed) => {
      const place = await realpath(path.join(copy, installed)).catch(() => copy);
      return isPathInside(place, copy) ? [] : [installed];
    }),
  );
  return places.flat();
}

/** By the file that lists the packages. */
const INSTALLED = { "package.json": "node_modules", "composer.json": "vendor" } as const;
type PackageList = keyof typeof INSTALLED;

/** Where the packages of the project and of its parts are installed. */
async function installationsIn(
  copy: string,
  list: PackageList = "package.json",
): Promise<string[]> {
  const parts = new Set([".", ...(await foldersWith(copy, list))]);
  return [...parts].map((part) => path.posix.join(part, INSTALLED[list]));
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
