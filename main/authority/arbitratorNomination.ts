import type { JsonObject } from "../../common/lib/json.js";
import { isHash } from "../hosted/workspaces/workspaceCall.js";
import { sha256 } from "../platform/sha256.js";
import { acceptanceSigningBytes } from "./signedAcceptance.js";
import { signingCanonicalJson } from "./signingCanonicalJson.js";

/**
 * What a signed acceptance enters into the comparison for its task, and the receipt that proves it.
 */
interface NominationPlan {
  taskId: string;
  contractKey: string;
  applicabilityHash: string;
  artifactKey: string;
  version: string;
  contentCommitment: string;
  sourceManifestHash: string;
  contextManifestHash: string;
  idempotencyKey: string;
}

const TASK_CONTRACT_KEY = "ostrand.task.v1";
const MAX_KEY_LENGTH = 255;
const MAX_VERSION_LENGTH = 64;

/** Undefined when the receipt lacks a value that is needed. Its signature was already checked. */
export function nominationPlanFor(receipt: JsonObject): NominationPlan | undefined {
  const {
    board_id: boardId,
    task_id: taskId,
    receipt_id: receiptId,
    verified_head: head,
  } = receipt;
  const { verify_chain_hash: verified, dispatch_chain_hash: dispatched } = receipt;
  if (typeof boardId !== "string" || boardId === "") return undefined;
  if (typeof taskId !== "string" || !/^TASK-\d{1,8}$/.test(taskId)) return undefined;
  if (typeof receiptId !== "string" || receiptId === "") return undefined;
  const artifactKey = `${taskId}@${boardId}`;
  if (receiptId.length > MAX_KEY_LENGTH || artifactKey.length > MAX_KEY_LENGTH) return undefined;
  if (!isHash(verified) || !isHash(dispatched)) return undefined;
  const isCommit = typeof head === "string" && /^[0-9a-f]{7,64}$/.test(head);
  return {
    taskId,
    contractKey: TASK_CONTRACT_KEY,
    applicabilityHash: taskApplicabilityHash(boardId, taskId),
    artifactKey,
    version: (isCommit ? head : receiptId).slice(0, MAX_VERSION_LENGTH),
    contentCommitment: sha256(acceptanceSigningBytes(receipt)),
    sourceManifestHash: verified,
    contextManifestHash: dispatched,
    idempotencyKey: receiptId,
  };
}

/** The same for every nomination of one task on one board. */
function taskApplicabilityHash(boardId: string, taskId: string): string {
  return sha256(signingCanonicalJson({ board_id: boardId, task_id: taskId }));
}
