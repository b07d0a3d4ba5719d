/*
 * Builds the settings page from its sections and sums up the state of the app in the subtitle. The
 * account and the look at this computer are each read once here and passed down, so the subtitle
 * and the sections agree. The page needs the desktop bridge and stays empty without it.
 */
import type { KnownAgent } from "../../common/agents/agentPrograms.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { type Account, useAccount } from "../account/useAccount.js";
import { useAgentLook } from "../agents/useAgentLook.js";
import { useBoard } from "../board/useBoard.js";
import { getTavrinBridge, hasHostedService } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";
import { lastTwoPathParts } from "../lib/pathName.js";
import { countNoun } from "../lib/shortTexts.js";
import { AccountSection } from "./AccountSection.js";
import { AdvancedSection } from "./AdvancedSection.js";
import { AutoRefereeSection } from "./AutoRefereeSection.js";
import { ConnectedAppsSection } from "./ConnectedAppsSection.js";
import { GeneralSection } from "./GeneralSection.js";
import { SecuritySection } from "./SecuritySection.js";
import { SettingsShell } from "./SettingsShell.js";
import { settingsNavGroups } from "./sections.js";
import { UpdatesSection } from "./UpdatesSection.js";
import { UsageSection } from "./UsageSection.js";

/** All settings of the desktop app. */
export function SettingsPage() {
  // The check sits in a component of its own, because the hooks in `DesktopSettings` need a bridge
  // and hooks can't be called conditionally.
  const bridge = getTavrinBridge();
  return bridge ? <DesktopSettings bridge={bridge} /> : null;
}

function DesktopSettings({ bridge }: { bridge: TavrinBridge }) {
  const account = useAccount(bridge);
  const look = useAgentLook(bridge);
  const folder = useBoard(({ folderPath }) => folderPath);
  const goTo = useGoTo();
  function goBack(): void {
    // `history.length` never gets smaller. React Router stores the current position as `idx`.
    const { idx = 0 } = (window.history.state ?? {}) as { idx?: number };
    // An `idx` of 3 means there are earlier entries of the app to return to. With 0, or with no
    // state at all, settings is the first entry, and going back could leave the app, so a fixed
    // page opens.
    if (idx > 0) window.history.back();
    else goTo("/ledger");
  }
  return (
    <SettingsShell
      groups={settingsNavGroups()}
      subtitle={settingsSummary(folder, look.detected, account)}
      onBack={goBack}
    >
      <GeneralSection />
      <ConnectedAppsSection bridge={bridge} look={look} />
      <AccountSection account={account} />
      <AutoRefereeSection />
      <UpdatesSection bridge={bridge} />
      <SecuritySection account={account} />
      <UsageSection bridge={bridge} />
      <AdvancedSection account={account} />
    </SettingsShell>
  );
}

/** Leaves out what isn't known yet. */
function settingsSummary(
  folder: string | null,
  agents: readonly KnownAgent[] | null,
  { session, credential }: Pick<Account, "session" | "credential">,
): string {
  // Either source is enough: a signed-in session or a configured credential.
  const isSignedIn = session?.signedIn || credential?.configured;
  // Unknown parts are falsy and get filtered out, so no separator is left hanging. An empty list
  // of agents is still a known result and is shown as a count of 0, while `null` is left out. The
  // sign-in part waits until the session or the credential is known, so it doesn't say "not signed
  // in" too early.
  return [
    folder && `Board in ${lastTwoPathParts(folder)}`,
    agents && `${countNoun(agents.length, "agent")} on this machine`,
    hasHostedService() && (session || credential) && (isSignedIn ? "signed in" : "not signed in"),
  ]
    .filter(Boolean)
    .join(" · ");
}
