import { membersOf } from "./json.js";

interface TransportFailure {
  /** A sentence for the operator. */
  message: string;
  /** The request may have arrived and been carried out. */
  wasSent: boolean;
}

/**
 * Matched against the system's error code or, in a browser, the message, since a page gets no code.
 */
const FAILURES: readonly (TransportFailure & { pattern: RegExp })[] = [
  {
    pattern: /^(?:ENOTFOUND|EAI_AGAIN)$/,
    message: "The service's address wasn't found. Check the internet connection.",
    wasSent: false,
  },
  {
    pattern: /^(?:ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT)$/,
    message: "Nothing answers there. Check the internet connection, or try again later.",
    wasSent: false,
  },
  {
    pattern: /CERT|VERIFY|^ERR_(?:SSL|TLS)/,
    message: "No safe connection could be made. Check this network and the computer's clock.",
    wasSent: false,
  },
  {
    pattern: /^(?:UND_ERR_SOCKET|ECONNRESET|EPIPE|HPE_\w+)$/,
    message: "The connection closed before the whole answer had come.",
    wasSent: true,
  },
  {
    pattern: /^(?:Failed to fetch|Load failed|NetworkError|network error)/,
    message: "No answer came. Check the internet connection.",
    wasSent: true,
  },
];

/**
 * Explains why a request failed. Node.js says "fetch failed" for everything and puts the reason
 * into the error's cause.
 */
export function transportFailure(error: unknown): TransportFailure {
  if (!(error instanceof Error)) return { message: String(error), wasSent: true };
  const { cause } = error;
  const reason = cause instanceof AggregateError ? cause.errors[0] : cause;
  const { code } = membersOf(reason);
  const key = typeof code === "string" ? code : error.message;
  const known = FAILURES.find(({ pattern }) => pattern.test(key));
  if (known) return { message: known.message, wasSent: known.wasSent };
  const message = (reason instanceof Error && reason.message) || error.message;
  return { message, wasSent: reason !== undefined };
}
