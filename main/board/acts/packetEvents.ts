/*
 * Turns one operator action into a changed packet file and, for some actions, into records on the
 * event chain. The request is checked and its file resolved, then the action's name picks an act,
 * which may append records and returns fields for the packet's block. After that the packet gets
 * the block and, if one was requested, its new State. Whether anything was appended decides how
 * the file is changed: without a record, a hash or transition that no longer fits still refuses,
 * while after a record the change goes on. Actions in the map do all of this under the lane lock.
 */
import path from "node:path";
import {
  assertTransition,
  normalizeStateForWrite,
  replaceOrInsertState,
  TASK_ID_RE,
} from "../../../common/board/packet/packet.js";
import { type SignalFields, signalBlock } from "../../../common/board/packet/signalBlock.js";
import {
  parseSignalPayloads,
  type SignalPayload,
} from "../../../common/board/packet/signalPayloads.js";
import { isPausedState, type PacketState } from "../../../common/board/packet/states.js";
import type { PacketEventResult } from "../../../common/board/packetEvents.js";
import type { JsonObject } from "../../../common/lib/json.js";
import { numericOrUndefined, requireString } from "../../../common/lib/signalText.js";
import { appendEventLine } from "../../record/appendEvent.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { withLaneVerbWrite } from "../lanes/laneVerbLock.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { appendToPacket, changePacketFile } from "../packets/packetFile.js";
import {
  assertBoardPaths,
  assertExpectedHash,
  type PacketTarget,
  packetTargetOf,
  readPacketOfTask,
  requestObject,
  withPacketFile,
} from "../packets/packetRequest.js";
import { changeRecordedPacket, type PacketChange } from "../packets/recordedChange.js";
import { packetAsRecorded } from "../readModel/recordedStanding.js";
import { takeInReturns } from "../returns/ingestion.js";
import { acceptOfWorkNow, acceptReturn, requestChanges } from "./acceptOrRequestChanges.js";
import { holdOrReleaseLane, repairLaneControl } from "./holdOrRelease.js";
import { type ActOutcome, lineOf, type PacketAct } from "./packetAct.js";
import {
  confirmReviewVerdict,
  openReviewRound,
  recordReviewVerdict,
  standDownReview,
} from "./reviewRounds.js";
import { reassignLane, steerLane } from "./steerOrReassign.js";

const APPEND = "appendPacketEvent";

type Act = (act: PacketAct) => Promise<ActOutcome>;

/** These run under the board's lock, from reading the record until the packet is changed. */
const LANE_ACTS = new Map<string, Act>([
  ["accept", acceptReturn],
  ["operator_hold", holdOrReleaseLane],
  ["operator_release", holdOrReleaseLane],
  ["operator_repair_lane_control", repairLaneControl],
  ["operator_steer", steerLane],
  ["operator_reassign", reassignLane],
  ["gauntlet_round_opened", openReviewRound],
  ["gauntlet_verdict", recordReviewVerdict],
  ["gauntlet_operator_verified", confirmReviewVerdict],
  ["gauntlet_stand_down", standDownReview],
]);

/**
 * Every name that is neither in the map nor "request_changes" ends here. Nothing goes on the
 * chain, but the packet still gets its block and, if requested, its State.
 */
const noRecord: Act = async () => ({ echo: {} });

/**
 * Carries out one action of the operator on a packet. If the action has a record, it is written
 * before the packet changes: the record counts, and the packet only describes what happened.
 */
export async function appendPacketEvent(
  input: unknown,
  effects: BoardEffects = realEffects,
): Promise<PacketEventResult> {
  const request = requestObject(APPEND, input);
  const named = packetTargetOf(request);
  requireString(request.verdict, "verdict");
  assertBoardPaths(APPEND, named);
  const target = await withPacketFile(APPEND, named);

  // Lower case is only for choosing the act: "Accept" finds "accept", while the block in the
  // packet keeps the spelling of the request.
  const name = lineOf(request.action).toLowerCase();
  const laneAct = LANE_ACTS.get(name);
  // An invalid task id is refused later, before anything is written.
  if (laneAct && TASK_ID_RE.test(target.taskId)) {
    // A return that has arrived since the last check can make that check outdated.
    if (name === "accept") await takeInReturns(target.boardFolderPath);
    // This is settled before the lock is taken, and after the returns were taken in, so that it
    // judges the newest work. What it gives is the act that then runs under the lock.
    const act = name === "accept" ? await acceptOfWorkNow(target, request) : laneAct;
    // The packet is read inside the callback, not before it, so the hash check, the act and the
    // change of the file all fall within one hold of the lock.
    return await withLaneVerbWrite(
      target.boardFolderPath,
      target.taskId,
      () => takeAct(request, target, name, act, { assumeLocked: true, effects }),
      { effects },
    );
  }
  // A lane action with an invalid task id also comes this way. It keeps its own act, because
  // noRecord would let it pass as a plain note in the packet.
  const act = name === "request_changes" ? requestChanges : (laneAct ?? noRecord);
  return await takeAct(request, target, name, act, { assumeLocked: false, effects });
}

