import { fetchAccountJson, jsonPost, UNREADABLE_ANSWER_MESSAGE } from "../account/accountFetch.js";
import { errorMessageOf } from "../lib/errorMessage.js";
import type { JsonObject, JsonValue } from "../lib/json.js";
import { withoutSecrets } from "../lib/redaction.js";
import { serviceWords } from "../lib/serviceWords.js";
import { isSet } from "../product.js";
import { isServiceFailure, wasPerhapsCharged, withChargeNote } from "./charges.js";
import { type HostedResult, NO_HOSTED_SERVICE_MESSAGE } from "./hosted.js";
import { paymentRequired } from "./prepaidBalanceCopy.js";

export interface HostedDependencies {
  apiBase: string;
  fetch: typeof globalThis.fetch;
  getToken(): Promise<string | null>;
  /** Changes whenever a different account may have signed in. */
  getSessionGeneration(): number;
  /**
   * The request goes out from a browser, which may send it again when the connection closes early.
   */
  mayRepeat?: boolean;
}

/**
 * The texts for an operator who isn't signed in. The desktop and the web workspace word them
 * differently.
 */
export interface SignInWords {
  signedOut: string;
  expired: string;
}

export const REJECTED_IN_DESKTOP =
  "Ostrand cloud sign-in was rejected by the backend. Open Settings and sign in again.";

/** One operation of the hosted service, with its error texts. */
interface HostedCall<Payload extends object, Kind extends string = never> extends SignInWords {
  /** Begins with `/v1/`. */
  path: string;
  /** If present, the request is a POST. */
  body?: JsonObject;
  /** Begins the error text, as in "Network error calling synthesize". */
  unreachable: string;
  /** The call costs nothing, so a 402 is treated like any other refusal. */
  isFree?: boolean;
  /** Validates the JSON of a successful answer. */
  read(json: JsonValue): HostedResult<Payload, Kind>;
}

export const ACCOUNT_CHANGED = "Account changed. Reload before continuing.";
/** Some calls wait minutes for a model, which writes long answers. They are paid for in any case. */
export const MODEL_TIMEOUT_MS = 160_000;
export const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/**
 * Makes one call with the operator's token. The token goes only to the service's own origin and
 * into no error text. Refreshing the token after `auth_expired` is up to the caller, see
 * `withAuthRefreshRetry`.
 */
export async function callHosted<Payload extends object, Kind extends string = never>(
  call: HostedCall<Payload, Kind>,
  dependencies: HostedDependencies,
): Promise<HostedResult<Payload, Kind>> {
  const request = { mayBeCharged: false };
  const result = await exchange(call, dependencies, request);
  if (result.ok || call.isFree || !request.mayBeCharged) return result;
  return { ...result, message: withChargeNote(result.message, dependencies.mayRepeat) };
}

async function exchange<Payload extends object, Kind extends string>(
  call: HostedCall<Payload, Kind>,
  { apiBase, fetch, getToken, getSessionGeneration }: HostedDependencies,
  /** Set to true when the service may have done the work, even if the answer is lost. */
  request: { mayBeCharged: boolean },
): Promise<HostedResult<Payload, Kind>> {
  if (!isSet(apiBase)) {
    return { ok: false, error: "not_configured", message: NO_HOSTED_SERVICE_MESSAGE };
  }
  try {
    const generation = getSessionGeneration();
    const token = await getToken();
    if (!token) return { ok: false, error: "auth_missing", message: call.signedOut };
    // The hosting in front of the service uses the standard authorization header itself.
    const headers = { "X-JWT-Token": token };
    const response = await fetchAccountJson(
      apiBase + call.path,
      call.body ? jsonPost(withoutSecrets(call.body), headers) : { method: "GET", headers },
      { timeoutMs: MODEL_TIMEOUT_MS, maxBytes: MAX_ANSWER_BYTES, secrets: [token], fetch },
    );
    request.mayBeCharged = response.ok || isServiceFailure(response.status);
    // An answer to one account's request must never be shown to another account.
    if (getSessionGeneration() !== generation) throw new Error(ACCOUNT_CHANGED);
    const { status, statusText, data, json } = response;
    if (status === 401) return { ok: false, error: "auth_expired", status, message: call.expired };
    if (!response.ok) {
      const refusal =
        status === 402 && !call.isFree
          ? paymentRequired(data?.detail)
          : refusedByBackend(status, statusText, data?.detail);
      return { ok: false, ...refusal, status, message: serviceWords(refusal.message, [token]) };
    }
    if (json === undefined) throw new Error(UNREADABLE_ANSWER_MESSAGE);
    return call.read(json);
  } catch (error) {
    request.mayBeCharged ||= wasPerhapsCharged(error);
    const message = `${call.unreachable}: ${errorMessageOf(error)}`;
    return { ok: false, error: "network", message };
  }
}

/** The answer to an invalid request, which isn't sent. */
export function validationFailure(message: string) {
  return { ok: false, error: "validation", message } as const;
}

export function refusedByBackend(
  status: number,
  statusText: string,
  detail: JsonValue | undefined,
) {
  const message =
    typeof detail === "string" && detail
      ? `Backend ${status}: ${detail}`
      : `Backend returned ${status} ${statusText}`;
  return { error: "backend_error", message } as const;
}
