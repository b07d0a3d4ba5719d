/** Describes each entry of the board's record in one sentence, the newest first. */
import type { GauntletRecord } from "../../../common/board/laneReviews.js";
import type { HeldLane, LaneCommand, LaneRelease } from "../../../common/board/lanes.js";
import type {
  OpsSnapshot,
  RecentAuthorityEvent,
  RecentDispatch,
  RecentReportEvidence,
  RecentSignal,
  RecentVerify,
} from "../../../common/board/opsSnapshot.js";
import { nameOnOpenBoard } from "../../agents/agentNames.js";
import { isAfter } from "../../lanes/laneRecords.js";
import { beganWithoutChecks, resolveLaneVerifyState } from "../../lanes/verifyState.js";
import { pathName } from "../../lib/pathName.js";
import { clipOneLine, countNoun } from "../../lib/shortTexts.js";
import {
  assignmentStatusClass,
  assignmentStatusText,
  claimedPassText,
  isReturnSignal,
  isWatchdogSignal,
  passedText,
  policyDenial,
  TOWER_TICK_LIMIT,
  type TowerTick,
  verdictMissing,
  verifyHoldReason,
  wakeTick,
} from "./sentenceParts.js";
import { awaitsDecision, isCheckOf, toldSignals } from "./toldSignals.js";

export interface TowerTicker {
  ticks: readonly TowerTick[];
  /** How many of the listed sentences are highlighted. */
  amberCount: number;
}

/** With `taskIds`, only entries about these tasks are included. */
export function buildTowerTicker(ops: OpsSnapshot, taskIds?: ReadonlySet<string>): TowerTicker {
  // Lane controls and commands are left out entirely unless the snapshot calls lane control
  // verified, so no sentence reports a hold that the record can't prove. Gauntlet records depend
  // on their own flag in the same way.
  const isLaneVerified = ops.laneControlIntegrity === "verified";
  // The order of the steps matters. Filtering comes before the cut, so a busy board can't push the
  // chosen tasks' entries past the limit, and sorting comes before it so that the oldest are the
  // ones dropped. An entry without a task, such as an operator override, is looked up under an
  // empty id and so disappears once real task ids are given.
  const ticks = [
    ...ops.recentDispatches.map(dispatchTick),
    ...ops.recentWakes.map(wakeTick),
    ...toldSignals(ops).map((signal) => signalTick(signal, ops)),
    ...ops.recentReportEvidence.map(reportTick),
    ...ops.recentVerifies.map(verifyTick),
    ...ops.recentAuthorityEvents.map(authorityTick),
    ...(isLaneVerified
      ? ops.recentLaneControls.map((control) => laneControlTick(control, ops))
      : []),
    ...(isLaneVerified ? ops.recentLaneCommands.map(laneCommandTick) : []),
    ...(ops.gauntletIntegrity === "verified" ? ops.recentGauntletRecords.map(gauntletTick) : []),
  ]
    .filter(({ taskId = "" }) => !taskIds || taskIds.has(taskId))
    .sort(newestFirst)
    .slice(0, TOWER_TICK_LIMIT);
  // Counted after the cut, so the number agrees with the sentences in the list.
  return { ticks, amberCount: ticks.filter(({ severity }) => severity === "amber").length };
}

/**
 * Entries that isAfter can't put in order fall back to their ids, the greater first, which gives
 * ties a fixed order. Ids compare as strings: “s-9” comes before “s-10”, because “9” is greater
 * than “1”.
 */
function newestFirst(a: TowerTick, b: TowerTick): number {
  if (isAfter(a, b)) return -1;
  if (isAfter(b, a)) return 1;
  return a.id === b.id ? 0 : a.id < b.id ? 1 : -1;
}

type Said = Pick<TowerTick, "severity" | "trigger" | "text">;

function advisory(text: string): Said {
  return { severity: "advisory", trigger: null, text };
}

/**
 * A highlighted sentence needs a trigger, as towerWatchModel picks out watchdog sentences by it
 * and not by their wording.
 */
function amber(trigger: string, text: string): Said {
  return { severity: "amber", trigger, text };
}

function dispatchTick(dispatch: RecentDispatch): TowerTick {
  const { id, at, taskId, agent, agentId, mode, chainPosition, revisionReason, title } = dispatch;
  // A revision reason takes the place of the title, so a further round shows what was asked for.
  // An empty title adds nothing.
  const why = revisionReason
    ? ` — revision requested: ${clipOneLine(revisionReason, 80)}`
    : title && ` — ${clipOneLine(title, 72)}`;
  return {
    ...{ id, at, taskId, chainPosition, kind: "dispatch", agent: agentId ?? agent },
    ...advisory(`Dispatched ${taskId} to ${agent} (${mode})${why}`),
  };
}

