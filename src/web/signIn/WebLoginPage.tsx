/*
 * Shows the login page and runs the sign-ins that start from it. The e-mail form, Microsoft and
 * Google each end in a `WebSignInResult`, which `show` turns into a message, a question or
 * nothing. If the browser holds work of another account, the result carries the function that
 * completes the sign-in, and a dialog calls it once the operator agrees. The page doesn't close
 * itself: the gate around the app removes it when the stored session changes.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useHeldWork } from "../../account/heldWork.js";
import { ownerName, RemovalDialog, RemoveWorkDialog } from "../../account/RemoveWorkDialog.js";
import { setWebLocalMode, useWebSession } from "../../account/webSession.js";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { Field } from "../../components/ui/Field.js";
import { ProductMark } from "../../components/ui/ProductMark.js";
import { TextInput } from "../../components/ui/TextInput.js";
import { hasHostedService } from "../../lib/bridge.js";
import { savedHereText } from "../../lib/storedValues.js";
import { googleSignInConfigured, renderGoogleButton } from "./google.js";
import { loadMicrosoftSignIn, signInWithMicrosoft } from "./microsoft.js";
import { type OtherOwner, type WebSignInResult, webSignIn } from "./signInRequests.js";
import "../../firstRun/firstRun.css";
import "./webLoginPage.css";

/** The first screen in a browser. Without a hosted service, there is nothing to sign in to. */
export function WebLoginPage() {
  // Set by `SignIn` through `onBusy`. It keeps the operator from starting without an account while
  // a sign-in is running.
  const [isBusy, setBusy] = useState(false);
  const hasService = hasHostedService();
  return (
    <main className="first-run web-login">
      <header>
        <ProductMark />
        Ostrand
      </header>
      {hasService ? (
        <section>
          <h1>Sign in to Ostrand</h1>
          <p className="muted">
            Sign in with your email and password to have Ostrand’s hosted service review your tasks.
          </p>
        </section>
      ) : (
        <section>
          <h1>Write down the work.</h1>
          <p className="muted">
            {savedHereText("Work in this browser only — your tasks are saved on this device.")}
          </p>
        </section>
      )}
      <HeldWork />
      {hasService && <SignIn onBusy={setBusy} />}
      <footer className="stack">
        <Button
          kind={hasService ? "plain" : "primary"}
          disabled={isBusy}
          onClick={() => setWebLocalMode(true)}
        >
          Start without an account
        </Button>
        {hasService && (
          <p className="hint">
            {savedHereText("Work in this browser only — your tasks are saved on this device.")}{" "}
            Hosted reviews need an account; you can sign in any time from Settings → Account.
          </p>
        )}
      </footer>
    </main>
  );
}

/** Says whose work the browser holds, and lets anybody remove it who has no use for it. */
function HeldWork() {
  // Null when the held work belongs to no account. Only then does the banner say that signing in
  // removes nothing.
  const { owner } = useWebSession();
  const held = useHeldWork();
  const [isAsking, setAsking] = useState(false);
  // Stands after the hooks, because React needs them called in the same order on every render.
  if (!held) return null;
  const work = `This browser holds ${held}`;
  return (
    <>
      <Banner
        action={
          <Button small onClick={() => setAsking(true)}>
            Remove this work
          </Button>
        }
      >
        {owner === null
          ? `${work}.${hasHostedService() ? " Signing in removes nothing." : ""}`
          : `${work} of ${ownerName(owner)}.`}
      </Banner>
      <RemoveWorkDialog open={isAsking} onClose={() => setAsking(false)} />
    </>
  );
}

/**
 * Null when nothing is running. Google has no entry here, because its script draws the button and
 * runs the popup itself.
 */
type Running = "email" | "microsoft" | null;

