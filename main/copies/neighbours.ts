import { existsSync } from "node:fs";
import { symlink } from "node:fs/promises";
import path from "node:path";
import { realOrResolved } from "../platform/paths.js";
import { otherFoldersThan } from "../repository/copyPlaces.js";
import { tryGit } from "../repository/git/runner.js";

/**
 * A project can need a folder beside its repository, such as `../shared`. A copy lies one folder deeper,
 * so the folder of copies gets links to these neighbours, and to those that they need themselves.
 */
export async function linkNeighbours(repository: string, copy: string): Promise<void> {
  const copies = path.dirname(copy);
  // Through a link to the operator's own folder, checks would test that.
  const isOwn = await otherFoldersThan(realOrResolved(copy));
  const searched = new Set([copy]);
  for (const folder of searched) {
    const said = await tryGit(folder, WAYS_UP, { timeLimitMs: SEARCH_LIMIT_MS });
    for (const name of new Set((said ?? "").split("\n").flatMap(neighbourIn))) {
      const place = path.join(path.dirname(repository), name);
      if (!existsSync(place) || isOwn(realOrResolved(place))) continue;
      await symlink(place, path.join(copies, name), "junction").catch(() => {});
      searched.add(place);
    }
  }
}

/** Files that say what a project needs. Others also name folders to which they write. */
const LISTS = [
  ...["package.json", "tsconfig*.json", "jsconfig.json", "composer.json", "go.mod", "Cargo.toml"],
  ...["Gemfile", "*.gemspec", "pyproject.toml", "requirements*.txt", "Pipfile", "CMakeLists.txt"],
  ...["pom.xml", "settings.gradle*", "*.csproj", "*.sln", "*.props", "pubspec.yaml", "mix.exs"],
  ...["Package.swift", "pnpm-workspace.yaml", "stack.yaml", "cabal.project", "deps.edn"],
];
const WAYS_UP = [
  ...["grep", "-I", "-i", "-E", "-z", "--only-matching"],
  ...["--no-line-number", "--no-column", "--no-color"],
  // With the name of a setting that leads to output or to installed packages, and else with one character.
  // Those of .NET have backslashes on all systems.
  '((out(put_?)?(dir|file|path)|-dir")[^.,]*|.)?(\\.\\.[\\/])+[^][\\/"\'`:;,()<>{}[:space:]]+',
  ...["--", ...LISTS.map((name) => `:(glob)**/${name}`)],
];
const SEARCH_LIMIT_MS = 5000;

/** The name of a file, and a way that leads from it to somewhere above. */
function neighbourIn(found: string): string[] {
  const [file = "", said = ""] = found.split("\0");
  // Through a link, the copy would replace what the operator has built or installed there. Commands of
  // `package.json` and `composer.json` would do it too.
  if (/^(?:out|-dir)/i.test(said)) return [];
  if (file.endsWith(".json") && /^[ =]/.test(said)) return [];
  const [, ...ways] = said.split(/\.\.[\\/]/);
  return ways.length === file.split("/").length ? [ways.at(-1) ?? ""] : [];
}
