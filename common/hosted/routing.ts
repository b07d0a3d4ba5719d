/** Requests to the service that chooses a model, and the validation of its answers. */

import { type AccountFetchResponse, fetchAccountJson, jsonPost } from "../account/accountFetch.js";
import { errorMessageOf } from "../lib/errorMessage.js";
import { type JsonObject, membersOf } from "../lib/json.js";
import { serviceWords } from "../lib/serviceWords.js";
import { ACCOUNT_CHANGED, type HostedDependencies } from "./callHosted.js";
import type { HostedFailure } from "./hosted.js";
import { paymentRequired } from "./prepaidBalanceCopy.js";

export interface RoutingDependencies extends HostedDependencies {
  /** False once another account has signed in since the request began. */
  isSessionCurrent(): boolean;
}

const ROUTING_TIMEOUT_MS = 60_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

interface RoutingRequest {
  path: string;
  /** If present, the request is a POST. */
  body?: JsonObject;
  token: string;
  /** Further texts to remove from error messages. */
  secrets: readonly string[];
  timeoutMs?: number;
}

/** Drops an answer that arrives after the account changed. */
export async function routingFetch(
  { apiBase, fetch, isSessionCurrent }: RoutingDependencies,
  { path, body, token, secrets, timeoutMs = ROUTING_TIMEOUT_MS }: RoutingRequest,
): Promise<AccountFetchResponse> {
  if (!isSessionCurrent()) throw new Error("Account changed. Start a new routing request.");
  const headers = { "X-JWT-Token": token };
  const answer = await fetchAccountJson(
    `${apiBase}/v1/tavrin/generate${path}`,
    body ? jsonPost(body, headers) : { method: "GET", headers },
    { timeoutMs, maxBytes: MAX_ANSWER_BYTES, secrets: [token, ...secrets], fetch },
  );
  if (!isSessionCurrent()) throw new Error(ACCOUNT_CHANGED);
  return answer;
}

/** The answer to a request that brought no response. `attempt` says what was tried. */
export function networkFailure(attempt: string, error: unknown): HostedFailure {
  return { ok: false, error: "network", message: `${attempt}: ${errorMessageOf(error)}` };
}

export function backendFailure(message: string): HostedFailure {
  return { ok: false, error: "backend_error", message };
}

export function mapHttpError(
  { status, statusText, data }: AccountFetchResponse,
  secrets: readonly string[],
  expired = "Corvane cloud sign-in was rejected. Open Settings and sign in again.",
): HostedFailure {
  if (status === 401) return { ok: false, error: "auth_expired", message: expired, status };
  const detail = data?.detail;
  if (status === 402) {
    const refusal = paymentRequired(detail);
    return { ok: false, ...refusal, message: serviceWords(refusal.message, secrets), status };
  }
  const words = typeof detail === "string" ? detail : membersOf(detail).message;
  const message =
    typeof words === "string" && words ? words : `Backend returned ${status} ${statusText}`;
  return { ok: false, error: "backend_error", message: serviceWords(message, secrets), status };
}
