/*
 * Draws the section that wires up, repairs and lists the agents of the board. The list comes from
 * the board's snapshot, while `look` tells what exists on this computer, and each card brings the
 * two together. One `apps` object holds the running actions, the report and the message for the
 * buttons up here and for all cards, so both show the same state. The default repository has its
 * own small part, which works without the agent list.
 */
import type { TavrinBridge } from "../../common/bridge.js";
import { AddAgentLink } from "../agents/AddAgentLink.js";
import type { AgentLook } from "../agents/useAgentLook.js";
import { AgentListNotice } from "../board/AgentListNotice.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Facts } from "../components/ui/Facts.js";
import { PathText } from "../components/ui/PathText.js";
import { Spinner } from "../components/ui/Spinner.js";
import { CONNECT_AGENTS } from "../connect/antivirusAdvice.js";
import { ConnectReport } from "../connect/ConnectReport.js";
import { sentenceText } from "../lib/errorTexts.js";
import { notify } from "../lib/notify.js";
import {
  chooseDefaultRepository,
  isolatedCopyNote,
  useDefaultRepoPath,
} from "../lib/workSettings.js";
import { AgentCard } from "./AgentCard.js";
import { SettingsSection } from "./SettingsSection.js";
import { useConnectedApps } from "./useConnectedApps.js";

/** The agents of the board: whether they are connected, signed in and allowed to run. */
export function ConnectedAppsSection({ bridge, look }: { bridge: TavrinBridge; look: AgentLook }) {
  // Called once here and handed down. If each card called the hook itself, a card couldn't rely on
  // seeing an action started elsewhere in the section.
  const apps = useConnectedApps(bridge);
  // Stays empty until the registry has loaded, and then the hint at the bottom takes the place of
  // the list. The buttons above are drawn in both cases, so the operator can still load it.
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  // Each selector picks a single value, so the section renders again only when one of these values
  // changes and not on other changes of the board.
  const isLoading = useBoard((board) => board.isLoading);
  const refresh = useBoard((board) => board.refresh);
  return (
    <SettingsSection
      id="settings-connections"
      title="Connected apps"
      lead="Ostrand works with the coding apps already on this machine. When you launch a mission, it writes handoffs, opens what it can, and keeps returns tied back to the proof record."
    >
      <div className="line">
        <Button busy={apps.provisioning} disabled={isLoading} onClick={apps.connect}>
          {apps.provisioning ? "Wiring your agents…" : CONNECT_AGENTS}
        </Button>
        <Button kind="quiet" busy={apps.repairing} disabled={isLoading} onClick={apps.repair}>
          {apps.repairing ? "Repairing…" : "Repair defaults"}
        </Button>
        <Button
          kind="quiet"
          busy={look.lookingAgain}
          disabled={isLoading || apps.repairing}
          onClick={() => {
            // Two separate sources are renewed: this one looks at the computer again, the next one
            // reloads the board. Neither waits for the other, and the busy mark follows the look
            // alone.
            look.lookAgain();
            void refresh();
          }}
        >
          Refresh agents
        </Button>
      </div>
      {apps.provisioning && (
        <p role="status" className="line">
          <Spinner />
          Wiring your agents into Ostrand…
        </p>
      )}
      {apps.report && <ConnectReport report={apps.report} onReplaced={apps.showReport} />}
      <AgentListNotice />
      <DefaultRepository />
      {ops ? (
        <>
          <Facts
            facts={[["Bridge registry", <PathText key="path" path={ops.agentRegistryPath} />]]}
          />
          <div className="agents">
            {ops.agents.map((agent) => (
              <AgentCard key={agent.id} bridge={bridge} agent={agent} apps={apps} look={look} />
            ))}
          </div>
          <AddAgentLink />
        </>
      ) : (
        <p className="muted">
          Agent registry has not loaded yet. Click Refresh agents to initialize{" "}
          <code>.tavrin/agents.json</code>.
        </p>
      )}
      {apps.message && <Banner role="status">{apps.message}</Banner>}
    </SettingsSection>
  );
}

/**
 * Shows the repository used by default and lets the operator change it. No task is passed to the
 * hook or to the chooser, so this concerns the general default.
 */
function DefaultRepository() {
  const path = useDefaultRepoPath();
  async function change(): Promise<void> {
    try {
      // The result isn't needed here, because the path shown above comes from the hook.
      await chooseDefaultRepository();
    } catch (error) {
      // There is no place for an error in this part, so a failed choice is reported as a
      // notification.
      notify.error(sentenceText(error));
    }
  }
  return (
    <div className="stack">
      <div className="line">
        <span className="muted">Default repository</span>
        {path ? (
          <PathText path={path} />
        ) : (
          <span>Not chosen — you are asked before the first run</span>
        )}
        <Button small onClick={() => void change()}>
          Change
        </Button>
      </div>
      <p className="hint">{isolatedCopyNote}</p>
    </div>
  );
}
