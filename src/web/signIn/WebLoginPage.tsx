import { type FormEvent, useEffect, useRef, useState } from "react";
import { isSet } from "../../../common/product.js";
import { setWebLocalMode, useWebSession } from "../../account/webSession.js";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { Field } from "../../components/ui/Field.js";
import { ProductMark } from "../../components/ui/ProductMark.js";
import { TextInput } from "../../components/ui/TextInput.js";
import { webApiBase } from "../webBuild.js";
import { googleSignInConfigured, renderGoogleButton } from "./google.js";
import { loadMicrosoftSignIn, signInWithMicrosoft } from "./microsoft.js";
import { type WebSignInResult, webSignIn } from "./signInRequests.js";
import "../../firstRun/firstRun.css";
import "./webLoginPage.css";

const hasService = isSet(webApiBase);

/** Lets the operator sign in to the web workspace, or continue without an account. */
export function WebLoginPage() {
  const { email: owner } = useWebSession();
  const [email, setEmail] = useState(owner ?? "");
  const [password, setPassword] = useState("");
  const [running, setRunning] = useState<"email" | "microsoft" | null>(null);
  const [problem, setProblem] = useState("");
  const microsoftAttempts = useRef(0);
  const canSubmit = hasService && running !== "email" && email.trim() !== "" && password !== "";

  function show(result: WebSignInResult): void {
    if (!result.ok && result.error !== "cancelled") setProblem(result.message);
  }
  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (!canSubmit) return;
    setProblem("");
    setRunning("email");
    show(await webSignIn(email, password));
    setRunning(null);
  }
  async function continueWithMicrosoft(): Promise<void> {
    setProblem("");
    setRunning("microsoft");
    microsoftAttempts.current += 1;
    const own = microsoftAttempts.current;
    // An abandoned attempt ends when the next one begins. It must not enable the button while the
    // next one's popup is open.
    const free = () => {
      if (own === microsoftAttempts.current)
        setRunning((now) => (now === "microsoft" ? null : now));
    };
    show(await signInWithMicrosoft(free));
    free();
  }

  return (
    <main className="first-run web-login">
      <header>
        <ProductMark />
        Ostrand
      </header>
      <section>
        <h1>Sign in to Ostrand</h1>
        <p className="muted">
          Sign in with your email and password to run governed, metered builds in the browser — each
          bound to its context with a verifiable record.
        </p>
      </section>
      {!hasService && (
        <Banner>
          This build of Ostrand has no account service, so there is nothing to sign in to.
        </Banner>
      )}
      {owner && (
        <Banner tone="pending">
          This browser holds the work of {owner}. Signing in with another account removes it.
        </Banner>
      )}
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
      </form>
      <footer className="stack">
        <Button disabled={running !== null} onClick={() => setWebLocalMode(true)}>
          Start without an account
        </Button>
        <p className="hint">
          Work in this browser only — sessions and plans are saved on this device. Cloud builds,
          credits, and signed records need an account; you can sign in any time from Settings →
          Account.
        </p>
      </footer>
    </main>
  );
}

interface OptionsProps {
  running: "email" | "microsoft" | null;
  onMicrosoft: () => void;
  onGoogle: (result: WebSignInResult) => void;
}

function OtherOptions({ running, onMicrosoft, onGoogle }: OptionsProps) {
  const [isOpen, setOpen] = useState(false);
  const google = useRef<HTMLDivElement>(null);
  const report = useRef(onGoogle);
  report.current = onGoogle;
  useEffect(() => {
    if (!isOpen || !hasService) return;
    // If this fails, the operator is told when he presses the button.
    loadMicrosoftSignIn().catch(() => {});
    if (google.current) void renderGoogleButton(google.current, (result) => report.current(result));
  }, [isOpen]);
  return (
    <Disclosure
      summary={isOpen ? "Hide other sign-in options" : "Other sign-in options"}
      onToggle={setOpen}
    >
      <div className="stack">
        <Button
          busy={running === "microsoft"}
          disabled={!hasService || running === "email"}
          onClick={onMicrosoft}
        >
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
