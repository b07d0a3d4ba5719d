import { Banner } from "../../components/ui/Banner.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";
import type { Artifact } from "../../project/artifact.js";
import { claimVerdictView, verifyReturn } from "./claimVerdict.js";
import {
  checkableArtifactText,
  hostedVerifyClient,
  verificationStatusTones,
} from "./claimVerification.js";

/**
 * Shows what the hosted service found about the claims in an artifact. Empty without such a
 * service.
 */
export function VerificationStrip({ artifact }: { artifact: Artifact }) {
  const text = hostedVerifyClient.isVerifyAvailable() ? checkableArtifactText(artifact) : undefined;
  const { value, reading } = useKeyedBridgeRead(text && artifact.id, async () =>
    claimVerdictView(await verifyReturn({ text: text ?? "" })),
  );
  if (reading) return <p role="status">Checking claims against sources…</p>;
  return (
    value && (
      <Banner tone={verificationStatusTones[value.status]} title={`verification · ${value.label}`}>
        <p>{value.detail}</p>
      </Banner>
    )
  );
}
