/*
 * Turns what is known of a task into the sentence, steps, action and button that tell the operator
 * where it stands. standingFactsOf gathers the facts from a ledger row and optional lane details,
 * and whereItStands picks the guidance from them: work in progress first, then closed, parked,
 * held and blocked tasks, and only then by stage through BY_STAGE. Many answers are constants that
 * are returned as they are or extended by spreading, so nobody may change a returned guidance or
 * its steps in place.
 */
import type { OverrideCause } from "../../common/board/opsSnapshot.js";
import type { Stage, StandingAct, TaskStanding } from "../../common/board/standing.js";
import { endSentence } from "../../common/lib/endSentence.js";
import { isLiveStatus, type RunRecord, type RunStatus } from "../../common/runs/runs.js";
import { acceptedLabel, acceptedOverrideLabel } from "../board/stateLabels.js";
import type { StepButton } from "../laneControls/nextStepPlace.js";
import type { AgentReport, LedgerRow, ObservedRun } from "../lanes/ledger/ledgerRow.js";
import { overrideText } from "../lanes/ledger/overrides.js";
import { agentReportLine, reportAge } from "../lanes/ledger/quietAgent.js";
import { visibleAgentReport } from "../lanes/ledger/whoseMove.js";
import { type MergeObstacle, mergeObstacles } from "../lanes/mergeObstacle.js";
import { WORKED_SINCE_CHECKS } from "../lanes/returnStep.js";
import type { VerifyState } from "../lanes/verifyState.js";
import { missingReturnReason, readingReturnText, runFailureReason } from "../runs/runOutcome.js";
import { neverStarted } from "../runs/runTexts.js";
import { jobStateDefinition } from "./jobCards.js";

/**
 * A list holds its done steps first, then at most one that is now, then those still to do. Closed
 * or merged work has no current step.
 */
export interface Step {
  label: string;
  state: "done" | "now" | "todo";
  hint?: string;
}

/** The state of a task, what comes next, and the one action to take now. */
export interface Guidance {
  stands: string;
  why?: string;
  steps: readonly Step[];
  /**
   * This is set apart from the button and can differ from it: accepted work has the action "none"
   * and still offers the button "merge".
   */
  action: "watch" | "check" | "unblock" | "none" | "review" | "dispatch";
  actionLabel: string;
  /** Explains the last word of `stands`. */
  definition?: string;
  /** The button for the current step. */
  button?: StepButton;
}

/**
 * All of these are optional, and a missing one reads as “not known” or “not so”. Without verify,
 * for example, a return is described as if its checks had never run.
 */
interface LaneDetails {
  /** The check state of the return under review. */
  verify?: VerifyState | undefined;
  /** Why the work under review can't be merged as it is. */
  obstacle?: MergeObstacle | undefined;
  /** Why the operator had to give a reason for his accept. */
  overrideCause?: OverrideCause | undefined;
  /** The operator accepted the work under review, and its agent has worked on it since. */
  isAcceptOutdated?: boolean | undefined;
  /** A merge of the work is on the record. */
  isLanded?: boolean | undefined;
  /** The operator merged the work without accepting it. */
  isOnlyMerged?: boolean | undefined;
  /** Why the operator put a lane on hold. */
  heldBecause?: string | undefined;
  /** Git can't merge the accepted work, because both sides changed the same lines. */
  hasConflict?: boolean | undefined;
}

export interface StandingFacts extends LaneDetails {
  standing: TaskStanding;
  /**
   * Undefined means that the runs haven't been read yet. given() then avoids saying that no agent
   * was seen at work.
   */
  run: ObservedRun;
  acceptedWithOverride: boolean;
  /** The name of the agent whose lane comes first. */
  agent: string;
  /** The agent's own report, if the operator may see it. */
  agentReport: AgentReport | null;
  /** The name of an agent that tried to return, and left a placeholder in its block. */
  unfilledBy?: string | undefined;
}

/**
 * Only the first lost return that names an agent is told. The lane details are left out where just
 * the row is known.
 */
