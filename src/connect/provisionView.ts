/**
 * Reports what connecting the tools did, in the operator's words. Only a confirmed connection is
 * shown as a success.
 */
import {
  isConfirmedConnection,
  isUnconfirmedExistingConnection,
  needsReplace,
  type ProvisionReport,
  provisionFailure,
} from "../../common/agents/connectStatus.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";
import { agentDisplayName } from "../agents/agentNames.js";
import type { Tone } from "../components/ui/tone.js";
import { plainErrorText, sentenceText } from "../lib/errorTexts.js";
import {
  CONNECT_AGENTS,
  CONNECT_PLACE,
  connectorProblemTexts,
  guardViaHelperSentence,
} from "./antivirusAdvice.js";

interface ProvisionStatusChip {
  agent: string;
  label: string;
  /** The tool's status, exactly as the connect helper wrote it. */
  title: string;
  statusLabel: string;
  tone: Tone;
}

/**
 * These two labels also serve as keys: `provisionProblems` finds the failed tools by comparing
 * chip labels with them.
 */
const FAILED = "Failed";
const CONFIG_ERROR = "Config error";

/** The first entry whose test matches is used. */
const STATUS_LABELS: readonly (readonly [(status: string) => boolean, string, Tone])[] = [
  [(status) => status === "connected", "Connected", "verified"],
  [(status) => status === "already-connected", "Already connected", "verified"],
  [isUnconfirmedExistingConnection, "Found — not confirmed for this record", "pending"],
  [(status) => status === "not-detected", "Not detected", "neutral"],
  [(status) => status.startsWith("would-connect"), "Would connect", "neutral"],
  [(status) => status.startsWith("differs"), "Already set — needs replace", "pending"],
  [(status) => status.startsWith("present, not provisionable"), "Needs a project", "pending"],
  [(status) => status.startsWith("failed"), FAILED, "pending"],
  [
    (status) => /^(?:unreadable config|config is not|mcpServers is not)/.test(status),
    CONFIG_ERROR,
    "pending",
  ],
  [(status) => status === "", "Unknown", "neutral"],
];

/**
 * Takes label and tone from the first fitting table entry. "already-connected (codex mcp get)"
 * misses the exact test for "already-connected" and lands on the unconfirmed entry after it, so it
 * isn't shown as verified.
 */
export function provisionStatusChips(report: ProvisionReport): ProvisionStatusChip[] {
  return report.perAgent.map(({ agent, status }) => {
    // If no entry fits, the empty array leaves both values undefined, and the chip shows the raw
    // status in a neutral tone.
    const [, statusLabel, tone] = STATUS_LABELS.find(([fits]) => fits(status)) ?? [];
    return {
      agent,
      label: agentDisplayName(agent),
      title: status,
      statusLabel: statusLabel ?? status,
      tone: tone ?? "neutral",
    };
  });
}

/** Why a tool couldn't be connected, where its status says so. */
export function provisionProblems(
  report: ProvisionReport,
): { agent: string; label: string; why: string }[] {
  // Works from the chips, so that the table above stays the one place that decides which statuses
  // are failures.
  return provisionStatusChips(report)
    .filter(({ statusLabel }) => statusLabel === FAILED || statusLabel === CONFIG_ERROR)
    .map(({ agent, label, title }) => {
      // Takes the text between the outer brackets: "failed (no access (EACCES))" gives "no access
      // (EACCES)", since the greedy match runs to the last bracket. The `s` flag lets a reason
      // span several lines. A status of another shape, such as one starting "config is not", is
      // given whole.
      const [, why = title] = /^(?:failed|unreadable config) \((.*)\)$/s.exec(title) ?? [];
      return { agent, label, why };
    });
}

/** Whether connecting once more can do what this attempt didn't. */
export function canConnectAgain(report: ProvisionReport): boolean {
  // Trying again can't bring back a helper that is absent, so an empty report with that problem
  // gives false. An empty report for another reason gives true, and so does a tool that failed or
  // has a config error.
  const isAbsent = report.connectorProblem?.kind === "absent";
  return provisionProblems(report).length > 0 || (report.perAgent.length === 0 && !isAbsent);
}

