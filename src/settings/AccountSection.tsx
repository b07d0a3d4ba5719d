/*
 * Draws the account part of the settings from the account object it is given and holds no state of
 * its own. A session that came from signing in shows the signed-in card, and anything else shows
 * the sign-in card, whose content follows the steps of the browser flow. Buttons call the
 * account's own functions, and the changed account then decides what is drawn next. Without a
 * hosted service the sign-in card remains, but its main button is disabled.
 */
import type { AccountSessionDescription } from "../../common/account/account.js";
import {
  continueAsText,
  signedInWithLabel,
  signInConfirmNote,
  signInSpamHint,
} from "../account/browserSignIn.js";
import type { Account } from "../account/useAccount.js";
import { accountStatusView } from "../account/useAccount.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Card } from "../components/ui/Card.js";
import { Chip } from "../components/ui/Chip.js";
import { ProductMark } from "../components/ui/ProductMark.js";
import { Spinner } from "../components/ui/Spinner.js";
import { hasHostedService, NO_SERVICE_TEXT } from "../lib/bridge.js";
import { SettingsSection } from "./SettingsSection.js";

/** Signing in to and out of the hosted service. */
export function AccountSection({ account }: { account: Account }) {
  const status = accountStatusView(account);
  const { session } = account;
  // Being signed in isn't enough: a session from another source still gets the sign-in card,
  // because the signed-in card speaks of a stored session and offers to sign out. Keep this a
  // constant, since TypeScript narrows the session to non-null through it for the card below.
  const isSignedIn = session?.signedIn && session.source === "session";
  // Without a service, neither the status chip nor the banner is drawn.
  const hasService = hasHostedService();
  return (
    <SettingsSection
      id="settings-account"
      title="Account"
      status={hasService && <Chip tone={status.tone}>{status.label}</Chip>}
    >
      {hasService && (
        <Banner title="Installed apps work without an Ostrand cloud sign-in">
          <p>
            Ostrand sits between your IDEs and agent apps as the review and proof layer. Signing in
            serves the hosted features alone: hosted briefs, account tracking, team sync and managed
            automation.
          </p>
        </Banner>
      )}
      {isSignedIn ? <SignedIn account={account} session={session} /> : <SignIn account={account} />}
    </SettingsSection>
  );
}

/**
 * Shown only for a session that the section has already checked, so it doesn't test for null
 * again.
 */
function SignedIn({ account, session }: SignedInProps) {
  const { signingOut, signOut } = account;
  // The address may be missing. Its sentence is then left out and the one about the token stands
  // alone.
  const { email, issuerKind } = session;
  // An empty label leaves out the whole line.
  const issuer = signedInWithLabel(issuerKind);
  return (
    <Card className="stack">
      <h3>Signed in to Ostrand cloud</h3>
      <p className="long-text">
        {email && `Signed in as ${email}. `}
        Your session token is stored encrypted on this machine and refreshes automatically.
      </p>
      {issuer && <p className="hint">{issuer}</p>}
      <Button busy={signingOut} onClick={signOut}>
        {signingOut ? "Signing out…" : "Sign out"}
      </Button>
    </Card>
  );
}

interface SignedInProps {
  account: Account;
  session: AccountSessionDescription;
}

/**
 * Waiting and confirming each replace the button row. The other states share that row: while the
 * browser opens, the button is busy and can be cancelled, and after an error it stays, with the
 * message and a second way to try again below it.
 */
function SignIn({ account }: { account: Account }) {
  // Cancelling is offered both while the browser opens and while the link is awaited. The
  // confirmation passes true for "Continue" and false for "Not me", so both answers go through one
  // function.
  const { flow, signIn, cancelSignIn, answerConfirmation } = account;
  // Asked here again rather than passed in. It decides between the hint about passwordless sign-in
  // and the text that explains why the button is disabled.
  const hasService = hasHostedService();
  return (
    <Card className="stack">
      <p className="line">
        <ProductMark />
        <b>Connect your Ostrand account</b>
      </p>
      {hasService && (
        <p>
          Continue in your browser and confirm your email. There is no password to make up or to
          remember.
        </p>
      )}
      {flow.kind === "waiting" ? (
        <div role="status" className="stack">
          <p className="line">
            <Spinner />
            <b>Finish in your browser</b>
          </p>
          <p>Ostrand is waiting and will connect automatically after you confirm the email link.</p>
          <p className="hint">{signInSpamHint}</p>
          <Button onClick={cancelSignIn}>Cancel sign-in</Button>
        </div>
      ) : flow.kind === "confirm" ? (
        <div role="status" className="stack">
          <b className="long-text">{continueAsText(flow.email)}</b>
          <p>{signInConfirmNote}</p>
          <p className="line">
            <Button onClick={() => answerConfirmation(true)}>Continue</Button>
            <Button onClick={() => answerConfirmation(false)}>Not me</Button>
          </p>
        </div>
      ) : (
        <p className="line">
          <Button busy={flow.kind === "opening"} disabled={!hasService} onClick={signIn}>
            {flow.kind === "opening" ? "Opening browser…" : "Continue in browser"}
          </Button>
          {flow.kind === "opening" ? (
            <Button onClick={cancelSignIn}>Cancel sign-in</Button>
          ) : (
            <span className="hint">
              {hasService ? "Secure, passwordless sign-in" : NO_SERVICE_TEXT}
            </span>
          )}
        </p>
      )}
      {flow.kind === "error" && (
        <div role="alert" className="stack">
          <p className="alarm long-text">✗ {flow.message}</p>
          <Button small onClick={signIn}>
            Try again
          </Button>
        </div>
      )}
    </Card>
  );
}
