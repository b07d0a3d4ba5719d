/*
 * Checks the figures of the meter, then the balance that all users of the hook share. The stub
 * bridge leaves each request open until the test answers it, which lets answers arrive out of
 * order. The store lives as long as the module, so the steps of the second test build on one
 * another.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { setWebBridge } from "../lib/bridge.js";
import { pageAccount } from "./accountLane.js";
import { creditsMeter, paidCall, useCreditsWallet } from "./credits.js";

const WALLET = { provisioned: true, is_metered: true, low_balance: false };

// In the first row 20 added less 5 available gives 15 used. In the second, -0.4 is raised to 0,
// and the cap falls back to 1 because nothing was added.
test.each([
  [
    { lifetime_added_usd: 20, available_usd: 5 },
    { used: 15, cap: 20, remainingLabel: "$5.00" },
  ],
  [
    { lifetime_added_usd: 0, available_usd: -0.4 },
    { used: 0, cap: 1, remainingLabel: "$0.00" },
  ],
  [{ provisioned: false, lifetime_added_usd: 20, available_usd: 5 }, null],
])("for the wallet %o, the meter shows %o", (wallet, meter) => {
  const shown = creditsMeter({ ...WALLET, ...wallet });
  if (meter) expect(shown).toMatchObject(meter);
  else expect(shown).toBeNull();
});

test("shows one balance on the whole page, and a new one after the account changes", async () => {
  // Holds one resolver per `fleetCredits` call, so an index is the position of the request in the
  // whole test.
  const answers: ((answer: unknown) => void)[] = [];
  const fleetCredits = () => new Promise((resolve) => answers.push(resolve));
  setWebBridge({ fleetCredits } as unknown as Parameters<typeof setWebBridge>[0], true);
  const balance = (available_usd: number) => ({ ok: true, wallet: { ...WALLET, available_usd } });

  const rail = renderHook(useCreditsWallet).result;
  // Sends no request, because the first hook has already set `loading`. The account change below
  // causes the second one.
  const settings = renderHook(useCreditsWallet).result;
  pageAccount.accountChanged();
  expect(answers).toHaveLength(2);
  answers[1]?.(balance(7));
  await waitFor(() => expect(rail.current.wallet?.available_usd).toBe(7));
  // The first account's answer arrives last.
  answers[0]?.(balance(90));
  await Promise.resolve();
  expect(settings.current).toMatchObject({ wallet: { available_usd: 7 }, loading: false });

  void settings.current.refresh();
  answers[2]?.({ ok: false, error: "auth_expired", message: "Sign in again." });
  await waitFor(() =>
    expect(rail.current).toMatchObject({ wallet: null, error: "Sign in again." }),
  );
  // `auth_missing` means signed out, so the message is dropped and `error` stays null.
  void settings.current.refresh();
  answers[3]?.({ ok: false, error: "auth_missing", message: "Not signed in." });
  await waitFor(() => expect(rail.current).toMatchObject({ loading: false, error: null }));

  // The balance is updated after each paid call, even after one that failed.
  await expect(paidCall(() => Promise.reject(new Error("lost")))).rejects.toThrow("lost");
  answers[4]?.(balance(6));
  await waitFor(() => expect(rail.current.wallet?.available_usd).toBe(6));
  // A hook that appears while nothing is loading reads again, which makes the sixth request.
  renderHook(useCreditsWallet);
  expect(answers).toHaveLength(6);
});
