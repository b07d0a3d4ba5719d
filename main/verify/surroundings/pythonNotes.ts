import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { isPathInside, realOrResolved } from "../../platform/paths.js";
import { readRegularFileUpTo } from "../../platform/regularFiles.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { namesIn } from "../../repository/git/lists.js";
import { askGit } from "../../repository/git/runner.js";

/**
 * What the Pythons of a check noted at their end, each in a file of its own. The agent's code ran in
 * them, so a note can hold anything.
 */
export interface PythonNotes {
  /** The programs that ran. */
  pythons: string[];
  /** A file of the operator's folder that was imported in place of the copy's. Null if none was. */
  instead: string | null;
  /** Others that were imported from there, relative to it. Git leaves them out of copies. */
  besides: string[];
  /** A package that was imported as it was once installed, although the copy has other files. */
  outdated: { name: string; from: string } | null;
}

const NOTE_BYTES = 1024 * 1024;
const PLAIN_PATH = /^(?:[A-Za-z]:)?[\\/][\p{L}\p{N}\p{M} ._+@/\\-]+$/u;
const MODULE = /^[\p{L}\p{N}\p{M}_.-]+$/u;

/**
 * The operator may give a program to his shell, and the work can have made a folder whose name speaks to
 * him.
 */
export const isPlainPath = (place: string) => PLAIN_PATH.test(place);

/** The folder for packages, and the first name in it. */
const INSTALLED = /^(.+[\\/](?:site|dist)-packages)[\\/]([^\\/]+?)(?:\.py)?(?:[\\/]|$)/s;

export async function readPythonNotes(folder: string, copy: string): Promise<PythonNotes> {
  const pythons = new Set<string>();
  const imported = new Set<string>();
  let outdated: PythonNotes["outdated"] = null;
  for (const name of await readdir(folder)) {
    const text = await readRegularFileUpTo(path.join(folder, name), NOTE_BYTES).catch(() => "");
    for (const note of text.toString().split("\n").filter(Boolean)) {
      const [python, ...files] = note.split("\0");
      if (isPlainPath(python ?? "")) pythons.add(python ?? "");
      for (const file of files.filter(existsSync).map(realOrResolved)) {
        const [, from, installed] = INSTALLED.exec(file) ?? [];
        if (!from || !installed) imported.add(file);
        else if (MODULE.test(installed)) {
          outdated ??= { name: installed, from: isPlainPath(from) ? from : path.basename(from) };
        }
      }
    }
  }
  const place = realOrResolved(copy);
  const own = await repositoryOfCopy(place);
  if (own === null) return { pythons: [...pythons], instead: null, besides: [], outdated };
  const repository = realOrResolved(own);
  const parts = [...imported]
    .filter((file) => isPathInside(file, repository))
    .map((file) => path.relative(repository, file));
  const instead =
    parts.find((part) => existsSync(path.join(place, part))) ??
    // The work can have removed a file that the operator's folder still has.
    (await committedAmong(parts, repository));
  return {
    pythons: [...pythons],
    instead: instead === undefined ? null : path.join(repository, instead),
    besides: parts.filter((part) => path.basename(part) !== "_version.py"),
    outdated,
  };
}

async function committedAmong(
  parts: readonly string[],
  repository: string,
): Promise<string | undefined> {
  if (parts.length === 0) return undefined;
  const names = parts.map((part) => part.replaceAll(path.sep, "/"));
  const files = await askGit(repository, ["--literal-pathspecs", "ls-files", "-z", "--", ...names]);
  return files.ok ? namesIn(files.value)[0] : undefined;
}
