/*
 * Plays shared workspaces in memory, with members, invitations and a chain of messages. Each
 * hosted request is tried here first, with the caller taken from its token, and goes to the
 * earlier handler if nothing here answers it. Routes without a particular workspace are matched
 * first; the others need a role in the workspace named by the path. Inviting, redeeming and
 * admitting are separate steps, and an invited account becomes a member only with the last. All
 * accounts on one service share this state.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto";
import { isJsonObject, type JsonObject, membersOf, parseJson } from "../../../common/lib/json.js";
import type {
  AccountService,
  ReceivedRequest,
  ServiceAnswer,
} from "../../account/testing/accountService.js";

interface Workspace {
  id: string;
  name: string;
  /**
   * The tenant of the creator. It decides whether a caller finds the workspace among its own or
   * among the foreign memberships.
   */
  tenant: string;
  members: { subject_id: string; role: string }[];
  invitations: Invitation[];
  /**
   * Oldest first. The `chainHash` of the last one is the head that the next message must name.
   */
  events: JsonObject[];
}

/**
 * Starts open, becomes redeemed when somebody uses the token, and is removed once it is decided or
 * revoked.
 */
interface Invitation {
  invitation_id: string;
  role: string;
  status: "open" | "redeemed";
  token: string;
  expires_at: string;
  /**
   * The account that admission will add as a member, or null while the invitation is open.
   */
  redeemed_by: string | null;
}

interface TeamService {
  /** Every accepted message, by id. */
  messages: Map<string, { workspaceId: string; text: string }>;
  /** Accepts the next message but loses the answer. */
  losesNextAnswer: boolean;
}

/**
 * Takes the id and the rest from either family of paths: "/v1/corvane/team-board/w1/head" gives
 * "w1" and "head".
 */
const WORKSPACE_PATH = /^\/v1\/(?:arbitrator\/workspaces|corvane\/team-board)\/([^/]+)\/(.+)$/;
const NO_ACCESS: ServiceAnswer = { status: 403, body: { detail: "No access." } };