export function standingFactsOf(row: LedgerRow, lanes: LaneDetails = {}): StandingFacts {
  const { standing, run, acceptedWithOverride, ownerName: agent } = row;
  return {
    ...{ ...lanes, standing, run, acceptedWithOverride, agent },
    agentReport: visibleAgentReport(row),
    unfilledBy: row.lostReturns.find(({ unfilledBy }) => unfilledBy)?.unfilledBy,
  };
}

/**
 * These two must stay above the constants that build their steps while the module loads, such as
 * BLOCKED. SETTLE_IT may stand further down, since only functions read it, and they run later.
 */
const ACCEPT_IT = "Accept it → Accepted ✓ on the record";
const MERGE_IT = "Land it: merge it into your branch";

/** The first step is the current one. */
function stepsFrom(first: string, ...next: readonly string[]): Step[] {
  return [
    { label: first, state: "now" },
    ...next.map((label) => ({ label, state: "todo" }) as const),
  ];
}

/**
 * The order of the checks decides which fact wins. A working agent is told even if the task is
 * parked, held or blocked, and a hold is told before a blocked state.
 */
export function whereItStands(facts: StandingFacts): Guidance {
  const { stage, state, acts } = facts.standing;
  if (stage === "working") return working(facts);
  if (state === "CLOSED") return PARKED;
  if (state === "DEFERRED") return parked(facts);
  // Compared with undefined, so that a hold with an empty reason still counts as a hold.
  if (facts.heldBecause !== undefined) return held(facts.heldBecause, facts);
  // Only the first lane decides whether this is a question. Without any lane, the general text for
  // blocked tasks is used.
  if (state === "BLOCKED") return facts.standing.lanes[0]?.asksOperator ? asked(facts) : BLOCKED;
  const guidance = BY_STAGE[stage](facts);
  const [next] = acts;
  const { unfilledBy } = facts;
  // Later spreads win. The first allowed act is only the default button, which the guidance of the
  // stage may replace: accepted work with a conflict turns "merge" into "settle". A return that
  // doesn't count replaces the sentence alone and keeps the steps and the button.
  return {
    ...(next && { button: next }),
    ...guidance,
    ...(unfilledBy && {
      stands: `${unfilledBy} tried to return this, but its return doesn’t count.`,
    }),
  };
}

/**
 * The Record type demands an entry for each Stage, so a new stage doesn't compile until it has its
 * guidance here.
 */
const BY_STAGE: Readonly<Record<Stage, (facts: StandingFacts) => Guidance>> = {
  working,
  accepted,
  merged,
  notChosen: acceptedGuidance,
  returned,
  ended,
  given,
  new: queued,
};

/**
 * whereItStands returns this directly, without adding a button from the allowed acts, so there is
 * none while an agent works.
 */
function working({ run, agentReport }: StandingFacts): Guidance {
  // The agent's own word counts only while no live run is observed. A live run is better evidence
  // and gets its text below; a status without an entry in BY_RUN, or no run at all, ends in
  // AT_WORK.
  if (agentReport && !(run && isLiveStatus(run.status))) return reportedWorking(agentReport);
  if (run?.returnLane) return HAS_RETURNED;
  return (run && BY_RUN[run.status]) ?? AT_WORK;
}

function accepted(facts: StandingFacts): Guidance {
  // The first allowed act tells why a merge has to wait: "checks" means newer work than the checks
  // saw, "requestChanges" means uncommitted changes. Both come before a failed result or a
  // conflict.
  const [next] = facts.standing.acts;
  if (next === "checks") return ACCEPTED_AND_CHANGED;
  if (next === "requestChanges") return ACCEPTED_UNCOMMITTED;
  // After an accept with an override, the text of the override is kept, and failed checks aren't
  // told as something new.
  const hasFailed = facts.verify?.kind === "failed" && !facts.acceptedWithOverride;
  const said = hasFailed ? ACCEPTED_AND_FAILED : acceptedGuidance(facts);
  // The steps so far are all done, so the one added here becomes the only current step.
  return facts.hasConflict
    ? { ...said, steps: [...said.steps, ...stepsFrom(SETTLE_IT)], button: "settle" }
    : { ...said, steps: [...said.steps, ...stepsFrom(MERGE_IT)], button: "merge" };
}

