/** What the tower says of each task. Whether it waits for the operator is what My work says too. */

import { nextLane } from "../../../common/board/nextActs.js";
import type { OpsSnapshot, RecentVerify } from "../../../common/board/opsSnapshot.js";
import type { LaneStanding } from "../../../common/board/standing.js";
import { endSentence } from "../../../common/lib/endSentence.js";
import { latestDispatchFor, latestLaneReturn, signalsOfRound } from "../../lanes/laneRecords.js";
import { jobCardState, waitsFor } from "../../lanes/ledger/jobState.js";
import type { LedgerRow } from "../../lanes/ledger/ledgerRow.js";
import { latestVerifyOnPin } from "../../lanes/verifyState.js";
import { clipOneLine } from "../../lib/shortTexts.js";
import {
  citationOf,
  isReturnSignal,
  itemOf,
  passedText,
  policyDenial,
  type TowerCitation,
  type TowerItem,
  verifySettles,
} from "./sentenceParts.js";

/**
 * The state of the job card decides which sentences a task gets. A state not named here gives
 * none, so the task is missing from the tower's answer.
 */
export function taskItems(row: LedgerRow, ops: OpsSnapshot): TowerItem[] {
  switch (jobCardState(row)) {
    case "needs-you":
      return waitingItems(row, ops);
    case "working":
      // While one agent works, another one may wait for the operator.
      return [
        ...inFlightItems(row, ops),
        ...(waitsFor(row.standing) ? waitingItems(row, ops) : []),
      ];
    case "proven":
      return settledItems(row, ops);
    default:
      return [];
  }
}

/**
 * One item for each hold on the task, and one more if something besides the hold is waiting.
 */
function waitingItems(row: LedgerRow, ops: OpsSnapshot): TowerItem[] {
  const { taskId, standing } = row;
  const holds = ops.heldLanes
    .filter((hold) => hold.taskId === taskId)
    .map((hold) => {
      const note = `held by operator — ${hold.reason}`;
      return itemOf("hold", taskId, `${hold.laneId} ${note}`, note, [citationOf("hold", hold)]);
    });
  const next = nextLane(standing);
  // If no lane is next, or its first act is the release, the hold sentences already say what to
  // do. A second item would count the same wait twice in the headline.
  const isOnlyHeld = holds.length > 0 && (!next || next.acts[0] === "release");
  return isOnlyHeld ? holds : [...holds, waitingItem(row, next, ops)];
}

/**
 * Picks one sentence, in this order: blocked, returned, a lost return, and then whatever else the
 * task waits for. Only the first lost return is told.
 */
function waitingItem(
  { taskId, standing, lostReturns: [lost], lane: { blockedReason } }: LedgerRow,
  next: LaneStanding | undefined,
  ops: OpsSnapshot,
): TowerItem {
  const returned = next && latestLaneReturn(ops, taskId, next.agent);
  // A lane return has its id in `eventId`, while a citation reads `id`.
  const cited = returned ? [citationOf("signal", { ...returned, id: returned.eventId })] : [];
  if (standing.state === "BLOCKED") {
    const note = `blocked — ${clipOneLine(blockedReason, 120) || "no reason recorded"}`;
    return itemOf("hold", taskId, endSentence(`${taskId} is ${note}`), note, cited);
  }
  // The stage of the next lane goes before that of the whole task, which may have several agents
  // at different stages.
  if ((next ?? standing).stage === "returned") {
    const verify = next && latestVerifyOnPin(ops, taskId, next.agent);
    // A check from before the return says nothing about it. For a return at 20, a check at 18 is
    // ignored and the note says "claimed, not proven"; a check at 23 counts.
    const isOfReturn = verify && verify.chainPosition > (returned?.chainPosition ?? 0);
    const { note, citations } = verificationBindingLine(isOfReturn ? verify : undefined);
    const text = `${taskId} awaits your review — ${note}.`;
    return itemOf("merge", taskId, text, note, [...cited, ...citations]);
  }
  if (lost) {
    const text = `${taskId} needs operator review — ${lost.text}`;
    return itemOf("decision", taskId, text, lost.text, cited);
  }
  // No return explains the wait in this case, so the agent's latest dispatch is cited, if there is
  // one.
  const dispatch = next && latestDispatchFor(ops, taskId, next.agent);
  const note = waitsFor(standing);
  const text = note ? `${taskId} waits for you — ${note}.` : `${taskId} waits for you.`;
  return itemOf("decision", taskId, text, note, dispatch ? [citationOf("dispatch", dispatch)] : []);
}