function signalTick(signal: RecentSignal, ops: OpsSnapshot): TowerTick {
  const { id, at, taskId, agent, chainPosition } = signal;
  // “absent” means that the signal carries no assignment status. toldSignals strips that status
  // from a withheld return whose claimed state it can find, so such a return gets the same
  // sentence as an ordinary one.
  const said =
    assignmentStatusClass(signal) === "absent"
      ? signalSaid(signal, ops)
      : withheldSaid(signal, ops);
  return { ...{ id, at, taskId, agent, chainPosition, kind: "signal" }, ...said };
}

function withheldSaid(signal: RecentSignal, ops: OpsSnapshot): Said {
  const { taskId, agent, mismatchReason, returningAgent, assignedAgent } = signal;
  const isUnknown = assignmentStatusClass(signal) === "invalid";
  const text = isUnknown
    ? `Assignment status UNVERIFIABLE for ${agent} on ${taskId} — assignmentStatus ${assignmentStatusText(signal)} is present but not recognized; operator review required`
    : mismatchReason ||
      `Assignment-mismatched return from ${returningAgent || agent} on ${taskId}; the recorded assignee is ${assignedAgent || "unknown"} — operator review required`;
  // The wording is the same either way; only the highlight goes away once awaitsDecision says that
  // nothing is left to decide.
  if (!awaitsDecision(signal, ops)) return advisory(text);
  return amber(isUnknown ? "assignment_unverifiable" : "former_assignee_return", text);
}

/** An agent's text can be a megabyte, but a sentence shows only one line of it. */
const VERDICT_READ_CHARS = 4000;

/**
 * The first matching case wins: watchdog, BLOCKED, any other state that isn't a return, a return
 * without a verdict, and last an ordinary return. A watchdog signal is therefore reported as such
 * even if its state is BLOCKED.
 */
function signalSaid(signal: RecentSignal, ops: OpsSnapshot): Said {
  const { taskId, state, report } = signal;
  const agent = nameOnOpenBoard(signal.agent);
  // Everything below reads this shortened verdict, so a pass count that an agent claims after the
  // first 4000 characters isn't mentioned.
  const verdict = signal.verdict?.slice(0, VERDICT_READ_CHARS);
  const detail = clipOneLine(verdict, 120);
  if (isWatchdogSignal(signal)) {
    const text = `Watchdog signal from ${agent} on ${taskId} — ${detail || "no detail recorded"}`;
    return amber("watchdog", text);
  }
  if (state === "BLOCKED") {
    const text = `${agent} reports BLOCKED on ${taskId} — ${detail || "no reason recorded"}`;
    return amber("blocked", text);
  }
  if (!isReturnSignal(signal)) {
    const words = clipOneLine(verdict, 100);
    return advisory(`${agent} signalled ${state} on ${taskId}${words && ` — ${words}`}`);
  }
  // The report counts too: an empty verdict with a report is still a proper return, while a
  // verdict left as “<verdict>” is treated as missing.
  if (verdictMissing(verdict, report)) {
    return amber(
      "return_without_verdict",
      `${agent} returned ${taskId} without a verdict — the return contract requires a non-empty verdict or report`,
    );
  }
  const claim = claimedPassText(verdict ?? "");
  const verify = ops.recentVerifies.find(isCheckOf(signal, ops));
  // There are three outcomes. A matching check gives its chain position, or “?” if it has none.
  // Without one the return is “not checked yet”, unless the lane began without checks; then the
  // value is false and nothing is said about checks.
  const bound = verify
    ? `verification bound at chain #${verify.chainPosition ?? "?"}`
    : !beganWithoutChecks(resolveLaneVerifyState(ops, taskId, signal.agent)) && "not checked yet";
  // Dropping the empty parts avoids stray dashes: a claim of 37 passes with no check gives “codex
  // returned T-1 — claims 37 pass — not checked yet”, and without a claim the middle part goes.
  return advisory([`${agent} returned ${taskId}`, claim, bound].filter(Boolean).join(" — "));
}

function reportTick(report: RecentReportEvidence): TowerTick {
  const { id, at, taskId, chainPosition, sourcePath, claimedAgent, claimedState } = report;
  const file = pathName(sourcePath) || sourcePath;
  return {
    ...{ id, at, taskId, chainPosition, kind: "report_evidence" },
    ...advisory(
      `Report ${file} names ${taskId}, agent ${claimedAgent}, state ${claimedState} — recorded as evidence, not a return; this report did not move ${taskId}'s State`,
    ),
  };
}

function verifyTick(verify: RecentVerify): TowerTick {
  const { id, at, taskId, chainPosition } = verify;
  return { ...{ id, at, taskId, chainPosition, kind: "verify" }, ...verifySaid(verify) };
}

