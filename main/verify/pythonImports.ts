import { existsSync } from "node:fs";
import path from "node:path";
import { realPathOfExistingPart } from "../platform/paths.js";
import { runProgram } from "../platform/processes.js";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";
import { checkEnv } from "./checkLaunch.js";
import { findCheckProgram } from "./checkProgram.js";
import { ownPythonSources, PROJECT_FILES } from "./pythonSources.js";
import type { VerifyCheck } from "./verifyConfig.js";

/** A package of a copy, and where a check would really import it from. */
interface PythonImport {
  name: string;
  /** Where it lies in the copy, as Python's path would name it. */
  source: string;
  /** The folder from which it is imported, without links. */
  from: string;
}

/**
 * Prints where Python would import packages from, without importing them: the one that is named, and
 * all that are installed from a folder of the operator's repository (`pip install -e`). `pytest` by
 * itself, unlike `python -m pytest`, doesn't look in the current folder.
 */
const LOOK_UP = `
import os, sys
copy, own, source, name, looks_here = sys.argv[1:6]
if not looks_here and sys.path[0] == "": sys.path.pop(0)
# The project can have modules that are called like Python's own.
places, sys.path = sys.path, [os.path.dirname(os.__file__), *sys.path]
import importlib.util, json, sysconfig
from importlib import metadata
from urllib.parse import urlparse
from urllib.request import url2pathname
sys.path = places
sys.stdout.reconfigure(encoding="utf8")

def installed():
    yield from (place for place in places if place and place not in sysconfig.get_paths().values())
    for package in metadata.distributions():
        origin = json.loads(package.read_text("direct_url.json") or "{}")
        if origin.get("dir_info", {}).get("editable"):
            place = url2pathname(urlparse(origin["url"]).path)
            yield from (place, os.path.join(place, "src"))

def packages(folder, outer=""):
    for entry in os.scandir(folder):
        name, end = os.path.splitext(entry.name)
        if not name.isidentifier() or name in ("test", "tests", "setup", "conftest"): continue
        if end == ".py" and not outer or os.path.exists(os.path.join(entry.path, "__init__.py")):
            yield outer + name
        elif not end and not outer and entry.is_dir():
            yield from packages(entry.path, name + ".")

wanted = {(source, name)} if name else set()
for place in installed():
    try:
        part = os.path.relpath(os.path.realpath(place), own)
        if part.split(os.sep)[0] != os.pardir:
            wanted.update((part, name) for name in packages(os.path.join(copy, part)))
    except (OSError, ValueError): pass
for source, name in sorted(wanted):
    try: found = importlib.util.find_spec(name)
    except Exception: continue
    if found and found.origin: print(source, name, found.origin, sep="\\0", end="\\0\\n")
`;
const LOOK_UP_MS = 20_000;

/** Where a project can say itself what its tests import. */
const SETTINGS = ["pyproject.toml", "pytest.ini", "tox.ini", "setup.cfg", "tests/conftest.py"];
const OWN_PATH = /^\s*pythonpath\s*=|\bsys\.path(?:\.\w+\(|\[|\s*=)/m;

/** The packages of a copy that a check would import with this Python. Empty if that can't be told. */
export async function importsOf(
  copy: string,
  repository: string,
  python: Python,
  env: VerifyCheck["env"],
): Promise<PythonImport[]> {
  for (const file of SETTINGS) {
    const text = await readRegularFile(path.join(copy, file), "utf8").catch(() => "");
    if (OWN_PATH.test(text)) return [];
  }
  const environment = checkEnv(env);
  const lookUp = (name: string) => findCheckProgram(name, copy, { env: environment });
  const script = python.isPytest ? lookUp(python.program) : null;
  const interpreter = script?.kind === "found" ? await interpreterOf(script.path) : "python3";
  const program = lookUp(python.isPytest ? interpreter : python.program);
  if (program.kind !== "found") return [];
  const looksHere =
    !python.isPytest || LOOKED_BESIDE.some((file) => existsSync(path.join(copy, file)));
  const sources = await ownPythonSources(copy);
  const asked = [copy, repository, sources?.folder || ".", sources?.packages[0] ?? ""];
  const { end, stdout } = await runProgram(
    program.path,
    [...python.options, "-c", LOOK_UP, ...asked, looksHere ? "yes" : ""],
    { folder: copy, environment, timeLimitMs: LOOK_UP_MS },
  );
  if (end.kind !== "exited" || end.code !== 0) return [];
  return stdout.text.split("\0\n").flatMap((line) => {
    const [source = "", name = "", origin = ""] = line.split("\0");
    // Python names parts of itself without a path.
    if (!path.isAbsolute(origin)) return [];
    return { name, source, from: path.dirname(realPathOfExistingPart(origin)) };
  });
}

/** The Python that a script such as `pytest` runs with: its first line names it, or it lies beside. */
async function interpreterOf(script: string): Promise<string> {
  const start = (await readRegularFileUpTo(script, SCRIPT_BYTES).catch(() => "")).toString();
  const [, named] = /^#! *(\/\S*python[\d.]*)\s/.exec(start) ?? [];
  const beside = ["python3", "python.exe"].map((name) => path.join(path.dirname(script), name));
  return named ?? beside.find((file) => existsSync(file)) ?? "python3";
}

const SCRIPT_BYTES = 1024 * 1024;

/**
 * Pytest looks in the folder of the topmost conftest.py, and in the one that holds the tests if they
 * are a package themselves.
 */
const LOOKED_BESIDE = ["conftest.py", "tests/__init__.py", "test/__init__.py"];

export interface Python {
  program: string;
  options: readonly string[];
  /** The program is pytest itself, which knows its Python. */
  isPytest?: boolean;
}

/** The Python with which a check runs its tests. Null for any other check. */
export function pythonOf([program, ...rest]: VerifyCheck["command"]): Python | null {
  const name = programName(program);
  if (name === "pytest") return { program, options: [], isPytest: true };
  const module = rest.indexOf("-m");
  const isTest = PYTHON.test(name) && module >= 0 && TEST_MODULES.includes(rest[module + 1] ?? "");
  return isTest ? { program, options: rest.slice(0, module) } : null;
}

const PYTHON = /^(?:python[\d.]*|py)$/;
const TEST_MODULES = ["pytest", "unittest", "coverage"];

/** The Python that a check may run its tests with, although its command doesn't say so. */
export function pythonBehind(
  [program, ...rest]: VerifyCheck["command"],
  copy: string,
): Python | null {
  if (!PROJECT_FILES.some((file) => existsSync(path.join(copy, file)))) return null;
  const name = programName(program);
  if (PYTHON.test(name)) {
    return rest.some((word) => word.endsWith(".py")) ? { program, options: [] } : null;
  }
  const mayRunTests = program.includes("/") || RUNNERS.includes(name);
  return mayRunTests ? { program: "python3", options: [] } : null;
}

/** Within a virtual environment, the last three use that one. */
const RUNNERS = ["make", "just", "task", "sh", "bash", "poetry", "pdm", "pipenv"];

function programName(program: string): string {
  return program.replace(/^.*[\\/]/, "").replace(/\.exe$/i, "");
}
