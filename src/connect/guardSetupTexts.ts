/** The texts and buttons for each state the guard's setup can be in. */
import { needsReplace, type ProvisionReport } from "../../common/agents/connectStatus.js";
import { guardedTools } from "../../common/guard/guardedTools.js";
import type {
  GuardCoverage,
  GuardDryRunResult,
  GuardInstallState,
} from "../../common/guard/guardStatus.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";
import type { Tone } from "../components/ui/tone.js";
import {
  CONNECT_AGENTS,
  CONNECT_PLACE,
  QUARANTINE_PLACE,
  quarantineAdvice,
} from "./antivirusAdvice.js";

/**
 * The finished form of a setup state, with both button flags decided. The panel spreads it into
 * its finding and reads the flags for its buttons.
 */
interface GuardInstallView {
  tone: Tone;
  headline: string;
  body: string;
  /** Whether "Try an example" can be offered. */
  canTry: boolean;
  canCheckAgain: boolean;
  /**
   * Technical facts such as paths and error codes, kept behind a disclosure. Views with nothing to
   * add leave it out.
   */
  details?: string;
}

interface GuardPanelOptions {
  /** Whether the report on screen offers to replace Claude Code's connection. */
  claudeNeedsReplace: boolean;
}

/**
 * Turns a report into what the panel needs before it asks about the guard. `claudeNeedsReplace`
 * looks at the "claude" entry alone, so another agent that needs replacing doesn't change the
 * guard's advice, and an empty `perAgent` gives false.
 */
export function guardPanelOptions(report: ProvisionReport): GuardPanelOptions & { show: boolean } {
  // Without a board, or in a build without the connection helper, the panel is hidden and the
  // bridge isn't asked. Other connector problems, such as "blocked", leave it visible.
  const isOutOfReach = report.source === "no_board" || report.connectorProblem?.kind === "absent";
  return {
    show: !isOutOfReach,
    claudeNeedsReplace: report.perAgent.some(
      ({ agent, status }) => agent === "claude" && needsReplace(status),
    ),
  };
}

/**
 * These three are fragments without a capital or a full stop, because the texts below put them in
 * mid-sentence, as in "To point it here, …".
 */
const CONNECT = `choose ${CONNECT_AGENTS} in ${CONNECT_PLACE}`;
const RECONNECT = `${CONNECT}, then Replace existing connection if it’s offered`;
/**
 * "Above" is true only on a page that shows the replace offer, so this wording is used only when
 * `claudeNeedsReplace` is set.
 */
const REPLACE_ABOVE = "choose Replace existing connection above";

/**
 * The run's page calls this without options and uses just the headline. The default then selects
 * the advice that doesn't point at a button on the same page.
 */
export function guardInstallView(
  install: GuardInstallState,
  options: GuardPanelOptions = { claudeNeedsReplace: false },
): GuardInstallView {
  const view = viewOf(install, options);
  // The defaults come first so that a view can override them: "installed" turns both around, and
  // "other-config" turns Check again off. An entry should leave a flag out rather than set it to
  // undefined, because the spread would copy the undefined over the default.
  return { canTry: false, canCheckAgain: true, ...view };
}

/**
 * The same fields as the finished view, except that the two button flags may be left out. Tone,
 * headline and body stay required.
 */
type View = Omit<GuardInstallView, "canTry" | "canCheckAgain"> & Partial<GuardInstallView>;
/**
 * The mapped type demands an entry for every state and gives it that state's own fields. A state
 * added to `GuardInstallState` fails to compile here until it has a text.
 */
type ViewTable = {
  [State in GuardInstallState["state"]]: (
    install: Extract<GuardInstallState, { state: State }>,
    /** Tells the operator how to get the guard written again. */
    fix: string,
    options: GuardPanelOptions,
  ) => View;
};

function viewOf(install: GuardInstallState, options: GuardPanelOptions): View {
  // `fix` depends on what the page offers, not on the state, so it is worked out once here. Some
  // entries ignore it and name `RECONNECT` or another remedy themselves.
  const fix = options.claudeNeedsReplace ? REPLACE_ABOVE : RECONNECT;
  // `VIEWS` has one function per state, so the one found here accepts this `install`. TypeScript
  // can't see that.
  const view = VIEWS[install.state] as (
    install: GuardInstallState,
    fix: string,
    options: GuardPanelOptions,
  ) => View;
  return view(install, fix, options);
}

