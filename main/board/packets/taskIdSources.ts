/*
 * Gathers from a board's folders and logs what is needed to choose an unused task number. The
 * places are read one after another: the queue, the claims, the inbox, the torn logs and last the
 * event log. Names are collected as they are, while logs are reduced to their highest number.
 * Apart from the queue, a place that fails to be read ends the collection and is reported in
 * `unreadable`, so the other fields are complete only when that one is absent.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { byCodePoint } from "../../../common/lib/signalText.js";
import { errorCodeOf, isMissing } from "../../platform/heldFiles.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { TORN_LOG_PREFIX } from "../../record/tornLogFiles.js";
import { maxRecordTaskNumber, type TaskIdSources, type UnreadableSource } from "./taskNumbers.js";

/**
 * Reads every place that can still contain a task's number. A missing place counts as empty. If one
 * exists but can't be read, reading stops and no new number may be given out.
 */
export async function readTaskIdSources(
  boardFolderPath: string,
  queuePath: string,
): Promise<TaskIdSources> {
  const sources: TaskIdSources = {
    queueNames: await readdir(queuePath).catch(emptyWhenMissing),
    adjudicationNames: [],
    inboxNames: [],
    tornLogs: [],
    recordHighest: 0,
  };
  const list = (source: UnreadableSource, relative: string) =>
    readSource(source, relative, () => readdir(path.join(boardFolderPath, relative)));
  const scan = (source: UnreadableSource, relative: string) =>
    readSource(source, relative, async () =>
      maxRecordTaskNumber(await readRegularFile(path.join(boardFolderPath, relative)), nextTurn),
    );

  try {
    sources.adjudicationNames = (await list("claims", ".tavrin/adjudication")) ?? [];
    // `readdir` promises no order. Sorting makes the same entry the reported one when several
    // can't be read.
    for (const entry of ((await list("inbox", "inbox")) ?? []).sort(byCodePoint)) {
      sources.inboxNames.push(...(await inboxNamesOf(boardFolderPath, entry)));
    }
    const recordFolder = (await list("record-folder", ".tavrin")) ?? [];
    const tornNames = recordFolder.filter((name) => name.startsWith(TORN_LOG_PREFIX));
    for (const name of tornNames.sort(byCodePoint)) {
      const highest = await scan("torn", `.tavrin/${name}`);
      // Undefined means that the log vanished after it was listed. A log whose highest number is 0
      // is still kept.
      if (highest !== undefined) sources.tornLogs.push({ name, highest });
    }
    sources.recordHighest = (await scan("record", ".tavrin/events.jsonl")) ?? 0;
  } catch (error) {
    // Only failed reads become part of the result; other errors go on to the caller.
    if (!(error instanceof UnreadableSourceError)) throw error;
    sources.unreadable = { source: error.source, path: error.path, code: error.code };
  }
  return sources;
}

/** An entry that isn't a folder counts as a file name itself. */
function inboxNamesOf(boardFolderPath: string, entry: string): Promise<string[]> {
  return readSource("inbox", `inbox/${entry}`, async () => {
    try {
      const names = await readdir(path.join(boardFolderPath, "inbox", entry));
      return names.map((name) => `${entry}/${name}`);
    } catch (error) {
      // A file `inbox/note.md` gives `note.md`, while a file in a folder gives `folder/note.md`.
      if (errorCodeOf(error) === "ENOTDIR") return [entry];
      throw error;
    }
  }).then((names) => names ?? []);
}

class UnreadableSourceError extends Error {
  constructor(
    readonly source: UnreadableSource,
    readonly path: string,
    readonly code: string,
  ) {
    super(`${path}: ${code}`);
  }
}

/** Undefined when the place doesn't exist. */
async function readSource<Result>(
  source: UnreadableSource,
  relative: string,
  read: () => Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await read();
  } catch (error) {
    if (isMissing(error)) return undefined;
    // For errors without a system code, the class, such as RangeError, still tells what went
    // wrong.
    const className = error instanceof Error ? error.constructor.name : "";
    throw new UnreadableSourceError(
      source,
      relative,
      errorCodeOf(error) || className || "unknown error",
    );
  }
}

/**
 * Serves the queue, which is read before the `try` block, so any failure other than absence
 * rejects `readTaskIdSources` itself.
 */
function emptyWhenMissing(error: unknown): string[] {
  if (isMissing(error)) return [];
  throw error;
}
