import path from "node:path";
import { isPathInside, realOrResolved } from "../platform/paths.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { checkInputKind } from "./checkInputKeys.js";
import {
  type ElsewhereImport,
  importedElsewhereNote,
  importProblem,
  linkedInstallationProblem,
  linkedPackageProblem,
  maybeImportedNote,
} from "./checkTexts.js";
import { linkedInstallations, linkedPackage } from "./linkedPackages.js";
import { installCommandOf } from "./missingTools.js";
import { importsOf, type Python, pythonBehind, pythonOf } from "./pythonImports.js";
import type { VerifyCheck } from "./verifyConfig.js";

/**
 * Would this check read the operator's own folder? It would then judge his files and not the
 * agent's work, which lies in the copy.
 */

interface ReadElsewhere {
  /** Why the check can't judge the copy, with what helps. Null if it can. */
  problem: string | null;
  /** What the operator should know if the check passes. */
  note: string | null;
}

const NOTHING: ReadElsewhere = { problem: null, note: null };

export async function readsElsewhere(copy: string, check: VerifyCheck): Promise<ReadElsewhere> {
  const { name, command } = check;
  const place = realOrResolved(copy);
  const repository = realOrResolved(await repositoryOfCopy(place));
  const python = pythonOf(command);
  if (python) {
    const found = await importedElsewhere(place, repository, python, check);
    if (!found) return NOTHING;
    return isSourceIn(found.from, repository)
      ? { ...NOTHING, problem: importProblem(name, found) }
      : { ...NOTHING, note: importedElsewhereNote(name, found) };
  }
  const kind = checkInputKind(command[0]);
  if (OTHER_KINDS.has(kind)) return NOTHING;
  if (kind === "node" && INSTALLING.includes(command[1] ?? "install")) {
    const links = await linkedInstallations(place);
    if (links.length > 0) {
      return { ...NOTHING, problem: linkedInstallationProblem(name, links, place) };
    }
  }
  const linked = await linkedPackage(place, repository);
  if (linked) {
    const install = await installCommandOf(place);
    return { ...NOTHING, problem: linkedPackageProblem(name, linked, place, install) };
  }
  const behind = pythonBehind(command, place);
  const found = behind && (await importedElsewhere(place, repository, behind, check));
  return found ? { ...NOTHING, note: maybeImportedNote(name, found) } : NOTHING;
}

/**
 * A package that a check imports from outside the copy, the operator's folder first, and the value
 * of `PYTHONPATH` with which it imports all of them from the copy.
 */
async function importedElsewhere(
  copy: string,
  repository: string,
  python: Python,
  { env }: VerifyCheck,
): Promise<ElsewhereImport | null> {
  const imports = await importsOf(copy, repository, python, env);
  const elsewhere = imports.filter(({ from }) => !isPathInside(from, copy));
  const [first] = elsewhere;
  if (!first) return null;
  const found = elsewhere.find(({ from }) => isSourceIn(from, repository)) ?? first;
  const sources = elsewhere.map(({ source }) => source.replaceAll("\\", "/"));
  const before = (env?.PYTHONPATH ?? "").split(path.delimiter).filter(Boolean);
  return { ...found, pythonPath: [...new Set([...sources, ...before])].join(path.delimiter) };
}

/** A virtual environment in the operator's folder holds what was installed, and not his sources. */
function isSourceIn(folder: string, repository: string): boolean {
  return isPathInside(folder, repository) && !/[\\/](?:site|dist)-packages(?:[\\/]|$)/.test(folder);
}

/** With these words, package managers first delete what is installed. */
const INSTALLING = ["ci", "clean-install", "install", "i"];

/** Programs that don't read packages of Node.js. Others, such as `make`, may start one that does. */
const OTHER_KINDS: ReadonlySet<ReturnType<typeof checkInputKind>> = new Set(["uv", "go", "rust"]);
