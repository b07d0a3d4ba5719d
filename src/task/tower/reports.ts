/** What agents reported about their tasks, and what the latest check says about it. */

import type { OpsSnapshot, RecentSignal, RecentVerify } from "../../../common/board/opsSnapshot.js";
import { endSentence } from "../../../common/lib/endSentence.js";
import { sameWorkspacePath } from "../../../common/verify/verifyPass.js";
import { acceptedWork } from "../../lanes/acceptedWork.js";
import { claimedState, latestDispatchFor, taskDispatches } from "../../lanes/laneRecords.js";
import { clipOneLine } from "../../lib/shortTexts.js";
import {
  type Activity,
  assignmentStatusClass,
  assignmentStatusText,
  citationOf,
  isReturnSignal,
  itemOf,
  newestPerTask,
  passedText,
  policyDenial,
  type TowerCitation,
  type TowerItem,
  verifySettles,
} from "./narration.js";
import { awaitsDecision, isCheckOf, toldSignals } from "./openReturns.js";

/**
 * The fields that recent signals and older lane returns have in common, which lets newestReports
 * treat both alike.
 */
export type Report = Pick<
  RecentSignal,
  "id" | "taskId" | "agent" | "state" | "action" | "verdict" | "at" | "chainPosition"
>;

/**
 * The latest report for each task. Reports from before the agent's last dispatch are left out. If
 * several agents returned and not all of their work passed its checks, it is one that didn't.
 */
export function newestReports(ops: OpsSnapshot): ReadonlyMap<string, Report> {
  // A report without a position counts as later than any dispatch, and an agent without a dispatch
  // has 0 to beat. With a dispatch at 12, a report at 9 is dropped and one at 15 stays.
  const isCurrent = ({ taskId, agent, chainPosition = Infinity }: Report) =>
    chainPosition > (latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0);
  // What still carries an assignment status after toldSignals has no settled owner. It is left to
  // withheldItems and must not speak for the task here.
  const recent: readonly Report[] = toldSignals(ops).filter(
    (signal) => assignmentStatusClass(signal) === "absent",
  );
  const current = [...recent, ...olderReturns(ops)].filter(isCurrent);
  const newest = newestPerTask(current);
  // An accept closes the returns of the whole task, a settling check only those it belongs to.
  const isOpen = (report: Report) =>
    isReturnSignal(report) &&
    !acceptedWork(ops, report.taskId) &&
    !ops.recentVerifies.filter(isCheckOf(report, ops)).some(verifySettles);
  // If agent A's return is still open while B's newer one passed, A's takes the place of B's, or
  // the task would read as settled. A newest report that isn't a return, such as a block, keeps
  // its place.
  for (const [taskId, report] of newestPerTask(current.filter(isOpen))) {
    const latest = newest.get(taskId);
    if (latest && isReturnSignal(latest)) newest.set(taskId, report);
  }
  return newest;
}

/**
 * On a busy board, a return drops out of the recent signals before its task drops out of the recent
 * dispatches.
 */
function olderReturns(ops: OpsSnapshot): Report[] {
  // Returns that are still among the recent signals are skipped by id, so none is listed twice.
  const recent = new Set(ops.recentSignals.map(({ id }) => id));
  return ops.latestLaneReturns.flatMap((entry) => {
    const { eventId: id, at = "" } = entry;
    const state = claimedState(ops, entry);
    // Without a claimed state there is nothing to report. The event id becomes the report's id,
    // because citations and the duplicate check go by `id`.
    return recent.has(id) || state === undefined ? [] : { ...entry, id, state, at };
  });
}

/** Leaves out checks of a copy in which an agent was started again afterwards. */
export function currentVerifies(ops: OpsSnapshot): readonly RecentVerify[] {
  // With a dispatch at 30 into the same workspace, a check at 25 is dropped and one at 31 stays. A
  // check without a position is kept, since no dispatch can come after Infinity.
  return ops.recentVerifies.filter(
    ({ taskId, workspace, chainPosition = Infinity }) =>
      !taskDispatches(ops, taskId).some(
        (dispatch) =>
          (dispatch.chainPosition ?? 0) > chainPosition &&
          sameWorkspacePath(String(dispatch.pin?.sandboxWorkspace ?? ""), workspace),
      ),
  );
}

