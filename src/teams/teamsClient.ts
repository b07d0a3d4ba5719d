/*
 * Keeps the signed-in account's workspaces, and the members and invitations of the selected one,
 * in a store that changes through requests over the bridge. The loading and changing actions go
 * through `run`, which refuses a second action while one is busy and turns a thrown error into the
 * `error` text. Their requests pass through `call`, which ties them to the session of the last
 * answer and empties the account's data on a 401. Reading the first page starts from that empty
 * state, and later pages are appended.
 */
import { createStore, type StoreApi } from "zustand/vanilla";
import type { TavrinBridge } from "../../common/bridge.js";
import type { TeamRequest } from "../../common/hosted/workspaces.js";
import type { JsonObject } from "../../common/lib/json.js";
import { plainErrorText } from "../lib/errorTexts.js";
import {
  type InvitationRow,
  parseForeignMemberships,
  parseInvitations,
  parseMembers,
  type WorkspaceMember,
  type WorkspaceSummary,
} from "./teamAnswers.js";
import {
  inviteCodeAcceptedText,
  nextPageOffset,
  underscoresToSpaces,
  validWorkspaces,
} from "./teamTexts.js";

export type InviteRole = NonNullable<TeamRequest["role"]>;

/** The operator's shared workspaces, and the details of the selected one. */
export interface Teams extends Shared {
  /**
   * True while `run` waits for an action. Another one started meanwhile returns false and sends
   * nothing.
   */
  busy: boolean;
  error: string | null;
  status: string | null;
  /** The text in the field for a new workspace. */
  newName: string;

  setNewName: (name: string) => void;
  hideCode: () => void;
  /** The actions below return whether they succeeded. */
  load: () => Promise<boolean>;
  loadMore: () => Promise<boolean>;
  select: (workspace: WorkspaceSummary) => Promise<boolean>;
  create: () => Promise<boolean>;
  invite: (role: InviteRole) => Promise<boolean>;
  decide: (invitation: InvitationRow, decision: Decision) => Promise<boolean>;
  redeem: (code: string) => Promise<boolean>;
  /** Sends a request to the team service. Throws an error if it is refused. */
  call: (request: TeamRequest) => Promise<JsonObject>;
}

type Decision = "admit" | "decline" | "revoke";

/** The data of the signed-in account. It is cleared when the account changes. */
interface Shared {
  /** Identifies the session of the last answer. Null until there is one. */
  sessionGeneration: number | null;
  workspaces: readonly WorkspaceSummary[];
  nextOffset: number | null;
  selected: WorkspaceSummary | null;
  members: readonly WorkspaceMember[];
  invitations: readonly InvitationRow[];
  /** The invitation code just created. It is shown once and not stored. */
  shownCode: { token: string; expiresAt: string | null } | null;
}

const NOTHING: Shared = {
  sessionGeneration: null,
  workspaces: [],
  nextOffset: null,
  selected: null,
  members: [],
  invitations: [],
  shownCode: null,
};

