/** Requests to the service's routing gate, and the reading of its answers. */

import { type AccountFetchResponse, fetchAccountJson, jsonPost } from "../account/accountFetch.js";
import { errorMessageOf } from "../lib/errorMessage.js";
import { type JsonObject, membersOf } from "../lib/json.js";
import { serviceWords } from "../lib/serviceWords.js";
import { ACCOUNT_CHANGED, type HostedDependencies } from "./callHosted.js";
import type { HostedFailure } from "./hosted.js";
import { paymentRequired } from "./prepaidBalanceCopy.js";

export interface RoutingDependencies extends HostedDependencies {
  /** False once the account isn't the one that the request came from. */
  isSessionCurrent(): boolean;
}

const ROUTING_TIMEOUT_MS = 60_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

interface RoutingRequest {
  path: string;
  /** With one it is a POST. */
  body?: JsonObject;
  token: string;
  /** What else must not stand in a failure's text. */
  secrets: readonly string[];
  timeoutMs?: number;
}

/** An answer that comes after the account changed is dropped. */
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

/** A request that brought no answer, in words that begin with what was tried. */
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
