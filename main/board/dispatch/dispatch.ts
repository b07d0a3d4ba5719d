/*
 * Starts an agent on a board task and returns what the caller needs to show the result. A start is
 * judged twice by the same function: once before the agent's copy is made, and again under the
 * lane lock, where the second judgement supplies the packet, orders, review and revision that get
 * written. One value crosses from the first judgement to the second, the lane's assignment id, and
 * a change in it means another start came in between. Under the lock the copy is bound first, then
 * the start is recorded with its brief, and the packet is changed last.
 */
import path from "node:path";
import type { DispatchResult } from "../../../common/board/dispatch.js";
import { handoffFilenameForAgent } from "../../../common/board/lanes.js";
import {
  currentStateFromMarkdown,
  packetFieldFromMarkdown,
  packetHeading,
  replaceOrInsertState,
} from "../../../common/board/packet/packet.js";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { isAllowedTransition } from "../../../common/board/packet/states.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { sha256 } from "../../platform/sha256.js";
import { compactTimestamp } from "../../platform/times.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { isOwnOrder } from "../../record/ownOrders.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { dispatchRecord } from "../lanes/dispatchRecord.js";
import { laneTarget } from "../lanes/fields.js";
import { withLaneVerbWrite } from "../lanes/laneVerbLock.js";
import { gauntletArmingUnverifiableRefusal } from "../lanes/refusals.js";
import { gauntletArmingFromEventPath } from "../lanes/reviewArming.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { appendToPacket } from "../packets/packetFile.js";
import {
  assertBoardPaths,
  assertExpectedHash,
  readPacketOfTask,
  withPacketFile,
} from "../packets/packetRequest.js";
import { changeRecordedPacket } from "../packets/recordedChange.js";
import { takeInReturns } from "../returns/ingestion.js";
import { bindAgentCopy, type MadeCopy, makeAgentCopy } from "./agentCopy.js";
import { buildDispatchMarkdown } from "./brief.js";
import { sanitizeContinuityCanon, sanitizeWendrelBundle } from "./briefInputs.js";
import { type AskedDispatch, askedDispatch, askedRevision, DISPATCH } from "./dispatchRequest.js";
import { type LaneOrders, readLaneOrders } from "./laneOrders.js";
import { recordStart } from "./recordStart.js";
import { reviewToState } from "./reviewPolicy.js";

/**
 * Hands a task to an agent. It makes the agent's copy, then writes the brief, the record and last
 * the packet. Making the copy can take minutes, so the board isn't locked until it is done; then
 * everything is checked again under the lock. A refused dispatch may leave its copy behind.
 */
export async function dispatchPacketToAgent(
  request: unknown,
  effects: BoardEffects = realEffects,
): Promise<DispatchResult> {
  const named = askedDispatch(request);
  const { boardFolderPath, taskId } = named;
  assertBoardPaths(DISPATCH, named);
  // The id is settled once and reused for both judgements, the copy and the record, so they all
  // speak of the same lane.
  const agentId = await resolveStableAgentId(boardFolderPath, named.agent, named.agentId);
  const asked = await withPacketFile(DISPATCH, named);
  // This early judgement refuses a hopeless start before the slow copy is made. Of its results,
  // the packet serves the hash check and the orders supply the assignment id; the rest is worked
  // out afresh under the lock.
  const { packet, orders } = await judgeStart(asked, agentId, walkWithSecondLook);
  // Not again under the lock: by then another agent of this task may have returned.
  assertExpectedHash(packet, asked.expectedHash, "sending");
  const made = await makeAgentCopy(asked, agentId);
  // The dispatch rewrites the agent's hand-off file, so a return that was written there must be put
  // on the record first.
  await takeInReturns(boardFolderPath);
  // The assignment id passed on here is the one seen before the copy was made. Taking a fresh one
  // inside the lock would make the comparison there always succeed.
  return await withLaneVerbWrite(
    boardFolderPath,
    taskId,
    () => dispatchLocked(asked, agentId, { ...made, assignmentId: orders.assignmentId }, effects),
    { effects },
  );
}

