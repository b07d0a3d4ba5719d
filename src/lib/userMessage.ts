import { singleLine } from "../../common/lib/signalText.js";

/** An error message for the operator. */
export interface UserMessage {
  /** What happened. */
  headline: string;
  /** What was changed and what wasn't. */
  changed: string;
  why?: string;
  next?: string;
  /** The label of the one button. */
  action?: string;
  /** The original text of the error. */
  details?: string;
}

/**
 * Ends each text like a sentence. The headline and `changed` are required; leaving one out is a bug
 * in the caller.
 */
export function userMessage(texts: UserMessage & { error?: unknown }): UserMessage {
  const headline = sentenceOf(texts.headline);
  const changed = sentenceOf(texts.changed);
  if (!headline) throw new TypeError("userMessage: a headline (what happened) is required");
  if (!changed) throw new TypeError("userMessage: say what was and was not changed");
  const why = sentenceOf(texts.why);
  const next = sentenceOf(texts.next);
  const action = singleLine(texts.action ?? "");
  const details = (texts.details ?? errorDetailText(texts.error))?.trim();
  return {
    headline,
    changed,
    ...(why && { why }),
    ...(next && { next }),
    ...(action && { action }),
    ...(details && details !== headline && { details }),
  };
}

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
