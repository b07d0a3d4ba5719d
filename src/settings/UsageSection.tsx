/*
 * Combines the prepaid balance and the start brake in one settings section. Without a hosted
 * service the balance card is left out and the lead says so, but the start brake stays, since it
 * needs just the bridge.
 */
import type { TavrinBridge } from "../../common/bridge.js";
import { CreditBalanceCard } from "../account/CreditBalanceCard.js";
import { hasHostedService, NO_SERVICE_TEXT } from "../lib/bridge.js";
import { hostedPrivacyNote } from "../lib/hostedPrivacyNote.js";
import { SettingsSection } from "./SettingsSection.js";
import { StartBrakeControl } from "./StartBrakeControl.js";

/** What hosted calls cost, and the usage at which no more runs start. */
export function UsageSection({ bridge }: { bridge: TavrinBridge }) {
  // Asked once per render, so the lead and the card can't disagree.
  const hasService = hasHostedService();
  const sent = `${hostedPrivacyNote} “Reconcile” sends an agent’s report, its changes and the results of its checks. Your prepaid balance still shows here.`;
  return (
    <SettingsSection
      id="settings-usage"
      title="Usage & billing"
      lead={hasService ? sent : NO_SERVICE_TEXT}
    >
      {hasService && <CreditBalanceCard />}
      <StartBrakeControl bridge={bridge} />
    </SettingsSection>
  );
}
