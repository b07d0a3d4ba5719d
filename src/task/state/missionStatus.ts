/*
 * Turns the facts about a task into what its page says: a headline with the reason and the next
 * step, the list of steps done so far, and the state of the launch button. `missionStatus` first
 * deals with situations that hide the crew's progress, then takes the text for that progress and
 * lays a more urgent next step over it. The functions keep no state and only read the facts they
 * are given. The order of the conditions decides which text wins when several apply, so moving one
 * changes what the operator sees.
 */
import type { OverrideCause } from "../../../common/board/opsSnapshot.js";
import {
  lacksCommit,
  type Stage,
  type StandingAct,
  type TaskStanding,
} from "../../../common/board/standing.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import type { Tone } from "../../components/ui/tone.js";
import type { SetAsideTask } from "../../laneControls/acts/resumeTask.js";
import { overrideText } from "../../lanes/ledger/overrides.js";
import type { LostReturn } from "../../lanes/lostReturns.js";
import { uncommittedNote } from "../../lanes/mergeObstacle.js";
import { WORKED_SINCE_CHECKS } from "../../lanes/returnStep.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import {
  hasAttachedSource,
  needsSource,
  sourceRequiredMessage,
  workFolderFor,
} from "../../project/projectSource.js";
import { lastRunText } from "../../runs/runOutcome.js";
import {
  type CrewSummary,
  crewNames,
  crewOut,
  crewStatusSummary,
  hasAnyReturnedCrew,
  hasLaunchedCrew,
  isBlockedReturn,
  isCrewIdle,
  notSentText,
} from "./crewSummary.js";
import { crewLaneKey, isWithoutChecks, type LaneEvidence } from "./laneEvidence.js";

/** The state of a project, the reason for it, and the next step. */
interface MissionStatus {
  headline: string;
  explanation: string;
  next: string;
  tone: Tone;
}

export interface MissionFacts {
  project: ProjectRecord;
  /** By lane key. */
  lanes: Readonly<Record<string, LaneEvidence>>;
  /** The last runs of all agents that haven't returned, if none of them is still working. */
  endedRuns: readonly RunRecord[];
  /** Of the latest task. */
  lostReturns: readonly LostReturn[];
  /** The latest task if its work was accepted. */
  taken: TakenTask | null;
  /** An agent returned that it can't go on, and waits for an answer. */
  isAsked?: boolean;
  /** The next step with the latest task, as on every other page. */
  nextAct: StandingAct | undefined;
  /** The slug of the agent whose work it is about. */
  nextAgent?: string | undefined;
  /** The names of other agents that wait for their run on the latest task. */
  alsoToRun: readonly string[];
  /** The latest task if the operator has to take it up again first. */
  setAside: SetAsideTask | null;
  /** The lanes of the latest task whose work can be sent back. */
  judgedLanes: readonly string[];
  /**
   * Outranked only by a running review, the sample project and the browser that can only write
   * tasks.
   */
  isLaunching: boolean;
  isReviewing: boolean;
  /** Only some browsers don't save anything. */
  isSaved: boolean;
  /**
   * Without a hosted service this ends in `WRITTEN`. With one, it changes only the text for an
   * operator who is signed in and hasn't launched anything.
   */
  web: boolean;
  /** Null if there is no hosted service. */
  hostedReview: { isSignedIn: boolean | null } | null;
}

/** In a browser without a hosted service, nobody can work on a task or review it. */
export function isOnlyWritten({ web, hostedReview }: Pick<MissionFacts, "web" | "hostedReview">) {
  // Both conditions are needed: the desktop app can start local agents even if `hostedReview` is
  // null.
  return web && hostedReview === null;
}

/**
 * The first condition that holds wins, up to the launch. After that the crew's progress gives the
 * basis, and an answer or a next act may replace parts of it. Lost returns and waiting agents are
 * added only there, so they don't appear beside the fixed texts.
 */
