import path from "node:path";
import { readRegularFileUpTo } from "../platform/regularFiles.js";

/**
 * The two files by which returned work is judged. They lie in the copy, so an agent can change
 * them.
 */
export type ExamFile = "verify.json" | "policy.json";

export function examFilePath(folder: string, name: ExamFile): string {
  return path.join(folder, ".corvane", name);
}

/** More than any honest file needs. */
const EXAM_FILE_MAX_BYTES = 1024 * 1024;

/** Reads the exam files of a folder. Rejects when a file doesn't exist. */
export type Exam = (name: ExamFile) => Promise<Buffer>;

/**
 * Reads each exam file only once and keeps it, so that all callers judge by the same bytes. An
 * agent could otherwise change a file between two reads.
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

/** The same files with these line ends. Git for Windows writes others into a copy than its owner. */
export function withLineEnds(lineEnd: "\n" | "\r\n", exam: Exam): Exam {
  return async (name) => {
    const text = (await exam(name)).toString("latin1");
    return Buffer.from(text.replace(/\r?\n/g, lineEnd), "latin1");
  };
}