function merged(facts: StandingFacts): Guidance {
  if (facts.isOnlyMerged) return ONLY_MERGED;
  const said = acceptedGuidance(facts);
  // The step “Merged” is added only if a merge is on the record. Otherwise the text stops at the
  // accept.
  return facts.isLanded ? { ...said, steps: [...said.steps, ...ONLY_MERGED.steps] } : said;
}

function parked({ standing, agent }: StandingFacts): Guidance {
  // Stages without a text of their own give undefined here, and the general sentence for parked
  // tasks is used.
  const what = LIES_THERE[standing.stage]?.(agent);
  return {
    ...PARKED,
    stands: what ? `Parked. ${what}` : PARKED.stands,
    steps: stepsFrom("Un-park it, and it goes on where it stood"),
    button: "unpark",
  };
}

/** What waits while a task is parked. */
const LIES_THERE: Readonly<Record<Stage, ((agent: string) => string) | null>> = {
  working: (agent) => `${agent} is still working on it.`,
  accepted: (agent) => `${agent}’s accepted work waits to be merged.`,
  merged: null,
  returned: (agent) => `${agent}’s return waits for your review.`,
  ended: (agent) => `${agent}’s last run brought nothing back.`,
  given: (agent) => `${agent} has its instructions and hasn’t run yet.`,
  new: null,
  notChosen: null,
};

function held(reason: string, facts: StandingFacts): Guidance {
  // The reason has to be taken out before whereItStands is asked again, or it would come back here
  // without end.
  const { heldBecause: _, ...released } = facts;
  const next = whereItStands(released).steps.filter((step) => step.state !== "done");
  return {
    stands: "You put this on hold — it goes on once you release it.",
    why: `Your reason: “${reason}”`,
    steps: stepsFrom("Release it", ...next.map(({ label }) => label)),
    action: "unblock",
    actionLabel: "Release it",
    button: "release",
  };
}

/**
 * For work outside its scope, the last spread replaces the usual why, which speaks of checks that
 * didn't pass.
 */
function acceptedGuidance({ acceptedWithOverride, overrideCause }: StandingFacts): Guidance {
  if (!acceptedWithOverride) return ACCEPTED;
  return {
    stands: `Accepted with an override — ${overrideText(overrideCause)}.`,
    ...ACCEPTED_WITH_OVERRIDE,
    ...(overrideCause === "scope" && { why: OUT_OF_SCOPE_WHY }),
  };
}

const SETTLE_IT = "Request changes: the agent merges the lines that both sides changed";

const PARKED: Guidance = {
  stands: "This task is parked — nobody’s move.",
  steps: [],
  action: "none",
  actionLabel: "Parked",
};

function reportedWorking(report: AgentReport): Guidance {
  // The current step is split off because it alone gets the agent's report as its hint.
  const [now, ...next] = stepsFrom(
    "Agent reports working",
    "It returns for your review",
    ACCEPT_IT,
  );
  return {
    stands: `The agent reports it is working on this. Its last report was ${reportAge(report.ageSec)}.`,
    why: "This is the agent’s own report, not something Ostrand saw. No run is being watched for this task.",
    steps: now ? [{ ...now, hint: agentReportLine(report) }, ...next] : next,
    action: "watch",
    actionLabel: "Wait for its return",
  };
}

/**
 * Sets no button, so whereItStands offers the first allowed act, if there is one.
 */
function reportedQuiet(report: AgentReport): Guidance {
  return {
    stands: `${agentReportLine(report)}.`,
    why: "No run is being watched for this task, so Ostrand can’t tell whether the agent is still working. Its reports are its own word.",
    steps: stepsFrom("Check on the agent where it runs", "It returns for your review", ACCEPT_IT),
    action: "check",
    actionLabel: "Check on the agent",
  };
}

const BLOCKED: Guidance = {
  stands: "This is blocked — it can’t move until the blocker is cleared.",
  why: "Someone (or a gate) put a hold on it. Nothing proceeds past a hold until it’s lifted.",
  steps: stepsFrom("Clear the blocker", "Re-run or re-dispatch", ACCEPT_IT),
  action: "unblock",
  actionLabel: "See the blocker",
  button: "unblock",
};

