import { Chip } from "../../components/ui/Chip.js";
import { Icon } from "../../components/ui/Icon.js";
import { toneClass } from "../../components/ui/tone.js";
import { useTaskPage } from "../page/taskPageStore.js";
import { ArtifactBody } from "./ArtifactBody.js";
import type { Artifact } from "./artifact.js";
import { artifactView } from "./artifactView.js";
import { Canvas } from "./Canvas.js";
import { ContextProofReceipt } from "./ContextProofReceipt.js";
import { DriftFlagStrip } from "./DriftFlagStrip.js";
import { VerificationStrip } from "./VerificationStrip.js";

/** One artifact in the place of the tabs. Give it the artifact's id as `key`. */
export function ArtifactCanvas({ artifact }: { artifact: Artifact }) {
  const flags = useTaskPage((state) => state.driftFlags[artifact.id]);
  const note = useTaskPage((state) => state.comparisonNotes[artifact.id]);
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
      <VerificationStrip artifact={artifact} />
      {flags && <DriftFlagStrip flags={flags} />}
      {note && <p className="hint">{note}</p>}
      <ArtifactBody artifact={artifact} />
    </Canvas>
  );
}
