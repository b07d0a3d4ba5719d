import { lstat, readdir, readlink, realpath } from "node:fs/promises";
import path from "node:path";
import { hashRegularFile } from "../platform/regularFiles.js";

/** The names in a folder for which the other folder doesn't have identical content. */
export async function onlyHere(
  folder: string,
  other: string,
  names: readonly string[],
): Promise<string[]> {
  const only: string[] = [];
  for (const name of names) {
    const there = path.resolve(other, name);
    // A link could lead back into the folder that is being compared.
    const isPlain = (await realpath(path.dirname(there)).catch(() => "")) === path.dirname(there);
    if (!isPlain || !(await isSame(path.resolve(folder, name), there))) only.push(name);
  }
  return only;
}

async function isSame(here: string, there: string): Promise<boolean> {
  const [own, other] = [await lstat(here), await lstat(there).catch(() => null)];
  if (own.isDirectory() && other?.isDirectory()) {
    for (const name of await readdir(here)) {
      if (!(await isSame(path.join(here, name), path.join(there, name)))) return false;
    }
    return true;
  }
  if (own.isSymbolicLink() && other?.isSymbolicLink()) {
    return (await readlink(here)) === (await readlink(there));
  }
  if (!own.isFile() || !other?.isFile() || own.size !== other.size) return false;
  return (await hashRegularFile(here)).sha256 === (await hashRegularFile(there)).sha256;
}
