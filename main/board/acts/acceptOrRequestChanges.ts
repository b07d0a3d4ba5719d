import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  laneControlId,
  OPERATOR_TEXT_MAX,
  OVERRIDE_REASON_MAX,
} from "../../../common/board/lanes.js";
import type { LatestLaneReturn } from "../../../common/board/opsSnapshot.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import { type JsonObject, textOrAbsent } from "../../../common/lib/json.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { isOnlyReport } from "../../../common/verify/returnReport.js";
import { compareWithHead } from "../../copies/copyContent.js";
import { type CopyAtCommit, withCopyView } from "../../copies/copyView.js";
import { normalizeName } from "../../merging/copyChanges.js";
import { previewMerge } from "../../merging/mergePreview.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { required } from "../../repository/git/answers.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { acceptedTasksOf } from "../acceptance/acceptedTasks.js";
import { type AcceptGateVerdict, resolveChainAcceptGate } from "../acceptance/acceptGate.js";
import { type MergeNote, noteOfMerge, withoutNames } from "../acceptance/mergeNote.js";
import { laneOriginIn } from "../acceptance/pinnedDispatch.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { otherHolderOf } from "../lanes/copyHolder.js";
import { copiesOf, newestDispatch } from "../lanes/dispatchRecord.js";
import { newRecordId } from "../lanes/fields.js";
import { assertLaneFree } from "../lanes/laneHolds.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { formerAssigneeRefusal } from "../lanes/refusals.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import type { PacketTarget } from "../packets/packetRequest.js";
import { laneReturnsOf } from "../readModel/laneReturns.js";
import { type ActOutcome, lineOf, type PacketAct, refusal } from "./packetAct.js";

/** What an accept is about: the commit in the lane's copy, and whether the copy held nothing else. */
interface AcceptedCommit {
  workspaceHead?: string;
  workspaceClean?: boolean;
  /** All that it held is the report that the agent's return names. */
  leavesReport?: true;
  /** The operator's branch at the time, and whether a merge would have changed it. */
  merge?: MergeNote | undefined;
}

/**
 * An accept covers the work as the operator saw it. The checks tell what that was. Work that he
 * accepts in spite of them is looked at before the board is locked, because in a large repository
 * git takes long.
 */
export async function acceptOfWorkNow(
  { boardFolderPath, taskId }: PacketTarget,
  request: JsonObject,
): Promise<(act: PacketAct) => Promise<ActOutcome>> {
  const isForced = lineOf(request.overrideReason) !== "";
  // Without its record, the accept itself says what is wrong.
  const walk = isForced
    ? await walkWithSecondLook(eventPathOf(boardFolderPath)).catch(() => undefined)
    : undefined;
  const agentId = lineOf(request.agentId);
  const [copy] = copiesOf(walk, taskId, agentId);
  const records = walk?.chained ?? [];
  const { latestLaneReturns } = laneReturnsOf(records, [], [laneControlId(taskId, agentId)]);
  const found: AcceptedCommit =
    copy === undefined
      ? {}
      : await commitIn(
          { folder: copy, origin: laneOriginIn(records, taskId, copy) },
          boardFolderPath,
          latestLaneReturns[0],
        ).catch(() => ({}));
  // The agent may have committed since the page showed its work.
  const shown = lineOf(request.shownCommit);
  const isNewer = found.workspaceHead !== undefined && found.workspaceHead !== shown;
  const merge = found.merge && { ...found.merge, files: null };
  const seen = isNewer && COMMIT_ID.test(shown) ? { workspaceHead: shown, merge } : found;
  return (act) => acceptReturn(act, seen);
}

const COMMIT_ID = /^[\da-f]{40,64}$/;

async function commitIn(
  copy: Pick<CopyAtCommit, "folder" | "origin">,
  boardFolderPath: string,
  returned: LatestLaneReturn | undefined,
): Promise<AcceptedCommit> {
  const { folder } = copy;
  if ((await otherHolderOf(folder, boardFolderPath)) !== null) return {};
  const workspaceHead = required(await headCommit(folder));
  const work = { ...copy, commit: workspaceHead };
  const { beyond, preview } = await withCopyView(work, async (view) => ({
    beyond: await compareWithHead(view).then(
      (content) => content.beyond,
      () => null,
    ),
    preview: await previewMerge(view).catch(() => null),
  })).catch(() => ({ beyond: null, preview: null }));
  const seen = { workspaceHead, merge: withoutNames(preview ? noteOfMerge(preview) : undefined) };
  if (!beyond) return seen;
  const names = beyond.map(({ name }) => normalizeName(name));
  const isNew = beyond.every(({ code }) => code === "??");
  return {
    ...seen,
    workspaceClean: beyond.length === 0,
    ...(isNew && isOnlyReport(returned, folder, names) && { leavesReport: true }),
  };
}

/**
 * Accepts the returned work as it is and records that, because a packet's own text doesn't prove an
 * acceptance. If the work failed the gate, the operator's reason to accept it is recorded too.
 */
