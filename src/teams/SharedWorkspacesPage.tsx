/*
 * Lays out the page around one store from `createTeams`, whose current state goes to the panels as
 * `teams`. One column has the workspace list, the members and the forms to join or create; the
 * other depends on the selected workspace. There a `policy_owner` gets the invite panel, and a
 * workspace with a `tenant_id` gets a note in place of the conversation.
 */
import { RefreshCw } from "lucide-react";
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { PageLink } from "../components/ui/PageLink.js";
import { Split } from "../components/ui/Split.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useFirstRead } from "../lib/pageSurface.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { InvitePeople } from "./InvitePeople.js";
import { TeamConversation } from "./TeamConversation.js";
import { createTeams } from "./teamsClient.js";
import { underscoresToSpaces } from "./teamTexts.js";
import { useNominations } from "./useNominations.js";
import { CreateWorkspace, JoinWorkspace, Workspaces } from "./Workspaces.js";
import "./teamsPage.css";

/** The workspaces that the operator shares with other accounts. */
export function SharedWorkspacesPage() {
  // The store can't be built without a bridge, so this is checked before `TeamsPage` mounts, and
  // the hooks there can rely on one.
  const bridge = getTavrinBridge();
  return bridge ? (
    <TeamsPage bridge={bridge} />
  ) : (
    <p>Open the updated desktop app to use shared workspaces.</p>
  );
}

/**
 * The conversation's key joins the session generation and the workspace id, such as `3 w1`. Its
 * store fixes both when it is created, so a change to `4 w1` or `3 w2` has to unmount it and start
 * another.
 */
function TeamsPage({ bridge }: { bridge: TavrinBridge }) {
  // The initializer keeps one store for as long as the page is mounted. A plain call in the body
  // would make a new store on each render and lose the selection.
  const [store] = useState(() => createTeams(bridge));
  const teams = useStore(store);
  const { selected, members, busy, error, status, sessionGeneration } = teams;
  // `load` runs on mount, and again from the refresh button. `void` keeps its result from being
  // returned, since React would take a returned value for the effect's cleanup.
  useEffect(() => void store.getState().load(), [store]);
  useNominations(selected);
  // A refresh that starts with a known session generation is busy too, but doesn't count as the
  // first read.
  useFirstRead(busy && sessionGeneration === null);
  return (
    <Page className="teams">
      <PageHeader
        {...pageTitleFor("/teams")}
        actions={
          <Button
            kind="quiet"
            icon={RefreshCw}
            disabled={busy}
            onClick={() => void store.getState().load()}
          >
            Refresh workspaces
          </Button>
        }
      />
      {error && (
        <Banner tone="alarm" role="alert">
          <p>
            {error} <PageLink to="/settings">Account settings</PageLink>
          </p>
        </Banner>
      )}
      {status && <p role="status">{status}</p>}
      <Split>
        <div className="stack groups">
          <p className="hint">
            Shared workspaces use your Ostrand account. Access comes from your workspace membership.
          </p>
          <Workspaces teams={teams} />
          {selected && (
            <section aria-label="Workspace members">
              <h2>{selected.name ?? selected.workspace_id} · members</h2>
              <ul>
                {members.map(({ subject_id, role }) => (
                  <li key={subject_id}>
                    <span className="measured">{subject_id}</span> · {underscoresToSpaces(role)}
                  </li>
                ))}
              </ul>
            </section>
          )}
          <JoinWorkspace teams={teams} />
          <CreateWorkspace teams={teams} />
        </div>
        <div className="stack groups">
          {selected?.role === "policy_owner" && <InvitePeople teams={teams} />}
          {selected?.tenant_id !== undefined && (
            <p className="muted">
              Conversation is not available yet for a workspace owned by another account.
            </p>
          )}
          {selected && selected.tenant_id === undefined && sessionGeneration !== null && (
            <TeamConversation
              key={`${sessionGeneration} ${selected.workspace_id}`}
              bridge={bridge}
              call={teams.call}
              workspaceId={selected.workspace_id}
              sessionGeneration={sessionGeneration}
            />
          )}
        </div>
      </Split>
    </Page>
  );
}