/**
 * Each function only builds text from the fields of its state. Nothing here looks at the disk or
 * the settings, so a sentence is as true as the state handed in.
 */
const VIEWS: ViewTable = {
  installed({ program, viaHelper = [] }) {
    // `viaHelper` lists the files missing from the guard's own program. When it is absent or
    // empty, the guard runs directly and the short text is enough.
    if (viaHelper.length === 0) {
      return {
        tone: "verified",
        headline: "Guard installed in Claude Code.",
        body: "Ostrand tested its program just now, and it answered. Claude Code picks up the guard when it starts. From then on, the guard checks each shell command before Claude Code runs it. Restart any Claude Code window that was already open. Try it on an example — nothing is run.",
        canTry: true,
        canCheckAgain: false,
        details: `Program: ${program}`,
      };
    }
    const { names, isAre, it, restore } = quarantineAdvice(viaHelper);
    // Still "verified", because the guard answered its test. What differs is the speed, so the
    // text adds how to restore the files and connect again, and Try it stays on offer.
    return {
      tone: "verified",
      headline: "Guard installed in Claude Code, through the connection helper.",
      body: `Ostrand tested its program just now, and it answered. It runs through the connection helper because ${names} ${isAre} missing from its own program, so each check takes longer. Antivirus software may have quarantined ${it}. ${restore}, then ${RECONNECT}. Restart any Claude Code window that was already open.`,
      canTry: true,
      canCheckAgain: false,
      details: `Program: ${program} · Missing: ${names}`,
    };
  },
  "did-not-answer": ({ program, detail }) => ({
    tone: "pending",
    headline: "Claude Code’s guard is set up, but its program didn’t answer a test.",
    body: "Ostrand asked it about an example and got no answer it could read. While its program can’t start, no guard checks Claude Code’s commands. Nothing was changed. Choose Check again to test it again. If it still doesn’t answer, reinstall Ostrand; if antivirus software quarantined part of it, restore it.",
    details: `Program: ${program} (${detail})`,
  }),
  "foreign-program": ({ program }, fix) => ({
    tone: "pending",
    headline: "Claude Code’s guard points at a program this app didn’t install.",
    body: `Ostrand won’t run it, so the guard isn’t shown as installed. Nothing was changed. To point the guard at this app’s own program, ${fix}.`,
    details: `Program: ${program}`,
  }),
  "other-copy"({ program, helper, board, unreachable }) {
    // The first two characters stay outside the quotes, so `C:\My Apps\x.exe` becomes `C:"\My
    // Apps\x.exe"`. Spaces are still covered, and the line doesn't open with a quote, which
    // PowerShell would read as a string instead of a command. Without a helper path, the bare name
    // has to be found by the terminal.
    const command = helper ? `${helper.slice(0, 2)}"${helper.slice(2)}"` : "corvane-connect";
    const details = `Program: ${program} · From a terminal, this app’s connection helper replaces it with: ${command} hook install --replace-other-copies --board "${board}"`;
    const useThisOne = `To use this app’s guard instead, remove that hook from Claude Code’s settings, then ${CONNECT}.`;
    // An unreachable copy means that no guard is checking commands, so it is "pending" and asks
    // for another check later. A reachable copy may well be working, but it isn't tested from
    // here, so the tone is "neutral" and nothing is claimed about it.
    return unreachable
      ? {
          tone: "pending",
          headline: "Your guard points at an Ostrand copy that can’t be reached right now.",
          body: `Claude Code’s settings start the guard from ${program}, which can’t be reached right now (its drive or network share isn’t there), so no guard checks Claude Code’s commands until it can be. Connect left it as it is. Nothing was changed. Once it can be reached again, choose Check again. ${useThisOne}`,
          details,
        }
      : {
          tone: "neutral",
          headline: "Your guard runs from another Ostrand copy.",
          body: `Your guard runs from another Ostrand copy (${program}); Connect left it in charge. Ostrand doesn’t run that copy, so it isn’t shown as installed here. Nothing was changed. ${useThisOne}`,
          details,
        };
  },
  "stale-entry"({ program, dead }) {
    // Chooses the wording for the dead entries. One path gives "which isn’t there, so that entry
    // runs nothing"; two give the plural, joined with "and" in the body and with semicolons in the
    // details.
    const several = dead.length > 1;
    return {
      tone: "pending",
      headline:
        "Guard set up, but Claude Code’s settings also name an Ostrand copy that isn’t there.",
      body: `This app’s guard is set up for this record. Claude Code’s settings also start a guard from ${joinWithAnd(dead)}, ${several ? "which aren’t there, so those entries run nothing" : "which isn’t there, so that entry runs nothing"}. Nothing was changed. To remove ${several ? "them" : "it"}, ${RECONNECT}.`,
      details: `Program: ${program} · Not there: ${dead.join("; ")}`,
    };
  },
  "two-guards": ({ programs }) => ({
    tone: "pending",
    headline: "Two guards run on the same calls in Claude Code.",
    body: "Claude Code’s settings start two Ostrand guards before the same tool calls (see Details), so both decide and both record. Nothing was changed. Remove one of them from Claude Code’s settings, then choose Check again.",
    details: `Guards: ${programs.join("; ")}`,
  }),
  "split-guards": ({ guards }, fix) => ({
    tone: "pending",
    headline: "Ostrand guards in Claude Code each watch different tools.",
    body: `Claude Code’s settings start ${guards.length} Ostrand guards, each before different tools (see Details), so no tool call is checked twice, and each guard checks only its own tools. Nothing was changed. To have one guard check the tools Ostrand sets it up for (${joinWithAnd(guardedTools)}), remove the others from Claude Code’s settings, then ${fix}.`,
    details: guardsDetails(guards),
  }),
  "overlap-unknown": ({ guards }) => ({
    tone: "pending",
    headline: "Ostrand can’t tell whether two guards in Claude Code check the same calls.",
    body: `Claude Code’s settings start ${guards.length} Ostrand guards (see Details), and at least one names its tools by a pattern, so Ostrand can’t tell from the settings whether any tool call is checked twice. Nothing was changed.`,
    details: guardsDetails(guards),
  }),
  "program-missing"({ program, elsewhere, missing = [] }) {
    const details = `Program: ${program}`;
    // This comes before the look at `missing`: when the settings point at another copy, restoring
    // files of this one wouldn't help, so the remedy is to put this app's guard in its place.
    if (elsewhere) {
      return {
        tone: "pending",
        headline: "No guard runs: Claude Code’s guard points at an Ostrand copy that isn’t there.",
        body: `Claude Code’s settings start the guard from ${program}, which isn’t there, so no guard checks Claude Code’s commands. Nothing was changed. To put this app’s guard in its place, ${RECONNECT}.`,
        details,
      };
    }
    // No list of parts means that the program file itself is gone. A dry run that reports a
    // missing program also ends here, since it passes on neither `elsewhere` nor `missing`.
    if (missing.length === 0) {
      return { tone: "pending", ...guardProgramProblemTexts(program, "missing"), details };
    }
    // Here the program's parts are known by name, so the advice can name the files to restore. It
    // also offers reconnecting through the helper as a slower stopgap.
    const { names, it, restore, notListed } = quarantineAdvice(missing);
    // With one missing file the headline says "part of its program is missing", and with two it
    // says "parts of its program are missing".
    const several = missing.length > 1;
    return {
      tone: "pending",
      headline: `Claude Code’s guard can’t run: ${several ? "parts of its program are" : "part of its program is"} missing.`,
      body: `${names} ${several ? "aren’t" : "isn’t"} where the guard expects ${it}. Antivirus software may have quarantined ${it}. Nothing was changed. ${restore}, then choose Check again. Meanwhile, connecting again runs the guard through the connection helper, which takes longer on every check: ${RECONNECT}. ${notListed}`,
      details: `${details} · Missing: ${names}`,
    };
  },
  "program-blocked": ({ program, detail }) => ({
    tone: "pending",
    ...guardProgramProblemTexts(program, detail === "UNKNOWN" ? "unstartable" : "blocked"),
    details: `Program: ${program} (${detail})`,
  }),
  "other-record": ({ hookBoard }, fix) => ({
    tone: "pending",
    headline: "Claude Code’s guard is set up for a different record.",
    body: `It saves its decisions to another record folder, so it isn’t shown as installed for this one. Nothing was changed. To point it here, ${fix}.`,
    details: `Its record folder: ${hookBoard ?? "none named"}`,
  }),
  "not-installed": (_install, fix, { claudeNeedsReplace }) => ({
    tone: "neutral",
    headline: "Guard not installed.",
    body: `The guard checks risky commands before Claude Code runs them. It comes with Claude Code’s connection. Nothing was changed. ${claudeNeedsReplace ? `To add it, ${fix}.` : `If Claude Code is on this machine, add it: ${fix}.`}`,
  }),
  // The entry was found but couldn't be understood, so the text says no more than that it isn't
  // shown as installed. `detail` goes through unchanged.
  unrecognised: ({ detail }, fix) => ({
    tone: "neutral",
    headline: "Ostrand can’t read its guard entry in Claude Code’s settings.",
    body: `It may have been changed by hand, so it isn’t shown as installed. Nothing was changed. To set it up again, ${fix}.`,
    details: detail,
  }),
  "hooks-off": ({ settingsPath }) => ({
    tone: "pending",
    headline: "Claude Code’s hooks are turned off, so the guard can’t run.",
    body: "Claude Code’s settings turn off all hooks (commands Claude Code runs at set points, such as before a tool runs), and the guard is one. Nothing was changed. To use the guard, turn hooks back on in Claude Code’s settings, then choose Check again.",
    details: `disableAllHooks is true in ${settingsPath}`,
  }),
  "other-config": ({ configDir }) => ({
    tone: "neutral",
    headline: "Claude Code reads other settings in each project, so it won’t see the guard.",
    body: "The setting that moves Claude Code’s settings folder names no full path (see Details), so Claude Code looks for the folder wherever it starts. Nothing was changed. To use the guard, write the full path there or remove that setting, then restart Claude Code and Ostrand.",
    canCheckAgain: false,
    details: `CLAUDE_CONFIG_DIR = ${configDir}`,
  }),
  "record-path-unusable": ({ board, problem }) => ({
    tone: "pending",
    headline: "Claude Code’s guard can’t use this record folder’s path.",
    body: `Its path has characters a shell can read differently (see Details), so the guard could save its decisions to a different folder. Nothing was changed. To use the guard, move or rename the record folder so its path doesn’t have them, and connect it at its new place. Then ${RECONNECT}.`,
    details: `Record folder: ${board} (${problem})`,
  }),
  "program-path-unusable": ({ program, problem, userFolder }) => ({
    tone: "pending",
    headline: "Claude Code’s guard can’t run from where Ostrand is installed.",
    body: [
      userFolder
        ? "Ostrand is installed inside your Windows user folder, and that folder’s name has characters a shell can read differently (see Details)."
        : "Ostrand is installed in a folder whose path has characters a shell can read differently (see Details).",
      "So the guard could start a different program, or none. Nothing was changed. Connecting again won’t help: it would write the same path.",
      userFolder
        ? "The guard needs Ostrand in a folder whose path has only letters, numbers, spaces and ordinary punctuation, and its installer always puts it inside your user folder. To use the guard, install Ostrand under a Windows account whose user folder name has only those."
        : "To use the guard, reinstall Ostrand in a folder whose path has only letters, numbers, spaces and ordinary punctuation.",
    ].join(" "),
    canCheckAgain: false,
    details: `${userFolder ? `User folder: ${userFolder} · ` : ""}Program: ${program} (${problem})`,
  }),
  "older-form": ({ program, detail, cause }, fix) => ({
    tone: "pending",
    headline: "Claude Code’s guard needs updating.",
    body: `${
      cause === "connect-program"
        ? "An earlier Ostrand set it up to start through its connection helper, which takes longer on every check (see Details)."
        : "An earlier Ostrand set it up in a form that a shell can read differently (see Details), so the guard may not check commands."
    } Nothing was changed. To update it, ${fix}.`,
    details: `Program: ${program} (${detail})`,
  }),
  // `ignored` separates two different facts. If true, the whole settings file has no effect, so it
  // is certain that no guard runs. If not, the file couldn't be read here, and whether a guard
  // runs stays open; hence the "neutral" tone and the plain advice to look again.
  unreadable: ({ detail, ignored }) =>
    ignored
      ? {
          tone: "pending",
          headline: "Claude Code ignores its whole settings file, so no guard can run.",
          body: `One line that isn’t valid JSON is enough for that, even a comment. Nothing was changed. Correct the line, then choose ${CONNECT_AGENTS}.`,
          details: detail,
        }
      : {
          tone: "neutral",
          headline: "Ostrand couldn’t read Claude Code’s settings file.",
          body: "So it can’t tell whether the guard is installed. Nothing was changed. Choose Check again to look again.",
          details: detail,
        },
  "no-record": () => ({
    tone: "neutral",
    headline: "No record folder is connected yet.",
    body: "The guard saves its decisions to a record folder. Connect one, then choose Check again.",
  }),
};