/** One for each agent at work. */
function inFlightItems({ taskId, standing, owner }: LedgerRow, ops: OpsSnapshot): TowerItem[] {
  const working = standing.lanes.filter(({ stage }) => stage === "working");
  // With no single lane at work, the owner stands for the task, so that it still gets a sentence.
  const agents = working.length > 0 ? working.map(({ agent }) => agent) : [owner];
  return agents.map((agent) => inFlightItem(taskId, agent, ops));
}

function inFlightItem(taskId: string, agent: string, ops: OpsSnapshot): TowerItem {
  const signals = signalsOfRound(ops, taskId, agent);
  const [said] = signals;
  const inFlight = `${taskId} is in flight`;
  // A report of progress is quoted in plain words: IN_PROGRESS becomes "in progress". A return is
  // not quoted, because the agent counts as working again; the dispatch is told instead.
  if (said && !isReturnSignal(said)) {
    const note = `${agent} reported ${said.state.toLowerCase().replaceAll("_", " ")}`;
    return itemOf("lane", taskId, `${inFlight} — ${note}.`, note, [citationOf("signal", said)]);
  }
  const dispatch = latestDispatchFor(ops, taskId, agent);
  if (!dispatch) return itemOf("lane", taskId, `${inFlight}.`, `${agent} works on it`, []);
  const sent = `dispatched to ${dispatch.agent}`;
  // If `said` is set here, it is a return, as other reports were handled above. Then "no report
  // yet" would be wrong, so it is left out.
  const [text, note] = said
    ? [`${sent} (${dispatch.mode})`, sent]
    : [`${sent} (${dispatch.mode}), no report in the window yet`, `${sent}, no report yet`];
  const cited = [citationOf("dispatch", dispatch)];
  return itemOf("lane", taskId, `${inFlight} — ${text}.`, note, cited);
}

/** Only what was checked lately. Otherwise, a board's whole past would be listed. */
function settledItems({ taskId }: LedgerRow, ops: OpsSnapshot): TowerItem[] {
  // A proven task whose passing check is no longer among the recent ones gets no sentence. The
  // first match in the list supplies the count and the citation.
  const pass = ops.recentVerifies.find(
    (verify) => verify.taskId === taskId && verifySettles(verify),
  );
  if (!pass) return [];
  const note = `${passedText(pass.checkCount)}, bound at ${placeText(pass)}`;
  const cited = [citationOf("verify", pass)];
  return [itemOf("settled", taskId, `${taskId} settled — ${note}.`, note, cited)];
}

/**
 * Also the mark by which mergesText counts unproven returns, so the note must begin with it.
 */
export const UNPROVEN = "claimed, not proven";

/** What the latest check of a task says about its return. */
function verificationBindingLine(verify: RecentVerify | undefined): {
  note: string;
  citations: readonly TowerCitation[];
} {
  if (!verify) {
    return { note: `${UNPROVEN} — no verification bound in the window`, citations: [] };
  }
  const { policyAllowed, allPassed, pinStatus } = verify;
  const place = placeText(verify);
  const summary = clipOneLine(verify.summary, 60);
  // Tells the first obstacle only: the scope policy, then the checks, then the pin. A policy that
  // couldn't be checked is worded differently from one that refused, with the error as the reason.
  const note = () => {
    if (!policyAllowed) {
      const { denied, why } = policyDenial(verify);
      return denied
        ? `scope policy DENIED the return at ${place} — ${summary}`
        : `scope policy could not be checked at ${place} (${why}) — ${summary}`;
    }
    if (!allPassed) return `verification bound at ${place} — checks failed (${summary})`;
    return pinStatus === "intact"
      ? `verification bound at ${place}`
      : `verification passed at ${place} but the exam pin is ${pinStatus} — not sealed`;
  };
  return { note: note(), citations: [citationOf("verify", verify)] };
}

/**
 * A check without a position reads "chain #?".
 */
function placeText({ chainPosition = "?" }: { chainPosition?: number | string }): string {
  return `chain #${chainPosition}`;
}