export function missionStatus(facts: MissionFacts): MissionStatus {
  const { project, isLaunching, isReviewing } = facts;
  // Has to come first, because the sample's crew and records would otherwise be described like a
  // real task.
  if (project.isDogfood) return SAMPLE;
  if (isOnlyWritten(facts)) return WRITTEN;
  // A missing source is the headline only while nothing has begun. Once agents were launched,
  // their progress is more important, although `launchControl` still asks for the source.
  if (isSourceMissing(facts) && !hasLaunchedCrew(project) && !isReviewing && !isLaunching) {
    return {
      headline: "Source required before agent launch",
      explanation: sourceRequiredMessage(project),
      next: "Use Task source above to attach the real repo, folder, URL, export, automation, or docs target. Then start local agents.",
      tone: "pending",
    };
  }
  if (isReviewing) return REVIEWING;
  if (isLaunching) return LAUNCHING;
  const status = crewStatus(facts);
  // A waiting question outranks the next act. If there is no act, or one without an entry such as
  // "checks", `next` is undefined and the crew's status stays as it is.
  const next = facts.isAsked ? ANSWER_IT : facts.nextAct && NEXT_STEPS[facts.nextAct];
  // The later spread wins field by field. For "unblock" the headline and explanation of the crew
  // remain, and only the next step and the tone change. "unpark" replaces all four.
  const { explanation, ...shown } = { ...status, ...next };
  const lost = facts.lostReturns.map(({ text }) => text);
  const alsoToRun = facts.alsoToRun.map((agent) => `${agent} waits for its run there too.`);
  // The explanation can be empty, for instance in a browser that saves nothing. The filter then
  // keeps the text from starting with a space.
  return {
    ...shown,
    explanation: [explanation, ...lost].filter(Boolean).join(" "),
    next: [shown.next, ...alsoToRun].join(" "),
  };
}

/**
 * An acceptance settles the task whatever its lanes say. A single return is enough to leave the
 * waiting text, even if other agents are still out; `returnedStatus` mentions those.
 */
function crewStatus(facts: MissionFacts): MissionStatus {
  const { project, taken } = facts;
  if (taken) return takenStatus(taken, facts.nextAct === "checks");
  if (hasAnyReturnedCrew(project)) return returnedStatus(facts);
  if (hasLaunchedCrew(project)) return waitingStatus(facts);
  return readyStatus(facts);
}

/** For steps that come before what the agents' progress suggests. */
const NEXT_STEPS: Readonly<Partial<Record<StandingAct, Partial<MissionStatus>>>> = {
  unpark: {
    headline: "Parked",
    explanation: "You set this task aside. What its agents returned stays with it.",
    next: "Un-park it, and it goes on where it stood.",
    tone: "neutral",
  },
  unblock: { next: "Unblock it, and it goes on where it stood.", tone: "pending" },
  release: { next: "Release its hold in Crew status.", tone: "pending" },
  runAgain: { next: "Run it again in Crew status, or paste a return from the agent window." },
  handOver: { next: "Start it in the agent's own window, and paste what it returns." },
  accept: { next: "Accept the returned work in Crew status, or request changes." },
  requestChanges: { next: "Request changes on the returned work in Crew status." },
};

/**
 * Has no headline or explanation, so those that describe the blocked return stay visible.
 */
const ANSWER_IT: Partial<MissionStatus> = {
  next: "Answer it in Crew status, and then run it again.",
  tone: "pending",
};

const SAMPLE: MissionStatus = {
  headline: "Sample project",
  explanation:
    "Illustrative sample — the status, records, and actions here are fixture data, not a live task.",
  next: "Open the Preview, Proof record, and Evidence tabs to see how a finished task reads. Real tasks run from the desktop app and produce hash-chained local records.",
  tone: "neutral",
};

const WRITTEN: MissionStatus = {
  headline: "Ready for an agent",
  explanation: "Agents work from the desktop app.",
  next: "To have an agent do it, write the task in the desktop app.",
  tone: "neutral",
};

const REVIEWING: MissionStatus = {
  headline: "Hosted review running",
  explanation: "Ostrand is asking the platform providers for a governed review of this task.",
  next: "Stay on this page. The review will appear in the task thread when the service returns.",
  tone: "hud",
};

const LAUNCHING: MissionStatus = {
  headline: "Starting local agents",
  explanation:
    "Ostrand is creating a queue packet, writing agent handoffs, and opening the selected local agent apps.",
  next: "Stay on this page. Ostrand will list the packet, inbox, and handoff paths when launch finishes.",
  tone: "hud",
};

/** A task whose work the operator accepted. */
interface TakenTask {
  taskId: string;
  /**
   * The texts name only the agent of the first lane.
   */
  standing: Pick<TaskStanding, "stage" | "lanes">;
  /** Its checks hadn't passed. */
  withOverride: boolean;
  /**
   * May be missing even with an override. `overrideText` then says that the checks had not passed.
   */
  overrideCause?: OverrideCause | undefined;
}