export function createTeams(bridge: Pick<TavrinBridge, "teamRequest">): StoreApi<Teams> {
  /**
   * A workspace whose creation wasn't confirmed. Trying again uses the same id, so that there is
   * never a second one.
   */
  let pendingCreate: { id: string; name: string } | undefined;

  const store = createStore<Teams>()((set, get) => ({
    ...NOTHING,
    busy: false,
    error: null,
    status: null,
    newName: "",
    call,

    load: () => run("Workspaces could not be read.", () => readWorkspaces(0)),
    async loadMore() {
      const { nextOffset } = get();
      // Without a next page this returns false and leaves `error` and `status` as they are, since
      // `run` isn't reached.
      if (nextOffset === null) return false;
      return await run("Workspaces could not be read.", () => readWorkspaces(nextOffset));
    },
    select: (workspace) => run("Membership could not be read.", () => readWorkspace(workspace)),
    setNewName: (newName) => set({ newName }),

    async create() {
      const name = get().newName.trim();
      if (name === "") return false;
      return await run("Workspace creation was not confirmed.", async () => {
        // The id is chosen before the request and kept if the request throws. Trying again with
        // the same trimmed name sends the same id, while a different name gets a new one.
        if (pendingCreate?.name !== name) pendingCreate = { id: crypto.randomUUID(), name };
        await call({ action: "create", workspaceId: pendingCreate.id, name });
        // Cleared before the list is read, so that a failed read doesn't leave a confirmed
        // creation pending.
        pendingCreate = undefined;
        set({ newName: "" });
        await readWorkspaces(0);
      });
    },

    invite: (role) =>
      withSelected("The invitation was not confirmed.", async (workspace) => {
        // Removes the previous code first. If this request fails, the old code can't be taken for
        // the new one.
        set({ shownCode: null });
        const { token, expires_at } = await callFor(workspace, { action: "invite", role });
        if (typeof token !== "string") {
          throw new Error(
            "The invitation was not confirmed. Refresh the invitations before trying again.",
          );
        }
        const expiresAt = typeof expires_at === "string" ? expires_at : null;
        // The code appears before the invitations are read again, so it doesn't have to wait for
        // that second request.
        set({ shownCode: { token, expiresAt } });
        set({ invitations: await invitationsOf(workspace) });
      }),
    hideCode: () => set({ shownCode: null }),

    decide: ({ invitation_id: invitationId, redeemed_by, role }, decision) =>
      withSelected("The decision was not confirmed.", async (workspace) => {
        await callFor(
          workspace,
          decision === "revoke"
            ? { action: "revokeInvitation", invitationId }
            : { action: "decide", invitationId, decision },
        );
        // This replaces the rows and also hides a shown code. If the members can't be read, the
        // action counts as failed and the status below isn't set.
        await readWorkspace(workspace);
        // Uses the row as it was before the decision. With no `redeemed_by` and the role
        // `crown_reviewer`, admitting says "The account is now a crown reviewer."
        const account = redeemed_by ?? "The account";
        const said: Record<Decision, string> = {
          admit: `${account} is now a ${underscoresToSpaces(role)}.`,
          decline: "Declined. No access was granted.",
          revoke: "Invitation revoked. The code no longer works.",
        };
        set({ status: said[decision] });
      }),

    async redeem(code) {
      const token = code.trim();
      if (token === "") return false;
      return await run("The invitation code was not confirmed.", async () => {
        // The list isn't read again here, because an accepted code gives no access until the owner
        // admits the account.
        await call({ action: "redeem", token });
        set({ status: inviteCodeAcceptedText });
      });
    },
  }));

  async function call(request: TeamRequest): Promise<JsonObject> {
    // The first request has no generation to send, so the field is left out. Later ones name the
    // session whose data the store holds.
    const { sessionGeneration } = store.getState();
    const answer = await bridge.teamRequest({
      ...request,
      ...(sessionGeneration !== null && { expectedSessionGeneration: sessionGeneration }),
    });
    if (!answer.ok) {
      // The session has ended, and the next account must not see this one's data.
      if (answer.status === 401) {
        pendingCreate = undefined;
        // This merges into the store, so `busy` stays true until `run` ends, and the error thrown
        // below still reaches the operator.
        store.setState(NOTHING);
      }
      throw new Error(answer.message);
    }
    store.setState({ sessionGeneration: answer.sessionGeneration });
    return answer.data;
  }

  const callFor = ({ workspace_id, tenant_id }: WorkspaceSummary, request: TeamRequest) =>
    call({
      ...request,
      workspaceId: workspace_id,
      ...(tenant_id !== undefined && { workspaceTenant: tenant_id }),
    });

  /** Runs one action at a time. Returns whether it succeeded. */
  async function run(unsaid: string, act: () => Promise<void>): Promise<boolean> {
    // Nothing is awaited between this check and setting `busy`, so two calls in quick succession
    // can't both pass.
    if (store.getState().busy) return false;
    store.setState({ busy: true, error: null, status: null });
    try {
      await act();
      return true;
    } catch (error) {
      // `unsaid` is used only if the error has no text of its own.
      store.setState({ error: plainErrorText(error) || unsaid });
      return false;
    } finally {
      store.setState({ busy: false });
    }
  }

  async function withSelected(
    unsaid: string,
    act: (workspace: WorkspaceSummary) => Promise<void>,
  ): Promise<boolean> {
    // The workspace is taken once, so every request of the action concerns the same one. With none
    // selected the result is false, without an error text.
    const { selected } = store.getState();
    return selected !== null && (await run(unsaid, () => act(selected)));
  }

  async function readWorkspaces(offset: number): Promise<void> {
    // This also forgets the session generation and the selection, so a reload is accepted for
    // whichever session is now current. The list request below then brings the new generation.
    if (offset === 0) store.setState(NOTHING);
    const data = await call({ action: "list", offset });
    // `validWorkspaces` turns a missing list into an empty one. Without this check, a malformed
    // answer would look like an account that has no workspaces.
    if (!Array.isArray(data.workspaces)) throw new Error("The workspace list could not be read.");
    const own = validWorkspaces(data);
    // Memberships are asked for with the first page only. Later pages are appended, so asking
    // again would list them twice.
    const foreign = offset === 0 ? await membershipsBeside(own) : [];
    // A creation that seemed to fail did arrive if its id is in the list. It is then no longer
    // pending, and its name leaves the field.
    if (pendingCreate && own.some(({ workspace_id }) => workspace_id === pendingCreate?.id)) {
      pendingCreate = undefined;
      store.setState({ newName: "" });
    }
    store.setState(({ workspaces }) => ({
      workspaces: [...workspaces, ...own, ...foreign],
      nextOffset: nextPageOffset(data, offset),
    }));
  }

  /** A service that doesn't support memberships can still list the account's own workspaces. */
  function membershipsBeside(own: readonly WorkspaceSummary[]): Promise<WorkspaceSummary[]> {
    // The second handler covers only a failed request. An error thrown while parsing the answer
    // still reaches `run`.
    return call({ action: "memberships" }).then(
      (data) => parseForeignMemberships(data, own),
      () => [],
    );
  }

  async function readWorkspace(workspace: WorkspaceSummary): Promise<void> {
    // The old details go before the first request, so that one workspace's members never appear
    // under another. If that request fails, the new workspace stays selected with empty lists.
    store.setState({ selected: workspace, members: [], invitations: [], shownCode: null });
    store.setState({ members: parseMembers(await callFor(workspace, { action: "members" })) });
    store.setState({ invitations: await invitationsOf(workspace) });
  }

  async function invitationsOf(workspace: WorkspaceSummary): Promise<InvitationRow[]> {
    // For other roles the list is empty without a request. A failed request gives an empty list
    // too, so the members can still be shown.
    if (workspace.role !== "policy_owner") return [];
    return await callFor(workspace, { action: "invitations" }).then(parseInvitations, () => []);
  }
  return store;
}
