/*
 * Turns the facts about a project into the header's status and main button. The functions here
 * only choose texts, icons and a destination, and leave it to the caller to act on them. Both the
 * status and the button come from ordered checks in which the first match wins, so moving a check
 * changes what is shown when several hold. A next step on the board goes before the project's
 * workflow, which decides only when there is no such step or the project is a sample.
 */
import {
  ArrowRight,
  CircleDot,
  Cloud,
  Link,
  type LucideIcon,
  Printer,
  Settings,
} from "lucide-react";
import type { StandingAct } from "../../../common/board/standing.js";
import { acceptedLabel, acceptedOverrideLabel } from "../../board/stateLabels.js";
import type { MarkState } from "../../components/ui/Mark.js";
import type { ProjectRecord, Workflow } from "../../project/projectRecord.js";
import { hasAttachedSource, needsSource } from "../../project/projectSource.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import {
  crewEntriesOf,
  crewStatusSummary,
  hasAnyReturnedCrew,
  hasLaunchedCrew,
  isCrewIdle,
} from "./crewSummary.js";
import { isOnlyWritten, type MissionFacts } from "./missionStatus.js";
import type { TaskTab } from "./taskTabs.js";

/** Texts for the page's header: the project's state and its main action. */

interface PanelStatus {
  label: string;
  mark: MarkState;
}

export function panelStatus(
  facts: Pick<
    MissionFacts,
    "project" | "web" | "hostedReview" | "isLaunching" | "endedRuns" | "taken"
  >,
): PanelStatus {
  const { project, web, hostedReview, isLaunching, endedRuns, taken } = facts;
  if (project.isDogfood) return { label: taskPanelCopy.sampleStatus, mark: "waiting" };
  if (isOnlyWritten(facts)) return { label: "Ready for an agent", mark: "waiting" };
  // A new launch hides the accepted label, so that the header can tell of the agents at work
  // again.
  if (taken && !isLaunching) {
    return taken.withOverride
      ? { label: acceptedOverrideLabel, mark: "override" }
      : { label: acceptedLabel, mark: "done" };
  }
  // Goes before the launch check: once an agent has returned, the count stays visible even while
  // others are being started.
  if (hasAnyReturnedCrew(project)) {
    const { hasAllReturns, returned, selected } = crewStatusSummary(project);
    // With one return from two selected agents this reads "1/2 returned".
    const label = hasAllReturns ? "All agents returned" : `${returned}/${selected} returned`;
    return { label, mark: "working" };
  }
  if (isLaunching) return { label: "Starting agents...", mark: "working" };
  // Must come before the check for a launched crew, which would otherwise say "Waiting on agents"
  // although their runs have ended.
  if (endedRuns.length > 0 || isCrewIdle(crewEntriesOf(project))) {
    return { label: "No agent is working", mark: "caution" };
  }
  if (hasLaunchedCrew(project)) return { label: "Waiting on agents", mark: "working" };
  // Reached only when no crew was launched, so a missing source matters here as something to
  // settle before the start.
  if (needsSource(project) && !hasAttachedSource(project)) {
    return { label: "Source needed", mark: "caution" };
  }
  if (!web) return { label: "Ready to launch", mark: "working" };
  // A missing service and a sign-in that is still unknown both get the second label.
  return hostedReview?.isSignedIn
    ? { label: "Hosted review ready", mark: "working" }
    : { label: "Ready for review", mark: "waiting" };
}

/** In a browser no agents can be launched, so the next step is the hosted review. */
export function isHostedReviewNext(project: ProjectRecord, web: boolean): boolean {
  // A project that needs a source must have one attached first. One that needs none passes at
  // once.
  return web && !hasLaunchedCrew(project) && (!needsSource(project) || hasAttachedSource(project));
}

interface PrimaryAction {
  label: string;
  icon: LucideIcon;
  /** `next-step` is the control in the task panel that does it. */
  leadsTo: TaskTab | "settings" | "hosted-review" | "next-step";
  /** Why the button is disabled. */
  disabledReason?: string;
}

export function taskPrimaryAction({
  project,
  nextAct,
  taken,
  isAsked,
}: Pick<MissionFacts, "project" | "nextAct" | "taken" | "isAsked">): PrimaryAction {
  if (nextAct && !project.isDogfood) {
    // An agent's question wins over the accepted wording. Without a question, "checks" reads
    // "Check it again" for accepted work and "Review the return" otherwise. Accepted work whose
    // act has no text of its own, such as "merge", falls back to NEXT_LABELS.
    const taskLabel = isAsked ? "Answer its agent" : taken && TAKEN_LABELS[nextAct];
    const label = taskLabel ?? NEXT_LABELS[nextAct];
    return { label, icon: ArrowRight, leadsTo: "next-step" };
  }
  const action = workflowAction(project.workflow);
  // Compares by identity, so workflowAction has to return the EXPORT object itself. A copy would
  // skip the cases below and offer the export before any agent has returned.
  if (action !== EXPORT) return action;
  if (project.isDogfood) return { label: "View proof record", icon: Printer, leadsTo: "chain" };
  if (hasAnyReturnedCrew(project)) return { ...action, label: "View evidence" };
  return {
    ...action,
    label: "Waiting for returns",
    disabledReason: "No selected agent has returned evidence yet.",
  };
}

/**
 * The record type demands a text for every act, so a new act doesn't compile until it has one
 * here.
 */
const NEXT_LABELS: Readonly<Record<StandingAct, string>> = {
  start: "Start its agent",
  run: "Run its agent",
  runAgain: "Run its agent again",
  handOver: "Hand it over",
  checks: "Review the return",
  accept: "Review the return",
  requestChanges: "Review the return",
  merge: "Land it",
  unpark: "Take it up again",
  unblock: "See the blocker",
  release: "Release it",
};

/** For work that the operator has accepted. */
const TAKEN_LABELS: Readonly<Partial<Record<StandingAct, string>>> = {
  checks: "Check it again",
  requestChanges: "Have it committed",
};

/** The main action in a browser, where only the hosted service is available. */
export function webPrimaryAction(isSignedIn: boolean | null, isReviewing: boolean): PrimaryAction {
  if (isSignedIn === false) return { label: "Open Settings", icon: Settings, leadsTo: "settings" };
  // Spreading false adds nothing, so the button stays enabled when neither condition holds. If
  // both hold, the later spread wins and the reason is the running review.
  return {
    label: isReviewing ? "Thinking..." : "Ask Ostrand",
    icon: Cloud,
    leadsTo: "hosted-review",
    ...(isSignedIn === null && { disabledReason: "Checking Ostrand sign-in." }),
    ...(isReviewing && { disabledReason: "The review is under way." }),
  };
}

const EXPORT: PrimaryAction = {
  label: "Export Evidence Pack",
  icon: Printer,
  leadsTo: "evidence",
};

/**
 * A workflow that isn't named here leads to the dashboard.
 */
function workflowAction(workflow: Workflow): PrimaryAction {
  if (workflow === "build") return { label: "Review proof", icon: Link, leadsTo: "chain" };
  if (["audit", "broadcast", "evidence", "sweep"].includes(workflow)) return EXPORT;
  return { label: "Open status", icon: CircleDot, leadsTo: "dashboard" };
}