function takenStatus(
  { taskId, standing, withOverride, overrideCause }: TakenTask,
  needsChecks: boolean,
): MissionStatus {
  // The list can be empty. The sentence then refers to the board's record instead of naming an
  // agent.
  const [lane] = standing.lanes;
  const taken = lane
    ? `You took the work of ${agentDisplayName(lane.agent)}`
    : "The board's record shows it";
  const headline = `The work on ${taskId} was accepted`;
  // Comes before the override and the commit, because work that changed after its checks has to be
  // checked again before either matters for merging.
  if (needsChecks) {
    return {
      headline,
      explanation: `${taken}, but ${WORKED_SINCE_CHECKS}.`,
      next: "Run its checks again in Crew status, and then merge it.",
      tone: "pending",
    };
  }
  // The next step depends first on a missing commit, since there is nothing to merge without it,
  // and then on the stage. An override keeps the muted tone, so that the work doesn't look
  // verified.
  return {
    headline,
    explanation: withOverride ? `${taken}, though ${overrideText(overrideCause)}.` : `${taken}.`,
    next:
      lane && lacksCommit(lane)
        ? `${uncommittedNote} Request changes, and its agent commits them.`
        : (TAKEN_STEPS[standing.stage] ?? ALL_MERGED),
    tone: withOverride ? "muted" : "verified",
  };
}

/**
 * Used for each stage without an entry in `TAKEN_STEPS`, so a new stage that still needs a step
 * has to be added there.
 */
const ALL_MERGED = "Nothing is left to merge.";
const TAKEN_STEPS: Partial<Record<Stage, string>> = {
  accepted: "Land it: merge it into your branch, from its row in Crew status.",
};

function waitingStatus({ project, endedRuns }: MissionFacts): MissionStatus {
  // Looked at before the crew's status, because lanes can still be marked as opened after their
  // runs have ended. Each ended run adds its own sentence.
  if (endedRuns.length > 0) {
    return {
      headline: "No agent is working - no return yet",
      explanation: endedRuns.map((run) => lastRunText(run, agentDisplayName(run.agent))).join(" "),
      next: "Run it again in Crew status, or paste a return from the agent window.",
      tone: "pending",
    };
  }
  const { crew, opened, selected } = crewStatusSummary(project);
  // Covers a handoff that was sent but not started. With Codex "sent" and Claude "not-configured",
  // the page says "Handed over - no agent is working" instead of claiming progress.
  if (isCrewIdle(crew)) {
    return {
      headline: "Handed over - no agent is working",
      explanation:
        `Handed to ${crewNames(crewOut(crew))}, and not started since. ${notSentText(crew)}`.trim(),
      next: "Run it in Crew status, or start it in its own window and paste what it returns.",
      tone: "pending",
    };
  }
  // Names only the agents that are out. Those that never received the task are added by
  // `notSentText`; if there are none, the trim below removes the space left at the end.
  const waiting = `Waiting on ${crewNames(crewOut(crew))} to return evidence.`;
  return {
    headline: "Crew is working - waiting on returns",
    explanation:
      `Ostrand opened ${opened} of ${selected} lanes. ${waiting} ${notSentText(crew)}`.trim(),
    next: "Click Check for returns. If nothing changes, use the Crew status buttons to reopen the handoff or paste a return from the agent window.",
    tone: "hud",
  };
}

/**
 * The checks run from the most to the least urgent: blocked returns, missing returns, all
 * verified, and finally returns that are complete but not verified.
 */
function returnedStatus(facts: MissionFacts): MissionStatus {
  const summary = crewStatusSummary(facts.project);
  const { crew, selected, blockedReturns } = summary;
  const verified = verifiedCount(facts);
  // One returned lane whose checks could run is enough to keep the advice about checks. It
  // disappears only if all returned lanes began without any.
  const hasChecks = !isWithoutChecks(crew, facts.lanes);
  // A blocked return is reported even while others are missing. With Codex opened and Claude
  // returned as BLOCKED, the headline is "1 of 2 returned without a clean completion", not "1 of 2
  // agents returned".
  if (summary.hasBlockedReturns) {
    // If no names come out, the texts below use "A lane" and "the blocked lane" instead.
    const blocked = crewNames(crew.filter(isBlockedReturn));
    return {
      headline: `${blockedReturns} of ${selected} returned without a clean completion`,
      explanation: `${blocked || "A lane"} returned blocked, partial, or unreviewed, so this task is not ready to seal. ${hasChecks ? "Run the committed checks and accept" : "Accept"} those lanes - or resolve what blocked them - first.`,
      next: `Open ${blocked || "the blocked lane"}'s return, then re-run or request changes on that lane — or accept it explicitly if the partial result is acceptable — before sealing.`,
      tone: "pending",
    };
  }
  if (!summary.hasAllReturns) return someReturned(summary);
  // Past the two conditions above, nothing is blocked or missing. Two passed lanes out of two end
  // here, while one of two falls through to "1/2 verified".
  if (verified === selected) {
    return {
      headline: "All lanes returned and passed their checks",
      explanation:
        "Every selected agent returned, and every lane passed the checks its repo committed, against the exam pinned at dispatch.",
      next: "Review the returned reports, then export the evidence pack or request changes.",
      tone: "verified",
    };
  }
  return {
    headline: `All selected agents returned · ${verified}/${selected} verified`,
    explanation: `Every selected agent has returned a signal. A return is an arrival, not a result${hasChecks ? " — run the committed checks on each lane before sealing or exporting" : ""}.`,
    next: `${hasChecks ? "Run the committed checks on each returned lane from Crew status. " : ""}Unverified lanes should not be sealed or exported as proof.`,
    tone: "pending",
  };
}

