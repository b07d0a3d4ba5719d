/**
 * A sign-in may end with the question "Continue as …?", so that nobody signs in with somebody
 * else's account. Until it is answered, the session exists only in memory.
 */

import { randomBytes, timingSafeEqual } from "node:crypto";
import type { BrowserSignInState } from "../../common/account/account.js";
import { displayText } from "../../common/lib/displayText.js";
import { pause } from "../platform/heldFiles.js";
import type {
  Account,
  HeldBrowserSession,
  MintedSession,
  PendingBrowserSignIn,
} from "./accountState.js";
import { commitBrowserGrant, dropGrant, failure } from "./signInGrant.js";

export const CONFIRMATION_WINDOW_MS = 10 * 60_000;
const CONFIRMATION_ID_BYTES = 24;
const MAX_CONFIRMATION_ID_LENGTH = 128;
const QUIT_REVOKE_BUDGET_MS = 2000;

const EXPIRED = failure(
  "expired",
  "This sign-in waited too long for your answer. Nothing was saved; start sign-in again.",
);

/**
 * Keeps the new session on the grant and returns only the question. The tokens stay in this
 * process until the operator agrees.
 */
export function holdForConfirmation(
  account: Account,
  grant: PendingBrowserSignIn,
  session: MintedSession,
): BrowserSignInState {
  const held: HeldBrowserSession = {
    ...session,
    mintedAt: Date.now(),
    answered: false,
    confirmationId: randomBytes(CONFIRMATION_ID_BYTES).toString("base64url"),
    // Revokes the session if nobody answers or asks again.
    expiryTimer: setTimeout(() => {
      // The timer acts only if this very session is still waiting. It is unreferenced, so it
      // doesn't keep the process running.
      if (grant.awaiting === held && !held.answered) void expire(account, grant, held);
    }, CONFIRMATION_WINDOW_MS).unref(),
  };
  grant.awaiting = held;
  return question(held);
}

function question({ identity, confirmationId }: HeldBrowserSession): BrowserSignInState {
  return { ok: true, state: "confirm", email: displayText(identity.email), confirmationId };
}

export function awaitingConfirmationState(
  account: Account,
  grant: PendingBrowserSignIn,
  held: HeldBrowserSession,
): BrowserSignInState {
  // An answered session keeps showing its question while it is being stored. Otherwise the time is
  // checked here as well, since the timer may run late, for example after the computer slept.
  if (held.answered || !isOverdue(held)) return question(held);
  void expire(account, grant, held);
  return EXPIRED;
}

function isOverdue({ mintedAt }: HeldBrowserSession): boolean {
  return Date.now() - mintedAt > CONFIRMATION_WINDOW_MS;
}

/**
 * Remembers the id so that a late answer can be explained. The hold is removed from the grant
 * before the returned promise settles, so callers needn't wait for the revocation.
 */
function expire(
  account: Account,
  grant: PendingBrowserSignIn,
  held: HeldBrowserSession,
): Promise<void> {
  account.signIn.expiredConfirmationId = held.confirmationId;
  dropGrant(account, grant);
  return endHold(grant, held);
}

/** Discards a session that wasn't confirmed. Resolves when it is revoked. */
export async function discardAwaitingConfirmation(
  grant: PendingBrowserSignIn | undefined,
): Promise<void> {
  const held = grant?.awaiting;
  // An answered session belongs to confirmBrowserSignIn, which is storing or ending it, so it is
  // left alone here.
  if (grant && held && !held.answered) await endHold(grant, held);
}

/**
 * The hold is removed before the revocation is awaited, so no second answer can reach the session
 * meanwhile. A failed revocation is ignored, so callers can leave the promise unobserved.
 */
async function endHold(grant: PendingBrowserSignIn, held: HeldBrowserSession): Promise<void> {
  grant.awaiting = undefined;
  clearTimeout(held.expiryTimer);
  await held.revoke().catch(() => {});
}

/** Handles the operator's answer. The page sends null for an invalid answer or id. */
export async function confirmBrowserSignIn(
  account: Account,
  accept: unknown,
  confirmationId: unknown,
): Promise<BrowserSignInState> {
  if (typeof accept !== "boolean") {
    return failure("validation", "Answer the sign-in question with Continue or Not me.");
  }
  const { pending: grant, expiredConfirmationId } = account.signIn;
  const held = grant?.awaiting;
  if (!grant || !held || held.answered) {
    const isLate =
      expiredConfirmationId !== undefined &&
      sameConfirmationId(expiredConfirmationId, confirmationId);
    if (isLate) return EXPIRED;
    return failure("not_started", "No sign-in is waiting for an answer. Start sign-in again.");
  }
  if (!sameConfirmationId(held.confirmationId, confirmationId)) {
    return failure(
      "mismatch",
      "That answer was for a different sign-in question, so nothing was saved. Answer the question on screen, or start sign-in again.",
    );
  }
  // Set before the first await. A second answer then finds nothing waiting, and neither the timer
  // nor a discard touches the session while it is being stored.
  held.answered = true;
  clearTimeout(held.expiryTimer);
  if (!accept) {
    dropGrant(account, grant);
    await endHold(grant, held);
    return { ok: true, state: "declined" };
  }
  // Checked only after a refusal was handled: "Not me" is accepted however late it comes,
  // "Continue" is not.
  if (isOverdue(held)) {
    await expire(account, grant, held);
    return EXPIRED;
  }
  const answer = await commitBrowserGrant(account, grant, held.tokens, held.identity);
  // A stored session must not be revoked, so only the hold is removed. If storing failed, the
  // session is ended at its service.
  if (answer.ok) grant.awaiting = undefined;
  else await endHold(grant, held);
  return answer;
}

function sameConfirmationId(expected: string, given: unknown): boolean {
  if (typeof given !== "string" || given.length > MAX_CONFIRMATION_ID_LENGTH) return false;
  // timingSafeEqual throws for buffers of different lengths, so the lengths are compared first.
  const [one, other] = [Buffer.from(expected), Buffer.from(given)];
  return one.length === other.length && timingSafeEqual(one, other);
}

/** Resolves when any session that waited for an answer is revoked. */
export async function abandonPendingSignIn({ credentials, signIn }: Account): Promise<void> {
  // Raised even without a pending grant, so that a begin call still waiting for the service gives
  // up.
  signIn.generation += 1;
  const grant = signIn.pending;
  if (!grant) return;
  credentials.accountEpoch += 1;
  signIn.pending = undefined;
  await discardAwaitingConfirmation(grant);
}

/**
 * Called before the process ends. Otherwise an unconfirmed session would stay valid at its service.
 */
export async function revokeHeldBrowserSignIn(account: Account): Promise<void> {
  const held = account.signIn.pending?.awaiting;
  if (!held || held.answered) return;
  // Whichever comes first ends the wait: the revocation or the two seconds. An unreachable service
  // therefore can't hold up quitting for longer.
  await Promise.race([abandonPendingSignIn(account), pause(QUIT_REVOKE_BUDGET_MS, { ref: false })]);
}
