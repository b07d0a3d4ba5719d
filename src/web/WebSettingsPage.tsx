import { CreditBalanceCard } from "../account/CreditBalanceCard.js";
import { setWebLocalMode, useWebSession } from "../account/webSession.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { useGoTo } from "../lib/goTo.js";
import { SettingsSection } from "../settings/SettingsSection.js";
import { SettingsShell } from "../settings/SettingsShell.js";
import { settingsNavGroups } from "../settings/sections.js";

const SHOWN = new Set([
  "settings-general",
  "settings-account",
  "settings-usage",
  "settings-security",
]);
const groups = settingsNavGroups.map(({ label, items }) => ({
  label,
  items: items.filter(({ id }) => SHOWN.has(id)),
}));

/** The few settings that exist in a browser. */
export function WebSettingsPage() {
  const goTo = useGoTo();
  const { isSignedIn, email } = useWebSession();
  return (
    <SettingsShell
      groups={groups}
      subtitle={
        isSignedIn
          ? "Ostrand keeps the browser workspace metered, signed in, and bound to a proof record. Local app bridges live in the installed desktop app."
          : "You are working locally in this browser — tasks and plans stay on this device. Sign in to meter cloud builds and bind tasks to a proof record."
      }
      onBack={() => goTo("/build")}
    >
      <SettingsSection
        id="settings-general"
        title="General"
        status={<Chip>{isSignedIn ? "Web workspace" : "Local mode"}</Chip>}
        lead={
          isSignedIn
            ? "Browser tasks launch governed runs through Ostrand credits."
            : "Tasks are created from Ostrand’s built-in plan templates and saved in this browser. Metered cloud runs unlock when you sign in."
        }
      />
      <SettingsSection
        id="settings-account"
        title="Account"
        lead={
          isSignedIn
            ? `${email ? `Signed in as ${email}.` : "Signed in through the browser gate."} Sign out from the account menu in the sidebar.`
            : "Local mode — no account. Your sessions and plans live in this browser only; nothing here is metered or signed. Signing in keeps your local work and adds cloud builds, credits, and signed records."
        }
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
      <SettingsSection
        id="settings-security"
        title="Security"
        lead="Browser folder access is local to Chromium and capped to sampled text/code context. Ostrand records source metadata and proof links; it does not bind the cloud to your local path."
      />
    </SettingsShell>
  );
}