/**
 * Turns a task's report into one sentence. The cases are tried in order: blocked, still at work,
 * settled by a check, and otherwise waiting for review. It also writes the report's time into the
 * caller's `activity` map, under the task's id.
 */
export function reportItem(
  signal: Report,
  verifies: readonly RecentVerify[],
  ops: OpsSnapshot,
  activity: Activity,
): TowerItem {
  const { taskId, agent, state, verdict, at } = signal;
  activity.set(taskId, at);
  const cited = citationOf("signal", signal);
  if (state === "BLOCKED") {
    const note = `blocked — ${clipOneLine(verdict, 120) || "no reason recorded"}`;
    return itemOf("hold", taskId, endSentence(`${taskId} is ${note}`), note, [cited]);
  }
  if (!isReturnSignal(signal)) {
    const note = `${agent} reported ${state.toLowerCase().replaceAll("_", " ")}`;
    return itemOf("lane", taskId, `${taskId} is in flight — ${note}.`, note, [cited]);
  }
  // After an accept, the checks of the accepted work count for the whole task.
  const isOwn = acceptedWork(ops, taskId)
    ? (verify: RecentVerify) => verify.taskId === taskId
    : isCheckOf(signal, ops);
  const own = verifies.filter(isOwn);
  const pass = own.find(verifySettles);
  if (pass) {
    const note = `${passedText(pass.checkCount)}, bound at ${placeText(pass)}`;
    const text = `${taskId} settled — ${note}.`;
    return itemOf("settled", taskId, text, note, [cited, citationOf("verify", pass)]);
  }
  // None of these checks settles the task, so the newest one explains why. Without one, the note
  // says that the return is unproven.
  const { note, citations } = verificationBindingLine(newestPerTask(own).get(taskId));
  const text = `${taskId} awaits your review — ${note}.`;
  return itemOf("merge", taskId, text, note, [cited, ...citations]);
}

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
  // The order matters: a scope policy that didn't allow the changes is told before failed checks,
  // and failed checks before the pin. With everything passed but a pin status of "drift", the note
  // still ends in "not sealed".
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

function placeText({ chainPosition = "?" }: { chainPosition?: number | string }): string {
  return `chain #${chainPosition}`;
}

/**
 * Gives at most one decision per task, for the newest withheld return that awaitsDecision lets
 * through.
 */
export function withheldItems(ops: OpsSnapshot, activity: Activity): TowerItem[] {
  const former = ops.formerAssigneeReturns.filter(
    ({ assignmentStatus }) => assignmentStatus === "former_assignee",
  );
  // Keyed by id, so a return that is in both lists is looked at once, in the version from
  // `former`.
  const known = new Map([...toldSignals(ops), ...former].map((signal) => [signal.id, signal]));
  const newest = new Map<string, RecentSignal>();
  for (const signal of known.values()) {
    const held = newest.get(signal.taskId);
    // A signal without a position counts as 0 here, but as -1 once it is held. So it never
    // displaces one that has a position, and among several without one the last wins.
    const isNewer = (signal.chainPosition ?? 0) > (held?.chainPosition ?? -1);
    // awaitsDecision is asked before storing. Otherwise a newer return that needs no decision
    // could hide an older one that does.
    if (isNewer && awaitsDecision(signal, ops)) newest.set(signal.taskId, signal);
  }
  return [...newest.values()].map((signal) => {
    const { taskId, at } = signal;
    activity.set(taskId, at);
    const citations = [citationOf("signal", signal)];
    if (assignmentStatusClass(signal) === "invalid") {
      const note = `assignment status UNVERIFIABLE — assignmentStatus ${assignmentStatusText(signal)} is present but not recognized; operator review is required before this lane can settle.`;
      return itemOf("decision", taskId, `${taskId} ${note}`, note, citations);
    }
    const { agent, mismatchReason, returningAgent, assignedAgent } = signal;
    // `||` rather than `??`, so that empty strings fall through to the next wording too.
    const note =
      mismatchReason ||
      `Assignment-mismatched return from ${returningAgent || agent} requires review; the recorded assignee is ${assignedAgent || "another agent"}.`;
    const text = `${taskId} needs operator review — ${note}`;
    return itemOf("decision", taskId, text, note, citations);
  });
}
