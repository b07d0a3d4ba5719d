import { sentenceText } from "../lib/errorTexts.js";

export interface LaneAct<Phase> {
  /** Undefined: nothing was begun, or nothing is left to tell. */
  phase(): Phase | undefined;
  set(phase: Phase | undefined): void;
  /** Ends a step. If no control shows the act any more, the outcome is a toast. */
  finish(phase: Phase | undefined, outcome: string): void;
}

/** Of a refusal with a code: after such a one nothing is on the record, and the act can be repeated. */
export function refusedText({ message }: { message: string }): string {
  return `${sentenceText(message)} Nothing was recorded.`;
}
