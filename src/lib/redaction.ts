/** Credentials and terminal codes in text that is shown. */
import {
  REDACTED,
  redactContextSecrets,
  redactShortForms,
  SIGN,
} from "../../common/lib/redaction.js";

/** Stronger than what is done to text that leaves: it may take out more than credentials. */
export function redactSecrets(original: string): string {
  const text = redactContextSecrets(original)
    .text.replace(/((?:bearer|basic|token)[ \t]+)(?!\[REDACTED)[\w.~+/=-]{8,}/gi, `$1${REDACTED}`)
    .replace(ENVIRONMENT_RE, (assignment, name: string, value: string) =>
      WHOLLY_REDACTED_RE.test(value) ? assignment : name + REDACTED,
    );
  return redactShortForms(text);
}

/** `MY_TOKEN=…`, with a value of any length. */
const ENVIRONMENT_NAME = /\b\w*_(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|PWD|CREDENTIALS?)/.source;
const ANY_VALUE = /\[REDACTED[^\]\r\n]*\][^\s"']*|"[^"\r\n]*"|'[^'\r\n]*'|[^\s"']+/.source;
const ENVIRONMENT_RE = new RegExp(`(${ENVIRONMENT_NAME}${SIGN})(${ANY_VALUE})`, "gi");
const WHOLLY_REDACTED_RE = /^(["']?)\[REDACTED[^\]]*\]\1$/;

const ESCAPE_SEQUENCES = [
  // Links and window titles. One that isn't closed on its line must not take the next lines along.
  /\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)/g,
  // Colours and movements of the cursor.
  /\x1b\[[0-?]*[ -/]*[@-~]/g,
  // Character sets.
  /\x1b[ -/]+[0-~]/g,
  /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g,
];

/** Leaves tabs and line breaks. */
export function stripTerminalEscapes(text: string): string {
  return ESCAPE_SEQUENCES.reduce((rest, pattern) => rest.replace(pattern, ""), text);
}

/** A program's output as it may be shown. */
export function sanitizeLog(text: string): string {
  return redactSecrets(stripTerminalEscapes(text)).split("\n").map(lastWriting).join("\n");
}

/** A carriage return begins the line again: of a progress display only its last state is left. */
function lastWriting(line: string): string {
  let end = line.length;
  while (line[end - 1] === "\r") end -= 1;
  return line.slice(line.lastIndexOf("\r", end - 1) + 1, end);
}

/** The last lines that say something. */
export function sanitizeLogTail(text: string | null | undefined, lineCount = 12): string {
  return sanitizeLog(text ?? "")
    .split("\n")
    .map((line) => line.trimEnd())
    .filter((line) => line !== "")
    .slice(-lineCount)
    .join("\n");
}
