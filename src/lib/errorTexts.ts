/** Extracts the main process's own message from the error that a failed bridge call throws. */
import { REMOTE_ERROR_PREFIX } from "../../common/bridge.js";
import { endSentence } from "../../common/lib/endSentence.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject } from "../../common/lib/json.js";

const WRAPPER_RE = new RegExp(`^${REMOTE_ERROR_PREFIX}\\s+'[^']*':\\s*`, "i");
/** Matches `BoardWriteError: `, but not a bare `Error: `. */
const ERROR_CLASS_RE = /^[A-Z][A-Za-z0-9]*Error:\s+/;

/** Removes the prefix that the bridge adds to every error. */
export function cleanIpcError<Text extends string | null | undefined>(text: Text): Text | string {
  if (!text) return text;
  const received = text.trim();
  return received.replace(WRAPPER_RE, "").replace(ERROR_CLASS_RE, "").trim() || received;
}

/** Matches `launchAgent: `. The name of the function that threw means nothing to the operator. */
const OPERATION_RE = /^[a-z]+(?:[A-Z][a-z]+)+: /;

const RECORD_BUSY_RE = /event append lock is busy at .+\.lock; refusing to race another writer/;

/** Matches `EACCES: permission denied, open '/board/queue'`. */
const SYSTEM_ERROR_RE =
  /\b(ENOSPC|EDQUOT|EROFS|EACCES|EPERM): [^,']+, \w+(?: '([^']+)')?(?: -> '[^']+')?/g;

function plainSystemError(_error: string, code: string, path = ""): string {
  if (code === "ENOSPC") return "The disk is full.";
  if (code === "EDQUOT") return "Your account has no room left on the disk.";
  const place = path || "a file that it needs";
  return code === "EROFS"
    ? `Nothing can be written on the disk of ${place}.`
    : `Ostrand has no access to ${place}.`;
}

/** Returns only the sentence that the operator can use, whatever was thrown. */
export function plainErrorText(error: unknown): string {
  return cleanIpcError(errorMessageOf(error))
    .replace(/^Error:\s*/, "")
    .replace(OPERATION_RE, "")
    .replace(SYSTEM_ERROR_RE, plainSystemError)
    .replace(RECORD_BUSY_RE, "Another program is writing to the board’s record.")
    .trim();
}

/** Like `plainErrorText`, ending with a full stop. */
export function sentenceText(error: unknown): string {
  return endSentence(plainErrorText(error));
}

/** The warning of an answer whose write succeeded while something after it failed. */
export function writeWarningOf(answer: unknown): string | undefined {
  if (!isJsonObject(answer) || typeof answer.warning !== "string") return undefined;
  return answer.warning.trim() === "" ? undefined : answer.warning;
}
