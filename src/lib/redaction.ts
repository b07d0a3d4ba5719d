/** Removes credentials and terminal codes from text before it is shown. */
import {
  REDACTED,
  redactContextSecrets,
  redactShortForms,
  SIGN,
} from "../../common/lib/redaction.js";

/**
 * Removes more than the redaction of text that leaves the computer: on screen, taking out too much
 * does no harm.
 */
export function redactSecrets(original: string): string {
  const text = redactContextSecrets(original)
    .text.replace(/((?:bearer|basic|token)[ \t]+)(?!\[REDACTED)[\w.~+/=-]{8,}/gi, `$1${REDACTED}`)
    .replace(ENVIRONMENT_RE, (assignment, name: string, value: string) =>
      WHOLLY_REDACTED_RE.test(value) ? assignment : name + REDACTED,
    );
  return redactShortForms(text);
}

/** Matches `MY_TOKEN=…`, with a value of any length. */
const ENVIRONMENT_NAME = /\b\w*_(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|PWD|CREDENTIALS?)/.source;
const ANY_VALUE = /\[REDACTED[^\]\r\n]*\][^\s"']*|"[^"\r\n]*"|'[^'\r\n]*'|[^\s"']+/.source;
const ENVIRONMENT_RE = new RegExp(`(${ENVIRONMENT_NAME}${SIGN})(${ANY_VALUE})`, "gi");
const WHOLLY_REDACTED_RE = /^(["']?)\[REDACTED[^\]]*\]\1$/;

const ESCAPE_SEQUENCES = [
  // Links and window titles. The pattern stops at the end of the line, so that an unclosed one
  // doesn't swallow the next lines.
  /\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)/g,
  // Colours and cursor movements.
  /\x1b\[[0-?]*[ -/]*[@-~]/g,
  // Changes of the character set.
  /\x1b[ -/]+[0-~]/g,
  /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g,
];

/** Keeps tabs and line breaks. */
export function stripTerminalEscapes(text: string): string {
  return ESCAPE_SEQUENCES.reduce((rest, pattern) => rest.replace(pattern, ""), text);
}

/** Makes a program's output safe and readable for display. */
export function sanitizeLog(text: string): string {
  return redactSecrets(stripTerminalEscapes(text)).split("\n").map(lastWriting).join("\n");
}

/**
 * A carriage return starts the line again, so only the last state of a progress display is kept.
 */
function lastWriting(line: string): string {
  let end = line.length;
  while (line[end - 1] === "\r") end -= 1;
  return line.slice(line.lastIndexOf("\r", end - 1) + 1, end);
}

/** The last lines that aren't empty. */
export function sanitizeLogTail(text: string | null | undefined, lineCount = 12): string {
  return sanitizeLog(text ?? "")
    .split("\n")
    .map((line) => line.trimEnd())
    .filter((line) => line !== "")
    .slice(-lineCount)
    .join("\n");
}
