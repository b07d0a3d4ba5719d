import { beginningOf } from "../../lib/redaction.js";

const MAX_LENGTH = 4000;

/**
 * As much of what an agent said of its return as lists hold of it. Its words can fill a file, and
 * every open lane sends its own with each look at the board.
 */
export function returnWords(words: string | undefined): string | undefined {
  return words && beginningOf(words, MAX_LENGTH);
}
