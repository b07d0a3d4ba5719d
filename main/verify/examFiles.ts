import path from "node:path";
import { readRegularFileUpTo } from "../platform/regularFiles.js";

/** The two files by which returned work is judged. They lie in the copy, where an agent can write. */
export type ExamFile = "verify.json" | "policy.json";

export function examFilePath(folder: string, name: ExamFile): string {
  return path.join(folder, ".corvane", name);
}

/** More than any honest one has. */
const EXAM_FILE_MAX_BYTES = 1024 * 1024;

/** The exam files of a folder. Fails when there is no such file. */
export type Exam = (name: ExamFile) => Promise<Buffer>;

/**
 * Reads each exam file once, so that whoever has the same exam judges by the same bytes: an agent could
 * change a file for the moment between two readings.
 */
export function examOf(folder: string): Exam {
  const known = new Map<ExamFile, Promise<Buffer>>();
  return (name) => {
    const read =
      known.get(name) ?? readRegularFileUpTo(examFilePath(folder, name), EXAM_FILE_MAX_BYTES);
    known.set(name, read);
    return read;
  };
}
