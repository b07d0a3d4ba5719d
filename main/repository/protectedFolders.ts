import path from "node:path";
import type { ProtectedAs } from "../../common/repository/repository.js";
import { isPathInside } from "../platform/paths.js";
import { comparablePath } from "./repositoryInspect.js";

/**
 * Folders that contain much more than one project. A first commit there would include everything
 * below them.
 */

/** The standard folders in the home folder, and the OneDrive folders that the environment names. */
export function defaultWellKnownFolders(
  homeDir: string,
  environment: NodeJS.ProcessEnv = process.env,
): string[] {
  const standard =
    homeDir === ""
      ? []
      : ["Desktop", "Documents", "Downloads"].map((name) => path.join(homeDir, name));
  const drives = ["OneDrive", "OneDriveCommercial", "OneDriveConsumer"]
    .map((name) => environment[name]?.trim() ?? "")
    .filter((folder) => path.isAbsolute(folder));
  return [...standard, ...drives];
}

/** Null when the folder can hold a project. Undefined when a drive didn't answer in time. */
export async function protectedFolder(
  top: string,
  homeDir: string,
  wellKnownFolders: readonly string[],
): Promise<ProtectedAs | null | undefined> {
  const own = await comparablePath(top);
  const root = await comparablePath(path.parse(path.resolve(top)).root);
  if (own === undefined || root === undefined) return undefined;
  if (own === root) return "drive";
  const guarded = [
    { folder: homeDir, as: "home" as const },
    ...wellKnownFolders.map((folder) => ({ folder, as: "standard" as const })),
  ];
  for (const { folder, as } of guarded) {
    if (folder === "") continue;
    const other = await comparablePath(folder);
    if (other === undefined) return undefined;
    if (other === own) return as;
    if (isPathInside(other, own)) return "contains";
  }
  return null;
}
