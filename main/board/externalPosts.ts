import { randomBytes } from "node:crypto";
import path from "node:path";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { singleLine } from "../../common/lib/signalText.js";
import { compactTimestamp } from "../platform/times.js";
import { assertBoardPathSafe } from "../record/boardPathSafety.js";
import { withLandedWarning } from "../record/durableWrites.js";
import { walkAnchoredEventChain } from "../record/headRecords.js";
import { canonicalTaskId, isCanonicalTaskId } from "./lanes/fields.js";
import { type Append, underAppendLock } from "./lanes/systemRecords.js";

/**
 * Records messages that the operator posts to an outside channel. Each gets two records: one when
 * the approval of its exact text is used, before anything is sent, and one with the result. The
 * records hold hashes and labels, never the text or the address.
 */

const OUTCOMES = ["delivered", "rejected", "unreported"] as const;

export interface ExternalPostRequest {
  boardFolderPath: string;
  /** The UUID of the approval. */
  postId: string;
  connectorId: string;
  connectorLabel: string;
  /** SHA-256 of the connection and the payload as it is sent. */
  payloadDigest: string;
  phase: "approved" | "outcome";
  /** Present only in the phase of the same name. */
  outcome?: (typeof OUTCOMES)[number];
  /** A short code, such as the service's own. */
  detail?: string;
  taskId?: string;
}

type ExternalPostResult =
  | {
      ok: true;
      recordId: string;
      chainHash?: string;
      /** This phase of the post was already on the record, so nothing was written. */
      alreadyRecorded: boolean;
      /** The record was written, but the board needs a repair before the next one. */
      headBehind?: string;
      warning?: string;
    }
  | { ok: false; reason: string };

/** Never rejects. */
export async function appendExternalPost(
  request: ExternalPostRequest,
): Promise<ExternalPostResult> {
  try {
    const post = checkedPost(request);
    return await underAppendLock(request.boardFolderPath, (eventPath, append) =>
      recordPost(post, eventPath, append),
    );
  } catch (error) {
    const reason = errorMessageOf(error);
    return {
      ok: false,
      reason:
        error instanceof PostRefusal ? reason : `external_post could not be written: ${reason}`,
    };
  }
}

class PostRefusal extends Error {
  constructor(reason: string) {
    super(`external_post refused: ${reason}`);
  }
}

type CheckedPost = Omit<ExternalPostRequest, "boardFolderPath">;

function checkedPost(request: ExternalPostRequest): CheckedPost {
  const { boardFolderPath, payloadDigest, phase, outcome, detail } = request;
  if (typeof boardFolderPath !== "string" || !path.isAbsolute(boardFolderPath)) {
    throw new PostRefusal("the board path is not absolute.");
  }
  try {
    assertBoardPathSafe(boardFolderPath);
  } catch (error) {
    throw new PostRefusal(errorMessageOf(error));
  }
  const postId = singleLine(request.postId ?? "");
  const connectorId = singleLine(request.connectorId ?? "");
  const connectorLabel = singleLine(request.connectorLabel ?? "").slice(0, 60);
  if (/\p{Cs}/u.test(connectorLabel)) {
    throw new PostRefusal("the Slack connection name has a broken character.");
  }
  if (!/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(postId)) {
    throw new PostRefusal("invalid post id.");
  }
  if (!/^slk_[0-9a-f]{16}$/.test(connectorId) || connectorLabel === "") {
    throw new PostRefusal("the Slack connection is not named.");
  }
  if (!/^[0-9a-f]{64}$/.test(payloadDigest)) {
    throw new PostRefusal("the payload digest is required.");
  }
  if (phase !== "approved" && phase !== "outcome") {
    throw new PostRefusal(`unknown phase ${phase}.`);
  }
  const known = OUTCOMES.some((one) => one === outcome);
  if (phase === "outcome" ? !known : outcome !== undefined) {
    throw new PostRefusal("only an outcome record carries an outcome.");
  }
  const taskId = request.taskId === undefined ? undefined : canonicalTaskId(request.taskId);
  if (taskId !== undefined && !isCanonicalTaskId(taskId)) {
    throw new PostRefusal(`invalid taskId ${request.taskId}.`);
  }
  const keepsDetail = phase === "outcome" && /^[a-z0-9_]{1,60}$/.test(detail ?? "");
  return {
    postId,
    connectorId,
    connectorLabel,
    payloadDigest,
    phase,
    outcome,
    detail: keepsDetail ? detail : undefined,
    taskId,
  };
}

async function recordPost(
  post: CheckedPost,
  eventPath: string,
  append: Append,
): Promise<ExternalPostResult> {
  const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  if (!anchorValid) {
    throw new PostRefusal(
      "the event chain does not verify; a post must not be recorded on an untrusted history.",
    );
  }
  const ofPhase = (phase: string) => (record: BoardEventRecord) =>
    record.type === "external_post" && record.postId === post.postId && record.phase === phase;
  const earlier = chained.filter(ofPhase(post.phase)).find(({ id }) => typeof id === "string");
  if (typeof earlier?.id === "string") {
    const { id: recordId, chainHash } = earlier;
    return { ok: true, recordId, chainHash, alreadyRecorded: true };
  }
  const approved = chained
    .filter(ofPhase("approved"))
    .some(({ payloadDigest }) => payloadDigest === post.payloadDigest);
  if (post.phase === "outcome" && !approved) {
    throw new PostRefusal("an outcome needs the recorded approval for the same message.");
  }

  const record = externalPostRecord(post, new Date());
  const { chainHash, headBehind, warning } = await append(record);
  return withLandedWarning(
    {
      ok: true,
      recordId: record.id,
      chainHash,
      alreadyRecorded: false,
      ...(headBehind !== undefined && { headBehind }),
    },
    warning,
  );
}

/** Members stand in the order in which they are written; absent ones are left out. */
function externalPostRecord(post: CheckedPost, at: Date) {
  return {
    id: `external-post-${compactTimestamp(at)}-${randomBytes(3).toString("hex")}`,
    type: "external_post" as const,
    channel: "slack",
    phase: post.phase,
    postId: post.postId,
    connectorId: post.connectorId,
    connectorLabel: post.connectorLabel,
    payloadDigest: post.payloadDigest,
    taskId: post.taskId,
    outcome: post.outcome,
    detail: post.detail,
    actor: "operator",
    at: at.toISOString(),
  };
}
