/**
 * Posts a message once and exactly as the operator approved it, and only if that can be recorded on
 * the board.
 */
import { randomUUID } from "node:crypto";
import type { SlackPrepared, SlackSent } from "../../../common/hosted/slack.js";
import { boundedFetch } from "../../../common/lib/boundedFetch.js";
import { membersOf, textOrAbsent } from "../../../common/lib/json.js";
import { appendExternalPost, type ExternalPostRequest } from "../../board/externalPosts.js";
import { sha256 } from "../../platform/sha256.js";
import { outsideAddress } from "../outsideServices.js";
import {
  findConnector,
  isConnectorId,
  SLACK_OFF_MESSAGE,
  type SlackPlace,
} from "./slackConnector.js";

/**
 * Both steps must be given the same `approvals` map, because an id issued into one map can't be
 * found in another.
 */
export interface SlackDependencies extends SlackPlace {
  /** Replaces Slack in a development build. */
  outsideBase: string | null;
  approvals: SlackApprovals;
}

/**
 * Counted after trimming and before escaping, so the payload may be longer: 3000 ampersands pass
 * and become 15,000 characters.
 */
const SLACK_TEXT_MAX = 3000;
const SLACK_SEND_TIMEOUT_MS = 15_000;
/**
 * The exact end counts as expired: an approval issued at 12:00:00 is refused from 12:05:00 on.
 */
const SLACK_APPROVAL_TTL_MS = 5 * 60_000;
const MAX_PENDING_APPROVALS = 20;
/**
 * Goes into the digest, so the same text and channel under another contract name would give
 * another digest.
 */
const SLACK_POST_CONTRACT = "ostrand.slack_post.v1";

// Approvals

interface Approval {
  connectorId: string;
  /**
   * Covers the channel and the exact payload. The text itself isn't kept, so the sender has to
   * pass it again to be hashed anew.
   */
  digest: string;
  expiresAt: number;
}

/** By id, oldest first. They are forgotten when the process ends. */
type SlackApprovals = Map<string, Approval>;

function issueApproval(approvals: SlackApprovals, connectorId: string, digest: string) {
  const now = Date.now();
  // A Map may lose entries while it is being walked. All approvals last equally long, so the
  // expired ones come first. If 20 live ones remain, the oldest goes, the size drops to 19 and the
  // others stay, which leaves room for the new one.
  for (const [id, { expiresAt }] of approvals) {
    if (expiresAt <= now || approvals.size >= MAX_PENDING_APPROVALS) approvals.delete(id);
  }
  const approvalId = randomUUID();
  const expiresAt = now + SLACK_APPROVAL_TTL_MS;
  approvals.set(approvalId, { connectorId, digest, expiresAt });
  return { approvalId, expiresAt: new Date(expiresAt).toISOString() };
}

/**
 * Checks the request, renders the message and issues an approval for its digest. Nothing is sent
 * or recorded on the board yet. The approval comes last, so a refused request can't push out an
 * older one.
 */
export async function prepareSlackMessage(
  dependencies: SlackDependencies,
  request: unknown,
): Promise<SlackPrepared> {
  const refuse = (message: string) => ({ ok: false, message }) as const;
  if (!dependencies.isEnabled) return refuse(SLACK_OFF_MESSAGE);
  const { connectorId, text } = membersOf(request);
  if (!isConnectorId(connectorId)) return refuse("Choose a connected Slack channel.");
  const connector = await findConnector(dependencies, connectorId);
  if (!connector) return refuse(NOT_CONNECTED);
  const message = renderSlackMessage(connectorId, text);
  if (typeof message === "string") return refuse(message);
  const { digest, preview } = message;
  const approval = issueApproval(dependencies.approvals, connectorId, digest);
  return { ok: true, ...approval, digest, preview, connectorLabel: connector.label };
}

const NOT_CONNECTED = "That Slack channel is no longer connected.";

/**
 * `preview` is the unescaped text for the operator, `payloadJson` is the exact body for Slack, and
 * `digest` ties that body to the channel.
 */
interface RenderedMessage {
  preview: string;
  payloadJson: string;
  digest: string;
}

/**
 * Every mention and link in Slack's syntax begins with `<`. Escaping it makes Slack show plain
 * text.
 */
function renderSlackMessage(connectorId: string, text: unknown): RenderedMessage | string {
  // A string result is a sentence that refuses the text, and an object is a usable message. Both
  // callers tell them apart by type.
  if (typeof text !== "string") return "The message must be text.";
  // Runs before hashing, so "Hi\r\n" and "Hi" have the same digest and other line ends don't void
  // an approval.
  const preview = text.replace(/\r\n?/g, "\n").trim();
  if (!preview) return "Write the message first.";
  if (preview.length > SLACK_TEXT_MAX) {
    return `Slack posts from Ostrand are limited to ${SLACK_TEXT_MAX} characters.`;
  }
  // The ampersand must be first. Otherwise "<" would become "&lt;" and then "&amp;lt;", and Slack
  // would show the entity instead of the sign.
  const escaped = preview.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  const payloadJson = JSON.stringify({ text: escaped, unfurl_links: false, unfurl_media: false });
  // The payload goes in as the string that is sent, so the digest also covers the unfurl flags and
  // the order of the keys.
  const signed = { contract: SLACK_POST_CONTRACT, connectorId, payload: payloadJson };
  return { preview, payloadJson, digest: sha256(JSON.stringify(signed)) };
}

// Sending

