import path from "node:path";
import { openRegularFile } from "../platform/regularFiles.js";
import { AgentBridgeError } from "./bridgeGit.js";

/** The two files by which returned work is judged. They lie in the copy, where an agent can write. */
export type ExamFile = "verify.json" | "policy.json";

export function examFilePath(folder: string, name: ExamFile): string {
  return path.join(folder, ".corvane", name);
}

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
    const read = known.get(name) ?? readExamFile(folder, name);
    known.set(name, read);
    return read;
  };
}

/** Stops reading a file that is larger than any honest one. */
async function readExamFile(folder: string, name: ExamFile): Promise<Buffer> {
  const handle = await openRegularFile(examFilePath(folder, name));
  try {
    const parts: Buffer[] = [];
    for await (const part of handle.createReadStream({
      end: EXAM_FILE_MAX_BYTES,
      autoClose: false,
    })) {
      parts.push(part);
    }
    const bytes = Buffer.concat(parts);
    if (bytes.length <= EXAM_FILE_MAX_BYTES) return bytes;
    throw new AgentBridgeError(`${examFilePath(folder, name)} is larger than 1 MB`);
  } finally {
    await handle.close();
  }
}
