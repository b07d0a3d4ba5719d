import { RefusalError } from "../../lib/refusals.js";
import { literally, requireString, singleLine, slugOf } from "../signalText.js";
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
 * A task packet is one Markdown file in the board's `queue/` that any editor may change. A line of
 * it ends at a line feed. Patterns that ignore letter case go without the `u` flag, which would
 * take "ſ" for "s".
 */

/** The pattern of a task id, for use inside others that ignore letter case. */
export const TASK_ID = "TASK-[a-z0-9]+(?:-[a-z0-9]+)?";

/** Compare task ids in upper case. */
export const TASK_ID_RE = new RegExp(`^${TASK_ID}$`, "i");
/** `TASK-0042-some-title.md` */
export const TASK_FILE_RE = new RegExp(`^${TASK_ID}-.+\\.md$`, "i");

const TITLE_TASK_ID_RE = new RegExp(`(?<![^\\n])#\\s+(${TASK_ID})\\s+[-–—:]\\s+\\S`, "i");

/** The task that the packet's heading declares, in upper case. */
export function packetTaskIdFromMarkdown(text: string): string | undefined {
  return TITLE_TASK_ID_RE.exec(text)?.[1]?.toUpperCase();
}

/** The heading without the task id; the fallback is the packet's own id. */
export function packetTitleFromMarkdown(text: string, fallbackTaskId: string): string {
  const heading = /(?<![^\n])#\s+(\S[^\n]*)/.exec(text)?.[1]?.trim() || fallbackTaskId;
  const taskId = new RegExp(`^${literally(fallbackTaskId)}\\s*[-:]*`, "i");
  return heading.replace(taskId, "").trim() || heading;
}

/** The value of the first line that names the header field; a line end counts as white space. */
export function packetFieldFromMarkdown(text: string, field: string): string | undefined {
  const line = new RegExp(`(?<![^\\n])${literally(field)}[^\\S\\n]*:\\s*(\\S[^\\n]*)`, "i");
  return line.exec(text)?.[1]?.trim();
}

/** The first State line of the whole text governs, wherever it stands. */
export function currentStateFromMarkdown(text: string): StateRead {
  return normalizeStateForRead(packetFieldFromMarkdown(text, "state"));
}

/** A State as a caller asks for it; refuses all but the fourteen. */
export function normalizeStateForWrite(value: unknown): PacketState {
  const asked = requireString(value, "state").toUpperCase().replace(/[-\s]/g, "_");
  const state = VALID_STATES.find((valid) => valid === asked);
  if (!state) throw new Error(`Unsupported state: ${asked}`);
  return state;
}

interface TransitionRequest {
  /** The verb. */
  action: unknown;
  /** The State that the caller believes the packet is in. */
  fromState?: string;
  /** References that the caller vouches for, besides those in the packet. */
  evidenceCount?: number;
}

/** Refuses a change of State that the packet's text, as it is now, doesn't allow. */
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
 * The packet with its State line set: in place in the header right under the title, or new at that
 * header's end. A State line above the title is the one that readers use, so it follows.
 */
export function replaceOrInsertState(text: string, state: PacketState): string {
  const stateLine = `State: ${state}`;
  const lines = text.split(/\r?\n/);
  const title = lines.findIndex((line) => /^#\s/.test(line));
  if (title === -1) return `${stateLine}\n\n${text}`;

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
  return slugOf(title, 58) || "task";
}

/** The task's part of the name of a pasted return's file. */
export function safeTaskSlug(taskId: string): string {
  const slug = taskId
    .toUpperCase()
    .replace(/[^A-Z0-9-]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return slug.slice(0, 64) || "TASK-MANUAL";
}
