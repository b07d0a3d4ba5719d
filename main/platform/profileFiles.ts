import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, parseJson, prettyJson } from "../../common/lib/json.js";
import { retryWhileHeld } from "./heldFiles.js";
import { readRegularFile } from "./regularFiles.js";
import { writeFileAtomic } from "./wholeFiles.js";

/**
 * What the console has learned about the operator's own work, each subject in a JSON file of his data
 * folder. Nothing that he does may fail because such a file can't be read or written.
 */

/** Another program can hold the file, but an agent's tool that may not read it mustn't wait long. */
const PATIENCE = { pauseMs: 20, budgetMs: 200 };

/** Undefined if it is missing or damaged. */
export async function readProfileFile(file: string): Promise<JsonObject | undefined> {
  const read = () => readRegularFile(file, "utf8");
  const content = parseJson(await retryWhileHeld(read, PATIENCE).catch(() => ""));
  return isJsonObject(content) ? content : undefined;
}

/** What can't be written holds until the console quits. */
export async function writeProfileFile(file: string, content: object): Promise<void> {
  await writeFileAtomic(file, prettyJson({ version: 1, ...content })).catch((error) => {
    console.warn(`[profile] ${file} wasn't written: ${errorMessageOf(error)}`);
  });
}