function verifySaid(verify: RecentVerify): Said {
  const { taskId, summary, pinStatus, allPassed, checkCount, failCount } = verify;
  // Only two hold reasons get their own sentence. Any other, or none, falls through to the plain
  // result of the checks below.
  const hold = verifyHoldReason(verify);
  if (hold === "scope_escape") {
    const { denied, why } = policyDenial(verify);
    const outcome = denied ? "DENIED the return" : `could not be checked (${why})`;
    const text = `Verification for ${taskId}: scope policy ${outcome} — ${clipOneLine(summary, 90)}`;
    return amber(hold, text);
  }
  if (hold === "pin_drift") {
    return amber(
      hold,
      `Verification for ${taskId}: dispatch-time exam pin drifted (${pinStatus}) — results are not bound to the dispatched config`,
    );
  }
  // Both counts must be known before either is shown; with one missing, a failure reads only
  // “checks failed”.
  const isCounted = checkCount !== undefined && failCount !== undefined;
  const result = allPassed
    ? passedText(isCounted ? checkCount : undefined)
    : isCounted
      ? notPassedText(failCount, checkCount)
      : "checks failed";
  return advisory(`Verification for ${taskId}: ${result} · pin ${pinStatus}`);
}

/** A check that couldn't run hasn't failed. */
function notPassedText(failCount: number, checkCount: number): string {
  // Must come first: with no checks failCount is normally 0 as well, and the next line would say
  // that checks could not run. That wording is meant for, say, 3 checks with 0 failures that still
  // didn't all pass.
  if (checkCount === 0) return "no checks ran";
  return failCount === 0 ? "checks could not run" : `${failCount} of ${checkCount} checks failed`;
}

function authorityTick(event: RecentAuthorityEvent): TowerTick {
  const { id, at } = event;
  const tick = { id, at, kind: "authority" };
  // There is no default case, so under strict null checks a new event type without a sentence is a
  // type error here.
  switch (event.type) {
    case "dispute_filed": {
      const { taskId, filedBy, question } = event;
      const text = `Dispute filed on ${taskId} by ${filedBy} — “${clipOneLine(question, 100)}”`;
      return { ...tick, taskId, ...advisory(text) };
    }
    case "resolution_recorded": {
      const { taskId, disputeId, verdictKind } = event;
      const text = `Resolution recorded for ${disputeId} (${verdictKind}) on ${taskId}`;
      return { ...tick, taskId, ...advisory(text) };
    }
    case "operator_override_filed": {
      const { filedBy, overrideId } = event;
      return { ...tick, ...advisory(`Operator override filed by ${filedBy} (${overrideId})`) };
    }
  }
}

type LaneRecord = HeldLane | LaneRelease | LaneCommand | GauntletRecord;

function placeOf({ id, at, taskId, packetPath, action, chainPosition }: LaneRecord) {
  return { id, at, taskId, packetPath, controlAction: action, chainPosition };
}

function laneControlTick(control: HeldLane | LaneRelease, ops: OpsSnapshot): TowerTick {
  const { id, agent, laneId, level, reason, action } = control;
  const text =
    action === "operator_hold"
      ? `Operator HELD ${laneId} at ${level} — ${reason}`
      : `Operator RELEASED ${laneId} from ${level} — ${reason}`;
  // A hold stays highlighted only while heldLanes still lists its id. After a release the hold's
  // own entry is still told, but as advisory.
  const isHeld = ops.heldLanes.some((hold) => hold.id === id);
  const said = isHeld ? amber("operator_hold", text) : advisory(text);
  return { ...placeOf(control), ...{ agent, laneId, kind: "lane_control" }, ...said };
}

function laneCommandTick(command: LaneCommand): TowerTick {
  const place = { ...placeOf(command), kind: "lane_command" };
  if (command.action === "operator_steer") {
    const { agent, laneId, note } = command;
    const text = `Operator STEERED ${laneId} for its next dispatch — ${note}`;
    return { ...place, agent, laneId, ...advisory(text) };
  }
  // The tick is filed under the agent and lane that take over, so the former agent appears only in
  // the sentence.
  const { taskId, fromAgent, toAgent, toLaneId, reason } = command;
  const text = `Operator REASSIGNED ${taskId} from ${fromAgent} to ${toAgent} for the next dispatch boundary — ${reason}`;
  return { ...place, agent: toAgent, laneId: toLaneId, ...advisory(text) };
}

function gauntletTick(record: GauntletRecord): TowerTick {
  const { laneId, adversary: agent } = record;
  return { ...placeOf(record), ...{ agent, laneId, kind: "gauntlet" }, ...gauntletSaid(record) };
}

function gauntletSaid(record: GauntletRecord): Said {
  const { taskId, adversary, round, reviewedHead } = record;
  switch (record.action) {
    case "gauntlet_round_opened":
      return advisory(
        `Gauntlet round ${round} opened on ${taskId} — adversary ${adversary} reviewing ${reviewedHead.slice(0, 8)}`,
      );
    case "gauntlet_verdict": {
      const { verdict, findingsCount } = record;
      const found = countNoun(findingsCount, "finding");
      const text = `Adversary verdict on ${taskId}: ${verdict} · ${found} (${adversary})`;
      // Of the gauntlet records only an UNSAFE verdict is highlighted; any other verdict is
      // advisory.
      return verdict === "UNSAFE" ? amber("gauntlet_unsafe", text) : advisory(text);
    }
    case "gauntlet_operator_verified":
      return advisory(`Operator verified the gauntlet verdict on ${taskId}`);
  }
}
