/*
 * Frames one artifact with its origin, its proof and its checks. The head is filled from values
 * derived from the artifact. Below it, what bears on trust and comparison comes before the content
 * itself, and the parts find their data by the project's or the artifact's id.
 */
import { Chip } from "../../components/ui/Chip.js";
import { Icon } from "../../components/ui/Icon.js";
import { toneClass } from "../../components/ui/tone.js";
import type { Artifact } from "../../project/artifact.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { artifactView } from "../state/artifactView.js";
import { useComparedReturn } from "../state/comparedReturns.js";
import { ArtifactBody } from "./ArtifactBody.js";
import { Canvas } from "./Canvas.js";
import { ContextProofReceipt } from "./ContextProofReceipt.js";
import { DecisionComparison } from "./DecisionComparison.js";
import { DriftFlagStrip } from "./DriftFlagStrip.js";
import { VerificationStrip } from "./VerificationStrip.js";

/**
 * The project supplies the context for verification and comparison; the body needs the artifact
 * alone.
 */
interface Props {
  project: ProjectRecord;
  artifact: Artifact;
}

/** Shows one artifact instead of the tabs. Pass the artifact's id as `key`. */
export function ArtifactCanvas({ project, artifact }: Props) {
  // Looked up by artifact id. Without a result the strip of flags is left out.
  const checks = useComparedReturn(artifact.id);
  // An empty author label or meta is filtered out before joining, so no lone "·" remains. The chip
  // goes by hasProof, the receipt by the proof itself.
  const { icon, accent, kindLabel, authorLabel, meta, hasProof } = artifactView(artifact);
  return (
    <Canvas
      head={
        <>
          <span className="line">
            <Icon of={icon} className={toneClass(accent)} />
            <b>{kindLabel}</b>
          </span>
          <span className="muted">{[authorLabel, meta].filter(Boolean).join(" · ")}</span>
          {hasProof && (
            <Chip title="Wendrel-bound (hash-chained) — run Verify to confirm">⌬ bound</Chip>
          )}
        </>
      }
    >
      {artifact.proof && <ContextProofReceipt proof={artifact.proof} />}
      <VerificationStrip projectId={project.id} artifact={artifact} />
      {checks && <DriftFlagStrip flags={checks.flags} />}
      <DecisionComparison project={project} artifactId={artifact.id} />
      <ArtifactBody artifact={artifact} />
    </Canvas>
  );
}
