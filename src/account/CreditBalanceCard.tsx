/*
 * Shows the prepaid balance as one of three views, chosen by what the shared wallet state holds.
 * Without a wallet there is one line of text, for an account that isn't metered a notice, and
 * otherwise a card with the amounts. The early returns must keep this order, because the wallet's
 * fields can be read only once null is ruled out.
 */
import { Button } from "../components/ui/Button.js";
import { Card } from "../components/ui/Card.js";
import { Figures } from "../components/ui/Figures.js";
import { isWebShell } from "../lib/bridge.js";
import { dollars, useCreditsWallet } from "./credits.js";

/** The remaining balance for hosted calls. */
export function CreditBalanceCard() {
  const { wallet, loading, error, refresh } = useCreditsWallet();
  // Used by both the card and the error line. The signed-out line goes without it, since a null
  // `error` leaves it out.
  const refreshButton = (
    <Button small kind="quiet" busy={loading} onClick={() => void refresh()}>
      Refresh
    </Button>
  );
  // A refresh keeps the old wallet while it loads, so a balance already on screen doesn't give way
  // to "Checking…".
  if (!wallet) {
    return (
      <p className="line muted">
        {loading
          ? "Checking your credit balance…"
          : (error ??
            (isWebShell()
              ? "Sign in to see your credits."
              : "Credit balance is available inside the installed app once you are signed in."))}
        {error && refreshButton}
      </p>
    );
  }
  // `readWallet` turns anything but `true` into false, so a missing flag also ends up here.
  if (!wallet.provisioned || !wallet.is_metered) {
    return (
      <p>
        ◐ Metered usage isn't enabled for your account yet. An administrator adds prepaid credits to
        turn it on — once they do, your balance and low-balance warnings show here.
      </p>
    );
  }
  return (
    <Card className="stack">
      <p className="line">
        Available credits
        <b className={wallet.low_balance ? "pending" : undefined}>
          {dollars(wallet.available_usd)}
        </b>
        {refreshButton}
      </p>
      {wallet.low_balance && (
        <p className="pending">
          Low balance. Hosted calls stop when it can't cover them. An administrator adds prepaid
          credits.
        </p>
      )}
      <Figures
        figures={[
          { label: "Balance", value: dollars(wallet.balance_usd) },
          { label: "On hold", value: dollars(wallet.held_usd) },
          { label: "Spent (life)", value: dollars(wallet.lifetime_spent_usd) },
        ]}
      />
    </Card>
  );
}
