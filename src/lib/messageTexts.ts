import { singleLine } from "../../common/lib/signalText.js";

/**
 * Puts the text on one line and ends it with a full stop if it needs one. Undefined when it is
 * empty.
 */
export function sentenceOf(text: string | null | undefined): string | undefined {
  const line = singleLine(text ?? "");
  if (line === "") return undefined;
  return /[.!?…:)"'”]$/.test(line) ? line : `${line}.`;
}

/** The original message of a failure, whatever was thrown. */
export function errorDetailText(error: unknown): string | undefined {
  if (error === null || error === undefined) return undefined;
  if (error instanceof Error) return error.message.trim() || error.name || String(error);
  if (typeof error === "string") return error.trim() || undefined;
  return jsonText(error) ?? String(error);
}

function jsonText(value: unknown): string | undefined {
  try {
    const text: string | undefined = JSON.stringify(value);
    return text === "{}" ? undefined : text;
  } catch {
    return undefined;
  }
}
