/**
 * The one way to the network for everything that carries a secret or reads somebody's answer:
 * within a time and a size, to the address that was asked and to no other.
 */
import { isSet } from "../product.js";
import { serviceWords } from "./serviceWords.js";
import { transportFailure } from "./transportFailure.js";

export interface FetchBounds {
  /** Covers the whole exchange, the reading of the answer too. */
  timeoutMs: number;
  maxBytes: number;
  /** Kept out of the words about a failure. */
  secrets?: readonly string[];
  fetch?: typeof globalThis.fetch;
  /**
   * The status is the answer: a success isn't read any further, and of a refusal whatever comes in
   * time.
   */
  statusOnly?: boolean;
}

type BoundedAnswer =
  | {
      answered: true;
      /** A redirect is a status like any other: nothing follows it. */
      status: number;
      ok: boolean;
      statusText: string;
      headers: Headers;
      text: string;
      /** The answer was longer than allowed; `text` is its beginning, or empty. */
      tooLong: boolean;
    }
  | {
      answered: false;
      reason: "not_set" | "timed_out" | "redirected" | "unreachable";
      message: string;
      /** The request may have arrived, and may have been carried out. */
      wasSent: boolean;
    };

export async function boundedFetch(
  url: string,
  request: Pick<RequestInit, "method" | "headers" | "body">,
  bounds: FetchBounds,
): Promise<BoundedAnswer> {
  const { timeoutMs, maxBytes, secrets = [], fetch = globalThis.fetch, statusOnly } = bounds;
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    if (!isSet(url)) {
      return refusal("not_set", "This build of Ostrand has no address for this service.");
    }
    const { method, headers, body } = request;
    const response = await fetch(url, {
      method,
      headers,
      body,
      redirect: "manual",
      signal: abort.signal,
    });
    // A page isn't told the status of a redirect.
    if (response.type === "opaqueredirect") {
      return refusal("redirected", "The service sent the request on to another address.");
    }
    const { status, ok, statusText } = response;
    const read = statusOnly
      ? await readRefusal(response, maxBytes)
      : await readWithin(response, maxBytes);
    return { answered: true, status, ok, statusText, headers: response.headers, ...read };
  } catch (error) {
    if (abort.signal.aborted) return refusal("timed_out", "The request timed out.", true);
    const { message, wasSent } = transportFailure(error);
    return refusal("unreachable", serviceWords(message, secrets), wasSent);
  } finally {
    clearTimeout(timer);
  }
}

function refusal(
  reason: Extract<BoundedAnswer, { answered: false }>["reason"],
  message: string,
  wasSent = false,
): BoundedAnswer {
  return { answered: false, reason, message, wasSent };
}

async function readRefusal(response: Response, maxBytes: number) {
  const unread = { text: "", tooLong: false };
  if (!response.ok) return readWithin(response, maxBytes).catch(() => unread);
  response.body?.cancel().catch(() => {});
  return unread;
}

/** At most so much of a body, and whether there was more. */
export async function readWithin(
  response: Response,
  maxBytes: number,
): Promise<{ text: string; tooLong: boolean }> {
  const reader = response.body?.getReader();
  if (!reader) return { text: "", tooLong: false };
  if (Number(response.headers.get("content-length")) > maxBytes) {
    cancelQuietly(reader);
    return { text: "", tooLong: true };
  }
  const decoder = new TextDecoder();
  let text = "";
  let size = 0;
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return { text: text + decoder.decode(), tooLong: false };
    text += decoder.decode(value.subarray(0, maxBytes - size), { stream: true });
    size += value.length;
    if (size > maxBytes) {
      cancelQuietly(reader);
      return { text, tooLong: true };
    }
  }
}

/** Nobody waits for the service to hear that the rest isn't wanted. */
function cancelQuietly(reader: ReadableStreamDefaultReader): void {
  reader.cancel().catch(() => {});
}
