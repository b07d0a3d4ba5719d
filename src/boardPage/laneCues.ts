/** What a task needs from the operator, and the labels for what he can do. */
import { nextLane } from "../../common/board/nextActs.js";
import { isSettledState, type StateRead } from "../../common/board/packet/states.js";
import type { Stage, StandingAct } from "../../common/board/standing.js";
import type { Tone } from "../components/ui/tone.js";
import type { LedgerRow, NextAction, TruthGap } from "../lanes/ledger/ledgerRow.js";
import { agentReportsWorking, isUnseen } from "../lanes/ledger/whoseMove.js";

/**
 * Without a consequence, verbConsequence falls back to a text saying that it isn't described yet.
 */
interface VerbTexts {
  label: string;
  /** What the action adds to the record. */
  consequence?: string;
}

const OPENS_LANE = "Opens a governed lane and mints the START record on the chain.";
const RUNS_CHECKS = "Runs the committed checks; the result is recorded, not assumed.";
const REQUEST_CHANGES: VerbTexts = {
  label: "Request changes",
  consequence:
    "Saves your reason to the record, moves the task back to in progress and writes new task instructions that carry it. No run is started.",
};

/**
 * The satisfies clause checks the entries yet keeps their exact keys, from which LaneVerb is made.
 * The text of release is about lifting a hold; laneCue replaces it for merged work.
 */
const VERBS = {
  dispatch: { label: "Dispatch", consequence: OPENS_LANE },
  start: { label: "Start", consequence: OPENS_LANE },
  claim: {
    label: "Claim",
    consequence: "Records the owner claiming this lane on the chain.",
  },
  refine: {
    label: "Refine",
    consequence: "Refines scope in the packet; no lane is opened until dispatch.",
  },
  continue: {
    label: "Continue",
    consequence: "No chain write — the agent’s return will be recorded.",
  },
  steer: {
    label: "Steer",
    consequence:
      "Saves your note to the record. The agent gets it with its next task instructions, or sooner if it checks the board for notes while it works. Nothing is pushed into a run already going.",
  },
  reassign: {
    label: "Reassign",
    consequence:
      "Saves your reason to the record and names the agent that takes this task at its next start. Nothing is started; a run already going keeps going.",
  },
  stop: {
    label: "Stop",
    consequence:
      "Terminates the Ostrand-supervised process and records the halt. It cannot stop a process Ostrand does not supervise.",
  },
  hold: {
    label: "Hold",
    consequence:
      "Saves your reason to the record and pauses new work: this task cannot be started or accepted until you release it. A run already going is not stopped.",
  },
  release: {
    label: "Release",
    consequence: "Lifts the hold and returns the lane to its prior move; recorded.",
  },
  review: { label: "Review", consequence: RUNS_CHECKS },
  verify: { label: "Verify", consequence: RUNS_CHECKS },
  accept: {
    label: "Accept",
    consequence: "Records an adjudicated acceptance on the chain and clears the gate.",
  },
  "request-changes": REQUEST_CHANGES,
  rework: REQUEST_CHANGES,
  decide: {
    label: "Decide",
    consequence: "Records the governor’s merge/defer decision on the chain.",
  },
  merge: { label: "Merge", consequence: "Records the merge decision on the chain." },
  promote: {
    label: "Promote",
    consequence: "Advances the lane and records the promotion on the chain.",
  },
  evidence: {
    label: "Evidence pack",
    consequence: "Assembles the local evidence pack from the chain; nothing leaves the machine.",
  },
  unblock: {
    label: "Unblock",
    consequence: "Records the blocker as resolved and returns the lane to motion.",
  },
  await: {
    label: "Awaiting return",
    consequence: "No chain write — waiting on the agent to append its return.",
  },
  status: { label: "Status" },
  archive: { label: "Archive" },
  classify: { label: "Classify" },
} satisfies Record<string, VerbTexts>;

/**
 * Makes a verb without texts in CUES a compile error. The verb of a NextAction is looked up as a
 * plain string and may be unknown here.
 */
type LaneVerb = keyof typeof VERBS;

function textsOf(verb: string): VerbTexts | undefined {
  // Widened to string keys so that unknown verbs can be looked up. The own-property check then
  // keeps inherited names such as "constructor" from counting as verbs.
  const texts: Readonly<Record<string, VerbTexts>> = VERBS;
  return Object.hasOwn(texts, verb) ? texts[verb] : undefined;
}

export function verbLabel(verb: string): string {
  // An unknown verb gets a capital first letter, so "escalate" becomes "Escalate"; an empty one
  // stays empty.
  return textsOf(verb)?.label ?? verb.charAt(0).toUpperCase() + verb.slice(1);
}

export function verbConsequence(verb: string): string {
  return (
    textsOf(verb)?.consequence ??
    "What this move records is not described yet. Check the record after it runs."
  );
}

