/*
 * Turns a board snapshot and a lane into the block that says what the guard asked about or denied
 * during one run. runGuardBlock makes its checks in a fixed order: snapshot, event chain, lane,
 * pin, matching summary. The first that fails ends the work with a kind and headline of its own.
 * Only then are the counts read: decisionsBlock handles a sum above 0, and a sum of 0 gives a
 * "none" block whose notes say how little that proves. Decisions that can't be counted for the run
 * become notes in both outcomes.
 */
import type { AgentKind } from "../../../common/agents/agents.js";
import type {
  GuardActivityRow,
  OpsSnapshot,
  RunGuardSummary,
} from "../../../common/board/opsSnapshot.js";
import { eventChainProblem } from "../../board/eventChainProblem.js";
import { type GuardLook, guardAnsweredLine } from "../../connect/guardLook.js";
import { guardDecisionLabel } from "../../lanes/guardDecisionLabel.js";
import type { LaneVerifyRecord } from "../../lanes/verifyState.js";
import {
  emptyGuardBlock,
  guardDecisionCountText,
  nonClaudeAgentKinds,
  type RunGuardBlock,
  runGuardDecisionTexts as texts,
} from "./runGuardTexts.js";

export interface GuardQuestion {
  ops: OpsSnapshot | null;
  /** Null if the return can't be matched to an agent. */
  lane: LaneVerifyRecord | null;
  /**
   * Read only if no decision was counted. Undefined leads to the note about an unknown agent.
   */
  agentKind: AgentKind | undefined;
  look: GuardLook;
  now: number;
}

/** Shows what the command guard refused or asked about during a run that has returned. */
export function runGuardBlock({ ops, lane, agentKind, look, now }: GuardQuestion): RunGuardBlock {
  if (!ops) return emptyGuardBlock("record-not-read", texts.notRead);
  // Has to come before the counts are used, since a summary can hold numbers even if the chain
  // behind it is unreadable, changed or unconfirmed.
  const untrusted = untrustedRecord(ops);
  if (untrusted) return untrusted;
  if (!lane) return emptyGuardBlock("no-agent", texts.noAgent);
  // Without a pin there is no dispatch to look up. The reason "no_dispatch" means that the start
  // wasn't found; every other state without a pin is reported as a missing workspace.
  if (!lane.pin) {
    const { state } = lane;
    return state.kind === "no_target" && state.reason === "no_dispatch"
      ? emptyGuardBlock("start-not-recent", texts.startNotRecent)
      : emptyGuardBlock("no-workspace", texts.noWorkspace);
  }
  const { dispatchId, dispatchPosition } = lane.pin;
  // Both parts must agree, so a summary with the same id at another position isn't taken for this
  // run.
  const run = ops.runGuards.find(
    (entry) => entry.dispatchId === dispatchId && entry.dispatchPosition === dispatchPosition,
  );
  if (!run) return emptyGuardBlock("unmatched", texts.unmatched);
  const notes = strayNotes(run);
  if (run.asks + run.denies > 0) return decisionsBlock(run, notes);

  // Any stray note ends the quiet state, and with it the notes on the guard's setup and the wish
  // to check its installation.
  const isQuiet = notes.length === 0;
  // Decisions after the return aren't in this sum. With `afterReturn.denies` at 1 and the other
  // counts at 0, the headline stays `texts.none`, but a note is shown and `isQuiet` is false.
  const headline = run.unplaced + run.outside > 0 ? texts.noneMatched : texts.none;
  return {
    ...emptyGuardBlock("none", headline),
    notes: [...notes, ...(isQuiet ? quietNotes(agentKind, look, now) : []), texts.emptyMeans],
    isQuiet,
    wantsInstall: isQuiet && agentKind === "claude",
  };
}

function untrustedRecord(ops: OpsSnapshot): RunGuardBlock | null {
  switch (eventChainProblem(ops)) {
    case "unreadable":
      return emptyGuardBlock("record-unreadable", texts.unreadable);
    case "changed":
      return emptyGuardBlock("record-changed", texts.changed);
    case "unconfirmed":
      return emptyGuardBlock("record-unchecked", texts.unchecked);
    case null:
      return null;
  }
}

/**
 * Expects at least one ask or denial, because the count text is empty otherwise and the headline
 * would start with a space. A single denial sets the tone to "deny", however many asks there are.
 * `more` can't fall below 0, even if `latest` holds more rows than were counted.
 */
function decisionsBlock(run: RunGuardSummary, notes: readonly string[]): RunGuardBlock {
  const { asks, denies, latest } = run;
  return {
    kind: "decisions",
    tone: denies > 0 ? "deny" : "ask",
    headline: `${guardDecisionCountText(run)} in this run’s isolated copy.`,
    rows: latest.map(decisionRow),
    more: Math.max(0, asks + denies - latest.length),
    notes,
    isQuiet: false,
    wantsInstall: false,
  };
}

function decisionRow(row: GuardActivityRow): RunGuardBlock["rows"][number] {
  const { chainHash: key, decision, title, toolName, chainPosition } = row;
  return {
    key,
    decision,
    text: `${guardDecisionLabel(row)}: ${title}`,
    meta: `${toolName} · record #${chainPosition}`,
  };
}

/** Decisions made around the time of the run that can't be counted as part of it. */
function strayNotes({ afterReturn, unplaced, outside }: RunGuardSummary): string[] {
  // An empty text here is falsy, so `&&` passes it on and the final flatMap drops it together with
  // the `false` entries.
  const after = guardDecisionCountText(afterReturn);
  return [
    after && `After the return, in the same isolated copy: ${after}.`,
    unplaced === 1 &&
      "1 guard decision recorded on this board during this run names no folder, so it can’t be matched to it.",
    unplaced > 1 &&
      `${unplaced} guard decisions recorded on this board during this run name no folder, so they can’t be matched to it.`,
    outside === 1 &&
      "1 guard decision recorded during this run was asked from a folder outside every run’s isolated copy (or through a link to one), so it isn’t counted for it.",
    outside > 1 &&
      `${outside} guard decisions recorded during this run were asked from folders outside every run’s isolated copy (or through a link to one), so they aren’t counted for it.`,
  ].flatMap((note) => note || []);
}

/** An empty record means little unless the guard is known to be installed. */
function quietNotes(agentKind: AgentKind | undefined, look: GuardLook, now: number): string[] {
  if (agentKind === "claude") return guardAnsweredLine(look, now);
  // A "custom" agent is left out of that set because it might be Claude Code, so it gets the text
  // for an unknown agent.
  const isOther = agentKind !== undefined && nonClaudeAgentKinds.has(agentKind);
  return [isOther ? texts.notClaude : texts.unknownAgent];
}
