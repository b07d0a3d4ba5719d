import type { SignalPayload } from "../../../common/board/packet/signalPayloads.js";

/** What an agent's instructions hold in these lines of its return, until it fills them in. */
export const RETURN_TEMPLATE = {
  state: "<READY|IN_PROGRESS|REVIEW_READY|RETURNED|BLOCKED|DEFERRED>",
  verdict: "<short result>",
  report: "<absolute or repo-relative report path>",
  next: "<next actor and concrete next action>",
} as const;

export const TEMPLATE_LINES = ["state", "verdict", "report", "next"] as const;

/**
 * The lines that the agent left as the template has them. Nothing else in angle brackets counts,
 * because a match drops the whole return, and agents write about types, tags and comparisons.
 */
export function unfilledLinesOf(payload: SignalPayload): readonly string[] {
  return TEMPLATE_LINES.filter((key) => {
    const value = payload.get(key)?.toLowerCase() ?? "";
    return (
      PLACEHOLDERS.some((text) => value.includes(text)) || (key === "state" && isChoice(value))
    );
  });
}

const { verdict, report, next } = RETURN_TEMPLATE;
const PLACEHOLDERS = [verdict, report, next];

/** The template offers several States, and some agents only take its brackets away. */
const isChoice = (state: string) => state.includes("|");
