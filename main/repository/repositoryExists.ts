import { stat } from "node:fs/promises";
import path from "node:path";

/** Whether the text is the absolute path of an existing folder. */
export async function repositoryExists(folder: unknown): Promise<boolean> {
  const given = typeof folder === "string" ? folder.trim() : "";
  if (!path.isAbsolute(given)) return false;
  return await stat(given).then(
    (status) => status.isDirectory(),
    () => false,
  );
}
