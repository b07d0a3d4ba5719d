import {
  type AccountFetchResponse,
  fetchAccountJson,
  jsonPost,
  UNREADABLE_ANSWER_MESSAGE,
} from "../account/accountFetch.js";
import { errorMessageOf } from "../lib/errorMessage.js";
import type { JsonObject, JsonValue } from "../lib/json.js";
import { withoutSecrets } from "../lib/redaction.js";
import { serviceWords } from "../lib/serviceWords.js";
import { isSet } from "../product.js";
import { wasPerhapsCharged, withChargeNote } from "./charges.js";
import { type HostedResult, NO_HOSTED_SERVICE_MESSAGE } from "./hosted.js";
import { paymentRequired } from "./prepaidBalanceCopy.js";

export interface HostedDependencies {
  apiBase: string;
  fetch: typeof globalThis.fetch;
  getToken(): Promise<string | null>;
  /** Changes whenever another account may be signed in. */
  getSessionGeneration(): number;
  /** The requests are a browser's, which sends one again when the connection closes early. */
  mayRepeat?: boolean;
}

/** What an operator without a good sign-in is told. The desktop and the web workspace say it apart. */
export interface SignInWords {
  signedOut: string;
  expired: string;
}

export const REJECTED_IN_DESKTOP =
  "Ostrand cloud sign-in was rejected by the backend. Open Settings and sign in again.";

/** One operation of the hosted service, with the words that it has for its failures. */
interface HostedCall<Payload extends object, Kind extends string = never> extends SignInWords {
  /** Begins with `/v1/`. */
  path: string;
  /** With one it is a POST. */
  body?: JsonObject;
  /** Stands before the reason, as in "Network error calling synthesize". */
  unreachable: string;
  /** It costs nothing, so that a 402 is a refusal like any other. */
  isFree?: boolean;
  /** Judges the JSON of a success, which can be of any kind. */
  read(json: JsonValue): HostedResult<Payload, Kind>;
}

export const ACCOUNT_CHANGED = "Account changed. Reload before continuing.";
/** A model may work for minutes behind one call, and what it writes is long. */
export const MODEL_TIMEOUT_MS = 160_000;
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/**
 * Makes one call with the operator's token, which goes to the service's own origin and into no
 * message. A refresh after `auth_expired` is the caller's: see `withAuthRefreshRetry`.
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
  /** Learns whether the service may have done its work, whatever comes of the answer. */
  request: { mayBeCharged: boolean },
): Promise<HostedResult<Payload, Kind>> {
  if (!isSet(apiBase)) {
    return { ok: false, error: "not_configured", message: NO_HOSTED_SERVICE_MESSAGE };
  }
  try {
    const generation = getSessionGeneration();
    const token = await getToken();
    if (!token) return { ok: false, error: "auth_missing", message: call.signedOut };
    // The hosting in front of the service takes the standard authorization header for itself.
    const headers = { "X-JWT-Token": token };
    const response = await fetchAccountJson(
      apiBase + call.path,
      call.body ? jsonPost(withoutSecrets(call.body), headers) : { method: "GET", headers },
      { timeoutMs: MODEL_TIMEOUT_MS, maxBytes: MAX_ANSWER_BYTES, secrets: [token], fetch },
    );
    request.mayBeCharged = response.ok || isLostBehindGateway(response);
    // What one account's token brought is never shown to the next one.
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

/** A server in between gave up waiting for the service, which goes on with its work. */
function isLostBehindGateway({ status, data }: AccountFetchResponse): boolean {
  return (status === 502 || status === 504) && data === null;
}

/** What isn't in order stays here; nothing is sent. */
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
