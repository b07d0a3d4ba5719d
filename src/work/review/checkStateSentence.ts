/*
 * Puts the state of a lane's checks into words. Sentences that depend on counts, reasons or
 * details are built in the switch, and the others come from a table. Two kinds yield a sentence
 * without an end, and a second function tells the caller which ones to complete.
 */
import { SAME_AS_OPERATORS } from "../../../common/board/packetVerification.js";
import type { VerifyState } from "../../lanes/verifyState.js";
import { countNoun } from "../../lib/shortTexts.js";

/** Describes the result of the lane's checks. */
export function checkStateSentence(state: VerifyState): string {
  switch (state.kind) {
    case "passed": {
      const passed = `${countNoun(state.checkCount, "check")} passed against the dispatch pin`;
      const { caveats = [] } = state;
      if (caveats.length === 0) return `${passed}.`;
      // One check with the caveats “a” and “b” gives “1 check passed against the dispatch pin,
      // with caveats: a; b.”
      return `${passed}, with ${caveats.length === 1 ? "a caveat" : "caveats"}: ${caveats.join("; ")}.`;
    }
    case "failed":
      return `${state.failCount} of ${state.checkCount} checks failed.`;
    case "infra_blocked":
      return `${state.infraCount} of ${state.checkCount} checks could not run (environment, not a failing test).`;
    case "no_exam":
      return state.reason
        ? `No checks ran: ${state.reason}.`
        : "The exam ran but contained zero checks.";
    case "no_target":
      return state.reason === "no_dispatch"
        ? "No run to check yet."
        : "No trusted dispatch pin — nothing to check against.";
    case "stale":
      // Both endings leave room for the pointer to the checks that the caller adds.
      return state.hasNewCommits
        ? "The agent has committed since the last checks — run them again; "
        : "The last checks predate the latest return — run them again; ";
    case "pin_drift": {
      // This one detail replaces the statement that the checks don't count.
      const isOperators = state.details.includes(SAME_AS_OPERATORS);
      return `The exam files changed after dispatch — ${isOperators ? SAME_AS_OPERATORS : "the checks do not count"}.`;
    }
    default:
      return SENTENCES[state.kind];
  }
}

/**
 * Has to exclude just the kinds that have a case above. If a case is removed but stays listed
 * here, the lookup under default no longer compiles; a new kind without a case needs a sentence in
 * the table.
 */
type PlainKind = Exclude<
  VerifyState["kind"],
  "passed" | "failed" | "infra_blocked" | "no_exam" | "no_target" | "stale" | "pin_drift"
>;

/** Whether the sentence should be followed by a pointer to where the checks can be run. */
export function wantsChecks({ kind }: VerifyState): boolean {
  // A kind added here needs a sentence that ends open.
  return kind === "never_run" || kind === "stale";
}

const SENTENCES: Readonly<Record<PlainKind, string>> = {
  scope_violated: "Checks passed, but the scope policy was violated.",
  policy_unchecked: "Checks passed, but the scope policy could not be checked.",
  never_run: "Checks have not run — ",
  running: "Checks are running…",
  untrusted: "The last check record is not on the validated chain — it cannot count.",
  pin_mismatch: "The verified workspace is not the dispatched one — the checks do not count.",
  pin_unanchored:
    "Checks ran, but nothing was anchored at dispatch — a qualified result, never a pass.",
  legacy_record: "An older check record — its coverage is unknown.",
};