/**
 * Two guards, `/a` with the matcher `Bash` and `/b` with `Edit` and `Write`, give "Guards: /a for
 * Bash; /b for Edit and Write". Showing the matchers lets the operator see which tools each one
 * watches.
 */
function guardsDetails(guards: readonly GuardCoverage[]): string {
  const each = guards.map(({ program, matchers }) => `${program} for ${matchers.join(" and ")}`);
  return `Guards: ${each.join("; ")}`;
}

/**
 * Covers a program that is gone, refused or unable to start. The "program-blocked" state divides
 * over two kinds by its `detail`: "UNKNOWN" becomes "unstartable", and any other code, such as
 * "EACCES", becomes "blocked".
 */
function guardProgramProblemTexts(
  program: string,
  kind: "missing" | "blocked" | "unstartable",
): { headline: string; body: string } {
  // Splits on both separators, whatever the platform: `C:\g\guard.exe` gives `guard.exe` and
  // `/opt/guard` gives `guard`. A path that ends in a separator gives an empty last part, and `||`
  // then falls back to the whole path, which `??` wouldn't do.
  const name = program.split(/[\\/]/).at(-1) || program;
  // Has no full stop, because one case below ends the sentence after it and the other continues
  // with ", then".
  const allow = `To let it run, open your antivirus’s list of blocked items (on Windows: ${QUARANTINE_PLACE}) and allow ${name} (in Windows Security: Allow on device)`;
  const notListed = "If it isn’t in the list, reinstall Ostrand.";
  switch (kind) {
    case "blocked":
      return {
        headline: "Claude Code’s guard can’t run: its program was blocked.",
        body: `Access to ${name} was refused. Antivirus software may be blocking it. Nothing was changed. ${allow}. Then choose Check again.`,
      };
    // The file may be damaged as well as blocked, so this text adds the reinstall advice that
    // "blocked" leaves out.
    case "unstartable":
      return {
        headline: "Claude Code’s guard can’t run: Windows couldn’t start its program.",
        body: `Antivirus software or your computer’s security settings may have blocked ${name}, or the file may be damaged. Nothing was changed. ${allow}, then choose Check again. ${notListed}`,
      };
    // Takes its steps from `quarantineAdvice`, as the file has to be restored before it can be
    // allowed. One name is passed, so the wording is singular.
    case "missing":
      return {
        headline: "Claude Code’s guard can’t run: its program is missing.",
        body: `${name} isn’t where the guard expects it. Antivirus software may have quarantined it. Nothing was changed. ${quarantineAdvice([name]).restore}, then choose Check again. ${notListed}`,
      };
  }
}

