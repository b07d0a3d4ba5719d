import { isActClosedToRuns } from "../../../common/board/packet/operatorActs.js";
import { cleanSignalAction } from "../../../common/lib/signalText.js";
import { windows1252Byte } from "../../../common/lib/windows1252.js";

/**
 * Text that an agent printed is never copied into a packet. The return is rebuilt from fields that
 * passed all rules here, so that this console, its page and the companion program all read the same
 * fields.
 */

const FIRST_LINE = "TAVRIN_SIGNAL:";

/**
 * Every control character except tab and line feed, because some readers treat them as line breaks.
 */
const FORBIDDEN = /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u2028\u2029]/;

const RETURN_STATES: ReadonlySet<string> = new Set([
  "RETURNED",
  "RETURNED_UNREVIEWED",
  "REVIEW_READY",
  "AWAITING_REVIEW",
  "BLOCKED",
  "DEFERRED",
]);

/**
 * An agent's instructions offer these States too. They say that it goes on, so they count only in the
 * block with which it ends, and mean another one there: work that isn't done waits for an answer.
 */
const GOES_ON: ReadonlyMap<string, string> = new Map([
  ["READY", "RETURNED_UNREVIEWED"],
  ["IN_PROGRESS", "BLOCKED"],
]);

/**
 * Keys that the record reads as a task or dispatch id. `dispatch_id` may stay, since it proves
 * nothing.
 */
const ID_FIELDS = ["dispatchid", "id", "taskid"];

/**
 * Fields that contain the companion program's own observations. Agents repeat them from earlier
 * blocks, where a copy would look like a real observation, so they are left out.
 */
const OBSERVED_FIELDS: ReadonlySet<string> = new Set([
  "scope",
  "adjudication",
  "gated_claims",
  "canon_digest",
  "ignition_pid",
  "ignition_log",
]);

/** The signal block to write for this run's task and agent, or null when it isn't acceptable. */
export function canonicalRunReturn(
  body: string,
  taskId: string,
  agent: string,
  states: Pick<ReadonlySet<string>, "has"> = RETURN_STATES,
): string | null {
  const text = body.trim().replaceAll("\r\n", "\n");
  if (FORBIDDEN.test(text) || repairsToSpaceOrControl(text)) return null;
  const fields = readFields(text);
  if (!fields) return null;

  const value = (key: string) => fields.get(key) ?? "";
  if (value("task") !== taskId) return null;
  if (value("agent") && value("agent") !== agent) return null;
  if (ID_FIELDS.some((key) => fields.has(key))) return null;
  if (!states.has(value("state"))) return null;
  if (!value("verdict") && !value("report")) return null;
  if (isActClosedToRuns(cleanSignalAction(value("action")))) return null;

  const rest = [...fields].filter(
    ([key]) => key !== "task" && key !== "agent" && !OBSERVED_FIELDS.has(key),
  );
  // The record uses `agent=` before any other name, so this line is always present.
  const lines = [["task", taskId], ["agent", agent], ...rest].map((field) => field.join("="));
  return [FIRST_LINE, ...lines].join("\n");
}

/** The same for a block that says how far the agent is. */
export function canonicalNote(body: string, taskId: string, agent: string): string | null {
  return canonicalRunReturn(body, taskId, agent, GOES_ON);
}

/** The return that such a block is when the agent ends with it. */
export function noteAsReturn(note: string): string {
  return note.replace(/^state=(.*)/m, (_, state) => `state=${GOES_ON.get(state)}`);
}

/** The value of the first `state=` line. */
export function signalStateOf(body: string): string | null {
  return /^state=(.*)$/m.exec(body)?.[1]?.trim() ?? null;
}

function readFields(text: string): Map<string, string> | undefined {
  const [first, ...lines] = text.split("\n");
  if (first !== FIRST_LINE) return undefined;
  const fields = new Map<string, string>();
  for (const line of lines) {
    if (line.trim() === "") continue;
    const [, key, value] = /^([a-z_]+)=(.*)$/.exec(line) ?? [];
    if (key === undefined || value === undefined || fields.has(key)) return undefined;
    // Agents quote code in their verdicts, and three backticks would open a fence.
    fields.set(key, value.trim().replaceAll("`", "'"));
  }
  return fields;
}

/**
 * White space and control characters beyond ASCII. Only these could change how a block is read
 * after a repair.
 */
const CHANGES_READING = /[\u0080-\u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]/;

/**
 * Some readers repair UTF-8 text that was decoded as Windows-1252. True when that repair would
 * create a blank or line break, and so possibly another field.
 */
function repairsToSpaceOrControl(text: string): boolean {
  for (let at = 0; at < text.length; at += 1) {
    const lead = text.charCodeAt(at);
    // No blank or control character has four bytes.
    if (lead < 0xc2 || lead >= 0xf0) continue;
    const second = continuationBits(text, at + 1);
    const third = lead < 0xe0 ? 0 : continuationBits(text, at + 2);
    if (second === undefined || third === undefined) continue;
    const repaired =
      lead < 0xe0 ? ((lead & 0x1f) << 6) | second : ((lead & 0x0f) << 12) | (second << 6) | third;
    const isShortest = lead < 0xe0 || repaired >= 0x800;
    if (isShortest && CHANGES_READING.test(String.fromCharCode(repaired))) return true;
  }
  return false;
}

/** The bits that the character at this position adds to the repaired one. */
function continuationBits(text: string, at: number): number | undefined {
  const byte = windows1252Byte(text.charAt(at)) ?? 0;
  return byte >= 0x80 && byte <= 0xbf ? byte & 0x3f : undefined;
}