/** Collects what the dispatch is based on. Refuses a lane that can't get this task now. */
async function judgeStart(
  asked: AskedDispatch,
  agentId: string,
  walk: typeof walkAnchoredEventChain,
) {
  // Reads the packet and the event records anew on each call and keeps nothing between calls,
  // which is what makes a second call under the lock a real check. The caller chooses how the
  // event chain is walked.
  const { boardFolderPath, filePath, taskId } = asked;
  const packet = await readPacketOfTask(filePath, taskId);
  const eventPath = eventPathOf(boardFolderPath);
  const lane = laneTarget(taskId, agentId, filePath);
  const orders = await readLaneOrders(boardFolderPath, lane, walk);
  const arming = await gauntletArmingFromEventPath(eventPath, walk);
  // Any integrity other than "verified" stops the dispatch here, before the arming of this lane is
  // looked up and used to settle the review.
  if (arming.integrity !== "verified") throw gauntletArmingUnverifiableRefusal("dispatch");
  const review = await reviewToState(packet, lane, arming.lanes.get(lane.laneId), (text) =>
    resolveStableAgentId(boardFolderPath, "", text),
  );
  const revision = askedRevision(asked.revision);
  // The page doesn't know what other agents of this task have returned since.
  const isMet = revision !== undefined && orders.met.has(revision.requestedAt);
  // A revision whose request time is already among the met ones is dropped, not refused: the
  // dispatch goes on, and neither the record nor the brief mentions that revision.
  return { packet, orders, review, revision: isMet ? undefined : revision };
}

/**
 * Must run inside the lane lock, since it compares the assignment id and then writes on the
 * strength of it. A refusal from the checks at the top comes before the start is recorded and
 * before the packet is touched.
 */