function SignIn({ onBusy }: { onBusy: (isBusy: boolean) => void }) {
  const { owner } = useWebSession();
  // After a session has expired, its owner finds the address filled in. This is only the first
  // value, so a later change of owner doesn't overwrite what was typed.
  const [email, setEmail] = useState(owner ?? "");
  const [password, setPassword] = useState("");
  const passwordField = useRef<HTMLInputElement>(null);
  const [running, setRunning] = useState<Running>(null);
  const [problem, setProblem] = useState("");
  // While this is set, the dialog is open. Closing the dialog drops the result, and with it the
  // chance to replace the work.
  const [other, setOther] = useState<OtherOwner | null>(null);
  const microsoftAttempts = useRef(0);
  // A Microsoft attempt doesn't block the form, so somebody whose popup is stuck can still use the
  // password. The password isn't trimmed: blanks alone count as one.
  const canSubmit = running !== "email" && email.trim() !== "" && password !== "";
  // Runs as an effect, since a component must not change its parent's state while it renders.
  useEffect(() => onBusy(running !== null), [onBusy, running]);

  // Success needs no action, because the gate reacts to the new session. A cancelled attempt is
  // passed over in silence, since the operator ended it or has signed in elsewhere.
  function show(result: WebSignInResult): void {
    if (result.ok || result.error === "cancelled") return;
    if (result.error === "other_owner") setOther(result);
    else setProblem(result.message);
  }
  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!canSubmit) return;
    // Removes the message of the last attempt, so that it can't be taken for the result of this
    // one.
    setProblem("");
    setRunning("email");
    const result = await webSignIn(email, password);
    // While the field is disabled, it can't take the focus.
    flushSync(() => setRunning(null));
    if (!result.ok) passwordField.current?.focus();
    show(result);
  }
  async function continueWithMicrosoft(): Promise<void> {
    setProblem("");
    setRunning("microsoft");
    microsoftAttempts.current += 1;
    // For example, attempt 1 is abandoned and attempt 2 begins, so the count is 2. When attempt 1
    // settles at last, its `own` is still 1 and its `free` does nothing.
    const own = microsoftAttempts.current;
    // An abandoned attempt ends when the next one begins. It must not enable the button while the
    // next one's popup is open.
    const free = () => {
      // The operator may have submitted the form after leaving the popup. Then the state is
      // "email" and must stay so until that request ends.
      if (own === microsoftAttempts.current)
        setRunning((now) => (now === "microsoft" ? null : now));
    };
    // The result counts even if `free` was already called for an abandoned popup. The call below
    // covers the attempts that end without being abandoned, and a second call changes nothing.
    show(await signInWithMicrosoft(free));
    free();
  }

  // Google's "config" failures aren't shown. Its button is loaded as soon as the options are
  // opened, so they can occur before anybody has chosen Google, and the hint beside the buttons
  // covers that case.
  return (
    <form onSubmit={(event) => void submit(event)}>
      <Field label="Email">
        <TextInput
          type="email"
          autoComplete="username"
          value={email}
          disabled={running === "email"}
          onChange={({ currentTarget }) => setEmail(currentTarget.value)}
        />
      </Field>
      <Field label="Password">
        <TextInput
          ref={passwordField}
          type="password"
          autoComplete="current-password"
          value={password}
          disabled={running === "email"}
          onChange={({ currentTarget }) => setPassword(currentTarget.value)}
        />
      </Field>
      {problem && <p role="alert">{problem}</p>}
      <div>
        <Button kind="primary" type="submit" busy={running === "email"} disabled={!canSubmit}>
          {running === "email" ? "Signing in…" : "Sign in"}
        </Button>
      </div>
      <OtherOptions
        running={running}
        onMicrosoft={() => void continueWithMicrosoft()}
        onGoogle={(result) => (result.ok || result.error !== "config") && show(result)}
      />
      <OtherOwnerDialog other={other} onClose={() => setOther(null)} />
    </form>
  );
}

interface OtherOwnerProps {
  other: OtherOwner | null;
  onClose: () => void;
}

/** Asks before the work of one account is removed for another one. */
function OtherOwnerDialog({ other, onClose }: OtherOwnerProps) {
  const { owner } = useWebSession();
  // The dialog is rendered even while it is closed, when there may be no work, owner or other
  // account. The fallbacks here and below keep its texts whole.
  const work = useHeldWork() ?? "the work";
  const name = ownerName(owner ?? "");
  return (
    <RemovalDialog
      open={other !== null}
      onClose={onClose}
      title={`Remove ${work} of ${name}?`}
      act="Remove and sign in"
      onAct={() => other?.replaceWork()}
    >
      {`You are signing in as ${ownerName(other?.email ?? "")}. That removes the work of ${name} from this browser. `}
    </RemovalDialog>
  );
}

interface OptionsProps {
  running: Running;
  onMicrosoft: () => void;
  onGoogle: (result: WebSignInResult) => void;
}

function OtherOptions({ running, onMicrosoft, onGoogle }: OptionsProps) {
  const [isOpen, setOpen] = useState(false);
  const google = useRef<HTMLDivElement>(null);
  // The effect runs only when the options open or close, and Google keeps the callback even
  // longer. Through this ref, both reach the `onGoogle` of the latest render instead of an
  // outdated one.
  const report = useRef(onGoogle);
  report.current = onGoogle;
  useEffect(() => {
    // Neither provider's code is requested until somebody opens the options.
    if (!isOpen) return;
    // If this fails, the operator is told when he presses the button.
    loadMicrosoftSignIn().catch(() => {});
    // The element is missing when this build has no Google client id.
    if (google.current) void renderGoogleButton(google.current, (result) => report.current(result));
  }, [isOpen]);
  return (
    <Disclosure
      summary={isOpen ? "Hide other sign-in options" : "Other sign-in options"}
      onToggle={setOpen}
    >
      <div className="stack">
        <Button busy={running === "microsoft"} disabled={running === "email"} onClick={onMicrosoft}>
          {running === "microsoft" ? "Opening Microsoft…" : "Continue with Microsoft"}
        </Button>
        {googleSignInConfigured && <div ref={google} />}
        <p className="hint">
          Single sign-on must be enabled for your organization's domain. If a provider button does
          nothing, use the email and password above.
        </p>
      </div>
    </Disclosure>
  );
}
