/**
 * Has the hosted service sign an acceptance and records the receipt. The acceptance itself doesn't
 * depend on it.
 */

import { fetchAccountJson, jsonPost } from "../../common/account/accountFetch.js";
import type {
  AcceptanceSigningRequest,
  DependencyReleaseResult,
  SignAcceptanceRequest,
  SignAcceptanceResult,
} from "../../common/authority/signedAcceptance.js";
import { SIGNED_ACCEPTANCE_ENABLED } from "../../common/featureSwitches.js";
import { isJsonObject, type JsonObject, objectsIn, textsIn } from "../../common/lib/json.js";
import {
  type AccountRefreshDependencies,
  runWithAccountRefresh,
} from "../account/accountAuthRetry.js";
import {
  appendOperatorAcceptance,
  collectAcceptanceEvidence,
  readDependencyRelease,
} from "./acceptanceFacts.js";
import {
  type AcceptanceVerification,
  parseAcceptanceKeys,
  verifySignedAcceptance,
} from "./signedAcceptance.js";

/**
 * `apiBase` and `fetch` are for the requests themselves; the inherited rest is passed on to
 * `runWithAccountRefresh`.
 */
interface SigningDependencies extends AccountRefreshDependencies {
  apiBase: string;
  fetch?: typeof globalThis.fetch;
}

interface SigningOptions extends SigningDependencies {
  enabled?: boolean;
  anchors?: readonly string[];
}

/**
 * `retryable` is true where another attempt can succeed, if need be after signing in, and false
 * where the same request would meet the same refusal.
 */
type NotSigned = { ok: false; reason: string; retryable: boolean };

/**
 * Collects the evidence, has it signed, verifies the receipt and appends it, in that order, and
 * stops at the first step that fails. The same `body` is sent, compared with the receipt and
 * checked again at the append, so it must not be changed on the way.
 */
export async function signOperatorAcceptance(
  input: unknown,
  { enabled = SIGNED_ACCEPTANCE_ENABLED, anchors, ...dependencies }: SigningOptions,
): Promise<SignAcceptanceResult> {
  if (!enabled) return { status: "disabled" };
  const notSigned = (reason: string, retryable: boolean) =>
    ({ status: "not_signed", reason, retryable }) as const;
  const request = readSigningRequest(input);
  if (!request) return notSigned("The acceptance request is malformed.", false);
  try {
    const evidence = await collectAcceptanceEvidence(request);
    if (!evidence.ok) return notSigned(`Not signed: ${evidence.reason}.`, false);
    const { body } = evidence;
    const answer = await requestSignedAcceptance(body, dependencies, anchors);
    if (!answer.ok) return notSigned(answer.reason, answer.retryable);
    const { signed, verification } = answer;
    const { keyId: key_id, publicKeyPem: public_key_pem, receiptId } = verification;
    const { boardFolderPath } = request;
    // Just the key that verified the receipt is passed on, so the second verification cannot
    // succeed with another published key.
    const keys = [{ key_id, public_key_pem }];
    const chained = await appendOperatorAcceptance({
      boardFolderPath,
      body,
      signed,
      keys,
      anchors,
    });
    // The board may have changed while the service was signing. A new attempt collects new
    // evidence, so this can be retried although a signature was already made.
    if (!chained.ok) {
      return notSigned(
        `Ostrand's signing service signed the acceptance, but it was not recorded on your board: ${chained.reason}.`,
        true,
      );
    }
    const { recordId, chainPosition, warning } = chained;
    return { status: "recorded", recordId, receiptId, chainPosition, ...(warning && { warning }) };
  } catch {
    return notSigned("The board could not be read or written while signing. Try again.", true);
  }
}

/**
 * Checks types and lengths only. Whether the path is absolute and the task id well formed is
 * tested by `collectAcceptanceEvidence`.
 */
function readSigningRequest(input: unknown): SignAcceptanceRequest | undefined {
  if (!isJsonObject(input)) return undefined;
  const { boardFolderPath, taskId, agentId, workspacePath } = input;
  if (typeof boardFolderPath !== "string" || typeof taskId !== "string") return undefined;
  if (!isShortTextOrAbsent(agentId, 64) || !isShortTextOrAbsent(workspacePath, 4096)) {
    return undefined;
  }
  return { boardFolderPath, taskId, agentId, workspacePath };
}

/**
 * Absent and empty are not the same: `undefined` passes, while an empty text and null are refused.
 * With a limit of 64, a text of 64 characters passes and one of 65 does not.
 */
function isShortTextOrAbsent(value: unknown, maxLength: number): value is string | undefined {
  if (value === undefined) return true;
  return typeof value === "string" && value !== "" && value.length <= maxLength;
}

// The service

