/*
 * Assembles a Markdown text of four sections from a board's record. The requests come from
 * replaying the events one by one; the last return, the checks and the path rules come from the
 * snapshot, matched by task and then by agent or working copy. A section without a match gets a
 * fixed sentence, so the headings are the same in each answer.
 */
import { safeAgentSlug } from "../../common/board/lanes.js";
import type { LatestLaneReturn, RecentVerify } from "../../common/board/opsSnapshot.js";
import { textOrAbsent } from "../../common/lib/json.js";
import { sameWorkspacePath } from "../../common/verify/verifyPass.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { isOwnOrder } from "../../main/record/ownOrders.js";
import { type Connection, readBoard } from "./connection.js";
import { operatorsDispatch } from "./dispatches.js";

/**
 * Why a task was sent back to its agent: what the operator asked for, and the state of the work.
 */
export async function revisionContext(connection: Connection, dispatchId: string): Promise<string> {
  // This puts new returns on the record, so the record is read afterwards.
  const { latestLaneReturns, openLaneVerifies, recentVerifies } = await readOpsSnapshot(
    connection.board,
  );
  const dispatch = await operatorsDispatch(connection, dispatchId);
  const { taskId, agent, copy = "", chainPosition } = dispatch;
  const { records } = await readBoard(connection);
  const requests: string[] = [];
  // Replays the record from oldest to newest and keeps the requests that are still open. After
  // "Mend edges", "Mend corners", an accept and "Mend lines", only "Mend lines" is left.
  records.forEach((each, index) => {
    const { type, reason, at } = each;
    // A record may name its agent in either field. One that names none counts for this dispatch's
    // agent.
    const lane = textOrAbsent(each.agentId) ?? textOrAbsent(each.agent) ?? agent;
    if (each.taskId !== taskId || safeAgentSlug(lane) !== safeAgentSlug(agent)) return;
    // Passing over foreign records works both ways: they can neither add a request nor settle one.
    if (!isOwnOrder(connection.board, each)) return;
    // Earlier requests are settled by an accept, and by a dispatch that didn't pass one on.
    const isNewStart = type === "dispatch" && each.revisionReason === undefined;
    const isAccept = type === "accept" || type === "accept_override";
    // An accept empties the list wherever it stands. A new start does so only below
    // `chainPosition`, so a dispatch made after this one doesn't hide what was asked.
    if (isAccept || (isNewStart && index < chainPosition)) requests.length = 0;
    else if (type === "request_changes") requests.push([at, reason].join(": "));
  });
  const lastReturn = latestLaneReturns.find(
    (entry) => entry.taskId === taskId && entry.agent === safeAgentSlug(agent),
  );
  // Open checks come first in the list, so they win over recent ones that fit as well. The working
  // copy has to match too, because checks of another copy say nothing about this one.
  const verify = [...openLaneVerifies, ...recentVerifies].find(
    (entry) => entry.taskId === taskId && sameWorkspacePath(entry.workspace, copy),
  );
  return [
    "## What the operator asked for (oldest first)",
    ...(requests.length > 0 ? requests : ["No changes, beyond what your brief says."]),
    "## Your last return",
    lastReturn ? returnText(lastReturn) : "None is on the record.",
    "## The last checks",
    verify ? checksText(verify) : "No checks ran on this copy.",
    "## The path rules",
    verify ? policyText(verify) : "They weren't checked.",
  ].join("\n\n");
}

/**
 * Fields that are empty or absent get no line; the others keep the order of the object literal.
 */
function returnText({ at, state, verdict, next, report }: LatestLaneReturn): string {
  const lines = { at, state, verdict, next, report };
  return Object.entries(lines)
    .flatMap(([name, value]) => (value ? [`- ${name}: ${value}`] : []))
    .join("\n");
}

/** The summary names each check with its result. */
function checksText({ allPassed, summary, at }: RecentVerify): string {
  return `${allPassed ? "All passed" : "Not all passed"} (${at}): ${summary}`;
}

/**
 * The error is looked at first, because the other two flags mean nothing when the rules couldn't
 * be checked.
 */
function policyText({ policyPresent, policyAllowed, policyError }: RecentVerify): string {
  if (policyError) return `They couldn't be checked: ${policyError}`;
  if (!policyPresent) return "The project has none.";
  return policyAllowed ? "The changes keep to them." : "The changes break them.";
}
