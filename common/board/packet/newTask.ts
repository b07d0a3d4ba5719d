import { singleLine } from "../signalText.js";

/** What the operator says about a new task, and how its lists are cleaned on both sides. */
export interface CreateTaskRequest {
  folderPath: string;
  title: string;
  objective: string;
  owner: string;
  reviewer: string;
  governor: string;
  /** Default: `READY`. */
  state?: string;
  /** The agent that asks for the task; absent for the operator. */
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

/** Limits of whoever writes a new task, the operator or an agent. A packet itself has none. */
export const TITLE_MAX = 180;
export const OBJECTIVE_MAX = 30_000;

export const ACCEPTANCE_MAX_LINES = 20;
/** In UTF-16 code units. */
export const ACCEPTANCE_LINE_MAX = 300;
export const ACCEPTANCE_NONE_RECORDED = "None recorded — the objective above is the whole ask.";

export const DONT_DO_MAX_LINES = 20;
/** In Unicode code points, which is how the other writer of packets counts. */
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

/** Each line comes back without the list marks and labels that were typed or pasted with it. */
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

/** The items of a list that was typed or pasted, without their marks. */
export function parseListLines(text: string): string[] {
  return distinctLines(
    text.split(/\r?\n/).map((line) => line.trim().replace(LIST_MARK_RE, "").trim()),
  );
}

/** Each line once, whatever its capitals, and no empty one. */
function distinctLines(lines: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const line of lines) {
    const key = line.toLowerCase();
    if (line !== "" && !kept.has(key)) kept.set(key, line);
  }
  return [...kept.values()];
}

/** A bullet or a number, and perhaps a check box. */
export const LIST_MARK_RE = /^(?:[-*]|\d+\.)\s+(?:\[[ xX]\]\s+)?/;
/** The label at a line's start, however often it was repeated. */
export const DONT_DO_LABELS_RE = /^(?:don['’]?t\s+do\s*:\s*)+/i;

function cleanDontDoLine(line: string): string {
  // Wider than the usual white space: the other writer of packets counts these as well.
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
