/*
 * Tells where the credential for hosted calls comes from and warns if the system's secure store
 * can't be used. Both facts are read from the account that the page passes in.
 */
import type { Account } from "../account/useAccount.js";
import { Banner } from "../components/ui/Banner.js";
import { hasHostedService } from "../lib/bridge.js";
import { SettingsSection } from "./SettingsSection.js";

/**
 * Keyed by the credential's `source`, which is used directly as the index below, so a new source
 * needs an entry here.
 */
const CREDENTIAL_SOURCES = {
  secure_store: "✓ An Ostrand cloud credential is stored in your OS secure store on this machine.",
  env_var:
    "◐ Cloud access is loaded from a developer environment variable on this machine. Sign in above to use your own account instead.",
  none: null,
} as const;

/**
 * Shows where the credential for the hosted service comes from, and whether it can be stored
 * safely.
 */
export function SecuritySection({ account }: { account: Account }) {
  const { credential, session } = account;
  // A session of the operator's own hides the line about the source. While the session isn't known
  // this is false, and the credential alone decides. The warning about the store doesn't depend on
  // it.
  const isSession = session?.source === "session";
  return (
    <SettingsSection
      id="settings-security"
      title="Security"
      lead={`${hasHostedService() ? "Control the local credentials Ostrand uses for hosted services. " : ""}Provider keys stay in the OS keystore; agent app sessions stay in their native apps.`}
    >
      {credential?.configured && !isSession && <p>{CREDENTIAL_SOURCES[credential.source]}</p>}
      {credential?.storeAvailable === false && (
        <Banner tone="pending" title="OS secure store unavailable.">
          <p>
            On Linux you may need the packages <code>libsecret-1</code> / <code>gnome-keyring</code>{" "}
            for Ostrand to encrypt your token at rest. Contact support if this persists.
          </p>
        </Banner>
      )}
    </SettingsSection>
  );
}
