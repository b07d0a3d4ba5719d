import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import path from "node:path";
import { readRegularFileUpTo } from "../../platform/regularFiles.js";
import { otherFoldersThan } from "../../repository/copyPlaces.js";
import { foldersWith } from "../../repository/git/foldersWith.js";
import { buildElsewhereProblem, missingBuildProblem } from "../checkTexts.js";
import type { VerifyCheck } from "../verifyConfig.js";

/**
 * A build folder of CMake belongs to the sources for which it was made, wherever it lies. One that was
 * committed, or that an agent took from the operator, builds and tests his folder.
 */

/** Why a check can't build or test the copy in the folders that its command names, with what helps. */
export async function buildProblem(
  copy: string,
  { name, command }: VerifyCheck,
): Promise<string | null> {
  const missing = missingBuild(copy, command);
  if (missing !== null) return missingBuildProblem(name, missing, copy);
  const said = command.join(" ");
  if (BEGINS_ANEW.test(said)) return null;
  const isElsewhere = await otherFoldersThan(copy);
  const named = [...command.join("\n").matchAll(FOLDER)];
  const folders = named.map(([, whole, word]) => whole ?? word ?? "");
  for (const folder of BUILDS_HERE.test(said) ? [".", ...folders] : folders) {
    const sources = await sourcesOf(path.resolve(copy, folder));
    if (!isElsewhere(sources)) continue;
    const isCommitted = (await foldersWith(copy, CACHE)).includes(path.posix.normalize(folder));
    return buildElsewhereProblem(name, folder, sources, isCommitted ? null : copy);
  }
  return null;
}

/** Deletes what was committed, as it must in a copy. */
const BEGINS_ANEW = /\b(?:rm|rmdir|remove_directory) |--fresh\b/;
/** What stands behind these, whole if it is an argument or in quotes. Other words can name a library's. */
const FOLDER =
  /(?<![\w-])(?:--(?:build|install|test-dir|directory)|-[a-z]*[BCp]|cd|pushd)(?:(?:\n|[ =]*["'])([^\n"']+)|[ =]*([^\s"'=;&|()]+))/g;
const BUILDS_HERE = /(?<![\w-])(?:make|ninja|ctest)(?![\w-])(?!.* (?:-C|--test-dir))/;

/** The committed ones, in which scripts can build too. */
export async function buildsElsewhere(copy: string): Promise<string[]> {
  const isElsewhere = await otherFoldersThan(copy);
  const folders = await foldersWith(copy, CACHE);
  const sources = await Promise.all(folders.map((folder) => sourcesOf(path.join(copy, folder))));
  return folders.filter((_, at) => isElsewhere(sources[at] ?? ""));
}

const CACHE = "CMakeCache.txt";
const CACHE_BYTES = 4 * 1024 * 1024;
const SOURCES = /^CMAKE_HOME_DIRECTORY:INTERNAL=(.+?)\r?$/m;

/** Empty if there are none, or if they are gone: a build of them fails by itself. */
async function sourcesOf(build: string): Promise<string> {
  const text = await readRegularFileUpTo(path.join(build, CACHE), CACHE_BYTES).catch(() => "");
  return await realpath(SOURCES.exec(text.toString())?.[1] ?? "").catch(() => "");
}

/** The folder that CMake would need. In an empty one, `ctest` finds no tests, and is content. */
function missingBuild(copy: string, [program, ...words]: VerifyCheck["command"]): string | null {
  if (!/^(?:.*[\\/])?c(?:make|test)(?:\.exe)?$/.test(program)) return null;
  const named = /^--(?:build|test-dir)$/;
  const folder = words.find((word, at) => named.test(words[at - 1] ?? "") && !word.startsWith("-"));
  if (folder === undefined) return null;
  const made = [CACHE, "CTestTestfile.cmake"];
  const isMade = made.some((name) => existsSync(path.resolve(copy, folder, name)));
  return isMade || !existsSync(path.join(copy, "CMakeLists.txt")) ? null : folder;
}
