import path from "node:path";
import { isJsonObject, type JsonObject, membersOf, parseJson } from "../../common/lib/json.js";
import type { PackageManager } from "../../common/verify/sourceScan.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { existingOf } from "./existingOf.js";

const LOCK_FILES: readonly [file: string, manager: PackageManager][] = [
  ["pnpm-lock.yaml", "pnpm"],
  ["yarn.lock", "yarn"],
  ["bun.lockb", "bun"],
  ["bun.lock", "bun"],
  ["package-lock.json", "npm"],
];

/** What a folder's package file and lock file say. */
export interface SourcePackage {
  packageJson: JsonObject;
  packageManager: PackageManager;
  scripts: JsonObject;
}

export async function readPackage(root: string): Promise<SourcePackage> {
  const [packageJson, packageManager] = await Promise.all([
    readPackageJson(root),
    detectPackageManager(root),
  ]);
  const { scripts } = packageJson;
  return { packageJson, packageManager, scripts: isJsonObject(scripts) ? scripts : {} };
}

/** The program that installs the packages and runs the scripts. */
export function packageProgram({
  packageManager,
}: SourcePackage): Exclude<PackageManager, "unknown"> {
  return packageManager === "unknown" ? "npm" : packageManager;
}

/** The names of the packages without which nobody can work on the project. */
export function listedPackages({ dependencies, devDependencies }: JsonObject): string[] {
  return [dependencies, devDependencies].flatMap((listed) => Object.keys(membersOf(listed)));
}

export async function readPackageJson(root: string): Promise<JsonObject> {
  const text = await readRegularFile(path.join(root, "package.json"), "utf8").catch(() => "");
  const value = parseJson(text);
  return isJsonObject(value) ? value : {};
}

/** Judged by the lock file at the top of the folder. */
async function detectPackageManager(root: string): Promise<PackageManager> {
  const present = await existingOf(
    root,
    LOCK_FILES.map(([file]) => file),
  );
  return LOCK_FILES.find(([file]) => present.has(file))?.[1] ?? "unknown";
}
