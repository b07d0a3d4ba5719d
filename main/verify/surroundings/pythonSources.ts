import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { namesIn } from "../../repository/git/lists.js";
import { askGit } from "../../repository/git/runner.js";

interface PythonSources {
  /** Relative to the top of the project: `src` or empty. */
  folder: string;
  /** The names of the packages. */
  packages: string[];
}

/** The packages that a Python project itself contains. Null when there are none. */
async function ownPythonSources(top: string): Promise<PythonSources | null> {
  for (const folder of ["src", ""]) {
    const names = await readdir(path.join(top, folder)).catch((): string[] => []);
    const packages = names.filter(
      (name) => !/^tests?$/.test(name) && existsSync(path.join(top, folder, name, "__init__.py")),
    );
    if (packages.length > 0) return { folder, packages };
  }
  return null;
}

export const PROJECT_FILES = ["pyproject.toml", "setup.py", "setup.cfg"];
/** Projects in such folders aren't what the repository's own tests import. */
const ASIDE = /(?:^|\/)(?:tests?|fixtures?|examples?|docs?|vendor)\//;

/**
 * Where tests find the packages of a repository, which can contain several projects. Python looks at
 * the top by itself.
 */
export async function pythonPathOf(top: string): Promise<string[]> {
  const list = ["ls-files", "-z", "--cached", "--others", "--exclude-standard", "--"];
  const files = await askGit(top, [...list, ...PROJECT_FILES.map((name) => `:(glob)**/${name}`)]);
  const names = files.ok ? namesIn(files.value).filter((name) => !ASIDE.test(name)) : [];
  const projects = new Set([".", ...names.map((name) => path.posix.dirname(name))]);
  const folders: string[] = [];
  const known = new Set<string>();
  for (const project of [...projects].sort()) {
    const sources = await ownPythonSources(path.join(top, project));
    // Of two packages with the same name, Python could find only the first.
    if (!sources || sources.packages.some((name) => known.has(name))) continue;
    for (const name of sources.packages) known.add(name);
    const folder = path.posix.join(project, sources.folder);
    if (folder !== ".") folders.push(folder);
  }
  return folders;
}
