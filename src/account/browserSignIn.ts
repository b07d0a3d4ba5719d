/** A sign-in through the browser, and what it says on the way. */
import type {
  AccountSessionDescription,
  BrowserSignInState,
} from "../../common/account/account.js";
import { plainErrorText } from "../lib/errorTexts.js";

/** What an answer to a look means. A network that fails for a moment ends nothing. */
export function browserSignInStep(
  answer: BrowserSignInState,
): "complete" | "confirm" | "keep-waiting" | "fatal" {
  if (!answer.ok) return answer.error === "network" ? "keep-waiting" : "fatal";
  return answer.state === "complete" || answer.state === "confirm" ? answer.state : "keep-waiting";
}

export interface SignInConfirmation {
  /** To the operator's Continue or Not me. */
  answer: Promise<BrowserSignInState>;
  /** Whether the screen is gone. */
  isDisposed: () => boolean;
  /** Completes the sign-in on the screen. */
  finish: (isDisposed: () => boolean) => Promise<void>;
  /** Shows how it ended otherwise. */
  settle: (text: string) => void;
}

export async function settleBrowserSignIn(confirmation: SignInConfirmation): Promise<void> {
  const { isDisposed, finish, settle } = confirmation;
  let answer: BrowserSignInState;
  try {
    answer = await confirmation.answer;
  } catch (error) {
    if (!isDisposed()) settle(plainErrorText(error));
    return;
  }
  if (isDisposed()) return;
  if (answer.ok && answer.state === "complete") await finish(isDisposed);
  else settle(answer.ok ? browserSignInCancelledText : answer.message);
}

export function continueAsText(email: string): string {
  return `Continue as ${email}?`;
}

export const signInConfirmNote =
  "Nothing is saved on this device until you continue. If this is not your account, choose Not me.";
export const browserSignInCancelledText = "Sign-in cancelled. Nothing was saved on this device.";
export const signInSpamHint = "Didn't get it? Check spam.";

/** The kind is only known while a second identity provider is offered. */
export function signedInWithLabel(
  issuerKind: AccountSessionDescription["issuerKind"],
): string | undefined {
  if (issuerKind === "email_link") return "Signed in with your email link";
  return issuerKind === "supabase" ? "Signed in with Supabase" : undefined;
}