export async function acceptReturn(act: PacketAct, seen: AcceptedCommit = {}): Promise<ActOutcome> {
  const { name, taskId, request } = act;
  const lanes = await heldLanesFromEventPath(act.eventPath);
  const agentId = await namedAgent(act);
  const reassigned = lanes.formerAssignees.some((assignee) => assignee.taskId === taskId);
  if (agentId === undefined && reassigned) {
    throw refusal(
      act,
      `${taskId} has a recorded REASSIGN history; choose the exact currently assigned agent so a former-assignee return cannot be accepted quietly.`,
    );
  }
  assertLaneFree(name, lanes, taskId, agentId);

  // The append lock is held here, and `walkWithSecondLook` would wait for it forever.
  const gate = await consultGate(act, agentId, walkAnchoredEventChain);
  const earlier = await unnotedAccept(act, agentId, gate, seen);
  if (earlier) {
    const overrideRecorded = earlier.type === "accept_override";
    return { block: { at: textOrAbsent(earlier.at) }, echo: { overrideRecorded } };
  }
  const at = new Date();
  const block = { at: at.toISOString() };
  if (gate.green) {
    const { warning } = await act.append({
      id: newRecordId("accept", taskId, at),
      type: "accept",
      taskId,
      agent: agentId ?? null,
      verifyRecordId: gate.recordId ?? null,
      workspaceHead: gate.verifiedHead,
      workspaceClean: true,
      merge: withoutNames(gate.verifiedMerge),
      ...block,
    });
    return { block, echo: {}, warning };
  }
  const reason = lineOf(request.overrideReason);
  if (reason === "") {
    throw new RefusalError(
      "WORK_NOT_VERIFIED",
      `accept requires verified work: ${gate.reason}. To accept anyway, provide an explicit override reason — it will be recorded on the event chain.`,
      gate.reason,
    );
  }
  const { warning } = await act.append({
    id: newRecordId("accept-override", taskId, at),
    type: "accept_override",
    taskId,
    agent: agentId ?? null,
    reason: reason.slice(0, OVERRIDE_REASON_MAX),
    gateReason: gate.reason,
    ...seen,
    ...block,
  });
  return { block, echo: { overrideRecorded: true }, warning };
}

/**
 * An accept that is on the record, but whose packet couldn't be written. It counts only while the
 * gate answers as it did then: otherwise it was about other work.
 */
async function unnotedAccept(
  { eventPath, taskId, packet }: PacketAct,
  agentId: string | undefined,
  gate: AcceptGateVerdict,
  { workspaceHead }: AcceptedCommit,
): Promise<BoardEventRecord | undefined> {
  const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  const accepted = anchorValid ? acceptedTasksOf(chained).get(taskId) : undefined;
  const record = accepted && chained[accepted.chainPosition - 1];
  if (!record || (record.agent ?? undefined) !== agentId) return undefined;
  const isSameVerdict = gate.green
    ? record.type === "accept" && record.verifyRecordId === (gate.recordId ?? null)
    : record.type === "accept_override" &&
      record.gateReason === gate.reason &&
      (workspaceHead === undefined || record.workspaceHead === workspaceHead);
  const isNoted = parseSignalPayloads(packet).some(
    ({ payload }) =>
      payload.get("action")?.toLowerCase() === "accept" && payload.get("at") === record.at,
  );
  return isSameVerdict && !isNoted ? record : undefined;
}

/**
 * Sends the work back to its agent. The gate's verdict is recorded but doesn't matter for this
 * action.
 */
export async function requestChanges(act: PacketAct): Promise<ActOutcome> {
  const { name, taskId, request } = act;
  const asked = request.changeRequestReason;
  const reason = typeof asked === "string" ? asked.trim().slice(0, OPERATOR_TEXT_MAX) : "";
  if (reason === "") {
    throw new Error(
      `${name} requires a reason — it is recorded on the event chain and carried to the agent's next dispatch.`,
    );
  }
  const agentId = await namedAgent(act);
  const { formerAssignees } = await heldLanesFromEventPath(act.eventPath, walkWithSecondLook);
  const laneId = agentId && laneControlId(taskId, agentId);
  const former = formerAssignees.find(({ formerLaneId }) => formerLaneId === laneId);
  if (former) throw formerAssigneeRefusal(name, former);
  const gate = await consultGate(act, agentId, walkWithSecondLook);
  const dispatchId = await newestDispatchId(act, agentId);
  const at = new Date();
  const { warning } = await act.append({
    id: newRecordId("request-changes", taskId, at),
    type: "request_changes",
    taskId,
    agent: agentId ?? null,
    reason,
    gateReason: gate.green ? null : gate.reason,
    dispatchId,
    at: at.toISOString(),
  });
  return { echo: { changeRequestRecorded: true }, warning };
}

/** The lane's agent, when the request names one. */
async function namedAgent({ request, boardFolderPath }: PacketAct): Promise<string | undefined> {
  const agentId = lineOf(request.agentId);
  return agentId === "" ? undefined : await resolveStableAgentId(boardFolderPath, "", agentId);
}

function consultGate(
  { boardFolderPath, taskId, request }: PacketAct,
  agentId: string | undefined,
  walk: typeof walkWithSecondLook,
) {
  const claimed = request.workspacePath;
  const claimedWorkspace = typeof claimed === "string" ? claimed : undefined;
  return resolveChainAcceptGate(boardFolderPath, taskId, { claimedWorkspace, agentId, walk });
}

/** The dispatch whose work is sent back. Null when the record can't tell. */
async function newestDispatchId(
  { eventPath, taskId }: PacketAct,
  agentId: string | undefined,
): Promise<string | null> {
  const walk = await walkWithSecondLook(eventPath).catch(() => null);
  if (!walk?.anchorValid) return null;
  return textOrAbsent(newestDispatch(walk.chained, taskId, agentId)?.id) ?? null;
}