function someReturned({ crew, selected, returned }: CrewSummary): MissionStatus {
  // Only the first returned agent is named, even if several are back; the headline has the number.
  const first = crew.find(({ status }) => status === "returned");
  // Empty if the remaining agents were never sent the task. The text then offers to send it to
  // them instead of telling the operator to wait.
  const others = crewNames(crewOut(crew));
  const sentences = [
    `${agentDisplayName(first?.id ?? "")} has returned.`,
    others && `Still waiting on ${others} before the proof record is complete.`,
    notSentText(crew),
  ];
  return {
    headline: `${returned} of ${selected} agents returned`,
    explanation: sentences.filter(Boolean).join(" "),
    next: others
      ? `Use Check for returns first — rail-connected agents land on their own. If ${others} is off the rail and already answered in its own window, paste that answer with Paste return (fallback).`
      : "Review what returned in Crew status. Who doesn't have the task yet can still be sent it there.",
    tone: "pending",
  };
}

function readyStatus({ project, web, hostedReview, isSaved }: MissionFacts): MissionStatus {
  // Empty without a work folder, so the sentences below read correctly with or without it.
  const against = sourcePhrase(project);
  const explanation = isSaved ? "Ostrand saved the request, source, and crew selection." : "";
  // A browser without a hosted service was already answered with `WRITTEN`, so this is the desktop
  // app, where local agents are the only way to go on.
  if (!hostedReview) {
    return {
      headline: "Ready to launch",
      explanation,
      next: `Click Start local agents for installed apps${against}.`,
      tone: "hud",
    };
  }
  // Must stay above the test for signed out: null is falsy too, and the page would ask for a
  // review before the sign-in state is known.
  if (hostedReview.isSignedIn === null) {
    return {
      headline: "Checking service access",
      explanation:
        "Ostrand is checking whether the local app bridge and optional Ostrand cloud sign-in are available.",
      next: "If this does not change, open Settings and confirm local bridge and optional Ostrand account status.",
      tone: "neutral",
    };
  }
  if (!hostedReview.isSignedIn) {
    return {
      headline: "Ready for review",
      explanation,
      next: `Ask Ostrand for a hosted platform review, or start local agents later for deeper returned-evidence work${against}.`,
      tone: "pending",
    };
  }
  // Only signed-in operators get this far. In the browser the hosted review comes first, because
  // local agents need the desktop app.
  if (web) {
    return {
      headline: "Hosted review ready",
      explanation: `${isSaved ? "The brief and source are saved. " : ""}Ask Ostrand runs through the platform provider lane; local Claude, Codex, Cursor, and Copilot lanes are optional desktop evidence lanes.`,
      next: "Ask Ostrand now for a governed hosted review. Open the desktop app only when you want local handoffs, return scanning, and returned-evidence deep dives.",
      tone: "hud",
    };
  }
  return {
    headline: "Ready to review or launch agents",
    explanation:
      "The brief and source are saved. Ostrand can run a hosted review now, or you can launch installed local agents for a deeper evidence loop.",
    next: `Ask Ostrand for the platform review, or click Start local agents for installed apps${against}. Codex can use its CLI bridge; Claude and Cursor may require visible paste/confirm until their native adapters are wired.`,
    tone: "verified",
  };
}

/**
 * Begins with a space because it is placed directly before a full stop: the folder /work/shop
 * gives "for installed apps against /work/shop."
 */
function sourcePhrase(project: ProjectRecord): string {
  const folder = workFolderFor(project);
  return folder ? ` against ${folder.trim()}` : "";
}

/**
 * Says nothing about whether agents were launched. `missionStatus` adds that condition itself, and
 * `launchControl` deliberately does without it.
 */