async function requestSignedAcceptance(
  body: AcceptanceSigningRequest,
  dependencies: SigningDependencies,
  anchors?: readonly string[],
): Promise<
  | { ok: true; signed: JsonObject; verification: Extract<AcceptanceVerification, { ok: true }> }
  | NotSigned
> {
  const { apiBase, fetch } = dependencies;
  const signed = await askSigner(body, dependencies);
  if (!signed.ok) return signed;
  // The keys are public, so no token is sent. A request that throws becomes `undefined` and is
  // reported like an answer that is not ok.
  const published = await fetchAccountJson(
    `${apiBase}/v1/public/corvane/acceptance-keys`,
    { method: "GET" },
    { fetch },
  ).catch(() => undefined);
  if (!published?.ok) {
    return notSigned("Ostrand's signing keys couldn't be loaded. Try again in a moment.", true);
  }
  const keys = parseAcceptanceKeys(published.data);
  const verification = verifySignedAcceptance(signed.answer, keys, body, anchors);
  // `answer` is null if the service returned no object. The second test covers that case and lets
  // the type checker treat it as an object below.
  if (!verification.ok || !signed.answer) {
    const reason = verification.ok ? "the receipt is not an object" : verification.reason;
    return notSigned(
      `The signed acceptance that came back failed its signature check, so it was not trusted: ${reason}.`,
      false,
    );
  }
  return { ok: true, signed: signed.answer, verification };
}

async function askSigner(
  body: AcceptanceSigningRequest,
  { apiBase, fetch, ...refresh }: SigningDependencies,
): Promise<{ ok: true; answer: JsonObject | null } | NotSigned> {
  // Takes the token as a parameter so that it can be called again with a new one after a 401.
  const sign = (token: string) =>
    fetchAccountJson(
      `${apiBase}/v1/corvane/acceptances/sign`,
      jsonPost({ ...body }, { "X-JWT-Token": token }),
      { secrets: [token], fetch },
    );
  // Three kinds of failure are told apart from here on: a throw gives `undefined`, an account
  // problem gives an outcome that is not ok, and a refusal by the service is found in the
  // outcome's value.
  const outcome = await runWithAccountRefresh(refresh, sign, ({ status }) => status === 401).catch(
    () => undefined,
  );
  if (!outcome) {
    return notSigned(
      "Ostrand's signing service couldn't be reached to sign this acceptance. Check your connection and try again.",
      true,
    );
  }
  if (!outcome.ok) return notSigned(ACCOUNT_REFUSALS[outcome.error], true);
  const { ok, status, data } = outcome.value;
  if (ok) return { ok: true, answer: data };
  if (status === 503) {
    return notSigned(
      "Ostrand's signing service isn't signing acceptances right now. Try again in a moment.",
      true,
    );
  }
  // Sending the same evidence again would not change this answer, so it is not retryable.
  if (status === 422 || status === 400) {
    return notSigned("Ostrand's signing service refused the evidence for this acceptance.", false);
  }
  const reason = `Ostrand's signing service couldn't sign this acceptance (HTTP ${status}).`;
  // 400, 422 and 503 are dealt with above. Of the rest, a 500 or 502 can be retried, a 404 cannot.
  return notSigned(reason, status >= 500);
}

/**
 * The keys are the error values of `runWithAccountRefresh`; a new one there needs its text here.
 */
const ACCOUNT_REFUSALS = {
  signed_out: "Sign in to Ostrand to get a signed acceptance.",
  refresh_failed: "Your Ostrand session expired. Sign in again to sign this acceptance.",
  superseded: "The Ostrand account changed while signing. Sign the acceptance again.",
};

function notSigned(reason: string, retryable: boolean): NotSigned {
  return { ok: false, reason, retryable };
}

// Release, for the page

export async function readDependencyReleaseForIpc(
  input: unknown,
  { anchors }: { anchors?: readonly string[] } = {},
): Promise<DependencyReleaseResult> {
  // Input that is no object becomes an empty one, so it fails the same test as missing fields.
  const request = isJsonObject(input) ? input : {};
  const { boardFolderPath, tasks } = request;
  if (typeof boardFolderPath !== "string" || !Array.isArray(tasks)) {
    return { ok: false, reason: "the dependency request is malformed" };
  }
  // A task without a text as its id is dropped and the others are still answered, so there can be
  // fewer releases than tasks were sent.
  const asked = objectsIn(tasks).flatMap(({ taskId, dependsOn }) =>
    typeof taskId === "string" ? [{ taskId, dependsOn: textsIn(dependsOn) }] : [],
  );
  try {
    // The `await` is needed: without it, a rejected promise would leave this function past the
    // `catch`.
    return await readDependencyRelease({ boardFolderPath, tasks: asked }, anchors);
  } catch {
    // A log that cannot be read is answered with a refusal and not with an empty list, which could
    // be taken for having no blockers.
    const reason = "the event chain could not be read, so no dependent task is released";
    return { ok: false, reason };
  }
}