function asked({ agent }: StandingFacts): Guidance {
  return {
    stands: unfinishedText(agent),
    steps: stepsFrom(`Answer ${agent}`, "Run it again", "It returns for your review", ACCEPT_IT),
    action: "unblock",
    actionLabel: `Answer ${agent}`,
    button: "unblock",
  };
}

const unfinishedText = (agent: string) => `${agent} returned this unfinished — it couldn’t go on.`;

const ACCEPTED_WITH_OVERRIDE: Omit<Guidance, "stands"> = {
  why: "You accepted this without passing checks, and your reason is on the record. It is kept apart from work whose checks passed.",
  steps: [
    { label: "Reviewed", state: "done" },
    { label: "Accepted with a recorded override", state: "done" },
  ],
  action: "none",
  actionLabel: acceptedOverrideLabel,
};

const OUT_OF_SCOPE_WHY =
  "You accepted this all the same, and your reason is on the record. It is kept apart from work that passed.";

const ACCEPTED_MEANS = jobStateDefinition("proven") ?? "";

const ACCEPTED: Guidance = {
  stands: "Accepted ✓ — checks passed and you accepted it, with a receipt.",
  why: 'This is the only "done" Ostrand records: you checked it and accepted it, and the chain holds the proof.',
  steps: [
    { label: "Reviewed", state: "done" },
    { label: "Verified", state: "done" },
    { label: "Accepted ✓", state: "done", hint: ACCEPTED_MEANS },
  ],
  action: "none",
  actionLabel: acceptedLabel,
  definition: ACCEPTED_MEANS,
};

/** The accept stands, but the same work has been checked again since. */
const ACCEPTED_AND_FAILED: Guidance = {
  stands: "You accepted this — but its newest checks failed.",
  why: "They ran again on the work that you accepted. A merge asks for your reason, or request changes.",
  steps: [
    { label: "Reviewed", state: "done" },
    { label: "Accepted", state: "done" },
  ],
  action: "none",
  actionLabel: acceptedLabel,
};

/**
 * Builds on the constant above and must stay below it. The steps become two done ones, then “Run
 * the checks again” as the current one, then the merge.
 */
const ACCEPTED_AND_CHANGED: Guidance = {
  ...ACCEPTED_AND_FAILED,
  stands: `You accepted this — but ${WORKED_SINCE_CHECKS}.`,
  why: "A merge takes only what the checks have seen.",
  steps: [...ACCEPTED_AND_FAILED.steps, ...stepsFrom("Run the checks again", MERGE_IT)],
};

const ACCEPTED_UNCOMMITTED: Guidance = {
  ...ACCEPTED_AND_FAILED,
  stands: `You accepted this${mergeObstacles.uncommitted.said}.`,
  why: "A merge takes commits alone. Request changes, and its agent commits them.",
  steps: [...ACCEPTED_AND_FAILED.steps, ...stepsFrom("Have its changes committed", MERGE_IT)],
};

const ONLY_MERGED: Guidance = {
  stands: "You merged this into your branch, without accepting it first.",
  steps: [{ label: "Merged", state: "done" }],
  action: "none",
  actionLabel: "Merged",
};

/**
 * Running checks come first, then an obstacle to the merge, then the result of the checks. An
 * obstacle therefore hides even a passed result in the sentence.
 */
function returned(facts: StandingFacts): Guidance {
  const { verify, standing } = facts;
  const { said, why } = facts.isAcceptOutdated ? ACCEPTED_BEFORE : CLAIMED;
  const review = { why, action: "review", actionLabel: "Review what changed" } as const;
  // While there is a conflict, an accept wouldn't be the end of it, so the lists that begin with
  // the checks lead to a request for changes.
  const last = facts.hasConflict ? SETTLE_IT : ACCEPT_IT;
  // Until they have ended, their last result advises nothing.
  if (verify?.kind === "running") {
    const steps = stepsFrom("Its checks are running", last);
    return { ...review, stands: `${said}, and its checks are running.`, steps, button: "checks" };
  }
  const obstacle = facts.obstacle && mergeObstacles[facts.obstacle];
  // An obstacle can name its own next act, which beats the first allowed one. If only the report
  // isn't committed, "requestChanges" comes first among the acts, yet the button is "accept".
  const next = obstacle?.next ?? standing.acts[0];
  const isPassed = verify?.kind === "passed" && next === "accept";
  // The steps for the checks can't be a constant like the others, since their last step depends on
  // the conflict.
  const stepsAt = { ...RETURN_STEPS, checks: stepsFrom("Run the checks", last) };
  // Without a next act, the steps for the checks are shown. An act that has no list, such as
  // "handOver", gives no steps.
  const steps = isPassed ? PASSED_STEPS : (stepsAt[next ?? "checks"] ?? []);
  return {
    ...review,
    stands: `${said}${obstacle?.said ?? whatChecksSay(verify)}.`,
    steps: obstacle?.first ? stepsFrom(obstacle.first, "Run the checks", last) : steps,
    ...(next && { button: next }),
  };
}

