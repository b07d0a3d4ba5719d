import { isServiceFailure } from "../../../common/hosted/charges.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { clockTime } from "../../lib/times.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import type { FleetReviewAnswer } from "./fleetReview.js";

/**
 * Messages for the thread about a hosted review that is running, was refused, or whose answer was
 * lost.
 */

export function reviewLabel(at: Date): string {
  return `Ostrand · hosted review · ${clockTime(at)}`;
}

export function reviewSentMessage(projectId: string, at: Date): ChatMessage {
  return {
    id: `m-synth-sent-${projectId}-${at.getTime()}`,
    role: "corvane",
    label: reviewLabel(at),
    pill: { variant: "active", text: "Under review" },
    body: "The hosted service is reviewing this task. Its answer comes here.",
    awaitsAnswer: true,
  };
}

type Refusal = Extract<FleetReviewAnswer, { ok: false }>;

/** `advice` says what to do if the service's own message doesn't. */
const REFUSALS: Readonly<Record<Refusal["error"], { title: string; advice?: string }>> = {
  not_configured: { title: "No hosted service" },
  bridge_missing: { title: "No hosted service" },
  auth_missing: { title: "Sign in first" },
  auth_expired: { title: "Sign in again" },
  insufficient_credits: {
    title: "Not enough balance",
    advice: "An administrator adds prepaid credits.",
  },
  network: { title: "No answer arrived" },
  backend_error: { title: "The service refused the review", advice: "Try again later." },
  validation: { title: "No review came back" },
};

/** Without advice to try again, since this attempt may have been charged. */
const FAILED = { title: "The service failed", advice: "" };

export function reviewRefusedMessage(
  projectId: string,
  { error, message, status }: Refusal,
  at: Date,
): ChatMessage {
  const { title, advice = "" } = isServiceFailure(status) ? FAILED : REFUSALS[error];
  return {
    id: `m-synth-err-${projectId}-${at.getTime()}`,
    role: "system",
    label: reviewLabel(at),
    pill: { variant: "alert", text: title },
    body: `${sentenceText(message)} ${advice}`.trim(),
  };
}

/** Says so if the answer to a message can no longer arrive, because no page waits for it. */
export function withLostAnswer(message: ChatMessage, isAwaited: boolean): ChatMessage {
  if (!message.awaitsAnswer || isAwaited) return message;
  return {
    ...message,
    pill: { variant: "alert", text: "No answer" },
    body: "No answer arrived; it may have been charged. Check your balance before you ask again.",
  };
}
