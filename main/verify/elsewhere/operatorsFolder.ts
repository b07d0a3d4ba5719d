import { homedir } from "node:os";
import path from "node:path";
import { literally } from "../../../common/lib/literally.js";
import { realOrResolved } from "../../platform/paths.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { tryGit } from "../../repository/git/runner.js";
import {
  linkedInstallationProblem,
  linkedPackageProblem,
  ownFolderProblem,
} from "../checkTexts.js";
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
  const own = await repositoryOfCopy(copy);
  if (own !== null && (await namesPlaceIn(realOrResolved(own), command))) {
    return ownFolderProblem(name, own);
  }
  const kind = checkInputKind(command[0]);
  if (OTHER_KINDS.has(kind) || command.some((word) => PYTHON_TESTS.test(word))) return null;
  if (kind === "node" && INSTALLING.includes(command[1] ?? "install")) {
    const links = await linkedInstallations(copy);
    if (links.length > 0) return linkedInstallationProblem(name, links, copy);
  }
  const problem = await buildProblem(copy, check);
  if (problem !== null) return problem;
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

/** Whether a command names a place in a repository by its full path, as with `cd ~/shop`. */
async function namesPlaceIn(repository: string, command: readonly string[]): Promise<boolean> {
  const isWindows = path.sep === "\\";
  const spelled = (text: string) => text.replaceAll("\\", isWindows ? "/" : "");
  const home = realOrResolved(homedir());
  const homes = new RegExp(`~(?=[\\\\/])|\\$\\{?HOME\\}?|${literally(homedir())}`, "g");
  const said = command.map((word) => word.replace(/["']/g, "").replace(homes, () => home));
  // Also behind an option, as in `-C/home/ana/shop`.
  const place = new RegExp(
    `(?<=^|[\\s=:,;&|<>(]|(?:^|\\s)-\\w)${literally(spelled(repository))}(?![^/\\s:,;&|<>)])([^\\s:,;&|<>)]*)`,
    isWindows ? "gim" : "gm",
  );
  const names = [...spelled(said.join("\n")).matchAll(place)].map(([, name]) => `.${name}`);
  if (names.length === 0) return false;
  // The copy lacks what git doesn't have, such as data beside a `.gitkeep`, or `.env` beside a template.
  const list = ["ls-files", "--", ...names, ":(exclude,glob)**/.git*", ":(exclude,glob)**/.env*"];
  return (await tryGit(repository, list)) !== "";
}
