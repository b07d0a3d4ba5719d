/*
 * Connects the account menu of the desktop app to the session, the theme, the credits and the
 * sign-in flow. Handlers are passed only for what applies now: signing in needs a hosted service
 * and nobody signed in, signing out needs somebody signed in. The button itself is exported, so
 * that the browser's counterpart looks the same. Signing out goes through the bridge and ends in a
 * reload if it succeeds.
 */
import { Ellipsis } from "lucide-react";
import { DOCS_URL, isSet } from "../../../common/product.js";
import { AccountMenu } from "../../account/AccountMenu.js";
import { pageAccount } from "../../account/accountLane.js";
import { continueAsText, useSignInFlow } from "../../account/browserSignIn.js";
import { creditsMeter, useCreditsWallet } from "../../account/credits.js";
import { type OperatorChip, operatorIdentity } from "../../account/operatorIdentity.js";
import { useSession } from "../../account/useSession.js";
import { getTavrinBridge, hasHostedService } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { useGoTo } from "../../lib/goTo.js";
import { notify } from "../../lib/notify.js";
import { useThemePreference } from "../../lib/theme.js";
import { Icon } from "../ui/Icon.js";

/** Shows who is signed in, and opens the account menu. */
export function OperatorPill({ collapsed }: { collapsed: boolean }) {
  const goTo = useGoTo();
  // Can be missing, which counts as not being signed in.
  const session = useSession();
  const [theme, setTheme] = useThemePreference();
  const known = operatorIdentity(session);
  // He may have left Settings, where this question waits for his answer.
  const flow = useSignInFlow();
  // Replaces only the name, which is also the button's accessible name. The initials stay those of
  // the known operator.
  const operator = flow.kind === "confirm" ? { ...known, name: continueAsText(flow.email) } : known;
  const { wallet } = useCreditsWallet();
  return (
    <AccountMenu
      trigger={operatorButton(operator, collapsed)}
      operator={operator}
      credits={creditsMeter(wallet)}
      theme={theme}
      onSetTheme={setTheme}
      onSignIn={
        session?.signedIn || !hasHostedService()
          ? undefined
          : () => goTo("/settings#settings-account")
      }
      onSettings={() => goTo("/settings")}
      onDocs={isSet(DOCS_URL) ? () => void window.open(DOCS_URL, "_blank", "noopener") : undefined}
      onSignOut={session?.signedIn ? () => void signOut() : undefined}
    />
  );
}

/** The button for the account menu. The menu adds its behaviour. */
export function operatorButton({ name, initials }: OperatorChip, collapsed: boolean) {
  // The name is repeated in `aria-label` because the collapsed button contains no text.
  return (
    <button type="button" className="row" aria-label={name} title={name}>
      <span className="initials" data-initials={initials} />
      {!collapsed && <span className="cut">{name}</span>}
      {!collapsed && <Icon of={Ellipsis} />}
    </button>
  );
}

async function signOut(): Promise<void> {
  // Each change that is begun here has to be ended by the returned function. The `catch` below
  // turns a rejected logout into an ordinary answer, so that the call to end it is still reached.
  const endChange = pageAccount.beginAccountChange();
  // Without a bridge the answer is undefined, and then there is neither a reload nor a message.
  const answer = await getTavrinBridge()
    ?.logout()
    .catch((error: unknown) => ({ ok: false as const, message: sentenceText(error) }));
  endChange();
  // Reloading removes everything of the previous account from the page.
  if (answer?.ok) location.reload();
  else if (answer) notify.error(answer.message);
}
