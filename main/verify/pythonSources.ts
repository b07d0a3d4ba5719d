import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { isPathInside, realPathOfExistingPart } from "../platform/paths.js";
import { runProgram } from "../platform/processes.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { checkEnv } from "./checkLaunch.js";
import { findCheckProgram } from "./checkProgram.js";
import type { VerifyCheck } from "./verifyConfig.js";

/**
 * Whose files Python tests import. A package that was installed with `pip install -e` lies in the
 * operator's own folder, and the tests of a copy would then judge that one.
 */

interface PythonSources {
  /** Relative to the top of the repository: `src` or empty. */
  folder: string;
  /** The names of the packages. */
  packages: string[];
}

/** The packages that a repository itself contains. Null when there are none. */
export async function ownPythonSources(top: string): Promise<PythonSources | null> {
  for (const folder of ["src", ""]) {
    const names = await readdir(path.join(top, folder)).catch((): string[] => []);
    const packages = names.filter(
      (name) => !/^tests?$/.test(name) && existsSync(path.join(top, folder, name, "__init__.py")),
    );
    if (packages.length > 0) return { folder, packages };
  }
  return null;
}

/**
 * Prints where Python would import a package from, without importing it. `pytest` by itself, unlike
 * `python -m pytest`, doesn't look in the current folder.
 */
const LOOK_UP = `import sys
if sys.argv[2] == "pytest": sys.path.pop(0)
import importlib.util
found = importlib.util.find_spec(sys.argv[1])
print(found.origin or "" if found else "")`;
const LOOK_UP_MS = 20_000;

/** Where a project can say itself what its tests import. */
const SETTINGS = ["pyproject.toml", "pytest.ini", "tox.ini", "setup.cfg", "tests/conftest.py"];
const OWN_PATH = /^\s*pythonpath\s*=|\bsys\.path(?:\.\w+\(|\[|\s*=)/m;

/**
 * Says that a check with pytest imported the project's package from outside the copy. Null when it
 * didn't, or when that can't be told.
 */
export async function importedElsewhereNote(
  copy: string,
  { name, command, env }: VerifyCheck,
): Promise<string | null> {
  const python = pythonOf(command);
  const sources = python && (await ownPythonSources(copy));
  const [imported] = sources?.packages ?? [];
  if (!sources || imported === undefined) return null;
  for (const file of SETTINGS) {
    const text = await readRegularFile(path.join(copy, file), "utf8").catch(() => "");
    if (OWN_PATH.test(text)) return null;
  }
  const environment = checkEnv(env);
  const program = findCheckProgram(python.program, copy, { env: environment });
  if (program.kind !== "found") return null;
  const looksHere =
    python.isModule || LOOKED_BESIDE.some((file) => existsSync(path.join(copy, file)));
  const { end, stdout } = await runProgram(
    program.path,
    [...python.options, "-c", LOOK_UP, imported, looksHere ? "" : "pytest"],
    { folder: copy, environment, timeLimitMs: LOOK_UP_MS },
  );
  const origin = stdout.text.trim();
  if (end.kind !== "exited" || end.code !== 0 || !path.isAbsolute(origin)) return null;
  const folder = path.dirname(realPathOfExistingPart(origin));
  if (isPathInside(folder, realPathOfExistingPart(copy))) return null;
  return `${name} imported ${imported} from ${folder} and not from the copy, so it didn’t see this work — give the check PYTHONPATH "${sources.folder || "."}" in .corvane/verify.json`;
}

/**
 * Pytest looks in the folder of the topmost conftest.py, and in the one that holds the tests if they
 * are a package themselves.
 */
const LOOKED_BESIDE = ["conftest.py", "tests/__init__.py", "test/__init__.py"];

interface Python {
  program: string;
  options: readonly string[];
  /** Pytest is started as a module of Python. */
  isModule: boolean;
}

/** The Python with which a check runs pytest. Null for any other check. */
function pythonOf([program, ...rest]: VerifyCheck["command"]): Python | null {
  const name = program.replace(/^.*[\\/]/, "").replace(/\.exe$/i, "");
  if (name === "pytest") return { program: "python3", options: [], isModule: false };
  const module = rest.indexOf("-m");
  const isPytest =
    /^(?:python[\d.]*|py)$/.test(name) && module >= 0 && rest[module + 1] === "pytest";
  return isPytest ? { program, options: rest.slice(0, module), isModule: true } : null;
}
