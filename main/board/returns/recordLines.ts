import { setImmediate as nextTurn } from "node:timers/promises";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { RecordLine } from "../../../common/board/records.js";
import { isJsonObject, type JsonObject, parseJson } from "../../../common/lib/json.js";
import { isMissing } from "../../platform/heldFiles.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import type { EventChainWalk } from "../../record/eventChain.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";

/** How far back the recent lists of a board look. */
const RECENT_LINES = 200;

/** What a record's lines say, whether the chain vouches for them or not. */
export interface RecordLines {
  /**
   * Of the validated records, and of the lines from before the chain began. A line that was slipped
   * in later must not silence a return by its id.
   */
  ids: ReadonlySet<string>;
  /** The last lines, oldest first. Lines that hold no object are left out. */
  recent: readonly RecordLine[];
}

/**
 * The lines behind a walk that was just made; the caller holds the append lock. Where every line is
 * a validated record, which is the normal case, the log isn't read again.
 */
export async function recordLinesOf(eventPath: string, walk: EventChainWalk): Promise<RecordLines> {
  if (walk.valid && walk.length === walk.chained.length) return linesOfRecords(walk.chained);
  const known = linesWithUnchained.get(walk.chained);
  if (known) return known;
  const lines = await readLines(eventPath, walk);
  if (walk.valid) linesWithUnchained.set(walk.chained, lines);
  return lines;
}

const linesOfRecords = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): RecordLines => ({
    ids: idsOf(records),
    recent: records.slice(-RECENT_LINES),
  }),
);

function idsOf(records: readonly JsonObject[]): Set<string> {
  return new Set(records.flatMap(({ id }) => (typeof id === "string" ? [id] : [])));
}

/** Boards from before the chain keep their old lines for ever. */
const linesWithUnchained = new WeakMap<readonly BoardEventRecord[], RecordLines>();

const LINES_PER_TURN = 2000;

async function readLines(
  eventPath: string,
  { valid, chained }: EventChainWalk,
): Promise<RecordLines> {
  const text = await readRegularFile(eventPath, "utf8").catch((error: unknown) => {
    if (isMissing(error)) return "";
    throw error;
  });
  const lines = text.split(/\r?\n/).filter((line) => line !== "");
  const ids = idsOf(chained);
  const recent: RecordLine[] = [];
  let chainBegan = false;
  for (const [index, line] of lines.entries()) {
    const record = parseJson(line);
    if (isJsonObject(record)) {
      chainBegan ||= typeof record.chainHash === "string" && record.chainHash !== "";
      // A broken record takes no entry, and what stands behind the break isn't new.
      if (typeof record.id === "string" && !(valid && chainBegan)) ids.add(record.id);
      if (index >= lines.length - RECENT_LINES) recent.push(record);
    }
    if (index % LINES_PER_TURN === 0) await nextTurn();
  }
  return { ids, recent };
}
