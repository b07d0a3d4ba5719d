/*
 * Turns an artifact into the label, icon, accent and short texts that a card or heading shows.
 * `artifactView` looks up the fixed look of the kind, then adds what depends on the content: a
 * line about its size and the author's description. `artifactName` supplies the name for artifacts
 * without a description, and the view compares the summary with that same name to tell a generated
 * text from a written one.
 */
import {
  Braces,
  Code,
  FileText,
  Flag,
  type LucideIcon,
  MonitorPlay,
  Pencil,
  Scale,
  Shapes,
} from "lucide-react";
import { agentDisplayName } from "../../agents/agentNames.js";
import type { Tone } from "../../components/ui/tone.js";
import { countNoun } from "../../lib/shortTexts.js";
import {
  type Artifact,
  type ArtifactKind,
  SEVERITIES,
  type Severity,
} from "../../project/artifact.js";

/** How artifacts look in lists and when they are open. */

const ARTIFACT_KINDS: Readonly<
  Record<ArtifactKind, { kindLabel: string; icon: LucideIcon; accent: Tone }>
> = {
  prose: { kindLabel: "Note", icon: Pencil, accent: "neutral" },
  code: { kindLabel: "Code", icon: Code, accent: "hud" },
  report: { kindLabel: "Report", icon: Flag, accent: "pending" },
  rendering: { kindLabel: "Preview", icon: MonitorPlay, accent: "hud" },
  design: { kindLabel: "Design", icon: Shapes, accent: "hud" },
  document: { kindLabel: "Document", icon: FileText, accent: "neutral" },
  data: { kindLabel: "Data", icon: Braces, accent: "hud" },
  decision: { kindLabel: "Decision", icon: Scale, accent: "pending" },
};

export const SEVERITY_TONES: Readonly<Record<Severity, Tone>> = {
  P0: "tampered",
  P1: "pending",
  P2: "hud",
  P3: "neutral",
};

/** What a card or a heading shows about an artifact. */
interface ArtifactView {
  kind: ArtifactKind;
  kindLabel: string;
  icon: LucideIcon;
  accent: Tone;
  authorLabel: string;
  /** The author's own description, if there is one. */
  claim?: string;
  hasProof: boolean;
  /**
   * Left out if there is nothing to say, as for prose that isn't cut short.
   */
  meta?: string;
}

export function artifactView(artifact: Artifact): ArtifactView {
  const { kind, author, summary, proof } = artifact;
  // A summary equal to the generated name says nothing new, so it isn't shown as a claim. If the
  // wording of `artifactName` changes, summaries stored with the earlier wording will count as
  // claims.
  const isNamed = summary === artifactName(author, kind);
  // Either part may be missing, and the filter then avoids a stray separator. Code with two files
  // of which only the beginning is kept gives "2 files · cut short".
  const meta = [artifactMetaLine(artifact), artifact.rest && "cut short"]
    .filter(Boolean)
    .join(" · ");
  return {
    kind,
    ...ARTIFACT_KINDS[kind],
    authorLabel: artifactAuthorLabel(author),
    ...(!isNamed && { claim: summary }),
    hasProof: proof !== undefined,
    ...(meta && { meta }),
  };
}

/** A name for an artifact without a description: "Codex's design". */
export function artifactName(author: string, kind: ArtifactKind): string {
  return `${artifactAuthorLabel(author)}'s ${ARTIFACT_KINDS[kind].kindLabel.toLowerCase()}`;
}

function artifactAuthorLabel(author: string): string {
  // This one author has a fixed display name; it must be handled here to be the same in views and
  // generated names.
  return author === "corvane" ? "Ostrand" : agentDisplayName(author);
}

/** The size of the artifact in a few words. */
function artifactMetaLine({ kind, payload }: Artifact): string | undefined {
  switch (kind) {
    case "code":
      // An empty list of files counts as no list, so the text is "diff" and not a count of zero.
      return payload.files?.length ? countNoun(payload.files.length, "file") : "diff";
    case "report": {
      const { findings, severityCounts = {} } = payload;
      // Goes through `SEVERITIES` rather than the counts, so the order is fixed. Missing and zero
      // counts are dropped: `{ P1: 1, P0: 2, P3: 0 }` gives "2P0" and "1P1".
      const counts = SEVERITIES.filter((severity) => severityCounts[severity]).map(
        (severity) => `${severityCounts[severity]}${severity}`,
      );
      return [countNoun(findings.length, "finding"), ...counts].join(" · ");
    }
    case "design":
      return payload.label || "mockup";
    case "data": {
      const { table, json } = payload;
      // Rows come before columns, so four rows of three cells are "table 4×3". A table takes
      // precedence over JSON in the same payload.
      if (table) return `table ${table.rows.length}×${table.columns.length}`;
      // Only undefined means that there is no JSON; an empty object still gives "data".
      return json === undefined ? undefined : "data";
    }
    case "document":
      return payload.title || "document";
    case "rendering":
      return payload.url ? "live preview" : "render";
    case "decision":
      return payload.options?.length
        ? countNoun(payload.options.length, "option")
        : "awaiting decision";
    case "prose":
      return undefined;
  }
}
