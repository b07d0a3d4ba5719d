import { literally } from "../../lib/literally.js";
import { RefusalError } from "../../lib/refusals.js";
import { requireString, singleLine, slugOfText, withoutDirections } from "../../lib/signalText.js";
import { evidenceCountFromMarkdown } from "./evidence.js";
import {
  EVIDENCE_REQUIRED_ACTIONS,
  isAllowedTransition,
  normalizeStateForRead,
  type PacketState,
  type StateRead,
  VALID_STATES,
} from "./states.js";

/**
 * A task packet is one Markdown file in the board's `queue/`, which any editor may change. Lines
 * end at a line feed. Patterns that ignore letter case must not have the `u` flag, which would make
 * "ſ" match "s".
 */

/** The source of a pattern for task ids, to be used inside patterns that ignore letter case. */
export const TASK_ID = "TASK-[a-z0-9]+(?:-[a-z0-9]+)?";

/** Matches any letter case. Convert task ids to upper case before comparing them. */
export const TASK_ID_RE = new RegExp(`^${TASK_ID}$`, "i");
/** Matches file names such as `TASK-0042-some-title.md`. */
export const TASK_FILE_RE = new RegExp(`^${TASK_ID}-.+\\.md$`, "i");

/**
 * Editors may put a byte-order mark at the beginning of a file, some at each saving. It stays
 * there, even if an earlier version wrote a line above it.
 */
const LINE_START = "(?<![^\\n])\\ufeff*";

const HEADING_RE = new RegExp(`${LINE_START}#[^\\S\\n]+(\\S[^\\n]*)`);
const ID_AND_TITLE_RE = new RegExp(`^(${TASK_ID})(?:\\s*[-–—:]\\s*|\\s+|$)(.*)$`, "is");

interface PacketHeading {
  /** In upper case. Undefined if the heading names no task. */
  taskId: string | undefined;
  /** The heading without the task id, unless that is all it says. */
  title: string;
  /** Where the heading's line ends in the text. */
  end: number;
}

/** The packet's heading: its first line that begins with a single `#` and says something. */
export function packetHeading(text: string): PacketHeading | undefined {
  const found = HEADING_RE.exec(text);
  if (!found?.[1]) return undefined;
  // Invisible characters that change the reading direction could make a title look like a State or
  // another task.
  const heading = withoutDirections(found[1]).trim();
  const [, taskId, title] = ID_AND_TITLE_RE.exec(heading) ?? [];
  return {
    taskId: taskId?.toUpperCase(),
    title: title?.trim() || heading,
    end: found.index + found[0].length,
  };
}

/**
 * The task of a packet, as its heading says, or else its file's name. Undefined without a heading:
 * such a file holds only what somebody added under a packet's earlier name.
 */
export function packetTaskId(text: string, filename: string): string | undefined {
  const heading = packetHeading(text);
  return heading && (heading.taskId ?? taskIdOfFilename(filename));
}

/** The name's first two parts, because the third can be the first word of the title. */
export function taskIdOfFilename(filename: string): string | undefined {
  return /^(TASK-[a-z0-9]+)-/i.exec(filename)?.[1]?.toUpperCase();
}

/** Whether a file in the queue has the name of this task's packet. */
export function isNamedAfter(filename: string, taskId: string): boolean {
  return TASK_FILE_RE.test(filename) && filename.toUpperCase().startsWith(`${taskId}-`);
}

/**
 * The value of a header field, from the first line that names it. Blanks at both ends are dropped.
 */
export function packetFieldFromMarkdown(text: string, field: string): string | undefined {
  const line = new RegExp(`${LINE_START}${literally(field)}[^\\S\\n]*:\\s*(\\S[^\\n]*)`, "i");
  return line.exec(text)?.[1]?.trim();
}

/** The packet's State. The first State line counts, wherever it stands in the text. */
export function currentStateFromMarkdown(text: string): StateRead {
  return normalizeStateForRead(packetFieldFromMarkdown(text, "state"));
}

/** Validates a State that a caller asks for. Throws unless it is one of the known States. */
export function normalizeStateForWrite(value: unknown): PacketState {
  const asked = requireString(value, "state").toUpperCase().replace(/[-\s]/g, "_");
  const state = VALID_STATES.find((valid) => valid === asked);
  if (!state) throw new Error(`Unsupported state: ${asked}`);
  return state;
}

interface TransitionRequest {
  /** The verb of the transition. */
  action: unknown;
  /** The State in which the caller last saw the packet. */
  fromState?: string;
  /** Evidence that the caller knows of besides the references in the packet. */
  evidenceCount?: number;
}

/** Throws when the packet's current text doesn't allow the change of State. */
export function assertTransition(text: string, request: TransitionRequest, to: PacketState): void {
  const verb = singleLine(requireString(request.action, "action"));
  const current = currentStateFromMarkdown(text);
  if (request.fromState) {
    const believed = normalizeStateForRead(singleLine(request.fromState));
    if (believed !== current) {
      throw new Error(
        `Packet state changed on disk (${believed} -> ${current}). Refresh before writing.`,
      );
    }
  }
  if (!isAllowedTransition(current, verb, to)) {
    throw new RefusalError(
      "ILLEGAL_TRANSITION",
      `Illegal transition: ${current} --${verb}--> ${to}`,
      current,
    );
  }
  if (
    EVIDENCE_REQUIRED_ACTIONS.has(verb) &&
    evidenceCountFromMarkdown(text) + (request.evidenceCount ?? 0) <= 0
  ) {
    throw new RefusalError(
      "EVIDENCE_MISSING",
      `${verb} requires at least one evidence reference in the packet before writing.`,
    );
  }
}

const STATE_LINE_RE = /^state\s*:/i;

/**
 * Sets the packet's State line. It is replaced in the header below the title, or added at the end
 * of that header. Readers use the first State line, so one above the title is changed too.
 */
export function replaceOrInsertState(text: string, state: PacketState): string {
  const [mark = ""] = /^\ufeff+/.exec(text) ?? [];
  if (mark) return `${mark}${replaceOrInsertState(text.slice(mark.length), state)}`;
  const stateLine = `State: ${state}`;
  const heading = packetHeading(text);
  if (!heading) return `${stateLine}\n\n${text}`;
  const lines = text.split(/\r?\n/);
  const title = text.slice(0, heading.end).split("\n").length - 1;

  const above = lines.findIndex((line) => STATE_LINE_RE.test(line));
  if (above !== -1 && above < title) lines[above] = stateLine;

  let at = title + 1;
  while (at < lines.length && !endsHeader(lines[at] ?? "")) at += 1;
  lines.splice(at, STATE_LINE_RE.test(lines[at] ?? "") ? 1 : 0, stateLine);
  return lines.join("\n");
}

function endsHeader(line: string): boolean {
  return line.trim() === "" || /^#+\s/.test(line) || STATE_LINE_RE.test(line);
}

/** The title's part of a packet's file name. */
export function sanitizeSlug(title: string): string {
  return slugOfText(title, 58) || "task";
}

/** The task's part in the file name of a pasted return. */
export function safeTaskSlug(taskId: string): string {
  const slug = taskId
    .toUpperCase()
    .replace(/[^A-Z0-9-]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return slug.slice(0, 64) || "TASK-MANUAL";
}
