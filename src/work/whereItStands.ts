import {
  acceptedStates,
  preDispatchStates,
  RETURN_ON_TABLE_STATES,
  type StateRead,
} from "../../common/board/packet/states.js";
import type { RunStatus } from "../../common/runs/runs.js";
import { acceptedLabel, acceptedOverrideLabel } from "../board/stateLabels.js";
import { agentReportLine, reportAge } from "../lanes/ledger/agentReport.js";
import type { AgentReport, LedgerRow, ObservedRun, WhoseMove } from "../lanes/ledger/ledgerRow.js";
import { visibleAgentReport } from "../lanes/ledger/whoseMove.js";
import { type ReturnStep, returnStep } from "../lanes/returnStep.js";
import type { VerifyState } from "../lanes/verifyState.js";
import { isAtWork } from "../runs/runStates.js";
import { jobStateDefinition } from "./jobCards.js";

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
  action: "watch" | "check" | "unblock" | "none" | "review" | "dispatch";
  actionLabel: string;
  /** Explains the last word of `stands`. */
  definition?: string;
  /** The button for the current step. */
  button?: StepButton;
}

export type StepButton = ReturnStep | "start" | "release" | "unblock" | "merge" | "settle";

/** What the board's record says about the task's lanes. */
interface LaneStanding {
  /** The check state of the return under review. */
  verify?: VerifyState | undefined;
  /** Why the operator put a lane on hold. */
  heldBecause?: string | undefined;
  /** The agent hasn't run since its last instructions: the first ones, or a request for changes. */
  awaitsRun?: "first" | "changes" | undefined;
  /**
   * Accepted work that isn't merged yet. `open`: git can merge it. `conflict`: both sides changed
   * the same lines.
   */
  merge?: "open" | "conflict" | undefined;
}

interface StandingFacts extends LaneStanding {
  state: StateRead;
  whoseMove: WhoseMove;
  run: ObservedRun;
  verifiedAndAccepted: boolean;
  acceptedWithOverride: boolean;
  /** The agent's own report, if the operator may see it. */
  agentReport: AgentReport | null;
}

/** `isRecordVerified` says whether the record can prove an acceptance. */
export function standingFactsOf(
  row: LedgerRow,
  isRecordVerified: boolean,
  lanes: LaneStanding = {},
): StandingFacts {
  const isAccepted = isRecordVerified && acceptedStates.has(row.state);
  return {
    ...lanes,
    state: row.state,
    whoseMove: row.whoseMove,
    run: row.run,
    verifiedAndAccepted: isAccepted && !row.acceptedWithOverride,
    acceptedWithOverride: isAccepted && row.acceptedWithOverride,
    agentReport: visibleAgentReport(row),
  };
}

const ACCEPT_IT = "Accept it → Accepted ✓ on the record";

/** The first step is the current one. */
function stepsFrom(first: string, ...next: readonly string[]): Step[] {
  return [
    { label: first, state: "now" },
    ...next.map((label) => ({ label, state: "todo" }) as const),
  ];
}

function reviewNextSteps(): Step[] {
  return [
    { label: "Look at what the agent changed", state: "now" },
    {
      label: "Run the checks (attach the evidence, confirm it holds)",
      state: "todo",
      hint: "Available after you review.",
    },
    {
      label: ACCEPT_IT,
      state: "todo",
      hint: "Needs evidence attached and a passing check first — that’s what makes it proof.",
    },
  ];
}

export function whereItStands(facts: StandingFacts): Guidance {
  const { state, run, agentReport } = facts;
  if (run && isAtWork(run)) return BY_RUN[run.status];
  if (state === "DEFERRED" || state === "CLOSED") return PARKED;
  if (facts.heldBecause !== undefined) return held(facts.heldBecause, facts);
  if (agentReport?.status === "working" && facts.whoseMove === "model") {
    return reportedWorking(agentReport);
  }
  if (agentReport?.status === "quiet") return reportedQuiet(agentReport);
  if (state === "BLOCKED") return BLOCKED;
  if (facts.acceptedWithOverride) return withMerge(ACCEPTED_WITH_OVERRIDE, facts);
  if (facts.verifiedAndAccepted) return withMerge(ACCEPTED, facts);
  if (RETURN_ON_TABLE_STATES.has(state)) return returned(facts.verify);
  if (preDispatchStates.has(state)) return QUEUED;
  if (state !== "IN_PROGRESS") return UNCLEAR;
  if (facts.awaitsRun) return facts.awaitsRun === "changes" ? SENT_BACK : NOT_RUN;
  if (run) return BY_RUN[run.status];
  return run === null ? NOT_RUN : NOT_READ;
}