/** Shared workspaces of several accounts. The token identifies the account. */
export function playTeams(service: AccountService): TeamService {
  const workspaces = new Map<string, Workspace>();
  const state: TeamService = { messages: new Map(), losesNextAnswer: false };
  const others = service.hosted;

  service.hosted = (request) => {
    const { sub, tenant_id } = claimsOf(request);
    const caller = { subject: String(sub), tenant: String(tenant_id) };
    return answerTo(request, caller) ?? others(request);
  };

  function answerTo(
    { method, path, body }: ReceivedRequest,
    { subject, tenant }: { subject: string; tenant: string },
  ): ServiceAnswer | undefined {
    // Undefined for anyone who isn't a member, which is what the lists and the access check below
    // go by.
    const roleIn = ({ members }: Workspace) =>
      members.find(({ subject_id }) => subject_id === subject)?.role;
    const mine = [...workspaces.values()].filter((workspace) => roleIn(workspace) !== undefined);
    const listed = (workspace: Workspace) => ({
      workspace_id: workspace.id,
      name: workspace.name,
      role: roleIn(workspace) ?? "",
    });
    if (path === "/v1/arbitrator/workspaces" && method === "GET") {
      // Own workspaces are listed here and foreign ones under memberships, so each workspace of
      // the caller is in exactly one of the two lists.
      const own = mine.filter((workspace) => workspace.tenant === tenant);
      return ok({ workspaces: own.map(listed), next_offset: null });
    }
    if (path === "/v1/arbitrator/workspaces") {
      const id = String(body.workspace_id);
      const members = [{ subject_id: subject, role: "policy_owner" }];
      const made = { id, name: String(body.name), tenant, members, invitations: [], events: [] };
      // Creating is repeatable: an id that exists keeps its name and members, and the answer is
      // the same.
      if (!workspaces.has(id)) workspaces.set(id, made);
      return ok({ workspace_id: id });
    }
    if (path === "/v1/arbitrator/memberships") {
      const foreign = mine.filter((workspace) => workspace.tenant !== tenant);
      return ok({
        memberships: foreign.map((each) => ({ ...listed(each), tenant_id: each.tenant })),
      });
    }
    if (path === "/v1/arbitrator/invitations/redeem") {
      // All workspaces are searched, because the request carries a code but no workspace.
      const invitations = [...workspaces.values()].flatMap((workspace) => workspace.invitations);
      const invitation = invitations.find(({ token }) => token === body.token);
      // An unknown code and a used one look the same to the caller: redeeming a code twice gives
      // 404 the second time.
      if (invitation?.status !== "open") return { status: 404 };
      // Changes the stored invitation in place. The caller has no role yet and gets one only
      // through the decision.
      Object.assign(invitation, { status: "redeemed", redeemed_by: subject });
      return ok({});
    }
    const [, id = "", part = ""] = WORKSPACE_PATH.exec(path) ?? [];
    const workspace = workspaces.get(id);
    // An unknown workspace is left to the earlier handler, while a known one in which the caller
    // has no role gives 403.
    if (!workspace) return undefined;
    return roleIn(workspace) ? inWorkspace(workspace, subject, part, method, body) : NO_ACCESS;
  }

  function inWorkspace(
    workspace: Workspace,
    subject: string,
    part: string,
    method: string,
    body: JsonObject,
  ): ServiceAnswer {
    const { members, invitations, events } = workspace;
    const head = events.at(-1)?.chainHash ?? null;
    if (part === "members") return ok({ members });
    if (part === "activity") return ok({ events, next_before: null });
    if (part === "head") return ok({ chainHash: head });
    if (part === "messages") {
      const messageId = String(body.message_id);
      const text = String(body.text);
      // A known message id skips the head check and adds no event, so a client that lost the
      // answer can repeat the request with its old `expected_prev`.
      if (!state.messages.has(messageId)) {
        // The sender must know the latest event, or send null for an empty chain. If two clients
        // both name the same head, the first moves it and the second gets 409.
        if (body.expected_prev !== head) return { status: 409 };
        state.messages.set(messageId, { workspaceId: workspace.id, text });
        // Each hash includes the one before it, which fixes the order. The first message is hashed
        // with the word "null" in that place.
        events.push({
          type: "team_message",
          text,
          operator: subject,
          chainHash: createHash("sha256").update(`${head}${messageId}${text}`).digest("hex"),
          chainPosition: events.length + 1,
          recordedAt: new Date().toISOString(),
        });
      }
      // Read and then cleared, so exactly one answer is lost. The message is already stored by
      // now, which is the case that a retry has to handle.
      const breaksOff = state.losesNextAnswer;
      state.losesNextAnswer = false;
      return { ...ok({ messageId, text }), breaksOff };
    }
    if (part === "invitations" && method === "GET") {
      // Leaves the token out, so it is shown only in the answer that creates the invitation.
      return ok({ invitations: invitations.map(({ token: _, ...shown }) => shown) });
    }
    if (part === "invitations") {
      const token = `inv_${randomBytes(18).toString("base64url")}`;
      // One hour from now, whatever duration the request asks for.
      const expires_at = new Date(Date.now() + 3_600_000).toISOString();
      const [invitation_id, role] = [randomUUID(), String(body.role)];
      invitations.push({
        invitation_id,
        role,
        status: "open",
        token,
        expires_at,
        redeemed_by: null,
      });
      return ok({ token, expires_at });
    }
    // The rest of the path holds the id, with "/decision" after it when the invitation is decided,
    // so it is searched for inside the text.
    const at = invitations.findIndex(({ invitation_id }) => part.includes(invitation_id));
    // Deciding and revoking both remove the invitation. The test for -1 matters, since `splice(-1,
    // 1)` would take out the last one.
    const [invitation] = at < 0 ? [] : invitations.splice(at, 1);
    if (!invitation) return { status: 404 };
    if (body.decision === "admit" && invitation.redeemed_by !== null) {
      members.push({ subject_id: invitation.redeemed_by, role: invitation.role });
    }
    return ok({});
  }
  return state;
}

function ok(body: JsonObject): ServiceAnswer {
  return { status: 200, body };
}

function claimsOf({ headers }: ReceivedRequest): JsonObject {
  // The middle part of a JWT holds its claims in base64url. They serve here to tell the accounts
  // apart.
  const [, payload = ""] = String(headers["x-jwt-token"]).split(".");
  const claims = parseJson(Buffer.from(payload, "base64url").toString());
  return isJsonObject(claims) ? claims : membersOf(undefined);
}
