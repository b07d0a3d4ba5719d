import { type FileHandle, readdir } from "node:fs/promises";
import path from "node:path";
import type { BoardBurn } from "../../../common/runs/startBrake.js";
import { isMissing } from "../../platform/heldFiles.js";
import { openRegularFile } from "../../platform/regularFiles.js";
import { runLogFolder } from "../runFolders.js";
import { parseCodexTokensUsed, recordedAgentFromLog, USAGE_AT_END_BYTES } from "./reportedUsage.js";

/** Covers the header of a log, which names the agent. */
const RUN_LOG_HEAD_BYTES = 4096;

interface MeasureLimits {
  /** How much to read from the end of a log, where the agent reports its total. */
  tailBytes: number;
  /** How much to read in one measurement, across all logs of a board. */
  totalBytes: number;
}

const LIMITS: MeasureLimits = { tailBytes: USAGE_AT_END_BYTES, totalBytes: 8 * 1024 ** 2 };

/** The latest reported usage of each unfinished run, by the name of its log. */
export type LiveUsage = ReadonlyMap<string, number>;

type MeasuredUsage = Omit<BoardBurn, "startsHeldByRunningUsage">;

/** Measures the usage of a board from its run logs, and from the live figures of unfinished runs. */
export async function measureRunLogs(
  boardFolderPath: string,
  live: LiveUsage,
  limits = LIMITS,
): Promise<MeasuredUsage> {
  const folder = runLogFolder(boardFolderPath);
  const tally = new Tally(live, limits);
  try {
    for (const name of logNames(await readdir(folder, { withFileTypes: true }))) {
      if (tally.addLive(name)) continue;
      tally.add(await readSample(path.join(folder, name), tally));
    }
  } catch (error) {
    tally.runLogDir = isMissing(error) ? "absent" : "unreadable";
  }
  return tally.finish();
}

/** The parts of a log that were read. Without a tail, the run's usage is unknown. */
interface Sample {
  head: string;
  tail: string | null;
}

class Tally {
  runLogDir: BoardBurn["runLogDir"] = "present";
  #measuredTokens = 0;
  #runsMeasured = 0;
  readonly #unknownByAgent = new Map<string, number>();
  readonly #unlisted: Map<string, number>;
  readonly #limits: MeasureLimits;
  #bytesLeft: number;

  constructor(live: LiveUsage, limits: MeasureLimits) {
    this.#unlisted = new Map(live);
    this.#limits = limits;
    this.#bytesLeft = limits.totalBytes;
  }

  /** A live value replaces the log, to which it may not have been written yet. */
  addLive(logName: string): boolean {
    const tokens = this.#unlisted.get(logName);
    if (tokens === undefined) return false;
    this.#unlisted.delete(logName);
    this.#addMeasured(tokens);
    return true;
  }

  /** Undefined means that the log couldn't be read. */
  add(sample: Sample | undefined): void {
    const tokens = parseCodexTokensUsed(sample?.tail ?? "");
    if (tokens !== null) {
      this.#addMeasured(tokens);
      return;
    }
    const agent = recordedAgentFromLog(sample?.head ?? "") ?? "unrecorded";
    this.#unknownByAgent.set(agent, (this.#unknownByAgent.get(agent) ?? 0) + 1);
  }

  /** Decides which parts of a log to read, and counts them towards the total limit. */
  plan(size: number): { head: number; tailStart: number | null } {
    const head = Math.min(size, RUN_LOG_HEAD_BYTES);
    const tailStart = Math.max(0, size - this.#limits.tailBytes);
    if (tailStart <= head && this.#take(size)) return { head: 0, tailStart: 0 };
    if (tailStart > head && this.#take(head + size - tailStart)) return { head, tailStart };
    return { head: this.#take(head) ? head : 0, tailStart: null };
  }

  finish(): MeasuredUsage {
    for (const tokens of this.#unlisted.values()) this.#addMeasured(tokens);
    return {
      measuredTokens: this.#measuredTokens,
      runsMeasured: this.#runsMeasured,
      runsWithUnknownCost: [...this.#unknownByAgent.values()].reduce((sum, n) => sum + n, 0),
      unknownByAgent: Object.fromEntries(this.#unknownByAgent),
      runLogDir: this.runLogDir,
    };
  }

  #take(bytes: number): boolean {
    if (bytes > this.#bytesLeft) return false;
    this.#bytesLeft -= bytes;
    return true;
  }

  #addMeasured(tokens: number): void {
    this.#measuredTokens += tokens;
    this.#runsMeasured += 1;
  }
}

function logNames(entries: { name: string; isFile(): boolean }[]): string[] {
  // Reading a named pipe would block the whole application.
  return entries
    .filter((entry) => entry.isFile() && entry.name.endsWith(".log"))
    .map((entry) => entry.name);
}

async function readSample(file: string, tally: Tally): Promise<Sample | undefined> {
  let handle: FileHandle | undefined;
  try {
    handle = await openRegularFile(file);
    const { size } = await handle.stat();
    const { head, tailStart } = tally.plan(size);
    const headText = await readText(handle, 0, head);
    if (tailStart === null) return { head: headText, tail: null };
    const tail = await readText(handle, tailStart, size - tailStart);
    return { head: headText || tail, tail };
  } catch {
    return undefined;
  } finally {
    await handle?.close();
  }
}

async function readText(handle: FileHandle, start: number, length: number): Promise<string> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, start);
  return buffer.toString("utf8", 0, bytesRead);
}
