import { useEffect } from "react";
import { createStore, useStore } from "zustand";
import { type JsonValue, membersOf } from "../../common/lib/json.js";
import { getBridge } from "../lib/bridge.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { pageAccount } from "./accountLane.js";

/** The prepaid balance for hosted calls, in US dollars. */
interface CreditsWallet {
  provisioned: boolean;
  is_metered: boolean;
  low_balance: boolean;
  /** Negative when more is reserved than available. */
  available_usd: number;
  balance_usd: number;
  held_usd: number;
  lifetime_added_usd: number;
  lifetime_spent_usd: number;
}

interface Credits {
  wallet: CreditsWallet | null;
  loading: boolean;
  /** Why the balance couldn't be read. Being signed out isn't an error. */
  error: string | null;
}

const credits = createStore<Credits>()(() => ({ wallet: null, loading: false, error: null }));
const lane = pageAccount.lane();
let isWatched = false;

/**
 * The balance shared by the rail, the account menu and Settings. It is read again whenever one of
 * them appears.
 */
export function useCreditsWallet(): Credits & { refresh: () => Promise<void> } {
  useEffect(() => {
    if (!credits.getState().loading) void refresh();
    if (isWatched) return;
    isWatched = true;
    lane.onAccountChange(({ quiet }) => {
      if (quiet) void refresh();
      else credits.setState({ wallet: null, error: null });
    });
  }, []);
  return { ...useStore(credits), refresh };
}

/** Stands beside every button that begins such a call. */
export const CHARGED_TEXT = "Charged to your balance.";

/** Makes a call that may cost something, and reads the balance again afterwards. */
export async function paidCall<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  try {
    return await call();
  } finally {
    if (isWatched) void refresh();
  }
}

async function refresh(): Promise<void> {
  const bridge = getBridge();
  if (!bridge) return;
  const read = lane.begin();
  credits.setState({ loading: true, error: null });
  const next: Partial<Credits> = await bridge.fleetCredits().then(
    (answer) =>
      answer.ok
        ? { wallet: readWallet(answer.wallet) }
        : { wallet: null, error: answer.error === "auth_missing" ? null : answer.message },
    (error) => ({ error: plainErrorText(error) }),
  );
  if (!lane.land(read, next)) credits.setState({ ...next, loading: false });
}

export function readWallet(value: JsonValue): CreditsWallet {
  const wallet = membersOf(value);
  const amount = (member: string) => {
    const dollars = wallet[member];
    return typeof dollars === "number" && Number.isFinite(dollars) ? dollars : 0;
  };
  return {
    provisioned: wallet.provisioned === true,
    is_metered: wallet.is_metered === true,
    low_balance: wallet.low_balance === true,
    available_usd: amount("available_usd"),
    balance_usd: amount("balance_usd"),
    held_usd: amount("held_usd"),
    lifetime_added_usd: amount("lifetime_added_usd"),
    lifetime_spent_usd: amount("lifetime_spent_usd"),
  };
}

/** How much of the credits is used. */
export interface CreditsMeter {
  used: number;
  cap: number;
  remainingLabel: string;
  resetLabel: string;
  low: boolean;
}

type Metered = Pick<
  CreditsWallet,
  "provisioned" | "is_metered" | "lifetime_added_usd" | "available_usd" | "low_balance"
>;

/** Null for an account whose hosted calls aren't charged. */
export function creditsMeter(wallet: Metered | null): CreditsMeter | null {
  if (!wallet?.provisioned || !wallet.is_metered) return null;
  const added = wallet.lifetime_added_usd;
  const available = Math.max(wallet.available_usd, 0);
  return {
    used: Math.max(added - available, 0),
    cap: added > 0 ? added : Math.max(available, 1),
    remainingLabel: dollars(available),
    resetLabel: wallet.low_balance ? "Low balance" : "prepaid · metered",
    low: wallet.low_balance,
  };
}

export function dollars(amount: number): string {
  return `$${amount.toFixed(2)}`;
}