function held(reason: string, facts: StandingFacts): Guidance {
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

function withMerge(accepted: Guidance, { merge }: StandingFacts): Guidance {
  if (!merge) return accepted;
  const button = merge === "conflict" ? "settle" : "merge";
  return { ...accepted, steps: [...accepted.steps, ...MERGE_STEPS[merge]], button };
}

const MERGE_STEPS = {
  open: stepsFrom("Merge it into your branch"),
  conflict: stepsFrom("Request changes: the agent merges the lines that both sides changed"),
};

const PARKED: Guidance = {
  stands: "This task is parked — nobody’s move.",
  steps: [],
  action: "none",
  actionLabel: "Parked",
};

function reportedWorking(report: AgentReport): Guidance {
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

const ACCEPTED_WITH_OVERRIDE: Guidance = {
  stands: "Accepted with an override — its checks had not passed.",
  why: "You accepted this without passing checks, and your reason is on the record. It is kept apart from work whose checks passed.",
  steps: [
    { label: "Reviewed", state: "done" },
    { label: "Checks had not passed", state: "done" },
    { label: "Accepted with a recorded override", state: "done" },
  ],
  action: "none",
  actionLabel: acceptedOverrideLabel,
};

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

/**
 * `verify` is the result of the checks. It is absent if nobody knows which agent returned the work.
 */
function returned(verify: VerifyState = { kind: "never_run" }): Guidance {
  const button = returnStep(verify);
  return {
    stands: `An agent says this is done${whatChecksSay(verify)}.`,
    why: 'An agent’s "done" is a claim. Ostrand won’t call it Accepted ✓ until there’s evidence and you’ve checked it — that’s the whole guarantee.',
    steps: verify.kind === "passed" ? PASSED_STEPS : RETURN_STEPS[button],
    action: "review",
    actionLabel: "Review what changed",
    button,
  };
}

const RETURN_STEPS: Readonly<Record<ReturnStep, readonly Step[]>> = {
  checks: stepsFrom("Run the checks", ACCEPT_IT),
  accept: stepsFrom("Accept it with your reason on the record, or request changes"),
  changes: stepsFrom("Request changes", "The agent works on it again and returns it", ACCEPT_IT),
};

const PASSED_STEPS: readonly Step[] = [
  { label: "Checks passed", state: "done" },
  ...stepsFrom(ACCEPT_IT, "Merge it into your branch"),
];

function whatChecksSay(verify: VerifyState): string {
  switch (verify.kind) {
    case "never_run":
    case "running":
      return " — but nothing has been verified yet";
    case "stale":
      return " — but its checks ran on older work";
    case "infra_blocked":
      return " — but its checks couldn’t run";
    case "failed":
      return verify.failCount > 0
        ? ` — but ${verify.failCount} of ${verify.checkCount} checks failed`
        : " — but its checks didn’t pass";
    case "scope_violated":
      return " — but it changed files outside its scope";
    case "passed":
      return ", and its checks passed";
    case "no_target":
      return " — but no copy of its work is known in which checks could run";
    default:
      return " — but its checks don’t count as a pass";
  }
}

const SENT_BACK: Guidance = {
  stands: "You sent this back — its agent hasn’t run again yet.",
  steps: stepsFrom("Run its agent again", "It returns for your review", ACCEPT_IT),
  action: "watch",
  actionLabel: "Run it again",
  button: "start",
};

const QUEUED: Guidance = {
  stands: "This is queued — no agent has started it yet.",
  steps: stepsFrom("Put an agent on it", "It works, then returns for review", ACCEPT_IT),
  action: "dispatch",
  actionLabel: "Start it",
  button: "start",
};

const NOT_RUN: Guidance = {
  stands: "This was started — no agent has been seen working on it yet.",
  steps: stepsFrom("Run its agent", "It works, then returns for review", ACCEPT_IT),
  action: "watch",
  actionLabel: "Run it",
  button: "start",
};

/** Until the runs were read, it isn't known whether the agent is working. */
const NOT_READ: Guidance = {
  ...NOT_RUN,
  stands: "This was started.",
  actionLabel: "Wait a moment",
};

const UNCLEAR: Guidance = {
  stands: "This needs your eyes — it isn’t running, and it isn’t accepted.",
  steps: reviewNextSteps(),
  action: "review",
  actionLabel: "Take a look",
};

const ENDED: Guidance = {
  stands: "This needs your eyes — its run ended, and nothing came back.",
  steps: stepsFrom(
    "Run it again, or look at what it left",
    "It returns for your review",
    ACCEPT_IT,
  ),
  action: "check",
  actionLabel: "Look at its run",
  button: "start",
};

/**
 * By the status of the task's run. If the agent may be working, this takes precedence over
 * everything else.
 */
const BY_RUN: Readonly<Record<RunStatus, Guidance>> = {
  queued: {
    stands: "This was started — its run waits for its turn.",
    steps: stepsFrom("The run begins", "It returns for your review", ACCEPT_IT),
    action: "watch",
    actionLabel: "Wait for its run",
  },
  running: {
    stands: "An agent is working on this right now.",
    steps: stepsFrom("Agent is working", "It returns for your review", ACCEPT_IT),
    action: "watch",
    actionLabel: "Watch it work",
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
    steps: stepsFrom("The run stops", "Run it again, or review what it left"),
    action: "watch",
    actionLabel: "Wait until it has stopped",
  },
  exited: ENDED,
  failed: ENDED,
  killed: ENDED,
  "unknown-after-quit": {
    ...ENDED,
    stands: "Ostrand closed while an agent was working on this. How its run ended isn’t known.",
  },
};
