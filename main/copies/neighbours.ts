import { existsSync } from "node:fs";
import { rm, symlink } from "node:fs/promises";
import path from "node:path";
import { isPathInside, realOrResolved } from "../platform/paths.js";
import { otherFoldersThan } from "../repository/copyPlaces.js";
import { tryGit } from "../repository/git/runner.js";

/**
 * A project can need a folder beside its repository, such as `../shared`. A copy lies one folder deeper,
 * so the folder of copies gets links to these neighbours, and to those that they need themselves.
 */
export async function linkNeighbours(repository: string, copy: string): Promise<void> {
  const copies = path.dirname(copy);
  const isOwn = await otherFoldersThan(realOrResolved(copy));
  const needs = new Map<string, string[]>([[copy, []]]);
  const outputs: string[] = [];
  for (const [folder, needed] of needs) {
    // A neighbour doesn't need what its modules or its solution name to build or open it with others.
    const [modules, solutions] =
      folder === copy
        ? [[], []]
        : [["--and", "--not", "-e", "<module>"], [":(exclude,glob)**/*.sln"]];
    const search = [...WAYS_UP, ...modules, "--", ...SEARCHED, ...solutions];
    const said = await tryGit(folder, search, { timeLimitMs: SEARCH_LIMIT_MS });
    for (const { name, isOutput } of (said ?? "").split("\n").flatMap(neighbourIn)) {
      const place = path.join(path.dirname(repository), name);
      (isOutput ? outputs : needed).push(place);
      // The way can also lead to a folder around the project.
      if (isOutput || isPathInside(repository, place)) continue;
      if (!existsSync(place) || isOwn(realOrResolved(place))) continue;
      if (!needs.has(place)) needs.set(place, []);
    }
  }
  needs.delete(copy);
  for (const place of new Set([...needs.keys(), ...outputs])) {
    const link = path.join(copies, path.basename(place));
    // Through such links, checks would replace what the operator has built or installed there, or test
    // his own folder.
    const isUnsafe =
      outputs.includes(place) ||
      neededFrom(place, needs).some((other) => isOwn(realOrResolved(other)));
    // An earlier link can lead nowhere once the projects have moved, or to what is unsafe by now.
    const isOver = isUnsafe ? realOrResolved(link) === realOrResolved(place) : !existsSync(link);
    if (isOver) await rm(link, { force: true }).catch(() => {});
    if (isUnsafe) continue;
    // Node.js makes it absolute where Windows needs that.
    const way = path.relative(realOrResolved(copies), place);
    await symlink(way, link, "junction").catch(() => {});
  }
}

/** The folder, what it needs, and what that needs. */
function neededFrom(folder: string, needs: ReadonlyMap<string, string[]>): string[] {
  const found = new Set([folder]);
  for (const place of found) for (const other of needs.get(place) ?? []) found.add(other);
  return [...found];
}

/** Files that say what a project needs. Others also name folders to which they write. */
const LISTS = [
  ...["package.json", "tsconfig*.json", "jsconfig.json", "composer.json", "go.mod", "Cargo.toml"],
  ...["Gemfile", "*.gemspec", "pyproject.toml", "requirements*.txt", "Pipfile", "CMakeLists.txt"],
  ...["pom.xml", "settings.gradle*", "*.csproj", "*.sln", "*.props", "pubspec.yaml", "mix.exs"],
  ...["Package.swift", "pnpm-workspace.yaml", "stack.yaml", "cabal.project", "deps.edn"],
];
/** These only say where it is built. Other ways in them are often patterns or commands. */
const BUILD_SETTINGS = ["*.config.*", "angular.json"];
/** The names of settings that lead to what is built or installed. */
const OUTPUTS = [
  "(out(put)?|dist|declaration|coverage|reports)[_-]?(dir|file|path)",
  // CMake's `set(BUILD_PATH …)` too. With more before the name, it can be the build of a neighbour.
  ...["build_path[\"' ]*[=:]", "[( ]build_path ", "install_prefix"],
  ...['-dir"', '"base"', "path: [a-z._(]*dirname"],
].join("|");
const WAYS_UP = [
  // Neighbours needn't be repositories. Those that are ignore the lists of installed packages.
  ...["grep", "--no-index", "--exclude-standard", "-I", "-i", "-E", "-z", "--only-matching"],
  ...["--no-line-number", "--no-column", "--no-color"],
  // With such a name, and else with one character or an escaped quote. A comma ends a setting, except
  // right before the way, as in `resolve(__dirname, "../api")`, and within it, as in
  // `resolve(__dirname, "..", "api")`. The ways of .NET have backslashes on all systems.
  "-e",
  `((${OUTPUTS})(\\.?[^.,&;])*(, *["'\`])?|\\\\"|.)?(\\.\\.([\\/]|["'\`], *["'\`]))+[^][\\/"'\`:;,()<>{}[:space:]]+`,
];
const SEARCHED = [
  ...[...LISTS, ...BUILD_SETTINGS].map((name) => `:(glob)**/${name}`),
  ":(exclude,glob)**/node_modules/**",
];
const SEARCH_LIMIT_MS = 5000;

/** The name of a file, and a way that leads from it to somewhere above. */
function neighbourIn(found: string): { name: string; isOutput: boolean }[] {
  const [file = "", said = ""] = found.split("\0");
  const [before = "", ...ways] = said.split(/\.\.(?:[\\/]|["'`], *["'`])/);
  const neighbour = { name: ways.at(-1) ?? "", isOutput: before.length > 2 };
  const depth = file.split("/").length;
  // Some tools see it from a folder below.
  if (neighbour.isOutput) return ways.length >= depth ? [neighbour] : [];
  // Commands of `package.json` and `composer.json` would write there too.
  const isCommand = file.endsWith(".json") && /[ ='\\]/.test(before);
  if (isCommand || /\.config\.[^/]*$|angular\.json$/.test(file)) return [];
  return ways.length === depth ? [neighbour] : [];
}
