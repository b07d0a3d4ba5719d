import { NoAnswerError } from "../account/accountFetch.js";
import { endSentence } from "../lib/endSentence.js";

/** The request may have been carried out, and paid for, though its answer is lost. */
export function wasPerhapsCharged(error: unknown): boolean {
  return error instanceof NoAnswerError && error.wasSent;
}

/** `mayRepeat`: a browser sends it, which does so again by itself when a connection closes early. */
export function withChargeNote(message: string, mayRepeat = false): string {
  const times = mayRepeat ? ", perhaps more than once" : "";
  return `${endSentence(message)} It may have been charged${times}; check your balance before you ask again.`;
}