const CLAIMED = {
  said: "An agent says this is done",
  why: 'An agent’s "done" is a claim. Ostrand won’t call it Accepted ✓ until there’s evidence and you’ve checked it — that’s the whole guarantee.',
};

const ACCEPTED_BEFORE = {
  said: "You accepted an earlier state of this. Its agent has worked on it since",
  why: "Your accept covers only what you saw. Look at what changed, and accept it again.",
};

const RETURN_STEPS: Readonly<Partial<Record<StandingAct, readonly Step[]>>> = {
  accept: stepsFrom("Accept it with your reason on the record, or request changes"),
  requestChanges: stepsFrom(
    "Request changes",
    "The agent works on it again and returns it",
    ACCEPT_IT,
  ),
  start: stepsFrom("Put an agent on it", "It works, then returns for review", ACCEPT_IT),
};

const PASSED_STEPS: readonly Step[] = [
  { label: "Checks passed", state: "done" },
  ...stepsFrom(ACCEPT_IT),
];

/** Without a known result, nothing was verified. */
function whatChecksSay(verify: VerifyState = { kind: "never_run" }): string {
  // Each text continues the sentence of returned(): it brings its own comma or dash and leaves out
  // the full stop.
  switch (verify.kind) {
    case "never_run":
    case "running":
      // This asks only whether the key is there, not for its value, so a state whose checks aren't
      // new must leave the key out.
      return "areNew" in verify
        ? ", and it brings checks, which haven’t run yet"
        : " — but nothing has been verified yet";
    case "stale":
      return " — but its checks ran on older work";
    case "infra_blocked":
      return " — but its checks couldn’t run";
    case "failed":
      // With failCount 1 and checkCount 2 this says “1 of 2 checks failed”. A failure without any
      // counted check gets the text without numbers.
      return verify.failCount > 0
        ? ` — but ${verify.failCount} of ${verify.checkCount} checks failed`
        : " — but its checks didn’t pass";
    case "scope_violated":
      return " — but it changed files outside its scope";
    case "passed":
      return ", and its checks passed";
    case "no_exam":
      return " — but no checks ran";
    case "no_target":
      return " — but no copy of its work is known in which checks could run";
    // A kind that isn't listed is never told as a pass.
    default:
      return " — but its checks don’t count as a pass";
  }
}

/** Nobody can tell: a terminal can also be open in the copy without an agent. */
const runIt = (isSentBack = false) =>
  `Run its agent${isSentBack ? " again" : ""}, unless it is at work in a terminal`;

/** The agent hasn't run since its newest instructions. */
function given({ standing, run, agent, agentReport }: StandingFacts): Guidance {
  // Without a lane, the task counts as not sent back.
  const [lane] = standing.lanes;
  const { stands, later } = lane?.isSentBack
    ? {
        stands: "You sent this back — its agent hasn’t run again yet.",
        later: "It returns for your review",
      }
    : {
        stands: "This was started — no agent has been seen working on it yet.",
        later: "It works, then returns for review",
      };
  // Until the runs were read, it isn't known whether the agent is working.
  if (run === undefined) {
    const steps = stepsFrom(runIt(lane?.isSentBack), later, ACCEPT_IT);
    return { stands: "This was started.", steps, action: "watch", actionLabel: "Wait a moment" };
  }
  // Asked only once the runs are known, because the text says that no run is being watched.
  if (agentReport?.status === "quiet") return reportedQuiet(agentReport);
  const label = givenStep(standing.acts[0], agent, lane?.isSentBack);
  return { stands, steps: stepsFrom(label, later, ACCEPT_IT), action: "watch", actionLabel: label };
}

