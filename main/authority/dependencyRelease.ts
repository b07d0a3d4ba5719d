/**
 * Works out which tasks are released by the signed acceptances on a board's record. The result is
 * never stored.
 */

import type { DependencyRelease } from "../../common/authority/signedAcceptance.js";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { RecordType } from "../../common/board/recordTypes.js";
import { addTo } from "../../common/lib/groups.js";
import { isJsonObject, type JsonObject } from "../../common/lib/json.js";
import { rememberedWithWalk } from "../record/walkMemory.js";
import {
  ACCEPTANCE_TRUST_ANCHORS,
  acceptanceBoardId,
  verifySignedAcceptance,
} from "./signedAcceptance.js";

type Records = readonly BoardEventRecord[];

interface RecordIndex {
  /**
   * Zero-based index into the records. If a hash occurred twice, the later index would replace the
   * earlier one.
   */
  byHash: Map<string, number>;
  /** Oldest first. */
  byTask: Map<string, number[]>;
  /**
   * The problem with each acceptance that was already checked, by its position and the trusted
   * keys.
   */
  judged: Map<string, string | undefined>;
}

/**
 * The map of judged acceptances starts empty here and newestAcceptance fills it, so its entries
 * last exactly as long as the index that holds them.
 */
const indexOfRecords = rememberedWithWalk((records): RecordIndex => {
  const index: RecordIndex = { byHash: new Map(), byTask: new Map(), judged: new Map() };
  for (const [at, { chainHash, taskId }] of records.entries()) {
    index.byHash.set(chainHash, at);
    // A record without a task can still be found by its hash, as a signed chain head for instance.
    if (typeof taskId !== "string") continue;
    addTo(index.byTask, taskId, at);
  }
  return index;
});

// One acceptance

const SUPERSEDES_SIGNING: ReadonlySet<unknown> = new Set<RecordType>([
  "dispatch",
  "request_changes",
  "verify",
  "agent_signal",
]);

/** Why a receipt doesn't belong to the record at this index, which may not be written yet. */
export function acceptanceChainBindingProblem(
  receipt: JsonObject,
  records: Records,
  acceptanceIndex: number,
): string | undefined {
  // The first record stands for the whole board, since the board's id is derived from its hash.
  const [genesis] = records;
  if (!genesis) return "the board chain is empty";
  if (receipt.board_id !== acceptanceBoardId(genesis.chainHash)) {
    return "the receipt names a different board";
  }
  const { chain_position: position, task_id: taskId } = receipt;
  // Positions count from one, so position 5 means that records[4] was the newest record at
  // signing. An acceptance at index 5 then follows directly. Position 6 would be refused there,
  // because it would include the acceptance itself.
  const isBefore = typeof position === "number" && Number.isInteger(position) && position >= 1;
  if (!isBefore || position > acceptanceIndex) {
    return "the receipt chain position is not before its acceptance record";
  }
  if (records[position - 1]?.chainHash !== receipt.chain_head_hash) {
    return "the receipt chain head is not on this chain";
  }
  const { byHash, byTask } = indexOfRecords(records);
  // Finds a record that the signer could already see, at an index below the signed position. A
  // hash that isn't on the chain gets the index after the last record, where there is nothing. Id
  // and task must match too, so a receipt can't borrow another task's record.
  const signedRecord = (id: unknown, chainHash: unknown) => {
    const at = byHash.get(String(chainHash)) ?? records.length;
    const record = at < position ? records[at] : undefined;
    return record?.id === id && record?.taskId === taskId ? record : undefined;
  };
  const { dispatch_id, dispatch_chain_hash, verify_record_id, verify_chain_hash } = receipt;
  if (signedRecord(dispatch_id, dispatch_chain_hash)?.type !== "dispatch") {
    return "the receipt dispatch record is not on this chain";
  }
  if (!signedRecord(verify_record_id, verify_chain_hash)) {
    return "the receipt verify record is not on this chain";
  }
  // Looks at the task's records between signing and acceptance. With position 5 and an acceptance
  // at index 8, these are the indexes 5, 6 and 7. Records of other tasks don't matter.
  const isSuperseded = (byTask.get(String(taskId)) ?? []).some(
    (at) => at >= position && at < acceptanceIndex && SUPERSEDES_SIGNING.has(records[at]?.type),
  );
  return isSuperseded ? "the task was re-opened while the acceptance was being signed" : undefined;
}