export async function sendApprovedSlackMessage(
  dependencies: SlackDependencies,
  request: unknown,
): Promise<SlackSent> {
  const refuse = (message: string) => ({ status: "refused", message }) as const;
  if (!dependencies.isEnabled) return refuse(SLACK_OFF_MESSAGE);
  const { approvalId, connectorId, digest, boardFolderPath, text, taskId } = membersOf(request);
  // Tests only the shape, 36 hex digits or hyphens as `randomUUID` makes them. Whether it was
  // issued is decided by the map.
  if (typeof approvalId !== "string" || !/^[0-9a-f-]{36}$/.test(approvalId)) {
    return refuse("This message has no approval. Preview it and approve the exact text.");
  }
  // Must be read before the deletion below. Nothing is awaited between the two, so of two sends at
  // the same moment only one gets the approval.
  const approval = dependencies.approvals.get(approvalId);
  // Each approval can be used only once, whatever happens next.
  dependencies.approvals.delete(approvalId);
  if (!approval) {
    return refuse("That approval was already used or never issued. Preview the message again.");
  }
  if (approval.expiresAt <= Date.now()) {
    return refuse("That approval expired. Preview the message again.");
  }
  if (connectorId !== approval.connectorId) {
    return refuse("The approval was for a different Slack channel.");
  }
  // Compares only the digest that the caller claims. The text is hashed further below, before
  // anything is recorded.
  if (digest !== approval.digest) {
    return refuse("The approval does not match the message you saw. Preview it again.");
  }
  if (typeof boardFolderPath !== "string" || !boardFolderPath.trim()) {
    return refuse("Open the board first: every Slack post is recorded on it.");
  }
  const isTask = typeof taskId === "string" && /^[A-Za-z0-9._-]{1,64}$/.test(taskId);
  // A missing task id is fine, but one that is present and unreadable stops the post instead of
  // being dropped silently.
  if (taskId !== undefined && !isTask) return refuse("The task id could not be read.");
  const message = renderSlackMessage(connectorId, text);
  if (typeof message === "string") return refuse(message);
  // `digest` equals the approved one by now, so a match proves that this payload is the approved
  // one. One changed letter is enough to fail.
  if (message.digest !== digest) {
    return refuse("The message changed after it was approved. Preview and approve the new text.");
  }
  // Looked up again, because the channel may have been disconnected between the preview and the
  // approval.
  const connector = await findConnector(dependencies, connectorId);
  if (!connector) return refuse(NOT_CONNECTED);

  // Shared by both entries on the board. The approval's id serves as the post's id, which links
  // the outcome to its approval.
  const post = {
    boardFolderPath,
    postId: approvalId,
    connectorId,
    connectorLabel: connector.label,
    payloadDigest: digest,
    taskId: textOrAbsent(taskId),
  };
  // Recorded before the request to Slack. If this fails, nothing has been sent and the refusal is
  // true.
  const approved = await appendExternalPost({ ...post, phase: "approved" });
  if (!approved.ok) {
    return refuse(`Not sent, because the approval could not be recorded: ${approved.reason}`);
  }
  // Here the entry exists, but the post is still held back. The approval is spent, so the operator
  // needs a new preview after the repair.
  if (approved.headBehind !== undefined) {
    return refuse(
      `Not sent. The approval is recorded, but the board's head record couldn't be updated (${approved.headBehind}), so the board needs Repair before anything else is recorded. Use Repair, then preview the message again.`,
    );
  }
  const address = outsideAddress(connector.webhookUrl, "slack", dependencies.outsideBase);
  const { outcome, detail } = await postToSlack(address, message.payloadJson);
  // Slack may already show the message, so a failure to record can't be a refusal any more. The
  // real outcome is returned with `outcomeRecorded` false.
  const recorded = await appendExternalPost({ ...post, phase: "outcome", outcome, detail });
  return { status: outcome, outcomeRecorded: recorded.ok, ...(detail && { detail }) };
}

type Posted = Required<Pick<ExternalPostRequest, "outcome">> & Pick<ExternalPostRequest, "detail">;

/** Keeps only Slack's short error codes. */
async function postToSlack(address: string, payloadJson: string): Promise<Posted> {
  const answer = await boundedFetch(
    address,
    {
      method: "POST",
      headers: { "Content-Type": "application/json; charset=utf-8" },
      body: payloadJson,
    },
    { timeoutMs: SLACK_SEND_TIMEOUT_MS, maxBytes: 64 * 1024 },
  );
  // No answer doesn't prove that nothing was posted, since a timeout may come after Slack took the
  // message. Hence "unreported" and not "rejected".
  if (!answer.answered) {
    const detail = answer.reason === "timed_out" ? "timeout" : "network_error";
    return { outcome: "unreported", detail };
  }
  const { status, ok, text } = answer;
  // Slack redirected the request, which isn't followed, so the post wasn't delivered.
  if (status >= 300 && status < 400) return { outcome: "unreported", detail: "network_error" };
  const body = text.slice(0, 200).trim();
  if (!ok) {
    // A body that is one lower-case code is kept as the detail. Anything else, such as an HTML
    // page with status 502, becomes "http_502".
    return { outcome: "rejected", detail: /^[a-z_]{1,60}$/.test(body) ? body : `http_${status}` };
  }
  // A successful status isn't enough. Without the plain word "ok" the answer may come from
  // something other than the webhook, so delivery stays unproven.
  return body === "ok"
    ? { outcome: "delivered" }
    : { outcome: "unreported", detail: "unexpected_response" };
}
