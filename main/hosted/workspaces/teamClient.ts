/*
 * Turns an untyped request about shared workspaces, their members, invitations and conversation
 * into one call to the workspace service. Rules that concern the action, the workspace and its
 * owner come first, and then a table of builders checks the fields of the action. The result is a
 * route or a sentence about what is wrong. The sending function replaces such a sentence with a
 * general one, so the exact reason is seen only by direct callers of the route function. Without
 * an account session nothing is sent.
 */
import {
  TEAM_ACTIONS,
  type TeamAction,
  type WorkspaceCallResult,
} from "../../../common/hosted/workspaces.js";
import { isJsonObject, type JsonObject } from "../../../common/lib/json.js";
import { INVITATION_PREFIX } from "../../../common/product.js";
import type { Account } from "../../account/accountState.js";
import {
  callWorkspaceService,
  isHash,
  isUuid,
  isWholeNumber,
  isWorkspacePathId,
  type RequestRoute,
  refusal,
  sessionGenerationOf,
  tenantHeader,
} from "./workspaceCall.js";

/**
 * Used for a lost connection and also for a request that was stopped here before sending.
 */
const UNCONFIRMED =
  "The workspace request could not be confirmed. Check the connection and refresh before retrying.";
const NOT_COMPLETED =
  "The workspace request was not completed. Refresh to check its state before retrying.";

/** Sends one request about shared workspaces. Invitation codes are treated like tokens. */
export async function requestTeam(
  account: Account,
  request: unknown,
): Promise<WorkspaceCallResult> {
  const route = teamRequestRoute(request);
  const generation = isJsonObject(request) ? sessionGenerationOf(request) : null;
  if (typeof route === "string" || generation === null) return refusal(0, UNCONFIRMED);
  // Redeeming needs sentences of its own: a 409 there means that the account is already a member,
  // while elsewhere the workspace changed.
  const isRedeem = isJsonObject(request) && request.action === "redeem";
  return callWorkspaceService(account, route, generation, {
    signedOut:
      "Sign in, then reload your workspaces. The account session is unavailable or changed.",
    unconfirmed: UNCONFIRMED,
    // The most specific sentence wins. While redeeming, 404 has its own, 503 falls to the common
    // table, and 500 gets the general one.
    refused: (status) => (isRedeem && REFUSED_REDEEM[status]) || REFUSED[status] || NOT_COMPLETED,
  });
}

const REFUSED: Readonly<Record<number, string>> = {
  409: "The workspace changed. Refresh before trying again.",
  403: "You do not have access to this workspace.",
  503: "Shared workspaces are not enabled on this server yet.",
};

const REFUSED_REDEEM: Readonly<Record<number, string>> = {
  // A server without this route gives the same status, so it says nothing about the code.
  404: "Joining with an invitation code is not available on this server yet. Nothing was joined.",
  409: "This account is already a member of that workspace.",
  403: "A workspace owner has to add this account back directly.",
};

/** Converts the fields to a request, or returns a sentence that says what is wrong with them. */
export function teamRequestRoute(request: unknown): RequestRoute | string {
  if (!isJsonObject(request)) return "Invalid workspace request.";
  // Returns the constant from the list, so only known actions reach the table of builders.
  const action = TEAM_ACTIONS.find((known) => known === request.action);
  if (!action) return "Unknown workspace action.";
  // These two actions concern no particular workspace.
  if (action === "memberships" || action === "redeem") return ROUTES[action](request, "");
  const { workspaceId, workspaceTenant } = request;
  // A tenant is given for a workspace that another account owns. Anything but undefined counts, so
  // a null has to pass the UUID test below and is refused.
  const isForeign = workspaceTenant !== undefined;
  // A list needs no id, and its builder ignores the one passed on. Creating does need it, because
  // the request chooses the new workspace's id.
  if (action !== "list" && !isWorkspacePathId(workspaceId)) return "Choose a workspace.";
  if (isForeign && !isUuid(workspaceTenant)) return "Choose a workspace.";
  if (isForeign && action === "create") {
    return "A new workspace is always created in your own account.";
  }
  // Members and invitations do work for a foreign workspace; just the conversation is held back.
  if (isForeign && CONVERSATION.includes(action)) {
    return "Conversation is not available yet for a workspace owned by another account.";
  }
  const route = ROUTES[action](request, String(workspaceId));
  // A list concerns no single workspace, so a tenant that comes with it is checked but not sent.
  if (typeof route === "string" || !isForeign || action === "list") return route;
  return { ...route, headers: tenantHeader(workspaceTenant) };
}

/**
 * The actions whose paths come from `boardPath`.
 */
