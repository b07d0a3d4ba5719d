import { singleLine } from "../../common/board/signalText.js";

/** The text on one line, ended like a sentence. Nothing when there is none. */
export function sentenceOf(text: string | null | undefined): string | undefined {
  const line = singleLine(text ?? "");
  if (line === "") return undefined;
  return /[.!?…:)"'”]$/.test(line) ? line : `${line}.`;
}

/** The raw words behind a failure, whatever was thrown. */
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
