import type { AuthorityLayer, ResolutionVerdict } from "../../common/authority/authority.js";
import type { Tone } from "../components/ui/tone.js";

export const cascadeLayers: Readonly<
  Record<AuthorityLayer, { label: string; tone: Tone; isPlaceholder?: true }>
> = {
  operator_override: { label: "Operator override", tone: "operator" },
  project_canon: { label: "Project canon", tone: "verified" },
  prior_decision: { label: "Prior decision", tone: "accent" },
  framework_docs: placeholder("Framework docs"),
  repo_evidence: placeholder("Repo evidence"),
  reviewer_strength: placeholder("Reviewer strength"),
  escalate: { label: "Escalated", tone: "pending" },
};

/** A step that appears in the trace only to say that it was skipped. */
function placeholder(name: string) {
  return { label: `${name} (not consulted yet)`, tone: "inert", isPlaceholder: true } as const;
}

export function resolutionVerdictLine(verdict: ResolutionVerdict): { line: string; tone: Tone } {
  switch (verdict.kind) {
    case "candidate":
      return {
        line: `${verdict.candidateAgent} wins: ${verdict.candidatePosition}`,
        tone: "verified",
      };
    case "override":
      return { line: `Operator override: ${verdict.verdict}`, tone: "operator" };
    case "operator_required":
      return { line: `Operator decision required (${verdict.reason})`, tone: "pending" };
  }
}
