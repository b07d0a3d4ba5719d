import { automaticHold } from "../../boundaries/checkBoundary.js";
import { Banner } from "../../components/ui/Banner.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";
import type { Artifact } from "../../project/artifact.js";
import { claimVerdictView, verifyReturn } from "./claimVerdict.js";
import {
  checkableArtifactText,
  hostedVerifyClient,
  verificationStatusTones,
} from "./claimVerification.js";

interface Props {
  projectId: string;
  artifact: Artifact;
}

/**
 * Shows what the hosted service found about the claims in an artifact. Empty without such a
 * service. The check begins by itself, so the operator's boundaries can only hold it.
 */
export function VerificationStrip({ projectId, artifact }: Props) {
  const text = hostedVerifyClient.isVerifyAvailable() ? checkableArtifactText(artifact) : undefined;
  const { value, reading } = useKeyedBridgeRead(text && artifact.id, async () => {
    const held = automaticHold({ kind: "hosted-review", projectId });
    return held === null
      ? claimVerdictView(await verifyReturn({ text: text ?? "" }))
      : ({ status: "opinion", label: "not checked", detail: held } as const);
  });
  if (reading) return <p role="status">Checking claims against sources…</p>;
  return (
    value && (
      <Banner tone={verificationStatusTones[value.status]} title={`verification · ${value.label}`}>
        <p>{value.detail}</p>
      </Banner>
    )
  );
}