async function dispatchLocked(
  asked: AskedDispatch,
  agentId: string,
  made: MadeCopy & Pick<LaneOrders, "assignmentId">,
  effects: BoardEffects,
): Promise<DispatchResult> {
  const { boardFolderPath, filePath, taskId, agent, mode, note } = asked;
  const { messages, attached, standingDecisions } = asked;
  // If the first judgement saw assignment A and another start has since made it B, B differs from
  // A and this dispatch is refused. If the lane's assignment is unchanged, the start goes on with
  // the orders read here.
  const { packet, orders, review, revision } = await judgeStart(
    asked,
    agentId,
    walkAnchoredEventChain,
  );
  // Two clicks, or two programs, must not start the task twice.
  if (orders.assignmentId !== made.assignmentId) {
    throw new Error(
      `dispatch refused: ${taskId} was given to ${agentId} by another start meanwhile. Look at the task before you start it again.`,
    );
  }
  const wendrelBundle = sanitizeWendrelBundle(asked.wendrelBundle);
  const continuityCanon = sanitizeContinuityCanon(asked.continuityCanon);
  // There may be no copy. Then the record has no pin, the brief describes no copy, and the
  // result's sandbox is null.
  const copy = await bindAgentCopy(made, asked, agentId, orders.former);
  const briefed = copy?.briefed;

  const stateBefore = currentStateFromMarkdown(packet);
  // Both conditions are needed to move the task. In any other mode, or from a state that may not
  // start, the dispatch is still sent and recorded, but under the state the packet already has.
  const starts = mode === "execute" && isAllowedTransition(stateBefore, "start", "IN_PROGRESS");
  const now = new Date(effects.now());
  // Padding keeps the id's time part at a fixed width: 7 milliseconds becomes "007", so ids of the
  // same task and agent still sort by time within a second.
  const milliseconds = String(now.getMilliseconds()).padStart(3, "0");
  const id = `${compactTimestamp(now)}${milliseconds}-${taskId}-${agentId}`;
  // The record keeps the revision's reason on a single line of at most 500 characters, so a reason
  // of 620 loses its last 120. The brief is given the whole revision.
  const record = dispatchRecord({
    id,
    taskId,
    title: packetHeading(packet)?.title ?? taskId,
    state: starts ? "IN_PROGRESS" : stateBefore,
    agentId,
    agent,
    mode,
    inboxPath: path.join(boardFolderPath, "inbox", agentId, `${id}-${mode}.md`),
    handoffPath: path.join(boardFolderPath, "handoffs", handoffFilenameForAgent(agentId)),
    packetPath: filePath,
    startedFrom: starts ? stateBefore : undefined,
    note,
    revisionReason: revision && singleLine(revision.reason).slice(0, 500),
    steeringRecordIds: orders.steering.map((steer) => steer.id),
    regroundRecordIds: orders.regrounds.map((reground) => reground.id),
    ...review,
    wordsAt: asked.wordsAt,
    at: now.toISOString(),
    pin: copy?.pin,
  });
  const owner = packetFieldFromMarkdown(packet, "Owner");
  const reviewer = packetFieldFromMarkdown(packet, "Reviewer");
  // The hash is that of the packet before this dispatch changes it, so it differs from the hash
  // returned at the end. A request with the same reason as the revision is left out, so the agent
  // doesn't read it twice. The record lists every steering and reground id, but the brief carries
  // just the own steering orders and, when standing decisions were supplied, the regrounds whose
  // words match them exactly.
  const brief = buildDispatchMarkdown({
    ...record,
    dispatchId: id,
    owner,
    reviewer,
    packetHash: sha256(packet),
    boardFolderPath,
    messages,
    attached,
    wendrelBundle,
    continuityCanon,
    revision,
    requests: orders.requests.filter(({ reason }) => reason !== revision?.reason),
    former: copy?.former,
    moved: orders.former[0]?.reason,
    hasOthersOrders: orders.hasOthers,
    steeringNotes: orders.steering.filter((steer) => isOwnOrder(boardFolderPath, steer)),
    regroundNotes: orders.regrounds.filter(
      ({ regroundedDecisionId: id, note: words }) =>
        !standingDecisions || standingDecisions.get(id) === words,
    ),
    copy: briefed,
  });
  // Comes before the packet change: if this throws, the packet doesn't claim a start that isn't on
  // the record.
  const warning = await recordStart(boardFolderPath, record, brief, effects);

  const block = signalBlock({
    taskId,
    agent: agentId,
    dispatchId: id,
    state: record.state,
    owner,
    reviewer,
    action: "dispatch",
    verdict: `Sent to ${agent} via Ostrand Desktop.`,
    next: `${agent} reads ${record.inboxPath} and returns a TAVRIN_SIGNAL.`,
    workspace: briefed?.workspace,
  });
  const packetNow = await changeRecordedPacket(
    {
      boardFolderPath,
      packetPath: filePath,
      textBefore: packet,
      stands: "The start is on the board's record and doesn't need to be made again.",
    },
    (text) => {
      // The text given here may differ from the packet read earlier. The state is replaced only if
      // it is still the one the start was judged from, so a state set meanwhile isn't overwritten;
      // the signal block is added either way.
      const isAsBefore = starts && currentStateFromMarkdown(text) === stateBefore;
      return appendToPacket(isAsBefore ? replaceOrInsertState(text, "IN_PROGRESS") : text, block);
    },
  );
  // The canon counts as included if lines are left after sanitizing, not because the request had
  // one. The unfinished and remedy fields are absent when there is nothing to report.
  const result: DispatchResult = {
    filePath,
    filename: path.basename(filePath),
    hash: packetNow.hash,
    ...(packetNow.unfinished && { unfinished: packetNow.unfinished }),
    agent,
    mode,
    inboxPath: record.inboxPath,
    handoffPath: record.handoffPath,
    eventPath: eventPathOf(boardFolderPath),
    sandbox: briefed ? { workspace: briefed.workspace, branch: briefed.branch } : null,
    continuityCanonIncluded: (continuityCanon?.lines.length ?? 0) > 0,
    ...(copy?.remedy && { remedy: copy.remedy }),
  };
  return withLandedWarning(result, copy?.warning, warning, packetNow.warning);
}
