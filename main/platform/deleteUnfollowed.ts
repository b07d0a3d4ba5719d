import { lstatSync, unlinkSync } from "node:fs";
import path from "node:path";
import { isMissing } from "./heldFiles.js";

/**
 * Deletes a file in a folder that others can replace by a link at any moment. Nothing is deleted where
 * such a link leads. False if the file may still be there.
 */
export function deleteUnfollowed(file: string): boolean {
  const folder = path.dirname(file);
  const goBack = wayBack();
  try {
    // From here on, "." is one folder, whatever gets its name.
    process.chdir(folder);
    if (identityOf(".") !== identityOf(folder)) return false;
    unlinkSync(path.basename(file));
    return true;
  } catch (error) {
    return isMissing(error);
  } finally {
    goBack();
  }
}

/** The folder in which the application was started may be deleted or closed to it by now. */
function wayBack(): () => void {
  try {
    const before = process.cwd();
    process.chdir(before);
    return () => process.chdir(before);
  } catch {
    return () => process.chdir(path.parse(process.execPath).root);
  }
}

function identityOf(folder: string): string {
  const { dev, ino } = lstatSync(folder, { bigint: true });
  return `${dev}:${ino}`;
}
