import { sentenceText } from "../../lib/errorTexts.js";

export interface LaneAct<Phase> {
  /** Undefined if nothing was started, or if nothing remains to be shown. */
  phase(): Phase | undefined;
  set(phase: Phase | undefined): void;
  /** Ends a step. If no component shows the action any more, the result is shown as a toast. */
  finish(phase: Phase | undefined, outcome: string): void;
}

/**
 * Only for refusals with a code. They guarantee that nothing was recorded, so the action can be
 * repeated.
 */
export function refusedText({ message }: { message: string }): string {
  return `${sentenceText(message)} Nothing was recorded.`;
}
