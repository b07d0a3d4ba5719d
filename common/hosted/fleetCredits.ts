/*
 * Gets the prepaid balance with a GET through `callHosted` and passes the JSON on as `wallet`,
 * with its fields unchecked.
 */
import type { JsonValue } from "../lib/json.js";
import {
  callHosted,
  type HostedDependencies,
  REJECTED_IN_DESKTOP,
  type SignInWords,
} from "./callHosted.js";
import type { HostedResult } from "./hosted.js";

const DESKTOP_WORDS: SignInWords = {
  signedOut:
    "Ostrand cloud is not signed in. Open Settings to enable metered usage and the credit meter.",
  expired: REJECTED_IN_DESKTOP,
};

/** Reads the prepaid balance of the signed-in account. */
export function handleFleetCredits(
  dependencies: HostedDependencies,
  words = DESKTOP_WORDS,
): Promise<HostedResult<{ wallet: JsonValue }>> {
  // Since the call is free, a 402 becomes an ordinary `backend_error`, and a lost answer gets no
  // charge note.
  return callHosted(
    {
      path: "/v1/admin/credits",
      ...words,
      unreachable: "Network error reading credits",
      isFree: true,
      read: (wallet) => ({ ok: true, wallet }),
    },
    dependencies,
  );
}
