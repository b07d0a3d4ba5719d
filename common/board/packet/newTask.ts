import { singleLine } from "../../lib/signalText.js";

/**
 * A new task as the operator describes it. Both processes clean its lists with the functions below.
 */
export interface CreateTaskRequest {
  folderPath: string;
  title: string;
  objective: string;
  owner: string;
  reviewer: string;
  governor: string;
  /** Default: `READY`. */
  state?: string;
  /** The agent that created the task; absent when the operator did. */
  author?: string;
  acceptance?: string[];
  dontDo?: string[];
}

export interface CreateTaskResult {
  filePath: string;
  /** `<TASK-id>-<slug>.md` */
  filename: string;
  /** SHA-256 of the packet's text. */
  hash: string;
}

/** The name for the operator in a packet. */
export const OPERATOR = "operator";

/** The sentence in a packet that names its author: the id of an agent, or else Ostrand itself. */
export function createdFrom(author: string): string {
  return `Packet created from ${author}.`;
}

/** The limits for new tasks, written by the operator or an agent. Existing packets have none. */
export const TITLE_MAX = 180;
export const OBJECTIVE_MAX = 30_000;

export const ACCEPTANCE_MAX_LINES = 20;
/** In UTF-16 code units. */
export const ACCEPTANCE_LINE_MAX = 300;
export const ACCEPTANCE_NONE_RECORDED = "None recorded — the objective above is the whole ask.";

export const DONT_DO_MAX_LINES = 20;
/**
 * In Unicode code points, because the companion program that also writes packets counts them so.
 */
export const DONT_DO_LINE_MAX = 300;
export const DONT_DO_LABEL = "Don't do:";

export function acceptanceCriteriaForWrite(value: unknown): string[] {
  const lines = textList(value, "createTask: acceptance must be an array of strings");
  if (lines.length > ACCEPTANCE_MAX_LINES) {
    throw new Error(`createTask: at most ${ACCEPTANCE_MAX_LINES} acceptance criteria`);
  }
  const criteria = lines.map(singleLine).filter((line) => line !== "");
  if (criteria.some((line) => line.length > ACCEPTANCE_LINE_MAX)) {
    throw new Error(
      `createTask: each acceptance criterion must be under ${ACCEPTANCE_LINE_MAX} characters`,
    );
  }
  return criteria;
}

/**
 * The "don't do" lines for the packet, without the list marks and labels that were typed or pasted
 * with them.
 */
export function dontDoForWrite(value: unknown): string[] {
  const lines = textList(value, "createTask: dontDo must be an array of strings");
  if (lines.length > DONT_DO_MAX_LINES) {
    throw new Error(`createTask: at most ${DONT_DO_MAX_LINES} "don't do" lines`);
  }
  const kept = dontDoLines(lines);
  if (kept.some((line) => [...line].length > DONT_DO_LINE_MAX)) {
    throw new Error(
      `createTask: each "don't do" line must be under ${DONT_DO_LINE_MAX} characters`,
    );
  }
  return kept;
}

export function dontDoLines(lines: readonly string[]): string[] {
  return distinctLines(lines.map(cleanDontDoLine));
}

/** The items of a typed or pasted list, without their list marks. */
export function parseListLines(text: string): string[] {
  return distinctLines(
    text.split(/\r?\n/).map((line) => line.trim().replace(LIST_MARK_RE, "").trim()),
  );
}

/** Removes empty lines and duplicates. Letter case doesn't matter. */
function distinctLines(lines: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const line of lines) {
    const key = line.toLowerCase();
    if (line !== "" && !kept.has(key)) kept.set(key, line);
  }
  return [...kept.values()];
}

/** A bullet or a number, optionally with a check box. */
export const LIST_MARK_RE = /^(?:[-*]|\d+\.)\s+(?:\[[ xX]\]\s+)?/;
/** The label at the start of a line, also when it is repeated. */
export const DONT_DO_LABELS_RE = /^(?:don['’]?t\s+do\s*:\s*)+/i;

function cleanDontDoLine(line: string): string {
  // More than the usual white space, to match the companion program that also writes packets.
  return line
    .replace(/[\s\x1c-\x1f\x85]+/g, " ")
    .trim()
    .replace(LIST_MARK_RE, "")
    .replace(DONT_DO_LABELS_RE, "")
    .trim();
}

function textList(value: unknown, refusal: string): string[] {
  if (value === undefined || value === null) return [];
  const texts = Array.isArray(value) ? value.filter((line) => typeof line === "string") : [];
  if (!Array.isArray(value) || texts.length !== value.length) throw new Error(refusal);
  return texts;
}
