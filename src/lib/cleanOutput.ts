/** Makes the output of programs safe and readable for display. */
import { withoutSecrets } from "../../common/lib/redaction.js";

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

export function sanitizeLog(text: string): string {
  return withoutSecrets(stripTerminalEscapes(text)).split("\n").map(lastWriting).join("\n");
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
