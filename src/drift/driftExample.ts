/*
 * Holds the fixed texts of a sample check with three outcomes: no evidence, could not check, and a
 * contradiction with both sides quoted.
 */
import type { RefereeVerdict } from "./referee/refereeTexts.js";

/** Sample data that shows what a referee can find, for operators who have nothing to check yet. */

export const driftExampleLead =
  "The agent said it was done. A referee from a different company found this.";

/**
 * The contradicted check repeats the decision's summary, the agent's output and its place word for
 * word, so a change to one has to be made in both spots.
 */
export const driftExampleData = {
  badge: "SAMPLE DATA",
  decision: {
    summary: "Store prices as whole cents (integer).",
    provenance: "Decided 2026-08-12 · checkout task",
  },
  agentOutput: { text: "price = 19.99  # float", place: "checkout.py:42" },
  checks: [
    {
      id: "log-card-numbers",
      decision: "Never log card numbers",
      verdict: "not_established",
      note: "Not established — no card number appears in this excerpt.",
    },
    {
      id: "rate-limit-login",
      decision: "Rate-limit login attempts",
      verdict: "could_not_check",
      note: 'The referee could not see the middleware file, so it says so — not "no drift".',
    },
    {
      id: "prices-whole-cents",
      decision: "Store prices as whole cents (integer).",
      verdict: "contradicted",
      note: "The agent wrote a float price at checkout.py:42 — both sides quoted above.",
      sides: {
        decision: "Store prices as whole cents (integer).",
        agent: "price = 19.99  # float",
      },
    },
  ] satisfies DriftExampleCheck[],
  footer: "This is a canned example — none of your files were read.",
};

/**
 * The list of checks is held against this type with satisfies, so an unknown verdict fails to
 * compile.
 */
interface DriftExampleCheck {
  id: string;
  decision: string;
  verdict: RefereeVerdict;
  note: string;
  /**
   * Only for a check with something to quote, here the contradicted one.
   */
  sides?: { decision: string; agent: string };
}