/**
 * Keep this in step with the controls on the page: the inspector leaves these verbs out of its
 * recognized moves, so one without a control would be missing from both.
 */
const LIVE_VERBS: ReadonlySet<string> = new Set([
  "hold",
  "release",
  "steer",
  "reassign",
  "accept",
  "request-changes",
]);

/** Separates actions that have a button on the page from those that are only mentioned. */
export function splitLaneVerbs<Entry extends { verb: string }>(
  verbs: readonly Entry[],
): { live: Entry[]; recognized: Entry[] } {
  // The two filters use opposite tests, so an entry lands in exactly one list and keeps its place
  // in the order.
  return {
    live: verbs.filter(({ verb }) => LIVE_VERBS.has(verb)),
    recognized: verbs.filter(({ verb }) => !LIVE_VERBS.has(verb)),
  };
}

// Cues

const CUES = {
  SPAWN: { tone: "info", verbs: ["steer", "hold"] },
  RETURN: {
    tone: "attention",
    verbs: ["verify", "accept", "request-changes", "reassign", "hold"],
  },
  PROOF: { tone: "attention", verbs: ["verify", "accept", "request-changes", "hold"] },
  GAP: { tone: "urgent", verbs: ["reassign", "steer", "stop", "hold", "status"] },
  BREACH: { tone: "urgent", verbs: ["steer", "reassign", "stop", "hold"] },
  RELEASE: { tone: "success", verbs: ["promote", "evidence", "hold"] },
} as const satisfies Record<string, { tone: Tone; verbs: readonly LaneVerb[] }>;

export type LaneCueType = keyof typeof CUES;

export function cueTone(type: LaneCueType): Tone {
  return CUES[type].tone;
}

/**
 * A state without an entry, such as DEFERRED, gives no cue. UNKNOWN maps to BREACH, so it still
 * asks for attention.
 */
const STATE_CUES: Readonly<Partial<Record<StateRead, LaneCueType>>> = {
  PROPOSED: "SPAWN",
  READY: "SPAWN",
  IN_PROGRESS: "SPAWN",
  REVIEW_READY: "PROOF",
  AUDITED_PARTIAL: "PROOF",
  AUDITED: "PROOF",
  AUDITED_MERGEABLE: "PROOF",
  RETURNED: "RETURN",
  RETURNED_UNREVIEWED: "RETURN",
  MERGED: "RELEASE",
  BLOCKED: "BREACH",
  UNKNOWN: "BREACH",
};

/**
 * A new TruthGap value needs a label and a tone here before the code compiles.
 */
export const truthGapBadges: Readonly<Record<TruthGap, { label: string; tone: Tone }>> = {
  aligned: { label: "ALIGNED", tone: "success" },
  unobserved: { label: "UNOBSERVED", tone: "neutral" },
  drifted: { label: "DRIFTED", tone: "attention" },
  died_silently: { label: "DIED SILENTLY", tone: "urgent" },
};

/**
 * "unobserved" alone is no gap; it takes an attention reason that isUnseen accepts.
 */
function hasTruthGap({ truthGap, lane }: LedgerRow): boolean {
  return truthGap === "died_silently" || truthGap === "drifted" || isUnseen(lane.attentionReason);
}

/** Null if the operator doesn't have to do anything. */
export function laneCueType(row: LedgerRow): LaneCueType | null {
  // The order of the checks is their priority. A settled task stays silent even if its lane is
  // held, and so does one whose next actor is nobody.
  if (isSettledState(row.state) || row.nextAction.actor === "nobody") return null;
  // The run of an agent that the operator starts himself is never seen, and one that hasn't begun
  // needs no look.
  const isExpected =
    row.standing.acts[0] === "handOver" || row.lane.attentionReason === "never-ignited";
  // Tested before the hold, so a held lane whose agent died silently shows GAP, not BREACH. A row
  // with an expected absence skips this step but can still get a cue below.
  if (hasTruthGap(row) && !isExpected) return "GAP";
  if (row.lane.held) return "BREACH";
  // A working stage hides the cue of the state: IN_PROGRESS gives SPAWN only at another stage.
  return row.standing.stage === "working" ? null : (STATE_CUES[row.state] ?? null);
}

/** Explains why the operator doesn't have to do anything. */
export function silenceText(row: LedgerRow): string {
  // Meant for rows without a cue; the function doesn't check that itself. Settled and parked come
  // first, so they win over anything the agents are doing.
  if (isSettledState(row.state)) return "This task is parked — nobody’s move.";
  if (row.whoseMove === "parked") {
    return "You accepted this work, and there is nothing left to merge — nobody’s move.";
  }
  // "accept" may stand anywhere in the acts, since a return can be judged while the stage is still
  // working.
  if (row.standing.acts.includes("accept")) {
    return "An agent is still working. What another one returned can already be judged.";
  }
  return agentReportsWorking(row)
    ? "The agent reports it is working — nothing for you until it returns or goes quiet."
    : "The model is working — nothing for you until it returns or a gap opens.";
}

