import { NoAnswerError } from "../account/accountFetch.js";
import { endSentence } from "../lib/endSentence.js";

/** Whether the request may have been carried out and charged although no answer arrived. */
export function wasPerhapsCharged(error: unknown): boolean {
  return error instanceof NoAnswerError && error.wasSent;
}

/**
 * True if the service, or a gateway in front of it, failed. The work may be done and booked
 * nevertheless. With any other status the service refused it.
 */
export function isServiceFailure(status: number | undefined): boolean {
  return status !== undefined && status >= 500;
}

/**
 * `mayRepeat` is true for requests of a browser, which may send them again when a connection closes
 * early.
 */
export function withChargeNote(message: string, mayRepeat = false): string {
  const times = mayRepeat ? ", perhaps more than once" : "";
  return `${endSentence(message)} It may have been charged${times}; check your balance before you ask again.`;
}
