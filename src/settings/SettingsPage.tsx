import type { TavrinBridge } from "../../common/bridge.js";
import { useAccount } from "../account/useAccount.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";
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

/** Every choice of the operator, and how things really are. */
export function SettingsPage() {
  const bridge = getTavrinBridge();
  return bridge ? <DesktopSettings bridge={bridge} /> : null;
}

function DesktopSettings({ bridge }: { bridge: TavrinBridge }) {
  const account = useAccount(bridge);
  const goTo = useGoTo();
  function goBack(): void {
    // The history's length never shrinks; the router counts where it is.
    const { idx = 0 } = (window.history.state ?? {}) as { idx?: number };
    if (idx > 0) window.history.back();
    else goTo("/ledger");
  }
  return (
    <SettingsShell groups={settingsNavGroups} onBack={goBack}>
      <GeneralSection />
      <ConnectedAppsSection bridge={bridge} />
      <AccountSection account={account} />
      <AutoRefereeSection />
      <UpdatesSection bridge={bridge} />
      <SecuritySection account={account} />
      <UsageSection bridge={bridge} />
      <AdvancedSection account={account} />
    </SettingsShell>
  );
}
