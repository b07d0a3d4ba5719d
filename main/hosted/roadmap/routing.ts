/** Requests to the service's routing gate, and the reading of its answers. */
import { scrubSecrets } from "../../../common/boundedFetch.js";
import { errorMessageOf } from "../../../common/errorMessage.js";
import type { HostedFailure } from "../../../common/hosted.js";
import { type JsonObject, membersOf } from "../../../common/json.js";
import { paymentRequired } from "../../../common/prepaidBalanceCopy.js";
import type { GenerateRequest, TaskProfile } from "../../../common/roadmapRouting.js";
import type { Account } from "../../account/account.js";
import {
  type AccountFetchResponse,
  fetchAccountJson,
  jsonPost,
} from "../../account/accountFetch.js";
import type { ProviderKeys } from "../../account/operatorProviderKeys.js";
import { getAccountSessionGeneration, refreshAccessToken } from "../../account/tokenRefresh.js";
import { ACCOUNT_CHANGED, type HostedDependencies, hostedDependencies } from "../callHosted.js";

export interface GenerateDependencies extends HostedDependencies {
  getProviderKeys(): Promise<ProviderKeys>;
  /** False once the account isn't the one that the request came from. */
  isSessionCurrent(): boolean;
  /** Renews a refused token, also while one is stored. */
  refreshAuth(): Promise<boolean>;
  /** Takes the place of the model providers, in a developer's run. */
  outsideBase: string | null;
}

/** For one request of the page: its account is the one that is signed in now. */
export function generateDependencies(
  account: Account,
  own: Pick<GenerateDependencies, "getProviderKeys" | "outsideBase">,
): GenerateDependencies {
  const generation = getAccountSessionGeneration(account);
  return {
    ...hostedDependencies(account),
    ...own,
    isSessionCurrent: () => getAccountSessionGeneration(account) === generation,
    refreshAuth: async () => (await refreshAccessToken(account, generation)).ok,
  };
}

/** What one run of either operation works with. */
export interface RoadmapTask {
  request: GenerateRequest;
  profile: TaskProfile;
  token: string;
  keys: ProviderKeys;
}

const ROUTING_TIMEOUT_MS = 60_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

export interface RoutingRequest {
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
  { apiBase, fetch, isSessionCurrent }: GenerateDependencies,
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

export function redactSecrets(message: string, secrets: readonly string[]): string {
  return scrubSecrets(message, secrets, "[REDACTED]");
}

/** A request that brought no answer, in words that begin with what was tried. */
export function networkFailure(
  attempt: string,
  error: unknown,
  secrets: readonly string[],
): HostedFailure {
  const message = redactSecrets(`${attempt}: ${errorMessageOf(error)}`, secrets);
  return { ok: false, error: "network", message };
}

export function backendFailure(message: string): HostedFailure {
  return { ok: false, error: "backend_error", message };
}

export function mapHttpError(
  { status, statusText, data }: AccountFetchResponse,
  secrets: readonly string[],
): HostedFailure {
  if (status === 401) {
    const message = "Corvane cloud sign-in was rejected. Open Settings and sign in again.";
    return { ok: false, error: "auth_expired", message, status };
  }
  const detail = data?.detail;
  if (status === 402) {
    const refusal = paymentRequired(detail);
    return { ok: false, ...refusal, message: redactSecrets(refusal.message, secrets), status };
  }
  const words = typeof detail === "string" ? detail : membersOf(detail).message;
  const message =
    typeof words === "string" && words ? words : `Backend returned ${status} ${statusText}`;
  return { ok: false, error: "backend_error", message: redactSecrets(message, secrets), status };
}