function isSourceMissing({ project }: Pick<MissionFacts, "project">): boolean {
  return needsSource(project) && !hasAttachedSource(project);
}

/** How many agents have a latest return that passed the checks. */
function verifiedCount({ project, lanes }: Pick<MissionFacts, "project" | "lanes">): number {
  // A project without a crew counts as zero.
  return (project.crewStatus ?? []).filter((lane) => {
    // Null for an agent without a task, which therefore never counts as verified. Otherwise the
    // key looks like `codex::TASK-1` and finds the lane's record, if there is one.
    const key = crewLaneKey(lane);
    return key !== null && lanes[key]?.state.kind === "passed";
  }).length;
}

interface MissionStep {
  label: string;
  /**
   * Already formatted against the number of selected agents, such as "1/2".
   */
  count: string;
  /**
   * Not the same as a full count: some steps are done as soon as one agent has reached them.
   */
  isDone: boolean;
}

/** The steps from writing the task to checked work. */
export function missionSteps(
  facts: Pick<MissionFacts, "project" | "lanes" | "isSaved">,
): MissionStep[] {
  const { selected, sent, opened, returned, hasAllReturns } = crewStatusSummary(facts.project);
  const verified = verifiedCount(facts);
  // By default one agent is enough to mark a step as done. With one return from two agents,
  // "Return received" shows "1/2" and is done.
  const step = (label: string, count: number, isDone = count > 0) => ({
    label,
    count: `${count}/${selected}`,
    isDone,
  });
  // The first and last steps set `isDone` themselves. The brief exists whatever the crew looks
  // like, and checks count as passed only when all returns are in and each selected lane is
  // verified; one of two stays open.
  return [
    step(facts.isSaved ? "Brief saved" : "Brief written", selected, true),
    step("Handoff sent", sent),
    step("Agent lane opened", opened),
    step("Return received", returned),
    step("Checks passed", verified, hasAllReturns && verified === selected),
  ];
}

interface LaunchControl {
  /**
   * Shown even if the button is closed, so it also has to make sense as a state, like "Starting
   * agents...".
   */
  label: string;
  /** Why no agents can be started now. */
  closed?: string;
  /** What the operator may not expect of it. */
  note?: string;
}

/**
 * Every button that starts the agents uses this rule, because pressing a second one would start the
 * agents twice.
 */
export function launchControl(
  facts: Pick<MissionFacts, "project" | "isAsked" | "isLaunching" | "isReviewing">,
): LaunchControl {
  const { project, isAsked, isLaunching, isReviewing } = facts;
  // Comes first, so even a crew that was already launched shows "Attach source first" if the
  // source is missing.
  if (isSourceMissing(facts)) {
    return { label: "Attach source first", closed: "This task needs a source first." };
  }
  if (isLaunching) return { label: "Starting agents...", closed: "The agents are being started." };
  // Closed only until the first return. After that a launch is offered again, but as a second
  // task.
  if (isWaiting(project)) {
    const closed = "The agents read new messages in their next run.";
    return { label: "Launch already sent", closed };
  }
  // A running review closes the button but leaves its label alone. If none is running, `false` is
  // spread, which adds no `closed` field, and the button is open.
  return {
    ...(hasAnyReturnedCrew(project)
      ? { label: "Relaunch agents", note: isAsked ? ANSWER_INSTEAD : SECOND_TASK }
      : { label: "Start local agents" }),
    ...(isReviewing && { closed: "A hosted review is running." }),
  };
}

/**
 * Must stay above `ANSWER_INSTEAD`, which reads it as soon as the module loads. The label quoted
 * there has to match the button that `taskPrimaryAction` names.
 */
const SECOND_TASK = "This makes a second task.";
/** What the operator writes in the thread answers nobody. */
const ANSWER_INSTEAD = `${SECOND_TASK} To answer, press “Answer its agent” above.`;

/**
 * The first return ends the waiting, even if it is blocked or other agents are still working.
 */
function isWaiting(project: ProjectRecord): boolean {
  return hasLaunchedCrew(project) && !hasAnyReturnedCrew(project);
}

/** Whether checking for returns is more useful now than starting the agents again. */
export function prefersChecking(project: ProjectRecord): boolean {
  const { crew, hasBlockedReturns } = crewStatusSummary(project);
  // A blocked return counts even if nobody is out any more. Agents that never received the task
  // don't count, so one returned lane beside one that is "ready-to-brief" gives false.
  return hasBlockedReturns || crewOut(crew).length > 0;
}
