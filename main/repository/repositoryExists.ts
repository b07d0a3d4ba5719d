import { stat } from "node:fs/promises";
import path from "node:path";

/** Whether a text names an existing folder by its absolute path. */
export async function repositoryExists(folder: unknown): Promise<boolean> {
  const given = typeof folder === "string" ? folder.trim() : "";
  if (!path.isAbsolute(given)) return false;
  return await stat(given).then(
    (status) => status.isDirectory(),
    () => false,
  );
}
