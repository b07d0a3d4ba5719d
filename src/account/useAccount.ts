/** The operator's account for Settings, with the functions to sign in and out. */
import { useCallback, useEffect, useMemo, useState } from "react";
import type {
  AccountSessionDescription,
  OperatorJwtDescription,
} from "../../common/account/account.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { Tone } from "../components/ui/tone.js";
import { sentenceText } from "../lib/errorTexts.js";
import { pageAccount } from "./accountLane.js";
import {
  answerConfirmation,
  beginSignIn,
  cancelSignIn,
  type SignInFlow,
  showAccountError,
  showNoSignIn,
  useSignInFlow,
} from "./browserSignIn.js";

export interface Account {
  /** Null until it was read. */
  session: AccountSessionDescription | null;
  /**
   * Whether the latest accepted read of the session failed. An older session may still be present
   * then.
   */
  sessionFailed: boolean;
  /** Null until an answer arrived. */
  credential: OperatorJwtDescription | null;
  loading: boolean;
  flow: SignInFlow;
  signingOut: boolean;
  signIn(): void;
  cancelSignIn(): void;
  /** Answers the question of the `confirm` step. */
  answerConfirmation(isHim: boolean): void;
  signOut(): void;
}

/**
 * The order of the checks matters. A known sign-in wins even during a reread or after a failed
 * one, so the label doesn't flicker whenever the window gets focus. A signed-out account does show
 * "checking…" during a reread.
 */
export function accountStatusView(
  account: Pick<Account, "session" | "sessionFailed" | "credential" | "loading">,
): { label: string; tone: Tone } {
  const { session, sessionFailed, credential, loading } = account;
  if (session?.signedIn) return { label: "✓ Signed in", tone: "ok" };
  if (sessionFailed && !session) return { label: "◐ Couldn't check", tone: "pending" };
  if (!session || loading) return { label: "⌛ checking…", tone: "neutral" };
  return credential?.configured
    ? { label: "✓ Connected", tone: "ok" }
    : { label: "◐ Not signed in", tone: "pending" };
}

export function useAccount(bridge: TavrinBridge): Account {
  // Must stay the same handle between renders: it remembers the newest answer, and both `refresh`
  // and the effect depend on it.
  const lane = useMemo(() => pageAccount.lane(), []);
  const [session, setSession] = useState<AccountSessionDescription | null>(null);
  const [sessionFailed, setSessionFailed] = useState(false);
  const [credential, setCredential] = useState<OperatorJwtDescription | null>(null);
  const [loading, setLoading] = useState(true);
  const flow = useSignInFlow();
  const [signingOut, setSigningOut] = useState(false);

  const refresh = useCallback(async () => {
    // Taken before the requests go out, so that an account change during them makes this read
    // outdated.
    const read = lane.begin();
    setLoading(true);
    // Waits for both without rejecting, so one failure doesn't discard the other answer.
    const [described, status] = await Promise.allSettled([
      bridge.operatorDescribeJwt(),
      bridge.authStatus(),
    ]);
    // The account has changed, or a later request was faster.
    if (lane.land(read, status.status === "fulfilled" ? status.value : null)) return;
    setLoading(false);
    setSessionFailed(status.status === "rejected");
    // After a failure the previous session is kept, whereas the credential below is cleared.
    if (status.status === "fulfilled") setSession(status.value);
    else console.warn("[Settings] authStatus failed", status.reason);
    if (described.status === "fulfilled") setCredential(described.value);
    else {
      setCredential(null);
      console.warn("[Settings] describeJwt failed", described.reason);
    }
  }, [bridge, lane]);

  useEffect(() => {
    void refresh();
    const look = () => void refresh();
    window.addEventListener("focus", look);
    // Announcements that aren't quiet are skipped, because the lane would reject the answer while
    // a change is in progress.
    const unsubscribe = lane.onAccountChange(({ quiet }) => quiet && look());
    return () => {
      window.removeEventListener("focus", look);
      unsubscribe();
    };
  }, [refresh, lane]);

  async function signOut(): Promise<void> {
    setSigningOut(true);
    // Begins before `logout` is called, so reads already on their way can't bring back the old
    // account.
    const endChange = lane.beginAccountChange();
    try {
      const answer = await bridge.logout();
      if (answer.ok) showNoSignIn();
      else showAccountError(answer.message);
    } catch (error) {
      showAccountError(sentenceText(error));
    } finally {
      // Has to run after a failure too. Otherwise the change would count as still in progress, and
      // the lanes of the whole page would go on rejecting answers. It also announces the change
      // again, which makes the effect above read the new state if no other change is running.
      endChange();
      setSigningOut(false);
    }
  }

  return {
    session,
    sessionFailed,
    credential,
    loading,
    flow,
    signingOut,
    signIn: () => void beginSignIn(bridge),
    cancelSignIn: () => void cancelSignIn(bridge),
    // A confirmed sign-in announces an account change, and the listener above then reads the
    // session.
    answerConfirmation: (isHim) => void answerConfirmation(bridge, isHim),
    signOut: () => void signOut(),
  };
}
