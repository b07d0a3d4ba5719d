/*
 * Turns the verification state of a lane into the texts and tone of a verdict. witnessVerdict
 * first settles the one case that the state alone can't decide, a pass without an exact binding.
 * Everything else goes to wordsOf, which picks a kind and three texts. The tone then follows from
 * the kind through TONES, so the two can't disagree on that path.
 */
import type { VerifyState } from "../verifyState.js";

/**
 * The kinds and tones in WitnessVerdict are derived from this table, so a new kind starts with a
 * new row. The spellings differ: not_verified has the tone "failed", and not_current has
 * "not-current".
 */
const TONES = {
  verified: "verified",
  not_current: "not-current",
  blocked: "blocked",
  not_verified: "failed",
  withheld: "withheld",
} as const;

export interface WitnessVerdict {
  kind: keyof typeof TONES;
  tone: (typeof TONES)[keyof typeof TONES];
  stamp: string;
  title: string;
  detail: string;
}

/** What can be said about the lane according to the end of the record. */
export function witnessVerdict(state: VerifyState, isExactBound: boolean): WitnessVerdict {
  // Must come before wordsOf, which sees only the state and would call the same pass "verified".
  // The binding matters for a pass alone: a failed lane stays not_verified with or without it.
  if (state.kind === "passed" && !isExactBound) {
    return {
      kind: "blocked",
      tone: "blocked",
      stamp: "EVIDENCE UNAVAILABLE",
      title: "The lane passes, but the exact witness cannot bind.",
      detail:
        "A validated head, exact return hash, or exact verification-fact hash is missing. The instrument will not infer one.",
    };
  }
  const [kind, stamp, title, detail] = wordsOf(state);
  return { kind, tone: TONES[kind], stamp, title, detail };
}

/**
 * The last three are all plain strings, so the compiler doesn't notice if two of them are swapped.
 */
type Words = readonly [kind: WitnessVerdict["kind"], stamp: string, title: string, detail: string];

function wordsOf(state: VerifyState): Words {
  // There is no default case. Under strict null checks, a new kind in VerifyState therefore fails
  // to compile until it gets its words here.
  switch (state.kind) {
    case "passed": {
      const checks = `${state.checkCount} committed ${state.checkCount === 1 ? "check" : "checks"}`;
      return [
        "verified",
        "CHECKS PASSED",
        "The committed checks passed on the current return.",
        `The ${checks} passed in the dispatched sandbox and the exam pin remains intact. This does not assert that the exam was adequate.`,
      ];
    }
    case "stale": {
      // New commits take precedence: if a later return exists as well, only the commits are named.
      const why = state.hasNewCommits
        ? "The copy holds commits that the last verification fact hasn't seen."
        : "A later lane return supersedes the last verification fact.";
      return [
        "not_current",
        "NOT CURRENT",
        "Current work is uncovered.",
        `${why} The earlier result remains history, not a verdict on current work.`,
      ];
    }
    case "infra_blocked":
      return [
        "blocked",
        "CHECKS BLOCKED",
        "The committed checks could not produce a verdict.",
        state.summary,
      ];
    case "failed":
      return [
        "not_verified",
        "CHECKS FAILED",
        `${state.failCount} of ${state.checkCount} committed checks failed.`,
        state.summary,
      ];
    // The checks passed here, yet the kind is not_verified and so the tone is "failed": a pass
    // counts only with its scope checked.
    case "policy_unchecked":
      return [
        "not_verified",
        "SCOPE NOT CHECKED",
        "Checks passed, but the governed scope could not be checked.",
        `${state.reason} ${state.summary}`,
      ];
    case "scope_violated":
      return [
        "not_verified",
        "SCOPE VIOLATED",
        "Checks passed, but the governed scope did not.",
        [state.summary, ...state.details].join(" "),
      ];
    case "pin_drift":
      return [
        "not_verified",
        "EXAM CHANGED",
        "The exam no longer matches the dispatch pin.",
        state.details.join(" "),
      ];
    case "pin_mismatch":
      return [
        "not_verified",
        "WRONG WORKSPACE",
        "The verified workspace is not the dispatched workspace.",
        state.details.join(" "),
      ];
    // A missing pin blocks the verdict, whereas a pin that differs, as in the two cases above,
    // gives not_verified.
    case "pin_unanchored":
      return [
        "blocked",
        "NOT ANCHORED",
        "The run has no dispatch-time exam pin.",
        state.details.join(" "),
      ];
    case "untrusted":
      return [
        "blocked",
        "UNTRUSTED RECORD",
        "The verification fact is not in the validated chain.",
        state.details.join(" "),
      ];
    case "no_exam":
      return ["not_verified", "NO EXAM", "No committed checks ran.", state.details.join(" ")];
    case "legacy_record":
      return [
        "blocked",
        "COVERAGE UNKNOWN",
        "The older record does not say how many checks ran.",
        "Unknown coverage cannot earn a current verdict.",
      ];
    case "never_run":
      return [
        "withheld",
        "WITHHELD",
        "No verification fact has been recorded.",
        "A return is an arrival, not a pass.",
      ];
    case "no_target":
      // Any reason other than "no_dispatch" gets the text about the missing pin.
      return [
        "blocked",
        "NO TRUSTED TARGET",
        "The lane has no chain-validated sandbox target.",
        state.reason === "no_dispatch"
          ? "No trusted dispatch exists for this lane."
          : "The dispatch has no trusted sandbox pin.",
      ];
    case "running":
      return [
        "withheld",
        "RUNNING",
        "The committed checks are still running.",
        "No result is available yet.",
      ];
  }
}
