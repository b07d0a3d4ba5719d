import { singleLine } from "../../common/board/signalText.js";
import { errorDetailText, sentenceOf } from "./messageTexts.js";

/** A failure as the operator reads it. */
export interface UserMessage {
  /** What happened. */
  headline: string;
  /** What was and was not changed. */
  changed: string;
  why?: string;
  next?: string;
  /** The label of one button. */
  action?: string;
  /** The raw text behind the failure. */
  details?: string;
}

/** Puts the texts into sentences. A missing headline or statement is the caller's fault. */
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
