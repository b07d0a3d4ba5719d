/*
 * Asks the service's public endpoint whether a proof holds and turns each outcome into a result
 * instead of an exception. The address is checked first, then whether the build names a service,
 * and only then is a request made. `ok` tells that the check was carried out; `valid` carries its
 * verdict, so a failed proof still comes back with `ok: true`.
 */
import { fetchAccountJson, UNREADABLE_ANSWER_MESSAGE } from "../account/accountFetch.js";
import { errorMessageOf } from "../lib/errorMessage.js";
import { membersOf, textOrEmpty } from "../lib/json.js";
import { isSet } from "../product.js";
import type { HostedDependencies } from "./callHosted.js";
import {
  type ContextProofResult,
  NOT_A_VERIFY_PATH_MESSAGE,
  publicVerifyAddress,
} from "./contextProof.js";
import { NO_HOSTED_SERVICE_MESSAGE } from "./hosted.js";

/** Checks the proof of a roadmap's sources. The check is public, so no token is sent. */
export async function handleVerifyContextProof(
  verifyUrl: unknown,
  { apiBase, fetch }: Pick<HostedDependencies, "apiBase" | "fetch">,
): Promise<ContextProofResult> {
  // Comes before the check for a service, so an unusable path is reported as `validation` even in
  // a build without one.
  const address = publicVerifyAddress(apiBase, verifyUrl);
  if (!address) return { ok: false, error: "validation", message: NOT_A_VERIFY_PATH_MESSAGE };
  if (!isSet(apiBase)) {
    return { ok: false, error: "not_configured", message: NO_HOSTED_SERVICE_MESSAGE };
  }
  try {
    const answer = await fetchAccountJson(address, { method: "GET" }, { fetch });
    const { status, statusText, json } = answer;
    if (!answer.ok) {
      const message = `Verify endpoint returned ${status} ${statusText}`;
      return { ok: false, error: "backend_error", status, message };
    }
    // Thrown inside the `try`, so an unreadable body is reported as `network`, while an HTTP error
    // above keeps its status as `backend_error`.
    if (json === undefined) throw new Error(UNREADABLE_ANSWER_MESSAGE);
    const { valid, reason, signing_key_resolved: resolved } = membersOf(json);
    // Only a literal `true` counts: a missing field or the text "true" gives false.
    return {
      ok: true,
      valid: valid === true,
      reason: textOrEmpty(reason),
      signingKeyResolved: resolved === true,
    };
  } catch (error) {
    const message = `Network error verifying proof: ${errorMessageOf(error)}`;
    return { ok: false, error: "network", message };
  }
}