/** Shown when the check itself failed. */
export function guardLookFailedView(message: string): GuardInstallView {
  // The state of the guard is unknown here, so Try it stays off and looking again is the one
  // action. An empty `message` spreads to nothing, which leaves the details out.
  return {
    tone: "neutral",
    headline: "Ostrand couldn’t check the guard.",
    body: "Nothing was changed. Choose Check again to look again.",
    canTry: false,
    canCheckAgain: true,
    ...(message && { details: message }),
  };
}

// Trying the guard with an example

interface GuardDryRunView {
  tone: Tone;
  headline: string;
  /**
   * Set when the guard refused the example or would ask first. It is absent when the example got
   * through or no answer came.
   */
  rule?: { title: string; why: string };
  body: string;
  /** True when the guard returned a decision. */
  answered: boolean;
  details?: string;
}

/** If the guard couldn't be asked, returns how it is set up, so that this can be shown instead. */
export function dryRunInstallState(result: GuardDryRunResult): GuardInstallState | undefined {
  if (result.ok) return undefined;
  const { reason } = result;
  // "not-ready" with a configured guard is a contradiction, so it explains nothing.
  if (reason === "not-ready") {
    // `VIEWS` has no entry for "configured", so that state must not get out of here. Any other
    // state has a view and can replace the one on screen.
    return result.install.state === "configured" ? undefined : result.install;
  }
  if (reason === "program-missing") return { state: reason, program: result.program };
  // `detail` has to come along, because the blocked view chooses between "blocked" and "couldn’t
  // start" by it.
  if (reason === "program-blocked") {
    return { state: reason, program: result.program, detail: result.detail };
  }
  // The remaining reasons, such as "timeout", concern this one attempt and not the setup. The
  // setup finding can stay, and `guardDryRunView` explains what happened.
  return undefined;
}

