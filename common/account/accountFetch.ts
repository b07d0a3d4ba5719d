import { boundedFetch, type FetchBounds } from "../lib/boundedFetch.js";
import { isJsonObject, type JsonObject, type JsonValue, parseJson } from "../lib/json.js";
import { serviceWords } from "../lib/serviceWords.js";

const ACCOUNT_REQUEST_TIMEOUT_MS = 15_000;
const ACCOUNT_RESPONSE_LIMIT_BYTES = 64 * 1024;
const RETRY_AFTER_MAX_LENGTH = 128;
const REDIRECTS = [301, 302, 303, 307, 308];

export interface AccountFetchResponse {
  status: number;
  ok: boolean;
  statusText: string;
  /** The body, if it is a JSON object. */
  data: JsonObject | null;
  /** The body as any JSON value; undefined when it isn't JSON. */
  json: JsonValue | undefined;
  /**
   * The answer isn't JSON although it should be. It comes from something in front of the service,
   * such as a maintenance page.
   */
  isForeign: boolean;
  retryAfter?: string;
}

/** No answer came, or none that can be used. */
export class NoAnswerError extends Error {
  constructor(
    message: string,
    /** The request left this machine, so it may have been carried out. */
    readonly wasSent: boolean,
  ) {
    super(message);
  }
}

export const UNREADABLE_ANSWER_MESSAGE =
  "The answer can't be read. A login page of this network or a maintenance page may have come in its place.";

/**
 * One JSON exchange with a service that receives secrets. Refusals are returned, not thrown.
 * Without a usable answer it throws a `NoAnswerError` whose text holds no secret. The original
 * error isn't attached as its cause, because a log would print it whole.
 */
export async function fetchAccountJson(
  url: string,
  request: Parameters<typeof boundedFetch>[1],
  bounds: Partial<FetchBounds> = {},
): Promise<AccountFetchResponse> {
  const answer = await boundedFetch(url, request, {
    timeoutMs: ACCOUNT_REQUEST_TIMEOUT_MS,
    maxBytes: ACCOUNT_RESPONSE_LIMIT_BYTES,
    ...bounds,
  });
  if (!answer.answered) {
    const timedOut = answer.reason === "timed_out";
    throw new NoAnswerError(
      timedOut ? "Ostrand account request timed out." : answer.message,
      answer.wasSent,
    );
  }
  if (REDIRECTS.includes(answer.status)) {
    throw new NoAnswerError(
      "The service sent the request on to another address, which Ostrand refused.",
      false,
    );
  }
  if (answer.tooLong) {
    throw new NoAnswerError("Ostrand account response exceeded the safe size limit.", true);
  }
  const json = parseJson(answer.text);
  const retryAfter = answer.headers.get("retry-after")?.trim();
  return {
    status: answer.status,
    ok: answer.ok,
    statusText: serviceWords(answer.statusText, bounds.secrets),
    data: isJsonObject(json) ? json : null,
    json,
    isForeign: json === undefined && (answer.ok || answer.text.trim() !== ""),
    ...(retryAfter && { retryAfter: retryAfter.slice(0, RETRY_AFTER_MAX_LENGTH) }),
  };
}

/** The options of a POST request with a JSON body. */
export function jsonPost(body: JsonObject, headers: Record<string, string> = {}) {
  return {
    method: "POST",
    headers: { "Content-Type": "application/json", ...headers },
    body: JSON.stringify(body),
  };
}

/** The message in the service's answer, or the fallback. */
export function accountResponseMessage(
  { data }: Pick<AccountFetchResponse, "data">,
  fallback: string,
  secrets: readonly string[] = [],
): string {
  const words = data?.detail ?? data?.message;
  return (typeof words === "string" && serviceWords(words, secrets)) || fallback;
}
