/*
 * Turns the newest messages of a thread and the recorded decisions into plain text for the review
 * prompt, and holds the length limits that the prompt is built with.
 */
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { canonPromptLines } from "../../dispatch/canonPrompt.js";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";

/** The text about the conversation and the operator's decisions that a hosted review receives. */

export const hostedReviewPromptLimit = 48_000;
const LINE_LIMIT = 1_200;
export const RECENT_MESSAGES = 10;

const ROLE_LABELS: Readonly<Record<ChatMessage["role"], string>> = {
  operator: "Operator",
  corvane: "Ostrand",
  crew: "Local crew",
  system: "System",
};

export function recentConversationText(thread: readonly ChatMessage[]): string {
  const lines = thread.slice(-RECENT_MESSAGES).map(({ role, body, label }) => {
    // A body of nothing but white space gives way to the label. Ten clipped messages come to at
    // most 12,030 characters plus role names and separators.
    return `${ROLE_LABELS[role]}: ${clipReviewText(body.trim() || label)}`;
  });
  return lines.join("\n\n") || "No prior conversation.";
}

export function clipReviewText(text: string, limit = LINE_LIMIT): string {
  // The dots come on top of the limit, so a text clipped at 1,200 is 1,203 characters long.
  return text.length <= limit ? text : `${text.slice(0, limit)}...`;
}

/** Null without decisions. If this fails, the review continues without them. */
export function serializeCanonForReview({
  id,
  canon,
}: Pick<ProjectRecord, "id" | "canon">): string | null {
  if (!canon?.decisions.length) return null;
  try {
    return canonPromptLines(canon).join("\n") || null;
  } catch (error) {
    console.warn(`[continuity-canon] review serialize failed for ${id}: ${errorMessageOf(error)}`);
    return null;
  }
}
