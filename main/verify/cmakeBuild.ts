import { existsSync } from "node:fs";
import { readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { literally } from "../../common/lib/literally.js";
import { isPathInside, realOrResolved } from "../platform/paths.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { readPackage } from "../sources/packageManager.js";
import { checkInputKind } from "./checkInputKeys.js";
import { buildElsewhereProblem, missingBuildProblem, takenBuildProblem } from "./checkTexts.js";
import { foldersWith } from "./linkedPackages.js";
import type { VerifyCheck } from "./verifyConfig.js";

/**
 * Why a check can't build or test the copy with CMake, with what helps. Null if nothing shows that. A
 * build folder belongs to the sources for which it was made, wherever it lies.
 */
export async function buildProblem(
  copy: string,
  { name, command }: VerifyCheck,
): Promise<string | null> {
  const missing = missingBuild(copy, command);
  if (missing !== null) return missingBuildProblem(name, missing, copy);
  // Sources aren't where it builds.
  const words = command.join(" ").replace(/-S\s+\S+/g, "");
  if (checkInputKind(command[0]) === "node") {
    const { scripts } = await readPackage(copy);
    if (!/make|ctest|ninja/.test(words + JSON.stringify(scripts))) return null;
  }
  const namesFolder = /\bcmake\s[^;&|]*(?:-B|--build|\.\.)|--test-dir/.test(words);
  const committed = await foldersWith(copy, "CMakeCache.txt");
  // Agents without a network take the operator's, for the packages in it.
  const taken = (await readdir(copy).catch(() => [])).filter(
    (name) => !committed.includes(name) && existsSync(path.join(copy, name, "CMakeCache.txt")),
  );
  const own = await repositoryOfCopy(copy);
  for (const folder of [...committed, ...taken]) {
    // The words can also go to the folder around it first.
    const last = literally(path.posix.basename(folder));
    if (namesFolder && !new RegExp(`(?<![\\w-])${last}(?![\\w-])`).test(words)) continue;
    const sources = await sourcesOf(path.join(copy, folder), copy);
    if (committed.includes(folder)) {
      if (!isPathInside(sources, copy)) return buildElsewhereProblem(name, folder, sources);
    } else if (own !== null && isPathInside(sources, realOrResolved(own))) {
      return takenBuildProblem(name, folder, sources, copy);
    }
  }
  return null;
}

const CACHE_BYTES = 4 * 1024 * 1024;
const SOURCES = /^CMAKE_HOME_DIRECTORY:INTERNAL=(.+?)\r?$/m;

/** The copy if they are gone, since a build of them fails by itself. */
async function sourcesOf(build: string, copy: string): Promise<string> {
  const cache = path.join(build, "CMakeCache.txt");
  const text = await readRegularFileUpTo(cache, CACHE_BYTES).catch(() => "");
  const [, named = copy] = SOURCES.exec(text.toString()) ?? [];
  return await realpath(named).catch(() => copy);
}

/** The folder that CMake would need. In an empty one, `ctest` finds no tests, and is content. */
function missingBuild(copy: string, [program, ...words]: VerifyCheck["command"]): string | null {
  if (!/^(?:.*[\\/])?c(?:make|test)(?:\.exe)?$/.test(program)) return null;
  const named = /^--(?:build|test-dir)$/;
  const folder = words.find((word, at) => named.test(words[at - 1] ?? "") && !word.startsWith("-"));
  if (folder === undefined) return null;
  const made = ["CMakeCache.txt", "CTestTestfile.cmake"];
  const isMade = made.some((name) => existsSync(path.resolve(copy, folder, name)));
  return isMade || !existsSync(path.join(copy, "CMakeLists.txt")) ? null : folder;
}
