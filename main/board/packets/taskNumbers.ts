import { byCodePoint, shownName } from "../../../common/lib/signalText.js";

/** The highest task number, and so also the longest. */
const TASK_NUMBER_MAX = 999_999_999;

/**
 * Places in which a task's number can outlive its packet. If the highest number is used up, the
 * refusal names the first place that contains it. The record comes first, because nothing can be
 * removed from it.
 */
const TASK_NUMBER_SOURCES = ["record", "queue", "claims", "inbox", "torn"] as const;
type TaskNumberSource = (typeof TASK_NUMBER_SOURCES)[number];

/**
 * A place that couldn't be read. `record-folder` is the list of the folder with partial records.
 */
export type UnreadableSource = Exclude<TaskNumberSource, "queue"> | "record-folder";

export interface TaskIdSources {
  /** Names of files and folders. */
  queueNames: string[];
  adjudicationNames: string[];
  /** `<folder>/<file>`, or the name of a file directly in `inbox`. */
  inboxNames: string[];
  tornLogs: { name: string; highest: number }[];
  /** The highest number in the record. */
  recordHighest: number;
  /** The first place that exists but can't be read. */
  unreadable?: { source: UnreadableSource; path: string; code: string };
}

type TaskIdAllocation = { ok: true; taskId: string } | { ok: false; reason: string };

/** One more than the highest number that the board has ever used. */
export function allocateTaskId(sources: TaskIdSources): TaskIdAllocation {
  if (sources.unreadable) {
    const { source, path, code } = sources.unreadable;
    return { ok: false, reason: taskIdSourceUnreadableText(source, path, code) };
  }
  const used = usedNumbers(sources);
  const highest = used.reduce((max, { number }) => Math.max(max, number), 0);
  if (highest < TASK_NUMBER_MAX) {
    return { ok: true, taskId: `TASK-${String(highest + 1).padStart(4, "0")}` };
  }
  const [last] = used
    .filter(({ number }) => number === TASK_NUMBER_MAX)
    .sort(
      (a, b) =>
        TASK_NUMBER_SOURCES.indexOf(a.source) - TASK_NUMBER_SOURCES.indexOf(b.source) ||
        byCodePoint(a.name, b.name),
    );
  return { ok: false, reason: taskNumbersUsedUpText(last?.source ?? "record", last?.name ?? "") };
}

interface UsedNumber {
  number: number;
  source: TaskNumberSource;
  name: string;
}

const TASK_NUMBER_RE = /^TASK-(\d+)/i;
/** The names of instruction files begin with a time stamp, followed by a hyphen and the task id. */
const INBOX_TASK_NUMBER_RE = /(?:^|-)TASK-(\d+)/gi;

function usedNumbers(sources: TaskIdSources): UsedNumber[] {
  const ofNames = (source: TaskNumberSource, names: string[]) =>
    names.map((name) => ({
      number: taskNumberFromDigits(TASK_NUMBER_RE.exec(name)?.[1] ?? ""),
      source,
      name,
    }));
  return [
    { number: sources.recordHighest, source: "record", name: "" },
    ...ofNames("queue", sources.queueNames),
    ...ofNames("claims", sources.adjudicationNames),
    ...sources.inboxNames.flatMap((name) => {
      const fileName = name.slice(name.lastIndexOf("/") + 1);
      return Array.from(fileName.matchAll(INBOX_TASK_NUMBER_RE), ([, digits = ""]) => ({
        number: taskNumberFromDigits(digits),
        source: "inbox" as const,
        name,
      }));
    }),
    ...sources.tornLogs.map(({ name, highest }) => ({
      number: highest,
      source: "torn" as const,
      name,
    })),
  ];
}

/** Returns 0 for a number beyond the highest allowed one, which no new task can collide with. */
function taskNumberFromDigits(digits: string): number {
  const significant = digits.replace(/^0+/, "");
  return significant.length > String(TASK_NUMBER_MAX).length ? 0 : Number(significant);
}

const RECORD_SCAN_CHUNK_BYTES = 1024 * 1024;
const LINE_FEED = 0x0a;

