/*
 * Collects the texts of the task panel in one constant object. Most are fixed; the functions
 * insert a label, target, source kind or workflow. `as const` makes the entries read-only for the
 * type checker and keeps their exact texts as types.
 */
import type { ProjectSource, Workflow } from "./projectRecord.js";

/** Texts for a project's task panel. Some are also used when a project is created. */
export const taskPanelCopy = {
  panelTitle: "Task",
  panelSubtitle: "Source, handoffs, and return status",
  panelOpenTitle:
    "Open the task panel, check the board folder for new agent returns, and surface this project's recorded decisions, open threads, and plan. Nothing is dispatched.",
  sourceHeading: "Task source",
  sourceCleared: "Task source cleared.",
  attachedRemoved: "Your agents no longer get the texts that you had attached.",
  attachedRemovedInBrowser: "The texts that you had attached are gone, too.",
  sourceUpdated: (label: string) => `Task source updated: ${label}`,
  sourceChangedPill: "Task source changed",
  sourceClearedPill: "Task source cleared",
  // Puts the target on a line of its own, below the label.
  sourceSetBody: (label: string, target: string) => `Task source set: ${label}\n${target}`,
  // Shows the kind as it is stored, so "repo" gives "Task source: repo".
  sourceRecordedBody: (kind: ProjectSource["kind"]) => `Task source: ${kind}`,
  sourceAttached: "Task source attached",
  targetSetPill: "Task target set",
  logLabel: "Task log",
  resumedPill: "Task resumed",
  sampleStatus: "Sample task",
  steer: "Steer task",
  stateEyebrow: "Task state",
  savedReady: "Task saved - ready to launch agents",
  savedAgentsReady: "Task saved · agents ready for launch",
  // The workflow's identifier appears unchanged: "vendor-audit" gives "vendor-audit · task
  // recorded".
  recordedSubtitle: (workflow: Workflow) => `${workflow} · task recorded`,
  hostedReviewTitle: "Ask Ostrand for a hosted review on the current task.",
} as const;
