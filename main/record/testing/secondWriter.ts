import { type ChildProcessByStdio, spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { testProgram } from "../../platform/testing/testProgram.js";
import type { WriterCommand, WriterOptions } from "./boardWriter.program.js";

interface WriterEnd {
  answer?: unknown;
  error?: string;
  /** How many of its file operations changed something. */
  changes?: number;
  signal: NodeJS.Signals | null;
}

interface RunLimits {
  /** Writing more than this to one file fails, as on a full disk. */
  largestFileKiB?: number;
}

/** Starts a second program on a board. Closing its input releases a lock that it holds. */
function startWriter(
  command: WriterCommand,
  board: string,
  { largestFileKiB, ...options }: WriterOptions & RunLimits = {},
): ChildProcessByStdio<Writable, Readable, null> {
  const limit = `ulimit -f ${largestFileKiB ?? "unlimited"}; exec "$0" "$@"`;
  const writer = [process.execPath, testProgram("boardWriter"), command, board];
  return spawn("bash", ["-c", limit, ...writer, JSON.stringify(options)], {
    stdio: ["pipe", "pipe", "inherit"],
  });
}

/** Runs a second program on a board and reads its answer. */
export async function runWriter(
  command: WriterCommand,
  board: string,
  options: WriterOptions & RunLimits = {},
): Promise<WriterEnd> {
  const writer = startWriter(command, board, options);
  writer.stdin.end();
  let output = "";
  writer.stdout.setEncoding("utf8").on("data", (chunk) => {
    output += chunk;
  });
  const [, signal] = await once(writer, "close");
  return { ...JSON.parse(output.trimEnd().split("\n").at(-1) || "{}"), signal };
}

/** Starts a second program and waits until it holds the board's lock. */
export async function startHolder(board: string) {
  const writer = startWriter("hold", board);
  await once(writer.stdout, "data");
  return writer;
}