/**
 * Handles no answer first, then an example let through, then a refusal or a question. The later
 * steps rely on that order: `verdict` is read after `ok` is known, and the rule's fields after
 * "allowed" is ruled out.
 */
export function guardDryRunView(result: GuardDryRunResult): GuardDryRunView {
  if (!result.ok) return unansweredView(result);
  const { verdict } = result;
  // The guard did answer, so `answered` is true, but the tone is "pending": the example is one its
  // built-in rules refuse, and letting it through needs an explanation.
  if (verdict.decision === "allowed") {
    return {
      tone: "pending",
      headline: "The guard let this example through.",
      body: "Nothing was run or recorded. The guard’s built-in rules refuse this example, so a rule set for this record may allow it.",
      answered: true,
      details: "This record’s own guard rules are in .tavrin/guard.json in its folder.",
    };
  }
  const { decision, title, why, rule, also } = verdict;
  // Both "deny" and asking first count as "verified", since either way the guard stopped the
  // example from simply running. Rule `r1` with `also` holding `r2` gives "Rule r1 · also: r2"; an
  // empty `also` gives "Rule r1".
  return {
    tone: "verified",
    headline: decision === "deny" ? "The guard refused it." : "The guard would ask you first.",
    rule: { title, why },
    body: "The example was checked, not run, by the guard’s own program outside Claude Code. Nothing was saved to your record.",
    answered: true,
    details: `Rule ${rule}${also.length > 0 ? ` · also: ${also.join(", ")}` : ""}`,
  };
}