/**
 * The highest task number in these bytes. Lines that aren't validated count too: they can only make
 * a number be skipped, never used twice. Yields to other work after about each megabyte.
 */
export async function maxRecordTaskNumber(
  bytes: Buffer,
  nextTurn: () => Promise<unknown>,
): Promise<number> {
  let highest = 0;
  let start = 0;
  while (start < bytes.length) {
    const lineFeed = bytes.indexOf(LINE_FEED, start + RECORD_SCAN_CHUNK_BYTES);
    const end = lineFeed === -1 ? bytes.length : lineFeed + 1;
    // Latin-1 gives one character per byte, so invalid UTF-8 can't hide a number.
    for (const [, digits = ""] of bytes
      .toString("latin1", start, end)
      .matchAll(RECORD_TASK_ID_RE)) {
      const plain = digits.replace(ESCAPED_DIGIT_RE, "$1");
      highest = Math.max(highest, taskNumberFromDigits(plain));
    }
    start = end;
    if (start < bytes.length) await nextTurn();
  }
  return highest;
}

const ESCAPED_DIGIT_RE = /\\u003([0-9])/g;

/** Matches `"taskId": "TASK-…"`, including any JSON escapes. */
const RECORD_TASK_ID_RE = new RegExp(
  `"${[..."taskId"].map(orEscaped).join("")}"[ \\t\\r]*:[ \\t\\r]*"` +
    `${[..."TASK"].map((letter) => `(?:${orEscaped(letter)}|${orEscaped(letter.toLowerCase())})`).join("")}` +
    `${orEscaped("-")}((?:[0-9]|\\\\u003[0-9])+)`,
  "g",
);

function orEscaped(character: string): string {
  const code = character.charCodeAt(0).toString(16).padStart(4, "0");
  const anyCase = code.replace(/[a-f]/g, (digit) => `[${digit}${digit.toUpperCase()}]`);
  return `(?:${character}|\\\\u${anyCase})`;
}

const UNREADABLE_SOURCE_WORDS: Record<UnreadableSource, string> = {
  claims: "the board's claim records",
  inbox: "the board's task instructions for agents",
  "record-folder": "the board's record folder",
  torn: "a partial record Ostrand set aside",
  record: "the board's record",
};

function taskIdSourceUnreadableText(source: UnreadableSource, path: string, code: string): string {
  return `No task was created: ${UNREADABLE_SOURCE_WORDS[source]} (${shownName(path)}) couldn't be read (${code}), so Ostrand can't tell which task numbers are already in use, and a new task could repeat one. Nothing was written. If another program (often antivirus or backup software) has it open, wait a moment and try again.`;
}

function taskNumbersUsedUpText(source: TaskNumberSource, name: string): string {
  const { where, next } = usedUpPlace(source, shownName(name));
  return `No task was created: ${where} names task number ${TASK_NUMBER_MAX}, the highest Ostrand gives out, so there is no unused number left. Nothing was written. ${next}`;
}

function usedUpPlace(source: TaskNumberSource, name: string): { where: string; next: string } {
  switch (source) {
    case "record":
      return {
        where: "the board's record (.tavrin/events.jsonl)",
        next: "The record can't be changed without breaking it, so start a new board in another folder for new tasks.",
      };
    case "queue":
      return {
        where: `the task file ${name} in the queue folder`,
        next: "Move that file out of the queue folder, then try again.",
      };
    case "claims":
      return {
        where: `the claim record ${name} in .tavrin/adjudication`,
        next: "Move that file out of that folder, then try again.",
      };
    case "inbox":
      return {
        where: `the task instructions inbox/${name}`,
        next: "Move that file out of the inbox folder, then try again.",
      };
    case "torn":
      return {
        where: `the partial record ${name} that Ostrand set aside in .tavrin`,
        next: "Move that file out of that folder and keep it somewhere safe, then try again.",
      };
  }
}

export function sameNameTaskFileText(fileName: string): string {
  return `No task was created: another task file with the same name (${shownName(fileName)}) appeared in the queue folder at the same moment, and it was left as it is. Nothing was written. Try again to create this task under the next number.`;
}
