/*
 * Shows the settings that apply in a browser, with the account and usage sections added only if
 * there is a hosted service. That one answer controls both the navigation and the sections, so no
 * entry leads to a section that isn't on the page. The session decides between the signed-in and
 * the local wording, and whether a sign-in button appears.
 */
import { CreditBalanceCard } from "../account/CreditBalanceCard.js";
import { ownerName } from "../account/RemoveWorkDialog.js";
import { setWebLocalMode, useWebSession } from "../account/webSession.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { hasHostedService, NO_SERVICE_TEXT } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";
import { canStore, savedHereText } from "../lib/storedValues.js";
import { SettingsSection } from "../settings/SettingsSection.js";
import { SettingsShell } from "../settings/SettingsShell.js";
import { type SettingsNavGroup, settingsNavGroups } from "../settings/sections.js";

/**
 * These ids must match those of the sections rendered below and those in `settingsNavGroups`. An
 * id that is unknown there gets no entry in the navigation.
 */
const OF_BROWSER = ["settings-general", "settings-security"];
const OF_SERVICE = ["settings-account", "settings-usage"];

/**
 * Filters the common navigation without changing it. The order comes from `settingsNavGroups`, not
 * from the lists above, and a group keeps its place and label even if none of its items remain.
 */
function groupsWith(hasService: boolean): readonly SettingsNavGroup[] {
  const shown = hasService ? [...OF_BROWSER, ...OF_SERVICE] : OF_BROWSER;
  return settingsNavGroups().map(({ label, items }) => ({
    label,
    items: items.filter(({ id }) => shown.includes(id)),
  }));
}

/** The few settings that exist in a browser. */
export function WebSettingsPage() {
  const goTo = useGoTo();
  const { isSignedIn, owner } = useWebSession();
  const hasService = hasHostedService();
  const kept = savedHereText("Your tasks are saved in this browser only.");
  return (
    <SettingsShell
      groups={groupsWith(hasService)}
      subtitle={isSignedIn ? `${kept} Hosted reviews are paid from your credits.` : kept}
      onBack={() => goTo("/build")}
    >
      <SettingsSection
        id="settings-general"
        title="General"
        status={<Chip>{isSignedIn ? "Web workspace" : "Local mode"}</Chip>}
        lead={`Tasks are created from Ostrand’s built-in plan templates${canStore() ? " and saved in this browser" : ""}.${hasService ? "" : ` ${NO_SERVICE_TEXT}`}`}
      />
      {hasService && (
        <>
          <SettingsSection
            id="settings-account"
            title="Account"
            lead={isSignedIn ? signedInText(owner) : localModeText(owner)}
          >
            {!isSignedIn && (
              <div>
                <Button onClick={() => setWebLocalMode(false)}>Sign in</Button>
              </div>
            )}
          </SettingsSection>
          <SettingsSection
            id="settings-usage"
            title="Usage & billing"
            lead="Every hosted model call is budget-gated and hard-stopped before overspend. Bring-your-own-key and local app handoffs are desktop features."
          >
            <CreditBalanceCard />
          </SettingsSection>
        </>
      )}
      <SettingsSection
        id="settings-security"
        title="Security"
        lead={`Browser folder access is local to Chromium and capped to sampled text/code context.${hasService ? " Ostrand records source metadata and proof links; it does not bind the cloud to your local path." : ""}`}
      />
    </SettingsShell>
  );
}

/**
 * An owner that is null or empty gets the general sentence, so the text never names a blank
 * account.
 */
function signedInText(owner: string | null): string {
  const who = owner ? `Signed in as ${owner}.` : "Signed in through the browser gate.";
  return `${who} Sign out from the account menu in the sidebar.`;
}

/**
 * Tells three cases apart. Null means that no account is tied to the work here. A named owner is
 * told that signing in with that account keeps the tasks. An empty owner is neither: the tasks
 * belong to someone, but no account can be named, so the text speaks of the question before
 * removal.
 */
function localModeText(owner: string | null): string {
  if (owner === null) {
    return "Local mode — no account. Your sessions and plans live in this browser only; nothing here is metered or signed. Signing in keeps your local work and adds hosted reviews.";
  }
  // Null has been dealt with above, so `ownerName` gets a string here, possibly an empty one.
  const whose = `Local mode. The tasks in this browser are the work of ${ownerName(owner)}.`;
  return owner
    ? `${whose} Signing in with that account keeps them and adds hosted reviews.`
    : `${whose} Ostrand asks you before a sign-in removes them.`;
}
