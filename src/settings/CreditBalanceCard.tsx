/*
 * Shows the prepaid balance in one of three forms: a line of text while no wallet is known, a
 * notice for accounts without metered usage, or the card with the amounts. The caller loads the
 * wallet and handles the refresh; nothing is fetched or stored here.
 */
import { Button } from "../components/ui/Button.js";
import { Card } from "../components/ui/Card.js";
import { Figures } from "../components/ui/Figures.js";

/** The prepaid balance of hosted calls, in US dollars. */
export interface CreditsWallet {
  provisioned: boolean;
  is_metered: boolean;
  low_balance: boolean;
  available_usd: number;
  balance_usd: number;
  held_usd: number;
  lifetime_spent_usd: number;
}

/**
 * Needs all three flags, and a missing wallet gives `null`. An account that isn't metered gets no
 * note even if `low_balance` is true.
 */
export function lowBalanceNote(
  wallet: Pick<CreditsWallet, "provisioned" | "is_metered" | "low_balance"> | null,
): string | null {
  return wallet?.provisioned && wallet.is_metered && wallet.low_balance
    ? "Low balance. Hosted calls stop when it can't cover them. An administrator adds prepaid credits."
    : null;
}

interface Props {
  wallet: CreditsWallet | null;
  loading: boolean;
  onRefresh: () => void;
}

/** What is left for hosted calls. */
export function CreditBalanceCard({ wallet, loading, onRefresh }: Props) {
  // `loading` chooses the text only while there is no wallet. During a later refresh the old
  // amounts stay visible and just the button shows that it is busy.
  if (!wallet) {
    return (
      <p className="muted">
        {loading
          ? "Checking your credit balance…"
          : "Credit balance is available inside the installed app once you are signed in."}
      </p>
    );
  }
  if (!wallet.provisioned || !wallet.is_metered) {
    return (
      <p>
        ◐ Metered usage isn't enabled for your account yet. An administrator adds prepaid credits to
        turn it on — once they do, your balance and low-balance warnings show here.
      </p>
    );
  }
  // The check above has already settled the other two flags, so only `low_balance` decides here.
  // The result colours the amount and supplies the text.
  const low = lowBalanceNote(wallet);
  return (
    <Card className="stack">
      <p className="line">
        Available credits
        <b className={low ? "pending" : undefined}>{dollars(wallet.available_usd)}</b>
        <Button small kind="quiet" busy={loading} onClick={onRefresh}>
          Refresh
        </Button>
      </p>
      {low && <p className="pending">{low}</p>}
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

/**
 * Rounds to cents for display: 12.5 becomes "$12.50" and 0.004 becomes "$0.00".
 */
function dollars(amount: number): string {
  return `$${amount.toFixed(2)}`;
}