/**
 * The sentence, the offer and the replace request all take their tools from here, so the count on
 * screen matches what is sent. The order is that of the report.
 */
export function replaceableAgents({ perAgent }: Pick<ProvisionReport, "perAgent">): string[] {
  return perAgent.filter(({ status }) => needsReplace(status)).map(({ agent }) => agent);
}

export function provisionReportSentence(report: ProvisionReport): string {
  return report.ok ? connectedSentence(report) : unconnectedSentence(report);
}

/**
 * The order of the checks matters. A helper problem comes first, then the sources that tell why
 * nothing ran, and only then the statuses of the tools.
 */
function unconnectedSentence(report: ProvisionReport): string {
  const { connectorProblem, source, error } = report;
  if (connectorProblem) {
    const { headline, restore } = connectorProblemTexts(connectorProblem);
    return `${headline}, so nothing was changed. ${restore}`;
  }
  if (source === "no_board") return error ?? "Connect an Ostrand board folder first.";
  const nothingRan = "Connecting didn’t run, so nothing was changed.";
  if (source === "refused") return sentences(nothingRan, sentenceText(error ?? ""));
  if (source === "unavailable") return error ?? nothingRan;
  // Checked before the general case below, which would also fit a report with a replaceable tool
  // but wouldn't tell the operator about the remedy.
  if (replaceableAgents(report).length > 0) {
    return "Ostrand found an existing connection it can’t confirm points at this record, so nothing was changed. Replace it below to connect here.";
  }
  if (report.perAgent.length > 0) {
    return "No coding tools were connected — see each tool’s status below.";
  }
  // Reached only if the report names no tool and neither a helper problem nor one of the sources
  // above explains it.
  return error ?? "Provisioning did not complete — nothing was changed.";
}

function connectedSentence(report: ProvisionReport): string {
  const { perAgent, chainRecorded, hookMissing = [], guardDidNotStart } = report;
  // Unconfirmed connections are left out of this count and turn up in `toReplace` if they need a
  // replace.
  const connected = perAgent.filter(({ status }) => isConfirmedConnection(status)).length;
  // The noun follows the total, not the connected count, so it reads "1 of 3 coding tools" but "1
  // of 1 coding tool".
  const tools = perAgent.length === 1 ? "coding tool" : "coding tools";
  const toReplace = replaceableAgents(report).length;
  // Both guard sentences are about Claude Code, so they are left out of a report that doesn't list
  // it.
  const hasClaude = perAgent.some(({ agent }) => agent === "claude");
  // Parts that don't apply are empty strings, which `sentences` drops, so no double spaces appear.
  return sentences(
    `Ostrand is wired into ${connected} of ${perAgent.length} ${tools}.`,
    chainRecorded ? "The wiring was recorded on the board’s proof chain." : "",
    toReplace === 1 ? "1 more has an existing connection to replace — see below." : "",
    toReplace > 1 ? `${toReplace} more have an existing connection to replace — see below.` : "",
    hasClaude && hookMissing.length > 0 ? guardViaHelperSentence(hookMissing) : "",
    hasClaude && guardDidNotStart
      ? `Claude Code’s guard was written, but a test check of it got no answer Ostrand could read, so Ostrand can’t confirm it checks Claude Code’s commands until that’s fixed. Reinstall Ostrand. If antivirus software quarantined part of it, restore it, then choose ${CONNECT_AGENTS} in ${CONNECT_PLACE}.`
      : "",
  );
}

const TRY_AGAIN = `Try ${CONNECT_AGENTS} again in ${CONNECT_PLACE}.`;
const RAW_CHARS = 4_000;

/**
 * The report for a connect whose call failed. Once the call was sent (`started`), nobody can tell
 * what it changed.
 */
export function connectFailureReport(error: unknown, started: boolean): ProvisionReport {
  const text = sentences(
    started
      ? "Connecting didn’t finish, and Ostrand can’t tell whether any tool’s settings were changed."
      : "Connecting didn’t run, so nothing was changed.",
    sentenceText(error),
    TRY_AGAIN,
  );
  // Keeps the first 4,000 characters of the error. With no text at all, `raw` is left out of the
  // report rather than set to an empty string.
  const raw = plainErrorText(error).slice(0, RAW_CHARS);
  return provisionFailure("unavailable", text, raw === "" ? {} : { raw });
}

