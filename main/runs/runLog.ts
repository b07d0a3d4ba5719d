import { createWriteStream, openSync, statSync, type WriteStream } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import type { RunRecord } from "../../common/runs/runs.js";
import type { HeadlessCommand } from "./headlessCommand.js";
import { RUN_LOG_FIRST_WORDS } from "./reportedUsage.js";
import { runLogFolder } from "./runFolders.js";
import { invalidateRunHistory } from "./runHistory.js";

const RUN_LOG_RETENTION = 200;

/** How much output may wait for the disk before the agent's pipes are left to fill up. */
const BUFFERED_BYTES = 4 * 1024 * 1024;

/**
 * The one writer of a run's log. A log that can't be written costs what the agent prints and never
 * the run: a broken one takes everything and keeps nothing.
 */
export class RunLog {
  readonly #stream: WriteStream | undefined;
  #ready: Promise<void> | undefined;
  #closed: Promise<void> | undefined;

  constructor(file: string, header: string) {
    try {
      const fd = openSync(file, "a");
      this.#stream = createWriteStream(file, { fd, highWaterMark: BUFFERED_BYTES });
      this.#stream.on("error", () => {});
    } catch {
      // Without a stream every text is dropped.
    }
    this.write(header);
  }

  /** False: the disk is behind. Wait for `whenReady` before the next text. */
  write(text: string): boolean {
    return this.#open()?.write(text) ?? true;
  }

  /** Settles once more text is welcome, also when the log breaks or closes meanwhile. */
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

  /** Whether the system has taken the text. */
  note(text: string): Promise<boolean> {
    const stream = this.#open();
    if (!stream) return Promise.resolve(false);
    return new Promise((resolve) => stream.write(text, (error) => resolve(!error)));
  }

  /** Writes the last text and closes. Every caller waits for the same close. */
  close(lastText = ""): Promise<void> {
    this.#closed ??= new Promise((resolve) => {
      const stream = this.#stream;
      if (!stream || stream.closed) {
        resolve();
        return;
      }
      // Comes after a failure too, where the end itself would never be reported.
      stream.once("close", resolve);
      stream.end(lastText);
    });
    return this.#closed;
  }

  #open(): WriteStream | undefined {
    return this.#closed || this.#stream?.destroyed ? undefined : this.#stream;
  }
}

/** The usage measurement reads the first two lines. */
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

/** A note of the supervisor, set off from what the agent printed. */
export function supervisorNote(text: string): string {
  return `\n${text}\n`;
}

export type RunLogFacts = Pick<RunRecord, "logBytes" | "lastWriteAgeSec" | "observedAtMs">;

/** One look at the file's size and time. What can't be seen is unknown, never zero. */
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
 * Keeps the newest 200 logs, and every log that is still being written: an agent that prints only
 * at its end has the oldest of all. Never fails a start.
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
