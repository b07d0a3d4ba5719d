import { statSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import { RUN_LOG_MAX_BYTES, type RunRecord } from "../../common/runs/runs.js";
import { BoundedFile } from "./boundedFile.js";
import { RUN_LOG_FIRST_WORDS, USAGE_AT_END_BYTES } from "./budget/reportedUsage.js";
import type { HeadlessCommand } from "./command/headlessCommand.js";
import { runLogFolder } from "./runFolders.js";
import { invalidateRunHistory } from "./runHistory.js";

const RUN_LOG_RETENTION = 200;

/** How much output may wait for the disk. Beyond that, the agent's pipes aren't read. */
const BUFFERED_BYTES = 4 * 1024 * 1024;

/** An agent that prints without end would otherwise fill the disk, on which the board lies too. */
const BOUNDS = {
  bytes: RUN_LOG_MAX_BYTES,
  endBytes: USAGE_AT_END_BYTES,
  note: supervisorNote(
    "[The agent printed more than 1 GB. The middle of its output is left out here.]",
  ),
};

/**
 * Writes the log of one run. If the log can't be written, the run continues and only its output is
 * lost.
 */
export class RunLog {
  readonly #stream: BoundedFile | undefined;
  #ready: Promise<void> | undefined;
  #closed: Promise<void> | undefined;

  constructor(file: string, header: string, bounds = BOUNDS) {
    try {
      this.#stream = new BoundedFile(file, bounds, BUFFERED_BYTES);
      this.#stream.on("error", () => {});
    } catch {
      // Without a stream, all text is dropped.
    }
    this.write(header);
  }

  /** False when the disk is too slow. Then wait for `whenReady` before writing more. */
  write(text: string): boolean {
    return this.#open()?.write(text) ?? true;
  }

  /** Resolves when more text can be written, or when the log has failed or closed. */
  whenReady(): Promise<void> {
    const stream = this.#open();
    if (!stream?.writableNeedDrain) return Promise.resolve();
    this.#ready ??= new Promise((resolve) => {
      const settle = () => {
        stream.off("drain", settle).off("close", settle);
        this.#ready = undefined;
        resolve();
      };
      stream.on("drain", settle).on("close", settle);
    });
    return this.#ready;
  }

  /** Whether the system accepted the text. */
  note(text: string): Promise<boolean> {
    const stream = this.#open();
    if (!stream) return Promise.resolve(false);
    return new Promise((resolve) => stream.write(text, (error) => resolve(!error)));
  }

  /** Writes the last text and closes the log. All callers wait for the same close. */
  close(lastText = ""): Promise<void> {
    this.#closed ??= new Promise((resolve) => {
      const stream = this.#stream;
      if (!stream || stream.closed) {
        resolve();
        return;
      }
      // This event also follows an error, after which `end` would never report back.
      stream.once("close", resolve);
      stream.end(lastText);
    });
    return this.#closed;
  }

  #open(): BoundedFile | undefined {
    return this.#closed || this.#stream?.destroyed ? undefined : this.#stream;
  }
}

/** The first two lines are also read to measure usage. */
export function runLogHeader(
  record: Pick<RunRecord, "runId" | "agent" | "taskId">,
  cwd: string,
  { cmd, args }: HeadlessCommand,
): string {
  return [
    RUN_LOG_FIRST_WORDS + record.runId,
    `# agent=${record.agent} task=${record.taskId} cwd=${cwd}`,
    `# exec=${[cmd, ...args].join(" ")}`,
    "",
    "",
  ].join("\n");
}

/** A message of the supervisor, separated from the agent's output. */
export function supervisorNote(text: string): string {
  return `\n${text}\n`;
}

type RunLogFacts = Pick<RunRecord, "logBytes" | "lastWriteAgeSec" | "observedAtMs">;

/** Reads the size and time of the file. Values that can't be read are null, never zero. */
export function observeRunLogFacts(logPath: string, observedAtMs = Date.now()): RunLogFacts {
  try {
    const { size, mtimeMs } = statSync(logPath);
    const lastWriteAgeSec = Math.max(0, observedAtMs - mtimeMs) / 1000;
    return { logBytes: size, lastWriteAgeSec, observedAtMs };
  } catch {
    return { logBytes: null, lastWriteAgeSec: null, observedAtMs };
  }
}

/**
 * Keeps the newest 200 logs and those of active runs. The log of an agent that prints only at its
 * end may be the oldest of all. Never rejects.
 */
export async function pruneRunLogs(
  boardFolderPath: string,
  liveLogs: ReadonlySet<string>,
): Promise<void> {
  const folder = runLogFolder(boardFolderPath);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const logs = entries.filter((entry) => entry.isFile() && entry.name.endsWith(".log"));
  if (logs.length <= RUN_LOG_RETENTION) return;

  const dated = await Promise.all(
    logs.map(async ({ name }) => {
      const file = path.join(folder, name);
      const modifiedMs = await stat(file).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      );
      return { file, modifiedMs };
    }),
  );
  const old = dated.toSorted((a, b) => b.modifiedMs - a.modifiedMs).slice(RUN_LOG_RETENTION);
  await Promise.all(
    old.filter(({ file }) => !liveLogs.has(file)).map(({ file }) => rm(file).catch(() => {})),
  );
  invalidateRunHistory();
}