// Replacing connections that point to another record

export function replaceOffer(
  report: ProvisionReport,
): { button: string; explain: string } | undefined {
  const agents = replaceableAgents(report);
  // Without a replaceable tool there is no offer, so callers must handle undefined.
  if (agents.length === 0) return undefined;
  const names = joinWithAnd(agents.map((agent) => agentDisplayName(agent)));
  return agents.length === 1
    ? {
        button: "Replace existing connection",
        explain: `${names} already has an Ostrand connection that may point at a different record (an older install, or a board that moved). Replacing it points it at this record instead. Nothing else in its settings changes.`,
      }
    : {
        button: "Replace existing connections",
        explain: `${names} already have Ostrand connections that may point at a different record (an older install, or a board that moved). Replacing them points them at this record instead. Nothing else in their settings changes.`,
      };
}

/**
 * Explains a replace whose report names no tool: either nothing ran, or nobody can tell what it
 * changed.
 */
export function replaceFailureText(report: ProvisionReport): string {
  const { connectorProblem, source, error } = report;
  // Only a helper problem, a missing board or a refusal shows that nothing ran. With another
  // source the outcome is open, so the text must not say that nothing was changed.
  if (!connectorProblem && source !== "no_board" && source !== "refused") {
    return unfinishedReplaceText(error);
  }
  const nothingRan = "The replace didn’t run, so nothing was changed.";
  if (connectorProblem) {
    const { headline, restore } = connectorProblemTexts(connectorProblem);
    // The headline comes without its full stop, because `unconnectedSentence` continues it with a
    // comma.
    return sentences(nothingRan, `${headline}.`, restore);
  }
  if (source === "refused") return sentences(nothingRan, sentenceText(error ?? ""));
  // Only the "no_board" source is left at this point.
  return sentences(nothingRan, error ?? provisionReportSentence(report));
}

/**
 * Takes a caught error as well as the error text of a report. An undefined reason is left out, and
 * the text still says what is uncertain and what to try.
 */
export function unfinishedReplaceText(reason: unknown): string {
  return sentences(
    "The replace didn’t finish, and Ostrand can’t tell whether any tool’s settings were changed.",
    reason === undefined ? "" : sentenceText(reason),
    TRY_AGAIN,
  );
}

/** Updates the report on screen with the results of the replace. */
export function mergeReplaceReport(
  shown: ProvisionReport,
  replace: ProvisionReport,
): ProvisionReport {
  // A replace without tools has no result to merge, so the report on screen is returned as the
  // same object.
  if (replace.perAgent.length === 0) return shown;
  // If the replace lists a tool twice, its last status wins.
  const replaced = new Map(replace.perAgent.map(({ agent, status }) => [agent, status]));
  const perAgent = shown.perAgent.map(({ agent, status }) => {
    return { agent, status: replaced.get(agent) ?? status };
  });
  // Tools that the screen didn't list yet go to the end, so the rows already shown keep their
  // places.
  const known = new Set(shown.perAgent.map(({ agent }) => agent));
  perAgent.push(...replace.perAgent.filter(({ agent }) => !known.has(agent)));
  // The guard belongs to Claude Code. A replace of codex alone says nothing about it, so the
  // earlier findings stay unless the replace covered claude.
  const { hookMissing, guardDidNotStart } = replaced.has("claude") ? replace : shown;
  // `ok` is worked out again over the merged tools, since the replace's own `ok` speaks only for
  // its targets. A claude connected earlier keeps it true even if replacing codex failed.
  return {
    ok: perAgent.some(({ status }) => isConfirmedConnection(status)),
    source: replace.source,
    perAgent,
    chainRecorded: replace.chainRecorded ?? shown.chainRecorded,
    ...(hookMissing && { hookMissing }),
    ...(guardDidNotStart && { guardDidNotStart }),
  };
}

function sentences(...parts: string[]): string {
  return parts.filter((part) => part.trim() !== "").join(" ");
}
