import { existsSync } from "node:fs";
import path from "node:path";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { namesIn } from "../repository/git/lists.js";
import { runGit } from "../repository/git/runner.js";

/**
 * The two files by which returned work is judged. They lie in the copy, so an agent can change
 * them.
 */
const EXAM_FILES = ["verify.json", "policy.json"] as const;
export type ExamFile = (typeof EXAM_FILES)[number];

export function examFilePath(folder: string, name: ExamFile): string {
  return path.join(folder, ".corvane", name);
}

/**
 * Throws if a sparse checkout leaves out an exam file that the commit has. Work in such a folder
 * would count as work without checks or rules.
 */
export async function assertExamIsCheckedOut(folder: string): Promise<void> {
  const files = EXAM_FILES.map((name) => `.corvane/${name}`);
  if (files.every((name) => existsSync(path.join(folder, name)))) return;
  const listed = await runGit(folder, ["ls-files", "-t", "-z", "--", ...files]);
  if (!namesIn(listed).some((entry) => entry.startsWith("S "))) return;
  throw new AgentBridgeError(
    `the sparse checkout of ${folder} leaves out .corvane, and with it the checks or rules for this work. Run “git sparse-checkout add .corvane” there, then start again.`,
  );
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

/** The same files as git for Windows writes them into a copy. */
export function withWindowsLineEnds(exam: Exam): Exam {
  return async (name) => {
    const text = (await exam(name)).toString("latin1");
    return Buffer.from(text.replace(/\r?\n/g, "\r\n"), "latin1");
  };
}
