/** The operator's account as Settings shows it, and the ways in and out. */
import { useCallback, useEffect, useMemo, useState } from "react";
import type {
  AccountSessionDescription,
  BrowserSignInState,
  OperatorJwtDescription,
} from "../../common/account/account.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { Tone } from "../components/ui/tone.js";
import { sentenceText } from "../lib/errorTexts.js";
import { pageAccount } from "./accountLane.js";

export type SignInFlow =
  | { kind: "idle" | "opening" }
  /** In seconds. */
  | { kind: "waiting"; interval: number }
  | { kind: "error"; message: string };

export interface Account {
  /** Null until it was read. */
  session: AccountSessionDescription | null;
  sessionFailed: boolean;
  /** Null until it was really answered. */
  credential: OperatorJwtDescription | null;
  loading: boolean;
  flow: SignInFlow;
  signingOut: boolean;
  signIn(): void;
  cancelSignIn(): void;
  signOut(): void;
}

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

const IDLE: SignInFlow = { kind: "idle" };

export function useAccount(bridge: TavrinBridge): Account {
  const lane = useMemo(() => pageAccount.lane(), []);
  const [session, setSession] = useState<AccountSessionDescription | null>(null);
  const [sessionFailed, setSessionFailed] = useState(false);
  const [credential, setCredential] = useState<OperatorJwtDescription | null>(null);
  const [loading, setLoading] = useState(true);
  const [flow, setFlow] = useState<SignInFlow>(IDLE);
  const [signingOut, setSigningOut] = useState(false);

  const refresh = useCallback(async () => {
    const read = lane.begin();
    setLoading(true);
    const [described, status] = await Promise.allSettled([
      bridge.operatorDescribeJwt(),
      bridge.authStatus(),
    ]);
    // The account changed meanwhile, or a later look was quicker.
    if (lane.land(read, status.status === "fulfilled" ? status.value : null)) return;
    setLoading(false);
    setSessionFailed(status.status === "rejected");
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
    const unsubscribe = lane.onAccountChange(({ quiet }) => quiet && look());
    return () => {
      window.removeEventListener("focus", look);
      unsubscribe();
    };
  }, [refresh, lane]);

  const interval = flow.kind === "waiting" ? flow.interval : null;
  useEffect(() => {
    if (interval === null) return;
    return pollSignIn(bridge, interval, (next) => {
      setFlow(next);
      if (next.kind === "idle") lane.accountChanged();
    });
  }, [bridge, interval, lane]);

  async function signIn(): Promise<void> {
    setFlow({ kind: "opening" });
    try {
      const begun = await bridge.beginBrowserSignIn();
      setFlow(
        begun.ok
          ? { kind: "waiting", interval: begun.interval }
          : { kind: "error", message: begun.message },
      );
    } catch (error) {
      setFlow({ kind: "error", message: sentenceText(error) });
    }
  }

  async function cancelSignIn(): Promise<void> {
    setFlow(IDLE);
    await bridge.cancelBrowserSignIn();
  }

  async function signOut(): Promise<void> {
    setSigningOut(true);
    const endChange = lane.beginAccountChange();
    try {
      const answer = await bridge.logout();
      setFlow(answer.ok ? IDLE : { kind: "error", message: answer.message });
    } catch (error) {
      setFlow({ kind: "error", message: sentenceText(error) });
    } finally {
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
    signIn: () => void signIn(),
    cancelSignIn: () => void cancelSignIn(),
    signOut: () => void signOut(),
  };
}

const POLL_MIN_S = 2;

/** Asks until the sign-in has ended. The answer ends the asking, and so does the returned function. */
function pollSignIn(
  bridge: TavrinBridge,
  interval: number,
  onEnd: (flow: SignInFlow) => void,
): () => void {
  let isOver = false;
  const timer = setInterval(() => void poll(), Math.max(POLL_MIN_S, interval) * 1000);
  const stop = () => {
    isOver = true;
    clearInterval(timer);
  };
  async function poll() {
    const ended = await bridge.pollBrowserSignIn().then(endOfSignIn, (error): SignInFlow => {
      return { kind: "error", message: sentenceText(error) };
    });
    if (isOver || !ended) return;
    stop();
    onEnd(ended);
  }
  void poll();
  return stop;
}

/** Nothing while it goes on. A network that fails for a moment ends nothing. */
function endOfSignIn(answer: BrowserSignInState): SignInFlow | undefined {
  if (answer.ok) return answer.state === "pending" ? undefined : IDLE;
  return answer.error === "network" ? undefined : { kind: "error", message: answer.message };
}