async function takeAct(
  request: JsonObject,
  target: PacketTarget,
  name: string,
  act: Act,
  appendOptions: { assumeLocked: boolean; effects: BoardEffects },
): Promise<PacketEventResult> {
  const { boardFolderPath, filePath, taskId } = target;
  const packet = await readPacketOfTask(filePath, taskId);
  // Checked before the act runs, since a record can't be taken back once it is on the chain.
  assertExpectedHash(packet, request.expectedHash);
  // Even an empty or null State is refused here, although further down it would count as not
  // given. Accept is exempt because it does move the packet's State.
  if (LANE_ACTS.has(name) && name !== "accept" && request.state !== undefined) {
    throw new Error(
      `${name} is a lane-control overlay and must not replace the packet workflow State. The chained record is the lane authority.`,
    );
  }
  const eventPath = eventPathOf(boardFolderPath);
  const state = request.state ? normalizeStateForWrite(request.state) : undefined;
  // Without the lock, another writer can add to the chain during the read, so that case uses the
  // walk with a second look.
  const walk = appendOptions.assumeLocked ? walkAnchoredEventChain : walkWithSecondLook;
  // Stays undefined if no State is requested, and then the chain isn't walked here. Otherwise it
  // is a function that can be applied to different versions of the packet's text.
  const asRecorded =
    state &&
    (await packetAsRecorded({ taskId, agentId: lineOf(request.agentId), action: name }, () =>
      walk(eventPath),
    ));
  // The transition starts from the text that asRecorded returns, not from the file's own text, so
  // what the chain says of the State is taken into account.
  const assertAllowed = (text: string) => {
    if (state && asRecorded) assertRequestedTransition(asRecorded(text).text, request, state);
  };
  // A forbidden transition has to fail here, before the act can append anything.
  assertAllowed(packet);

  let recorded = false;
  const outcome = await act({
    ...target,
    name,
    request,
    packet,
    eventPath,
    async append(record) {
      const appended = await appendEventLine(eventPath, record, appendOptions);
      // Set only after the append has succeeded. If it throws, the flag stays false, and an act
      // that passes the error on leaves the packet as it was.
      recorded = true;
      return appended;
    },
  });

  // The act's fields come last and win. A review action requests no State, so the request alone
  // gives "UNKNOWN", which is then replaced by the state of its record.
  const fields = { ...blockOfRequest(request, taskId, state), ...outcome.block };
  const withAct = (text: string) => {
    // The State that is overwritten here may be all that tells of a return.
    const resumes = asRecorded && isPausedState(state) && asRecorded(text).resumedState;
    // Must be worked out from the text before the State is replaced, and only matters when the new
    // State is a paused one.
    const block = signalBlock({ ...fields, ...(resumes && { resumes }) });
    const moved = state ? replaceOrInsertState(text, state) : text;
    // For an act that may repeat, a block already present is not added again, but the State is
    // still set, as the first attempt may have stopped in between.
    return outcome.mayRepeat && holdsBlock(text, block) ? moved : appendToPacket(moved, block);
  };
  // An action that is on the record is done, even if the packet has changed meanwhile.
  const { hash, unfinished, warning }: PacketChange = recorded
    ? await changeRecordedPacket(
        {
          boardFolderPath: target.boardFolderPath,
          packetPath: filePath,
          textBefore: packet,
          stands: name === "accept" ? ACCEPT_STANDS : ACT_STANDS,
        },
        withAct,
      )
    : await changePacketFile(target.boardFolderPath, filePath, (text) => {
        // Both checks are made again on the text that is about to be changed, because the file can
        // have changed since it was first read.
        assertExpectedHash(text, request.expectedHash);
        assertAllowed(text);
        return withAct(text);
      });
  // The act's echo comes last, so it can turn the two false flags into true or add ids of its
  // records.
  const result: PacketEventResult = {
    filePath,
    filename: path.basename(filePath),
    hash,
    ...(unfinished && { unfinished }),
    overrideRecorded: false,
    changeRequestRecorded: false,
    ...outcome.echo,
  };
  return withLandedWarning(result, outcome.warning, warning);
}

const ACT_STANDS = "What you did is on the board's record and doesn't need to be done again.";
const ACCEPT_STANDS =
  "The accept is on the board's record. Accept again to update the file; nothing is recorded twice.";

function assertRequestedTransition(packet: string, request: JsonObject, to: PacketState): void {
  const { action, fromState, evidenceCount } = request;
  assertTransition(
    packet,
    {
      action,
      fromState: typeof fromState === "string" ? fromState : undefined,
      evidenceCount: numericOrUndefined(evidenceCount),
    },
    to,
  );
}

function blockOfRequest(
  request: JsonObject,
  taskId: string,
  state: PacketState | undefined,
): SignalFields {
  // "UNKNOWN" appears only in the block. Without a requested State, the packet's own State line is
  // left alone.
  return {
    taskId,
    state: state ?? "UNKNOWN",
    owner: lineOf(request.owner),
    reviewer: lineOf(request.reviewer),
    action: lineOf(request.action),
    verdict: lineOf(request.verdict),
    next: lineOf(request.next),
  };
}

/**
 * These are the names in a parsed payload, so commandId is looked up as command_id. Owner,
 * reviewer and next are not compared, and a difference there doesn't make another block.
 */
const SAME_BLOCK_KEYS = [
  "state",
  "verdict",
  "lane",
  "reason",
  "position",
  "at",
  "command_id",
  "request_id",
];

/**
 * When a command is repeated because its first attempt was interrupted, the packet may already have
 * its block.
 */
function holdsBlock(packet: string, block: string): boolean {
  // The first of the three task keys that is present counts. "task=ab-1, action=Accept" and
  // "taskid=AB-1, action=accept" are equal if the other keys agree, and a key missing on both
  // sides counts as equal.
  const identityOf = ({ payload }: { payload: SignalPayload }) =>
    JSON.stringify([
      (payload.get("task") ?? payload.get("taskid") ?? payload.get("id"))?.toUpperCase(),
      payload.get("action")?.toLowerCase(),
      ...SAME_BLOCK_KEYS.map((key) => payload.get(key)),
    ]);
  // The new block goes through the same parser as the packet, so both sides are read alike. If
  // nothing can be parsed from it, no block matches and it gets appended.
  const [own] = parseSignalPayloads(block).map(identityOf);
  return parseSignalPayloads(packet).some((found) => identityOf(found) === own);
}
