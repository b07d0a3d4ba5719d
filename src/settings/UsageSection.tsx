import type { TavrinBridge } from "../../common/bridge.js";
import { CreditBalanceCard } from "../account/CreditBalanceCard.js";
import { hostedPrivacyNote } from "../lib/hostedPrivacyNote.js";
import { SettingsSection } from "./SettingsSection.js";
import { StartBrakeControl } from "./StartBrakeControl.js";

/** What hosted calls cost, and the usage at which no more runs start. */
export function UsageSection({ bridge }: { bridge: TavrinBridge }) {
  return (
    <SettingsSection
      id="settings-usage"
      title="Usage & billing"
      lead={`${hostedPrivacyNote} “Reconcile” sends an agent’s report, its changes and the results of its checks. Your prepaid balance still shows here.`}
    >
      <CreditBalanceCard />
      <StartBrakeControl bridge={bridge} />
    </SettingsSection>
  );
}
