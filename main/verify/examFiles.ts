import { constants } from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";

/** The two files by which returned work is judged. They lie in the copy, where an agent can write. */
export type ExamFile = "verify.json" | "policy.json";

export function examFilePath(folder: string, name: ExamFile): string {
  return path.join(folder, ".corvane", name);
}

/** The file's bytes. A pipe in its place fails at once: a reader would wait on it for ever. */
export async function readExamFile(folder: string, name: ExamFile): Promise<Buffer> {
  const file = examFilePath(folder, name);
  // Windows has no such flag, and no pipes among its files.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const status = await handle.stat();
    if (!status.isFile() && !status.isDirectory()) throw new Error(`${file} is not a file`);
    return await handle.readFile();
  } finally {
    await handle.close();
  }
}
