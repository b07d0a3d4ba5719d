/*
 * Draws one artifact as a card: a line with its icon, kind and author, then its claim as a quote
 * if it has one, and a button that hands the artifact to `onOpen`. The wording is worked out by
 * `artifactView`, so the markup here only decides what to leave out.
 */
import { ShieldCheck } from "lucide-react";
import { Chip } from "../../components/ui/Chip.js";
import { Icon } from "../../components/ui/Icon.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Quote } from "../../components/ui/Quote.js";
import type { Artifact } from "../../project/artifact.js";
import { artifactView } from "../state/artifactView.js";

interface Props {
  artifact: Artifact;
  onOpen: (artifact: Artifact) => void;
}

/** Shows an artifact attached to a message, with one line of its own text. */
export function ArtifactCard({ artifact, onOpen }: Props) {
  // Either of `authorLabel` and `meta` can be empty. The filter below drops it, so that no
  // separator stands alone.
  const { icon, kindLabel, authorLabel, meta, hasProof, claim } = artifactView(artifact);
  return (
    <article className="attached">
      <p className="line">
        <Icon of={icon} />
        <b>{kindLabel}</b>
        <span className="muted">{[authorLabel, meta].filter(Boolean).join(" · ")}</span>
        {hasProof && (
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
      {claim && <Quote claim>“{claim}”</Quote>}
      <LinkButton onClick={() => onOpen(artifact)}>Open in review pane</LinkButton>
    </article>
  );
}
