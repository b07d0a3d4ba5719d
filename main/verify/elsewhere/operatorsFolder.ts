import { realOrResolved } from "../../platform/paths.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { linkedInstallationProblem, linkedPackageProblem } from "../checkTexts.js";
import { checkInputKind } from "../inputs/checkInputKeys.js";
import { packageInstallOf } from "../missing/packageInstall.js";
import type { VerifyCheck } from "../verifyConfig.js";
import { buildProblem } from "./cmakeBuild.js";
import { linkedInstallations, linkedPackage, linkedVendor } from "./linkedPackages.js";

/**
 * Why a check wouldn't judge the copy but sources elsewhere, such as the operator's own, or nothing at
 * all, with what helps. Null if it would.
 */
export async function elsewhereProblem(folder: string, check: VerifyCheck): Promise<string | null> {
  const { name, command } = check;
  const copy = realOrResolved(folder);
  const kind = checkInputKind(command[0]);
  if (OTHER_KINDS.has(kind) || command.some((word) => PYTHON_TESTS.test(word))) return null;
  if (kind === "node" && INSTALLING.includes(command[1] ?? "install")) {
    const links = await linkedInstallations(copy);
    if (links.length > 0) return linkedInstallationProblem(name, links, copy);
  }
  const problem = await buildProblem(copy, check);
  if (problem !== null) return problem;
  const own = await repositoryOfCopy(copy);
  if (own === null) return null;
  const repository = realOrResolved(own);
  const linked = await linkedPackage(copy, repository);
  if (linked) {
    return linkedPackageProblem(name, linked, copy, (await packageInstallOf(copy)).command);
  }
  const vendor = await linkedVendor(copy, repository);
  if (vendor === null) return null;
  const { from, folder: part } = vendor;
  const links = { name: "vendor", from, links: ["vendor"] };
  return linkedPackageProblem(name, links, part, "composer install");
}

/** With these words, package managers first delete what is installed. */
const INSTALLING = ["ci", "clean-install", "install", "i"];

/** Programs that don't read such packages. Others, such as `make`, may start one that does. */
const OTHER_KINDS: ReadonlySet<ReturnType<typeof checkInputKind>> = new Set(["uv", "go", "rust"]);
const PYTHON_TESTS = /^(?:.*[\\/])?(?:pytest|unittest|coverage)(?:\.exe)?$/;
