/** Describes the state of a lane's checks. */
import type { Tone } from "../components/ui/tone.js";
import type { VerifyState } from "../lanes/verifyState.js";

/**
 * What the banner shows of a state. The words come from wordsOf, and canRun is added by
 * verifyStateBanner.
 */
interface VerifyBanner {
  /** Only supports the text, which says everything on its own. */
  tone: Tone;
  label: string;
  detail: string;
  canRun: boolean;
}

/**
 * Goes only under a pass, as the last sentence after any caveats.
 */
const verifyScopeNote =
  "Scope: these are the checks the repo committed — not a judgment that the work is correct.";

export function verifyStateBanner(state: VerifyState): VerifyBanner {
  // Without a target there is no sandbox to run in, and checks that are running must not be
  // started a second time. In every other state they can be run again, also after a pass.
  const canRun = state.kind !== "no_target" && state.kind !== "running";
  return { canRun, ...wordsOf(state) };
}

/**
 * Joins the parts with one blank and drops the empty ones: "A.", "" and "B." give "A. B.", so an
 * empty summary leaves no stray blank.
 */
const sentences = (...parts: readonly string[]) => parts.filter(Boolean).join(" ");

/**
 * There is no default case on purpose of the types: with strict null checks, a new kind of
 * VerifyState doesn't compile here until it has words. The tone "verified" comes only from
 * passedWords. States in which the checks passed but something else is wrong or unknown get
 * "pending" or "inert", so that they can't be taken for a full pass.
 */
function wordsOf(state: VerifyState): Omit<VerifyBanner, "canRun"> {
  switch (state.kind) {
    case "no_target":
      return {
        tone: "inert",
        label: "Cannot verify — no sandbox on record",
        detail:
          state.reason === "no_dispatch"
            ? "No dispatch recorded for this lane, so there is no sandbox to check."
            : "No chain-validated dispatch pin for this lane, so Ostrand cannot tell which sandbox the agent worked in.",
      };
    case "never_run":
      return {
        tone: "inert",
        label: "Run committed checks",
        detail: "No verification recorded for this lane.",
      };
    case "running":
      return {
        tone: "hud",
        label: "Running checks…",
        detail: "Running the checks this repo committed, in the dispatched sandbox.",
      };
    case "stale":
      return {
        tone: "inert",
        label: "Checks are out of date",
        detail:
          "They last ran before this agent’s newest instructions, commits or return, so that result describes older work.",
      };
    // Shares its tone with failed checks, but shows no counts, because the result in such a record
    // can't be used.
    case "untrusted":
      return {
        tone: "tampered",
        label: "Verification record not trusted",
        detail: sentences(
          "This lane has a verification record that is not part of the validated event chain, so its result cannot be used.",
          ...state.details,
        ),
      };
    // This kind and pin_mismatch say "Checks passed" in the label but keep the tone "pending",
    // since the pass can't be held against what was pinned at dispatch.
    case "pin_drift":
      return {
        tone: "pending",
        label: "Checks passed · exam changed after dispatch",
        detail: sentences(
          "The check files were modified after this work was dispatched, so a pass no longer means what it did at dispatch.",
          ...state.details,
        ),
      };
    case "pin_mismatch":
      return {
        tone: "pending",
        label: "Checks passed · wrong workspace",
        detail: sentences(
          "The verified workspace is not the one this lane was dispatched into.",
          ...state.details,
        ),
      };
    case "pin_unanchored":
      return {
        tone: "inert",
        label: "Checks ran · nothing was pinned",
        detail: sentences(
          "No exam configuration was pinned when this work was dispatched, so there is nothing to compare the current checks against.",
          ...state.details,
        ),
      };
    // A given reason is put inside the sentence, which adds its own full stop. Without one the
    // text names the file that a runnable exam needs.
    case "no_exam":
      return {
        tone: "inert",
        label: "No exam ran",
        detail: sentences(
          state.reason
            ? `No checks were executed: ${state.reason}.`
            : "The sandbox has no runnable .corvane/verify.json, so no checks were executed. This is not a pass.",
          ...state.details,
        ),
      };
    case "legacy_record":
      return {
        tone: "inert",
        label: "Older record — not shown as a pass",
        detail:
          "Checks ran, but this record predates check counting, so Ostrand cannot say what it covered.",
      };
    // With a failCount of 2 and a checkCount of 5 the label reads "2 of 5 committed checks
    // failed". The detail is the summary alone, without a sentence of its own.
    case "failed":
      return {
        tone: "tampered",
        label: `${state.failCount} of ${state.checkCount} committed checks failed`,
        detail: state.summary,
      };
    // Counts the checks that couldn't run, not failed ones, and so stays "inert" where a failure
    // is "tampered".
    case "infra_blocked":
      return {
        tone: "inert",
        label: "Checks could not run",
        detail: sentences(
          `${state.infraCount} of ${state.checkCount} checks could not run (a missing tool, the environment, a time limit, or something that picks the program a check runs changed after the task started). This is not a test failure and it is not a pass.`,
          state.summary,
        ),
      };
    case "policy_unchecked":
      return {
        tone: "inert",
        label: "Checks passed · scope not checked",
        detail: sentences(
          `The checks passed, but the scope policy could not be checked (${state.reason}). This is not a pass.`,
          state.summary,
        ),
      };
    case "scope_violated":
      return {
        tone: "pending",
        label: "Checks passed · scope violated",
        detail: sentences(
          "The checks passed, but the work went outside the scope policy for this sandbox.",
          state.summary,
          ...state.details,
        ),
      };
    case "passed":
      // Missing caveats count as an empty list, which gives the plain pass.
      return passedWords(state.checkCount, state.caveats ?? []);
  }
}

function passedWords(checkCount: number, caveats: readonly string[]): Omit<VerifyBanner, "canRun"> {
  // The number of caveats is the index: 0 gives no addition, 1 gives " · with a caveat", and from
  // 2 on the list has no entry, so the plural is used. It has to be ?? here: with || the empty
  // string for 0 would turn into the plural too.
  const reservation = ["", " · with a caveat"][caveats.length] ?? " · with caveats";
  return {
    tone: "verified",
    label: `${checkCount} ${checkCount === 1 ? "check" : "checks"} passed${reservation}`,
    detail: sentences(
      "The checks the repo committed passed in the dispatched sandbox, and the exam files still match the dispatch pin.",
      ...caveats.map((caveat) => `Caveat: ${caveat}.`),
      verifyScopeNote,
    ),
  };
}
