/*
 * Holds the texts and the choice of workflows for starting a task in the browser, and decides
 * whether a launch goes to the hosted planner or stays local.
 */
import { shortcutText } from "../lib/shortcutText.js";
import type { Workflow } from "../project/projectRecord.js";

/** Texts for the page where a project begins, and the pages it leads to. */

export const composerTexts = {
  title: "Point Ostrand at the work.",
  subtitle: "Describe what you’re building, auditing, or proving and attach the code.",
  kept: "Ostrand keeps it in this browser.",
  agents: "Agents work from the desktop app.",
  primaryLabel: "Open task",
  primaryRunningLabel: "Opening…",
  launchHint: `${shortcutText("Enter").replace("+", " + ")} to open the task`,
  hostedOptInLabel: "Draft a roadmap first with the hosted planner",
  hostedOptInNote:
    "Optional · sends a capped sample of the attached source to Ostrand’s hosted planner.",
} as const;

/**
 * `satisfies` checks each id against `Workflow` but keeps the literal types, which an annotation
 * would widen.
 */
export const composerWorkflows = [
  { id: "build", label: "Build" },
  { id: "audit", label: "Audit" },
  { id: "troubleshoot", label: "Troubleshoot" },
] as const satisfies readonly { id: Workflow; label: string }[];

/**
 * The web needs a session and no local mode for the cloud. With `requestedCloud`, `web`, `authed`
 * and `localMode` all true, the result is "local-dispatch"; with `web` false, it is
 * "cloud-generate".
 */
export function launchRoute(launch: {
  requestedCloud: boolean;
  web: boolean;
  authed: boolean;
  localMode: boolean;
}): "local-dispatch" | "cloud-generate" {
  const isOutOfReach = launch.web && (!launch.authed || launch.localMode);
  return launch.requestedCloud && !isOutOfReach ? "cloud-generate" : "local-dispatch";
}
