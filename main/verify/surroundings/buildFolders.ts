import { homedir } from "node:os";
import path from "node:path";
import { selfAndAncestors } from "../../platform/folderOverlap.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { foldersWith } from "../../repository/git/foldersWith.js";

/**
 * Some tools keep what they have built in one place for several folders of a project. A check would then
 * test what the operator has built, and he would run what an agent wrote. With these variables, they keep
 * it in the copy.
 */
export async function buildFolders(
  copy: string,
  inherited: NodeJS.ProcessEnv,
): Promise<Record<string, string>> {
  return {
    // Both are seen from the top of the tool's own project, and ignored by git in every project.
    TURBO_CACHE_DIR: ".turbo/cache",
    NX_CACHE_DIRECTORY: "node_modules/.cache/nx",
    ...((await sharesCargoFolder(copy, inherited)) && (await cargoFolder(copy))),
  };
}

/** Without such a setting, Cargo finds the right folder by itself, also for a project inside another. */
async function sharesCargoFolder(copy: string, inherited: NodeJS.ProcessEnv): Promise<boolean> {
  if (Object.keys(inherited).some((name) => CARGO_VARIABLE.test(name))) return true;
  if (await namesFolder(path.join(copy, ".cargo"))) return false;
  const above = selfAndAncestors(path.dirname(copy)).map((folder) => path.join(folder, ".cargo"));
  const settings = [inherited.CARGO_HOME || path.join(homedir(), ".cargo"), ...above];
  return (await Promise.all(settings.map(namesFolder))).includes(true);
}

const CARGO_VARIABLE = /^CARGO_(?:BUILD_)?(?:TARGET|BUILD)_DIR$/;
const CARGO_SETTING = /^[^#\n]*\b(?:target|build)-dir\s*=/m;

async function namesFolder(settings: string): Promise<boolean> {
  const files = ["config", "config.toml"].map((name) => path.join(settings, name));
  const texts = files.map((file) => readRegularFile(file, "utf8").catch(() => ""));
  return CARGO_SETTING.test((await Promise.all(texts)).join("\n"));
}

/** Beside the outermost project, since git ignores it there. */
async function cargoFolder(copy: string): Promise<Record<string, string>> {
  const parts = await foldersWith(copy, "Cargo.toml");
  const [outermost = "."] = parts.sort((a, b) => a.length - b.length);
  const folder = path.join(copy, outermost, "target");
  return { CARGO_TARGET_DIR: folder, CARGO_BUILD_BUILD_DIR: folder };
}
