import { ShieldCheck } from "lucide-react";
import { Chip } from "../../components/ui/Chip.js";
import { Icon } from "../../components/ui/Icon.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Quote } from "../../components/ui/Quote.js";
import type { Artifact } from "../artifact.js";
import { ARTIFACT_KINDS, artifactAuthorLabel } from "../artifacts.js";

interface Props {
  artifact: Artifact;
  onOpen?: ((artifact: Artifact) => void) | undefined;
}

/** What came with a message, as one line of its own words. */
export function ArtifactCard({ artifact, onOpen }: Props) {
  const { label, icon } = ARTIFACT_KINDS[artifact.kind];
  return (
    <article className="attached">
      <p className="line">
        <Icon of={icon} />
        <b>{label}</b>
        <span className="muted">{artifactAuthorLabel(artifact.author)}</span>
        {artifact.proof !== undefined && (
          <Chip
            bare
            tone="muted"
            title="Wendrel-bound (hash-chained) — independently verifiable; run Verify to confirm"
          >
            <Icon of={ShieldCheck} />
            bound
          </Chip>
        )}
      </p>
      <Quote claim>“{artifact.summary}”</Quote>
      {onOpen && <LinkButton onClick={() => onOpen(artifact)}>Open in review pane</LinkButton>}
    </article>
  );
}
