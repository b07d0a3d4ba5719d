import { boundedFetch, type FetchBounds, scrubSecrets } from "../lib/boundedFetch.js";
import { isJsonObject, type JsonObject, type JsonValue, parseJson } from "../lib/json.js";

export const ACCOUNT_REQUEST_TIMEOUT_MS = 15_000;
export const ACCOUNT_RESPONSE_LIMIT_BYTES = 64 * 1024;
const RETRY_AFTER_MAX_LENGTH = 128;
const REDIRECTS = [301, 302, 303, 307, 308];

export interface AccountFetchResponse {
  status: number;
  ok: boolean;
  statusText: string;
  /** The body when it is a JSON object. */
  data: JsonObject | null;
  /** The body as JSON of any kind; absent when it is none. */
  json: JsonValue | undefined;
  retryAfter?: string;
}

/**
 * One JSON exchange with a service that is trusted with a secret. Every answer is a result, a
 * refusal too. Without one it fails, with words that hold none of the secrets; the original error
 * stays behind, because a log would print it whole.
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
    throw new Error(timedOut ? "Ostrand account request timed out." : answer.message);
  }
  if (REDIRECTS.includes(answer.status)) {
    throw new Error("The service sent the request on to another address, which Ostrand refused.");
  }
  if (answer.tooLong) {
    throw new Error("Ostrand account response exceeded the safe size limit.");
  }
  const json = parseJson(answer.text);
  const retryAfter = answer.headers.get("retry-after")?.trim();
  return {
    status: answer.status,
    ok: answer.ok,
    statusText: scrubSecrets(answer.statusText, bounds.secrets ?? []),
    data: isJsonObject(json) ? json : null,
    json,
    ...(retryAfter && { retryAfter: retryAfter.slice(0, RETRY_AFTER_MAX_LENGTH) }),
  };
}

/** The request of most calls: an object as JSON. */
export function jsonPost(body: JsonObject, headers: Record<string, string> = {}) {
  return {
    method: "POST",
    headers: { "Content-Type": "application/json", ...headers },
    body: JSON.stringify(body),
  };
}

/** The service's own words about its answer, else the fallback. */
export function accountResponseMessage(
  { data }: Pick<AccountFetchResponse, "data">,
  fallback: string,
  secrets: readonly string[] = [],
): string {
  const words = data?.detail ?? data?.message;
  const message = (typeof words === "string" && words.trim()) || fallback;
  return scrubSecrets(message, secrets);
}
