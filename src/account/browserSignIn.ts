/**
 * The state of a sign-in through the browser. It is kept for the whole page, because the operator
 * confirms it elsewhere and may have left Settings by then.
 */
import { createStore, useStore } from "zustand";
import type {
  AccountSessionDescription,
  BrowserSignInFailure,
  BrowserSignInState,
} from "../../common/account/account.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { plainErrorText, sentenceText } from "../lib/errorTexts.js";
import { pageAccount } from "./accountLane.js";

export type SignInFlow =
  | { kind: "idle" | "opening" | "waiting" }
  /** The operator has to confirm that this is the right account. */
  | { kind: "confirm"; email: string; confirmationId: string }
  | { kind: "error"; message: string };

const POLL_MIN_S = 2;

const signIn = createStore<{ flow: SignInFlow }>()(() => ({ flow: { kind: "idle" } }));

export function useSignInFlow(): SignInFlow {
  return useStore(signIn, ({ flow }) => flow);
}

/**
 * Shows a step. The returned function says whether it is still the current one, so that late
 * answers can be dropped.
 */
function show(flow: SignInFlow): () => boolean {
  signIn.setState({ flow });
  return () => signIn.getState().flow === flow;
}

export function showNoSignIn(): void {
  show({ kind: "idle" });
}

export function showAccountError(message: string): void {
  show({ kind: "error", message });
}

export async function beginSignIn(bridge: TavrinBridge): Promise<void> {
  const isOpening = show({ kind: "opening" });
  const begun = await bridge.beginBrowserSignIn().catch(failureOf);
  if (!isOpening()) return;
  if (!begun.ok) return showAccountError(begun.message);
  const isWaiting = show({ kind: "waiting" });
  const intervalMs = Math.max(POLL_MIN_S, begun.interval) * 1000;
  while (isWaiting()) {
    const answer = await bridge.pollBrowserSignIn().catch(failureOf);
    if (!isWaiting()) return;
    if (browserSignInStep(answer) !== "keep-waiting") return endWaiting(answer);
    await new Promise((resolve) => setTimeout(resolve, intervalMs));
  }
}

function failureOf(error: unknown): BrowserSignInFailure {
  return { ok: false, error: "backend_error", message: sentenceText(error) };
}

function endWaiting(answer: BrowserSignInState): void {
  if (!answer.ok) showAccountError(answer.message);
  else if (answer.state === "confirm") {
    const { email, confirmationId } = answer;
    show({ kind: "confirm", email, confirmationId });
  } else completeSignIn();
}

function completeSignIn(): void {
  showNoSignIn();
  pageAccount.accountChanged();
}

export async function cancelSignIn(bridge: TavrinBridge): Promise<void> {
  showNoSignIn();
  await bridge.cancelBrowserSignIn();
}

/** Handles the operator's answer, "Continue" or "Not me". */
export async function answerConfirmation(bridge: TavrinBridge, isHim: boolean): Promise<void> {
  const { flow } = signIn.getState();
  if (flow.kind !== "confirm") return;
  await settleBrowserSignIn({
    answer: bridge.confirmBrowserSignIn(isHim, flow.confirmationId),
    isDisposed: () => signIn.getState().flow !== flow,
    finish: completeSignIn,
    settle: showAccountError,
  });
}

/** What to do after asking for the state. A temporary network error doesn't end the sign-in. */
function browserSignInStep(
  answer: BrowserSignInState,
): "complete" | "confirm" | "keep-waiting" | "fatal" {
  if (!answer.ok) return answer.error === "network" ? "keep-waiting" : "fatal";
  return answer.state === "complete" || answer.state === "confirm" ? answer.state : "keep-waiting";
}

interface SignInConfirmation {
  answer: Promise<BrowserSignInState>;
  /** Whether the question is no longer shown. */
  isDisposed: () => boolean;
  finish: (isDisposed: () => boolean) => Promise<void> | void;
  /** Called with a text when it ended in another way. */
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
const browserSignInCancelledText = "Sign-in cancelled. Nothing was saved on this device.";
export const signInSpamHint = "Didn't get it? Check spam.";

/** The kind is known only while a second identity provider is offered. */
export function signedInWithLabel(
  issuerKind: AccountSessionDescription["issuerKind"],
): string | undefined {
  if (issuerKind === "email_link") return "Signed in with your email link";
  return issuerKind === "supabase" ? "Signed in with Supabase" : undefined;
}