/**
 * The signature is verified before any member of the receipt is compared. The texts begin with
 * "its", because blockerReason puts the task's id and a colon before them.
 */
function acceptanceRecordProblem(
  records: Records,
  record: BoardEventRecord,
  at: number,
  anchors: readonly string[],
): string | undefined {
  const { signed, publicKeyPem, taskId } = record;
  if (!isJsonObject(signed) || typeof publicKeyPem !== "string") {
    return "its acceptance record carries no signed receipt";
  }
  // The record contains its own key, which counts only if its fingerprint is trusted.
  const keys = [{ key_id: String(signed.key_id), public_key_pem: publicKeyPem }];
  const verified = verifySignedAcceptance(signed, keys, undefined, anchors);
  if (!verified.ok) return `its signed acceptance does not verify (${verified.reason})`;
  const receipt = isJsonObject(signed.receipt) ? signed.receipt : {};
  if (receipt.task_id !== taskId) return "its receipt names a different task";
  const unbound = acceptanceChainBindingProblem(receipt, records, at);
  return unbound && `its receipt does not match this board (${unbound})`;
}

// A task's acceptances

type TaskAcceptance =
  | { state: "accepted"; record: BoardEventRecord; position: number }
  | { state: "reopened" }
  /** The problem with the newest acceptance, if there is one. */
  | { state: "none"; problem: string | undefined };

/** The newest valid acceptance decides. A forged one after it has no effect. */
export function newestAcceptance(
  records: Records,
  taskId: string,
  anchors: readonly string[] = ACCEPTANCE_TRUST_ANCHORS,
): TaskAcceptance {
  const { byTask, judged } = indexOfRecords(records);
  let problem: string | undefined;
  let reopened = false;
  // Goes from the newest record to the oldest, so a dispatch or change request counts as a
  // re-opening only if it came after the acceptance that is found. The order dispatch, acceptance
  // gives "accepted", and acceptance, dispatch gives "reopened".
  for (const at of (byTask.get(taskId) ?? []).toReversed()) {
    const record = records[at];
    if (!record) continue;
    if (record.type === "dispatch" || record.type === "request_changes") reopened = true;
    if (record.type !== "operator_acceptance") continue;
    // The answer depends on the trusted keys as well as the record, so both are in the key.
    const key = `${anchors.join()} ${at}`;
    // An undefined problem means a valid acceptance, so only has() can tell it from one that
    // wasn't judged yet.
    if (!judged.has(key)) judged.set(key, acceptanceRecordProblem(records, record, at, anchors));
    const found = judged.get(key);
    if (found === undefined) {
      return reopened ? { state: "reopened" } : { state: "accepted", record, position: at + 1 };
    }
    // Keeps the first problem met, which belongs to the newest acceptance. The search goes on to
    // older ones.
    problem ??= found;
  }
  return { state: "none", problem };
}

export function reopenedText(taskId: string): string {
  return `${taskId} was re-opened after its signed acceptance`;
}

export function unsignedText(taskId: string): string {
  return `${taskId} has no signed acceptance yet`;
}

export function evaluateDependencyRelease(
  records: Records,
  taskId: string,
  dependsOn: readonly string[],
  anchors?: readonly string[],
): DependencyRelease {
  // " task-0007" and "TASK-0007" become one dependency, so a blocker isn't listed twice.
  const dependencies = new Set(dependsOn.map((id) => id.trim().toUpperCase()));
  dependencies.delete("");
  const blockers = [...dependencies].flatMap((dependency) => {
    const reason =
      dependency === taskId
        ? "a task cannot depend on itself"
        : blockerReason(dependency, newestAcceptance(records, dependency, anchors));
    return reason === undefined ? [] : [{ taskId: dependency, reason }];
  });
  // A task without dependencies has no blockers and is released.
  return { taskId, released: blockers.length === 0, blockers };
}

function blockerReason(taskId: string, acceptance: TaskAcceptance): string | undefined {
  if (acceptance.state === "accepted") return undefined;
  if (acceptance.state === "reopened") return reopenedText(taskId);
  return acceptance.problem ? `${taskId}: ${acceptance.problem}` : unsignedText(taskId);
}
