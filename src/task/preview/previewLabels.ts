/*
 * Holds the fixed texts, tones and marks of a project preview, and builds two strings from project
 * data. The tables are typed as full records over their kinds or states, so adding a kind or state
 * without a label fails the type check.
 */
import { nameOnOpenBoard } from "../../agents/agentNames.js";
import type { MarkState } from "../../components/ui/Mark.js";
import type { Tone } from "../../components/ui/tone.js";
import type { ProjectRecord, ProjectSource, ProofGate } from "../../project/projectRecord.js";

/** Texts for the preview of a project. */

export const previewSourceKindLabels: Readonly<Record<ProjectSource["kind"], string>> = {
  repo: "Repository",
  folder: "Folder",
  url: "URL",
  "app-export": "App export",
  automation: "Automation flow",
  docs: "Docs bundle",
  none: "Not set",
};

/**
 * Keeps text, color and mark together, so one lookup by state gives a matching set.
 */
export interface StateLabel {
  label: string;
  tone: Tone;
  mark: MarkState;
}

export const roadmapStepLabels: Readonly<
  Record<"ready" | "working" | "blocked" | "done", StateLabel>
> = {
  ready: { label: "Ready", tone: "muted", mark: "waiting" },
  working: { label: "Working", tone: "working", mark: "working" },
  blocked: { label: "Blocked", tone: "tampered", mark: "failed" },
  done: { label: "Done", tone: "verified", mark: "done" },
};

export const proofGateLabels: Readonly<Record<ProofGate["state"], StateLabel>> = {
  pending: { label: "Pending", tone: "neutral", mark: "waiting" },
  ready: { label: "Ready", tone: "hud", mark: "waiting" },
  verified: { label: "Verified", tone: "verified", mark: "done" },
};

/** Used in the address bar of the invented screen. */
export function previewSlug({ id }: Pick<ProjectRecord, "id">): string {
  // Removes one leading "p-" and then shrinks runs of hyphens: "p-intake--form" becomes
  // "intake-form".
  return id.replace(/^p-/, "").replace(/-+/g, "-");
}

/**
 * Writes the crew summary as lines joined by line breaks, beginning with source and crew.
 */
export function crewReviewText(review: {
  sourceLabel: string;
  agents: readonly string[];
  workingSteps: number;
  totalSteps: number;
}): string {
  const { sourceLabel, agents, workingSteps, totalSteps } = review;
  const lines = [
    `Source: ${sourceLabel}`,
    `Crew: ${agents.map(nameOnOpenBoard).join(", ") || "none"}`,
  ];
  // With agents chosen but no step in progress, no status line is added and the text ends after
  // the crew.
  if (agents.length === 0) lines.push("Status: no crew selected yet.");
  else if (workingSteps > 0) {
    // The noun follows the total, not the working count: "1 of 5 roadmap steps".
    const steps = totalSteps === 1 ? "roadmap step" : "roadmap steps";
    lines.push(`Status: ${workingSteps} of ${totalSteps} ${steps} in progress.`);
  }
  return lines.join("\n");
}
