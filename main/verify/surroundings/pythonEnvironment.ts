import { existsSync } from "node:fs";
import { cp, mkdir, mkdtemp, readdir, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { isEnvironmentPart } from "../../copies/madeByTools.js";
import { pathValue } from "../../platform/findProgram.js";
import { realOrResolved } from "../../platform/paths.js";
import { readRegularFileUpTo } from "../../platform/regularFiles.js";
import { tryGit } from "../../repository/git/runner.js";

/**
 * The virtual environment that the operator has for a repository. What he installed there is used in
 * copies too, but what `pip` installs in a copy stays in it.
 */

/** Python loads the file in this folder whenever it starts. The build puts it beside this module. */
export const PYTHON_START = path.join(path.dirname(fileURLToPath(import.meta.url)), "python");

/** What that file reads. */
export const leadingVariables = (repository: string, copy: string) => ({
  CORVANE_COPY: realOrResolved(copy),
  CORVANE_REPOSITORY: realOrResolved(repository),
});

const NAMES = [".venv", "venv", "env"];
const SETTINGS = "pyvenv.cfg";
const PROGRAMS = process.platform === "win32" ? "Scripts" : "bin";

/**
 * With these, a tool makes an environment in the copy that has exactly what the project declares. All
 * but uv use an active one instead.
 */
const LOCKS = ["uv.lock", "poetry.lock", "pdm.lock", "Pipfile.lock"];
const LOCKS_BESIDE_ACTIVE = ["uv.lock"];

/** Makes its counterpart in the copy, and returns variables that lead to one of them, if he uses it. */
export async function bringEnvironment(
  repository: string,
  copy: string,
  inherited: NodeJS.ProcessEnv,
): Promise<Record<string, string>> {
  const active = inherited.VIRTUAL_ENV;
  if (active && realOrResolved(path.dirname(active)) !== repository) return {};
  const own = active || (await environmentOf(repository));
  if (!own) return {};
  const place = path.join(copy, path.basename(own));
  const locks = active ? LOCKS_BESIDE_ACTIVE : LOCKS;
  if (!hasOneOf(locks, repository)) await makeCounterpart(own, place, repository, copy);
  if (active) return existsSync(place) ? { VIRTUAL_ENV: place } : {};
  const others = pathValue(inherited);
  return { PATH: [path.join(own, PROGRAMS), ...(others ? [others] : [])].join(path.delimiter) };
}

/**
 * Brings those that he has in the folders at the top, for checks that name their programs by path. This is
 * for a copy in which no agent has worked yet: a command that one left running could put a link in the place
 * of such a folder.
 */
export async function bringEnvironmentsOfParts(repository: string, copy: string): Promise<void> {
  const entries = await readdir(copy, { withFileTypes: true }).catch(() => []);
  const parts = entries.map(async (entry) => {
    const part = path.join(repository, entry.name);
    // Git fetches a submodule only into an empty folder.
    if (!entry.isDirectory() || existsSync(path.join(part, ".git"))) return;
    const own = await environmentOf(part);
    if (own === null || hasOneOf(LOCKS, part)) return;
    const place = path.join(copy, entry.name, path.basename(own));
    await makeCounterpart(own, place, repository, copy);
  });
  await Promise.all(parts);
}

const hasOneOf = (names: readonly string[], folder: string) =>
  names.some((name) => existsSync(path.join(folder, name)));

async function environmentOf(folder: string): Promise<string | null> {
  for (const name of NAMES) {
    const place = path.join(folder, name);
    if (!existsSync(path.join(place, SETTINGS))) continue;
    // One that git tracks came with the repository, and could bring its own `git` or agent's program.
    const tracked = await tryGit(folder, ["ls-files", "--", `:(icase)${name}`]);
    if (tracked === "") return place;
  }
  return null;
}

/**
 * Makes an environment at the same place in the copy, since scripts name its programs by their path,
 * and installers need a place. It has no packages of its own, but finds those of the operator.
 */
async function makeCounterpart(
  own: string,
  place: string,
  repository: string,
  copy: string,
): Promise<void> {
  // The agent's own, or one that was made before.
  if (existsSync(place)) return;
  // Beside the copy, where no agent writes. Nobody finds it there before it is whole.
  const above = await mkdtemp(path.join(path.dirname(copy), "new-")).catch(() => null);
  if (above === null) return;
  const made = path.join(above, path.basename(place));
  try {
    // It may be a link to another place.
    for (const site of await copyWithoutPackages(realOrResolved(own), made)) {
      await mkdir(path.join(made, site));
      const folder = inPython(path.join(own, site));
      const line = `import os, site, sys; ${folder} in sys.path or site.addsitedir(${folder})\n`;
      // Python reads these files in the order of their names, and what is installed here comes first.
      const file = path.join(made, site, "zz-operators-packages.pth");
      await writeFile(file, line + lineLeadingTo(repository, copy));
    }
    await nameInScripts(path.join(made, PROGRAMS), own, place);
    await writeFile(path.join(made, ".gitignore"), "*\n");
    await rename(made, place);
  } catch {
    // Another program that starts there may have been faster.
  } finally {
    await rm(above, { recursive: true, force: true }).catch(() => {});
  }
}

/** Whoever starts the copy's Python by hand, without our variables, is to try the copy too. */
function lineLeadingTo(repository: string, copy: string): string {
  const variables = Object.entries(leadingVariables(repository, copy)).map(
    ([name, value]) => `${name}=${inPython(value)}`,
  );
  // Installers read this line again, when it is too late for a start file.
  const start = `"sitecustomize" in sys.modules or sys.path.insert(0, ${inPython(PYTHON_START)})`;
  return `import os, sys; os.environ.update(${variables.join(", ")}); ${start}\n`;
}

/** A path in ASCII, because Python reads these lines in the system's encoding. */
function inPython(file: string): string {
  const bytes = Buffer.from(file)
    .toString("latin1")
    .replace(/["\\]|[^ -~]/g, (byte) => `\\x${byte.charCodeAt(0).toString(16).padStart(2, "0")}`);
  return `getattr(os, "fsdecode", str)(b"${bytes}")`;
}

/** Returns the folders for packages, relative to the environment. */
async function copyWithoutPackages(own: string, place: string): Promise<string[]> {
  const sites: string[] = [];
  const filter = (file: string) => {
    const name = path.relative(own, file);
    const isSite = path.basename(name) === "site-packages";
    if (isSite) sites.push(name);
    return name === "" || (!isSite && isEnvironmentPart(name.replaceAll(path.sep, "/")));
  };
  await cp(own, place, { recursive: true, verbatimSymlinks: true, filter });
  return sites;
}

const SCRIPT_BYTES = 1024 * 1024;

/** Scripts name their Python by its full path, and `activate` names the environment. */
async function nameInScripts(programs: string, own: string, place: string): Promise<void> {
  // As single bytes, since a script can have any encoding.
  const [from = "", to = ""] = [own, place].map((name) => Buffer.from(name).toString("latin1"));
  for (const entry of await readdir(programs, { withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = path.join(programs, entry.name);
    // Larger files are compiled programs.
    const text = (await readRegularFileUpTo(file, SCRIPT_BYTES).catch(() => "")).toString("latin1");
    if (text.includes("\0") || !text.includes(from)) continue;
    await writeFile(file, text.split(from).join(to), "latin1");
  }
}
