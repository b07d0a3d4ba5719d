/*
 * Holds the fixed texts and workflow choices of the page where a project begins, and decides where
 * a launch goes. The agent names in the subtitle come from the list of known agents, so a new
 * agent appears there without an edit.
 */
import { agentPrograms, KNOWN_AGENTS } from "../../common/agents/agentPrograms.js";
import { shortcutText } from "../lib/shortcutText.js";
import type { Workflow } from "../project/projectRecord.js";

/** Texts for the page where a project begins, and the pages it leads to. */

export const composerTexts = {
  title: "Point Ostrand at the work.",
  subtitle: `Describe what you’re building, auditing, or proving and attach the code. Ostrand sets it up as a task you hand to any model — ${KNOWN_AGENTS.map((id) => agentPrograms[id].shortName).join(", ")}. Starting it opens the governed run and starts the chain-recorded proof.`,
  primaryLabel: "Open task",
  primaryRunningLabel: "Opening…",
  launchHint: `${shortcutText("Enter").replace("+", " + ")} to open the task`,
  hostedOptInLabel: "Draft a roadmap first with the hosted planner",
  hostedOptInNote:
    "Optional · sends a capped sample of the attached source to Ostrand’s hosted planner.",
} as const;

/**
 * The satisfies clause checks each id against Workflow, while as const keeps the literal ids for
 * callers.
 */
export const composerWorkflows = [
  { id: "build", label: "Build" },
  { id: "audit", label: "Audit" },
  { id: "troubleshoot", label: "Troubleshoot" },
] as const satisfies readonly { id: Workflow; label: string }[];

export function launchRoute(launch: {
  requestedCloud: boolean;
  web: boolean;
  authed: boolean;
  localMode: boolean;
}): "local-dispatch" | "cloud-generate" {
  // Sign-in and local mode count only in a browser. With web and localMode both true, even a
  // signed-in user gets local-dispatch.
  const isOutOfReach = launch.web && (!launch.authed || launch.localMode);
  // The cloud is never picked unasked: without requestedCloud the result is local-dispatch
  // whatever the other flags say.
  return launch.requestedCloud && !isOutOfReach ? "cloud-generate" : "local-dispatch";
}
