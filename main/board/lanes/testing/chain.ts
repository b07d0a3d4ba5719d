/*
 * Makes records in memory for tests of the lanes: linked chains, and the dispatches, pins and
 * assignments that tests put into them or derive records from. Dispatches and assignments of one
 * task agree on the packet, because both take its path from packetOf. The paths are only text
 * here, and no file is opened.
 */
import type { BoardEventRecord } from "../../../../common/board/boardRecord.js";
import { laneControlId } from "../../../../common/board/lanes.js";
import type { JsonObject } from "../../../../common/lib/json.js";
import type { DispatchPin } from "../../../copies/dispatchPin.js";
import { computeChainHash } from "../../../record/eventChain.js";
import { type DispatchRecord, dispatchRecord } from "../dispatchRecord.js";

/** Validated records, as if they had been read from a log. */
export function chainOf(...records: object[]): BoardEventRecord[] {
  const chained: BoardEventRecord[] = [];
  for (const record of records) {
    // The trip through JSON copies the record and drops undefined members, as writing it to a log
    // line would, so the hash is computed over what a reader would see.
    const members: JsonObject = JSON.parse(JSON.stringify(record));
    // The first record has no predecessor and gets null. Each later one takes the hash of the
    // record before it, so the order of the arguments matters.
    const chainPrev = chained.at(-1)?.chainHash ?? null;
    const linked = { ...members, chainPrev, chainPosition: chained.length + 1 };
    chained.push({ ...linked, chainHash: computeChainHash(linked, chainPrev) });
  }
  return chained;
}

export const packetOf = (taskId: string) => `/board/queue/${taskId}-work.md`;

/** The record of a dispatch, as the console writes it. */
export function dispatchOf(
  taskId: string,
  agentId: string,
  changes: Partial<DispatchRecord> = {},
): DispatchRecord {
  // Settled first, because inboxPath contains it. The default depends only on task and agent, so
  // two dispatches of the same pair need ids of their own.
  const id = changes.id ?? `20260302T090503000-${taskId}-${agentId}`;
  return dispatchRecord({
    id,
    taskId,
    title: "Mend the check",
    state: "IN_PROGRESS",
    agentId,
    agent: agentId,
    mode: "execute",
    inboxPath: `/board/inbox/${agentId}/${id}-execute.md`,
    handoffPath: `/board/handoffs/FOR-${agentId.toUpperCase()}-NOW.md`,
    packetPath: packetOf(taskId),
    reviewPolicy: "none",
    at: "2026-03-02T09:05:03.000Z",
    ...changes,
  });
}

/** The pin of a dispatch whose copy lies in this folder. */
export function pinOf(sandboxWorkspace: string): DispatchPin {
  const absent = { present: false, sha256: null };
  return {
    sandboxWorkspace,
    sandboxBranch: "cv/codex/TASK-0007",
    sandboxHeadCommit: null,
    verifyConfig: absent,
    policyConfig: absent,
    pinnedAt: "2026-03-02T09:05:03.000Z",
    checkInputs: { version: 1, inputs: [] },
  };
}

/** The assignment that a record began. */
export function assignmentOf(taskId: string, agent: string, assignmentId: string) {
  // The position is fixed at 1, which fits a chain whose first record is the dispatch with this
  // assignmentId.
  return {
    taskId,
    agent,
    laneId: laneControlId(taskId, agent),
    packetPath: packetOf(taskId),
    assignmentId,
    assignedAt: "2026-03-02T09:05:03.000Z",
    chainPosition: 1,
  };
}