const CONVERSATION: readonly TeamAction[] = ["activity", "events", "head", "message"];

const WORKSPACES = "/v1/arbitrator/workspaces";
const boardPath = (id: string, part: string) => `/v1/corvane/team-board/${id}/${part}`;
const read = (path: string): RequestRoute => ({ method: "GET", path });
const post = (path: string, body: JsonObject): RequestRoute => ({ method: "POST", path, body });

/** `id` is the validated id of the workspace. */
const ROUTES: Record<TeamAction, (request: JsonObject, id: string) => RequestRoute | string> = {
  memberships: () => read("/v1/arbitrator/memberships"),
  redeem({ token }) {
    // Blanks around a pasted code are dropped. Anything but text becomes empty and fails the
    // pattern.
    const code = typeof token === "string" ? token.trim() : "";
    if (!INVITATION_CODE.test(code)) return "Paste the whole invitation code.";
    // The code is also named under `secrets`, so the shared caller knows which part of the body is
    // confidential.
    return { ...post("/v1/arbitrator/invitations/redeem", { token: code }), secrets: [code] };
  },
  list: ({ offset = 0 }) =>
    isWholeNumber(offset, 0) ? read(`${WORKSPACES}?offset=${offset}`) : "Invalid page.",
  // The id comes from the request, so a repeated creation names the same workspace again.
  create: ({ name }, id) =>
    isTextUpTo(name, 120)
      ? post(WORKSPACES, { workspace_id: id, name: name.trim() })
      : "Use a workspace name between 1 and 120 characters.",
  members: (_request, id) => read(`${WORKSPACES}/${id}/members`),
  invite({ role, ttlHours }, id) {
    if (role !== "contributor" && role !== "crown_reviewer") {
      return "Invite as a contributor or a crown reviewer.";
    }
    // 168 hours are the 7 days in the sentence. Without a value the field stays undefined and no
    // duration is chosen here.
    if (ttlHours !== undefined && !isWholeNumber(ttlHours, 1, 168)) {
      return "An invitation lasts between 1 hour and 7 days.";
    }
    return post(`${WORKSPACES}/${id}/invitations`, { role, ttl_hours: ttlHours });
  },
  invitations: (_request, id) => read(`${WORKSPACES}/${id}/invitations`),
  // The id is checked before it becomes part of the path, here and in `decide`.
  revokeInvitation: ({ invitationId }, id) =>
    isUuid(invitationId)
      ? { method: "DELETE", path: `${WORKSPACES}/${id}/invitations/${invitationId}` }
      : "Choose an invitation.",
  decide({ invitationId, decision }, id) {
    if (!isUuid(invitationId)) return "Choose an invitation.";
    if (decision !== "admit" && decision !== "decline") return "Admit or decline the invitation.";
    return post(`${WORKSPACES}/${id}/invitations/${invitationId}/decision`, { decision });
  },
  activity({ before }, id) {
    if (before === undefined) return read(boardPath(id, "activity"));
    return isWholeNumber(before, 1)
      ? read(`${boardPath(id, "activity")}?before=${before}`)
      : "Invalid activity page.";
  },
  events: (_request, id) => read(boardPath(id, "events")),
  head: (_request, id) => read(boardPath(id, "head")),
  message({ text, expectedPrev, messageId }, id) {
    if (!isTextUpTo(text, 4000)) return "Use a message between 1 and 4,000 characters.";
    // Null is valid and says that the sender saw an empty chain. Undefined is refused, so a
    // forgotten head isn't mistaken for an empty one.
    if (expectedPrev !== null && !isHash(expectedPrev)) {
      return "Refresh the workspace before sending.";
    }
    // The sender chooses the id, so a message that is repeated after a lost answer can be
    // recognized as the same one.
    if (!isUuid(messageId)) return "A message id is required.";
    return post(boardPath(id, "messages"), {
      expected_prev: expectedPrev,
      message_id: messageId,
      text: text.trim(),
    });
  },
};

/**
 * Without a product prefix, any three lower-case letters and an underscore will do. "inv_" with
 * the 24 characters that 18 random bytes give in base64url fits that form. A prefix is inserted
 * unescaped, so special characters in it would act as part of the pattern.
 */
const INVITATION_CODE = new RegExp(`^${INVITATION_PREFIX ?? "[a-z]{3}_"}[A-Za-z0-9_-]{20,124}$`);

/** Blanks at both ends count towards the limit. */
function isTextUpTo(value: unknown, maxLength: number): value is string {
  // The length is taken before trimming: a name of 120 letters and one blank has 121 characters
  // and is refused, although the trimmed name would fit.
  return typeof value === "string" && value.trim() !== "" && value.length <= maxLength;
}
