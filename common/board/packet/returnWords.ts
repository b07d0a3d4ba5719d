import { beginningOf } from "../../lib/redaction.js";

const MAX_LENGTH = 4000;

/**
 * Shortens an agent's text for lists. It can be as long as a file, and each open lane's text is
 * sent each time the board is read.
 */
export function returnWords(words: string | undefined): string | undefined {
  return words && beginningOf(words, MAX_LENGTH);
}

/** The record's next step for a pasted return that names none. */
export const NEXT_OF_PASTED_RETURN = "Operator reviews this return in Ostrand.";

/** The next step that the agent itself named. */
export function agentsNextStep(next: string | undefined): string | undefined {
  return next === NEXT_OF_PASTED_RETURN ? undefined : next;
}
