import path from "node:path";
import { readRegularFile } from "../platform/regularFiles.js";

/** The two files by which returned work is judged. They lie in the copy, where an agent can write. */
export type ExamFile = "verify.json" | "policy.json";

export function examFilePath(folder: string, name: ExamFile): string {
  return path.join(folder, ".corvane", name);
}

export function readExamFile(folder: string, name: ExamFile): Promise<Buffer> {
  return readRegularFile(examFilePath(folder, name));
}
