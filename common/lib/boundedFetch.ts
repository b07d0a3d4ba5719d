/**
 * Makes every network request that carries a secret or reads an untrusted answer. It limits the
 * time and the size, and never follows a redirect.
 */
import { isSet } from "../product.js";
import { serviceWords } from "./serviceWords.js";
import { transportFailure } from "./transportFailure.js";

export interface FetchBounds {
  /** Covers the whole exchange, including reading the answer. */
  timeoutMs: number;
  maxBytes: number;
  /** Removed from error messages. */
  secrets?: readonly string[];
  fetch?: typeof globalThis.fetch;
  /**
   * Only the status matters: the body of a success isn't read, and that of a refusal only as far as
   * it arrives in time.
   */
  statusOnly?: boolean;
}

type BoundedAnswer =
  | {
      answered: true;
      /** A redirect is returned as its status and not followed. */
      status: number;
      ok: boolean;
      statusText: string;
      headers: Headers;
      text: string;
      /** The answer was too long. `text` holds its beginning or nothing. */
      tooLong: boolean;
    }
  | {
      answered: false;
      reason: "not_set" | "timed_out" | "redirected" | "unreachable";
      message: string;
      /** The request may have arrived and been carried out. */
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
    // Browsers hide the status of a redirect.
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

/** Reads a body up to a limit, and says whether there was more. */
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

/** Cancels without waiting for the other side. */
function cancelQuietly(reader: ReadableStreamDefaultReader): void {
  reader.cancel().catch(() => {});
}
