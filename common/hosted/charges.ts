import { type AccountFetchResponse, NoAnswerError } from "../account/accountFetch.js";
import { endSentence } from "../lib/endSentence.js";

/** Whether the request may have been carried out and charged although no answer arrived. */
export function wasPerhapsCharged(error: unknown): boolean {
  return error instanceof NoAnswerError && error.wasSent;
}

/**
 * True if a gateway stopped waiting for the service. The service may still be working, and may
 * charge for it.
 */
export function isLostBehindGateway({
  status,
  data,
}: Pick<AccountFetchResponse, "status" | "data">): boolean {
  return (status === 502 || status === 504) && data === null;
}

/**
 * `mayRepeat` is true for requests of a browser, which may send them again when a connection closes
 * early.
 */
export function withChargeNote(message: string, mayRepeat = false): string {
  const times = mayRepeat ? ", perhaps more than once" : "";
  return `${endSentence(message)} It may have been charged${times}; check your balance before you ask again.`;
}