export interface LaneCue {
  taskId: string;
  type: LaneCueType;
  actor: NextAction["actor"];
  headline: string;
  reason: string | null;
  /** The main action comes first. */
  verbs: readonly { verb: string; label: string; primary: boolean }[];
  /** What the main action adds to the record. */
  consequence: string;
}

/** What has to happen next on a task, who does it, and why. */
export function nextStep(row: LedgerRow): Pick<NextAction, "text" | "reason"> {
  const { lane, nextAction, standing, ownerName } = row;
  // A hold outranks the other steps, because the lane has to be released first. An empty
  // blockedReason also falls back to the reason of the next action, hence || and not ??.
  if (lane.held) {
    return {
      text: "Operator: release the hold to return this lane to its move",
      reason: lane.blockedReason || nextAction.reason,
    };
  }
  const first = nextLane(standing);
  // A question to the operator goes before whatever the stage or the state would suggest.
  if (first?.asksOperator) {
    return { text: `Operator: answer ${ownerName}`, reason: nextAction.reason };
  }
  // While the stage is working, or if nextLane finds nothing, the standing of the whole task
  // counts; otherwise that of the next lane does.
  const { stage, acts } = standing.stage === "working" || !first ? standing : first;
  const [next] = acts;
  // Just the first act is looked up. With requestChanges before accept, the step is to request
  // changes. With checks before accept there is no entry, and the text of nextAction is used in
  // the end.
  const checked = row.state === "RETURNED_UNREVIEWED" && next ? CHECKED_STEPS[next] : undefined;
  if (checked) return checked;
  const step = row.state === "IN_PROGRESS" ? STAGE_STEPS[stage] : null;
  // The spread keeps the reason, while text changes from a function to its result. At the stage
  // "given" with handOver as first act and the owner name "Agent A", it reads "Operator: hand this
  // to Agent A".
  return step ? { ...step, text: step.text(ownerName, next) } : nextAction;
}

/** The State asks for checks. These are the steps where they can't add anything. */
const CHECKED_STEPS: Partial<Record<StandingAct, Pick<NextAction, "text" | "reason">>> = {
  accept: {
    text: "Operator: accept this return or request changes",
    reason: "Running its checks again would change nothing, so you decide.",
  },
  requestChanges: {
    text: "Operator: request changes",
    reason: "What came back can’t be accepted as it is.",
  },
};

/** Where a State alone can't tell the next step. */
const STAGE_STEPS: Readonly<Record<Stage, StageStep | null>> = {
  working: null,
  accepted: null,
  merged: null,
  returned: null,
  ended: {
    text: (agent, next) =>
      next === "handOver"
        ? `Operator: hand this to ${agent} again`
        : `Operator: run ${agent} again`,
    reason: "Its last run brought nothing back that can be reviewed.",
  },
  given: {
    text: (agent, next) =>
      next === "handOver"
        ? `Operator: hand this to ${agent}`
        : "Operator: start the agent that has this task",
    reason: "No agent has been seen working on it since it was given out.",
  },
  new: null,
  notChosen: null,
};

/**
 * The text is a function because the agent's name and the first act differ from row to row.
 */
interface StageStep {
  text: (agent: string, next: StandingAct | undefined) => string;
  reason: string;
}

export function laneCue(row: LedgerRow): LaneCue | null {
  const type = laneCueType(row);
  if (!type) return null;
  const { taskId, lane, nextAction } = row;
  const { text, reason } = nextStep(row);
  const primary = lane.held ? "release" : nextAction.verb;
  // A held lane can't be held again, and one that isn't held has nothing to release, so that verb
  // is dropped from the extras. The main action escapes this filter: merged work with the verb
  // release gives release, promote, evidence, hold.
  const impossible = lane.held ? "hold" : "release";
  const others = CUES[type].verbs.filter((verb) => verb !== primary && verb !== impossible);
  // The main action goes in front, which the inspector relies on, and the others keep their order
  // from CUES. The type RELEASE can't occur on a held lane, because laneCueType returns earlier
  // for a hold; release then means closing merged work and needs its own consequence.
  return {
    taskId,
    type,
    actor: lane.held ? "governor" : nextAction.actor,
    headline: text,
    reason: reason || null,
    verbs: [primary, ...others].map((verb) => ({
      verb,
      label: verbLabel(verb),
      primary: verb === primary,
    })),
    consequence:
      type === "RELEASE" && primary === "release"
        ? "Stages the release artifacts and records the promotion/close on the chain — this lane is merged, not held."
        : verbConsequence(primary),
  };
}
