/** What the main process said, out of what a failed call of the bridge throws. */
import { LOCK_BUSY_PREFIX, NOT_STARTED } from "../../common/board/boardTexts.js";
import { evidenceMissingText, ILLEGAL_TRANSITION } from "../../common/board/packet/packet.js";
import { ACCEPT_NEEDS_VERIFIED_WORK, ACCEPT_REFUSED } from "../../common/board/packetEvents.js";
import { REMOTE_ERROR_PREFIX } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject } from "../../common/lib/json.js";

const WRAPPER_RE = new RegExp(`^${REMOTE_ERROR_PREFIX}\\s+'[^']*':\\s*`, "i");
/** `BoardWriteError: `, but not a bare `Error: `. */
const ERROR_CLASS_RE = /^[A-Z][A-Za-z0-9]*Error:\s+/;

/** Without the bridge's own words in front. */
export function cleanIpcError<Text extends string | null | undefined>(text: Text): Text | string {
  if (!text) return text;
  const received = text.trim();
  return received.replace(WRAPPER_RE, "").replace(ERROR_CLASS_RE, "").trim() || received;
}

/** `launchAgent: `: who threw it means nothing to the operator. */
const OPERATION_RE = /^[a-z]+(?:[A-Z][a-z]+)+: /;

/** The sentence alone, whatever was thrown. */
export function plainErrorText(error: unknown): string {
  return cleanIpcError(errorMessageOf(error))
    .replace(/^Error:\s*/, "")
    .replace(OPERATION_RE, "")
    .trim();
}

/** The same, ended like a sentence. */
export function sentenceText(error: unknown): string {
  const text = plainErrorText(error);
  return text === "" || /[.!?…]$/.test(text) ? text : `${text}.`;
}

/** Why an agent wasn't started. Null: something else failed, perhaps after the start. */
export function runRefusalText(error: unknown): string | null {
  const text = cleanIpcError(errorMessageOf(error)).replace(/^Error:\s+/, "");
  const [agent = ""] = text.split(NOT_STARTED, 1);
  return agent !== text && /^\S+$/.test(agent) ? text : null;
}

/** An accept that was refused before anything was written. */
export type AcceptRefusal =
  | {
      kind: "transition";
      message: string;
      /** The State that has no accept. */
      fromState: string | null;
    }
  | { kind: "refused" | "not_verified" | "no_evidence" | "busy"; message: string };

const ACCEPT_REFUSALS = [
  ["refused", ACCEPT_REFUSED],
  ["not_verified", ACCEPT_NEEDS_VERIFIED_WORK],
  ["no_evidence", evidenceMissingText("accept")],
  ["busy", LOCK_BUSY_PREFIX],
] as const;

const TRANSITION_RE = new RegExp(`^${ILLEGAL_TRANSITION}\\b(?:: (\\S+) --accept-->)?`);

/** Null: the accept may have written something. */
export function classifyAcceptRefusal(error: unknown): AcceptRefusal | null {
  const message = plainErrorText(error);
  const transition = TRANSITION_RE.exec(message);
  if (transition) return { kind: "transition", message, fromState: transition[1] ?? null };
  const refusal = ACCEPT_REFUSALS.find(([, beginning]) => message.startsWith(beginning));
  return refusal ? { kind: refusal[0], message } : null;
}

/** The write landed, and the sentence says what didn't. */
export function writeWarningOf(answer: unknown): string | undefined {
  if (!isJsonObject(answer) || typeof answer.warning !== "string") return undefined;
  return answer.warning.trim() === "" ? undefined : answer.warning;
}
