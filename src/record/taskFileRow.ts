/*
 * Turns one parsed task file into one row of the record, with a short title, a time, a hash and
 * quotes from the file. The time is taken from the file's own creation entry where historyOf
 * accepts one, and otherwise from the file's last change, which the row then says openly.
 */
import { singleLine } from "../../common/lib/signalText.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { parseSignalBlocks } from "../board/signalBlocks.js";
import { taskObjectiveLine } from "../board/taskObjective.js";
import { parseStrictIsoTime } from "../lanes/ledger/strictIsoTime.js";
import { sha256Hex } from "../lib/sha256.js";
import { groupedCountNoun } from "../lib/shortTexts.js";
import { clockTime } from "../lib/times.js";
import type { ChainRecordRow, RecordQuote } from "./chainRecordRow.js";

const BOARD_TASKS_TAG = "Board tasks";

/**
 * One row for the whole file of a task. These rows aren't linked by hash, because anybody may
 * change the files.
 */
export async function taskFileToRecord(packet: PacketRecord): Promise<ChainRecordRow> {
  const { filename, mtimeMs, fileHash, rawMarkdown } = packet;
  const { entryCount, createdMs } = historyOf(packet);
  // A missing mtimeMs ends at the start of 1970, so the row always has a time that can be sorted.
  const at = new Date(createdMs ?? mtimeMs ?? 0).toISOString();
  const text = `Task file · ${titleOf(packet)}`;
  // The id depends on the filename and not on the contents, so an edited file keeps its id while
  // its hash changes.
  return {
    id: `cr-task-file-${filename}`,
    type: "task",
    source: "task-file",
    missionTag: BOARD_TASKS_TAG,
    time: clockTime(at),
    text: createdMs === null ? `${text} (no usable time recorded)` : text,
    hash: fileHash ?? (await sha256Hex(rawMarkdown)),
    at,
    verified: false,
    body: [
      `Read from the task file \`${withoutTurns(filename).replaceAll("`", "'")}\`. Anything that can write to the board folder can change it; this page does not check task files. Verify chain checks the board's event log.`,
      entryCount === 0
        ? "No entries in the file."
        : `${groupedCountNoun(entryCount, "entry", "entries")} in the file.`,
      ...(createdMs === null
        ? [
            "No usable creation time is recorded in this task file, so it is listed at the time the file last changed.",
          ]
        : []),
    ].join("\n\n"),
    quotes: quotesOf(packet),
  };
}

/**
 * Without the m flag, the two negated lookarounds stand for the start and end of a line or of the
 * text. The optional \r accepts Windows line ends.
 */
const CRITERIA_HEADING_RE = /(?<![^\n])#{1,6}[ \t]+Acceptance Criteria[ \t]*\r?(?![^\n])/gi;

/**
 * Ostrand writes its entries below the last "Acceptance Criteria" heading. The text above it comes
 * from whoever requested the task, and could claim any date.
 */
function historyOf({ rawMarkdown, signals }: PacketRecord): {
  entryCount: number;
  createdMs: number | null;
} {
  const heading = [...rawMarkdown.matchAll(CRITERIA_HEADING_RE)].at(-1);
  if (!heading) return { entryCount: signals.length, createdMs: null };
  const entries = parseSignalBlocks(rawMarkdown.slice(heading.index + heading[0].length));
  // The first creation entry decides. If its time is missing or invalid, createdMs is null and
  // later entries aren't tried.
  const creation = entries.find(({ action }) => action?.trim().toLowerCase() === "create_packet");
  return { entryCount: entries.length, createdMs: parseStrictIsoTime(creation?.at) };
}

const TITLE_LIMIT = 72;

function titleOf({ title, filename }: PacketRecord): string {
  // Spreading splits by code point, so a cut can't halve an emoji. An empty title falls back to
  // the filename.
  const characters = [...singleLine(title || filename)];
  // A title of 72 characters stays whole; one of 73 keeps 69 and gains an ellipsis.
  const isCut = characters.length > TITLE_LIMIT;
  return withoutTurns(
    isCut ? `${characters.slice(0, TITLE_LIMIT - 3).join("")}…` : characters.join(""),
  );
}

/**
 * These characters change the reading direction of the text after them, so that it could read as
 * something else.
 */
function withoutTurns(text: string): string {
  return text.replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, "\ufffd");
}

function quotesOf({ rawState, bodyMarkdown, created }: PacketRecord): RecordQuote[] {
  // Missing fields become empty texts here, so that the one filter at the end drops them.
  return [
    { label: "The task file's State line says", text: singleLine(rawState ?? "") },
    { label: "Asked in the task file", text: taskObjectiveLine(bodyMarkdown, 4000) ?? "" },
    { label: "The task file's Created line says", text: singleLine(created ?? "") },
  ].filter(({ text }) => text !== "");
}