function givenStep(next: StandingAct | undefined, agent: string, isSentBack = false): string {
  if (next === "handOver") return `Hand it to ${agent}`;
  if (next === "start")
    return isSentBack ? `Give ${agent} its new instructions` : "Put an agent on it";
  return runIt(isSentBack);
}

const QUEUED: Guidance = {
  stands: "This is queued — no agent has started it yet.",
  steps: stepsFrom("Put an agent on it", "It works, then returns for review", ACCEPT_IT),
  action: "dispatch",
  actionLabel: "Start it",
  button: "start",
};

/** Another agent may have worked on it before the operator reassigned it. */
function queued({ standing, agent }: StandingFacts): Guidance {
  // “No agent has started it” would be untrue after a reassignment, so the sentence then speaks of
  // the present agent alone.
  if (standing.formerAgents.length === 0) return QUEUED;
  return { ...QUEUED, stands: `This is queued — ${agent} hasn’t started it yet.` };
}

const OR_LOOK = "or look in its working notes at what it left";

/** The agent ran, or said that it can't go on. */
function ended({ run, standing, agent }: StandingFacts): Guidance {
  // At this stage, a recorded return is one that the agent couldn't finish, so its own word is
  // told and not how the run ended.
  const isBlocked = standing.lanes[0]?.returned !== undefined;
  const next = standing.acts[0] === "handOver" ? `Hand it to ${agent} again` : "Run it again";
  return {
    stands: isBlocked ? unfinishedText(agent) : howItEnded(run),
    steps: stepsFrom(`${next}, ${OR_LOOK}`, "It returns for your review", ACCEPT_IT),
    action: "check",
    actionLabel: "Look at its run",
  };
}

function howItEnded(run: ObservedRun): string {
  // From the most to the least specific: a return that is on its way mustn't be told as a run that
  // brought nothing. Without a run, the last sentence is used.
  if (run?.returnLane) return "Its agent has returned — the record doesn’t show the return yet.";
  const reason = run && missingReturnReason(run);
  if (reason) return reason;
  if (run?.status === "unknown-after-quit") {
    return "Ostrand closed while an agent was working on this. How its run ended isn’t known.";
  }
  return run && neverStarted(run)
    ? `This needs your eyes — its run never started${whyNot(run)}`
    : "This needs your eyes — its run ended, and nothing came back.";
}

function whyNot(run: RunRecord): string {
  const reason = runFailureReason(run);
  // Both results end the sentence themselves, so the caller adds no full stop. The reason “codex
  // isn't installed” becomes “: codex isn't installed.”
  return reason === null ? ", and no reason was recorded." : `: ${endSentence(reason)}`;
}

const AT_WORK: Guidance = {
  stands: "An agent is working on this right now.",
  steps: stepsFrom("Agent is working", "It returns for your review", ACCEPT_IT),
  action: "watch",
  actionLabel: "Watch it work",
};

const HAS_RETURNED: Guidance = {
  stands: readingReturnText,
  steps: stepsFrom("You review its return", ACCEPT_IT),
  action: "watch",
  actionLabel: "Wait for its return",
};

/** A live run whose status needs other words. */
const BY_RUN: Readonly<Partial<Record<RunStatus, Guidance>>> = {
  queued: {
    stands: "This was started — its run waits for its turn.",
    steps: stepsFrom("The run begins", "It returns for your review", ACCEPT_IT),
    action: "watch",
    actionLabel: "Wait for its run",
  },
  "running-from-before": {
    stands: "An agent is still working on this, in a run from before Ostrand was closed.",
    why: "Ostrand sees that it lives, and no longer what it prints.",
    steps: stepsFrom("Agent is working", "It returns for your review", ACCEPT_IT),
    action: "watch",
    actionLabel: "Wait for its return",
  },
  stopping: {
    stands: "The agent was asked to stop, and may still be working on this.",
    steps: stepsFrom("The run stops", `Run it again, ${OR_LOOK}`),
    action: "watch",
    actionLabel: "Wait until it has stopped",
  },
};