/**
 * `answered` is false in every branch, even for an unreadable answer, because no decision came
 * back that could be shown. That also keeps the dry run hint off the page.
 */
function unansweredView(result: Extract<GuardDryRunResult, { ok: false }>): GuardDryRunView {
  const nothing = "Nothing was run or recorded. Try it again.";
  switch (result.reason) {
    // The 20 seconds are fixed text, not taken from `result`, so a change to the time limit has to
    // be repeated here.
    case "timeout":
      return {
        tone: "neutral",
        headline: "The guard didn’t answer within 20 seconds.",
        body: nothing,
        answered: false,
      };
    // The raw answer goes into the details, so the operator can read what the guard sent without
    // the app interpreting it.
    case "unreadable-answer":
      return {
        tone: "neutral",
        headline: "The guard answered, but Ostrand couldn’t read the answer.",
        body: "Nothing was run or recorded, and Ostrand won’t guess what the guard decided. Try it again.",
        answered: false,
        details: result.raw,
      };
    // Catches "failed" and also the setup reasons that `dryRunInstallState` deals with, so a text
    // exists even if one of those gets here. Only "failed" adds its `detail`; for the others the
    // spread adds nothing.
    default:
      return {
        tone: "neutral",
        headline: "The guard check didn’t finish.",
        body: nothing,
        answered: false,
        ...(result.reason === "failed" && { details: result.detail }),
      };
  }
}
