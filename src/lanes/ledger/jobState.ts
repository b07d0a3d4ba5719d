/**
 * Whether a task waits for the operator, and for what. My work and the tower say the same.
 */
import { isParkedState } from "../../../common/board/packet/states.js";
import type {
  LaneStanding,
  Stage,
  StandingAct,
  TaskStanding,
} from "../../../common/board/standing.js";
import { nameOnOpenBoard } from "../../agents/agentNames.js";
import type { LedgerRow } from "./ledgerRow.js";

/** In the order in which their groups are shown. */
export const JOB_STATES = [
  "needs-you",
  "working",
  "queued",
  "proven",
  "accepted-override",
  "parked",
] as const;
export type JobCardState = (typeof JOB_STATES)[number];

const STAGE_CARDS: Readonly<Record<Stage, JobCardState>> = {
  working: "working",
  accepted: "needs-you",
  merged: "proven",
  returned: "needs-you",
  ended: "needs-you",
  given: "needs-you",
  new: "queued",
  notChosen: "proven",
};

/** Where My work lists the task. */
export function jobCardState(row: LedgerRow): JobCardState {
  const { stage, state } = row.standing;
  if (stage === "working") return "working";
  if (isParkedState(state)) return "parked";
  // Something keeps the task from going on, such as a hold.
  if (row.whoseMove === "your" && !row.awaitingDispatch) return "needs-you";
  const card = STAGE_CARDS[stage];
  return card === "proven" && row.acceptedWithOverride ? "accepted-override" : card;
}

type Waiting = Pick<LaneStanding, "stage" | "acts"> &
  Partial<Pick<LaneStanding, "agent" | "returned" | "hasFailedRun" | "lateReturn">>;

/** What the operator is asked for, once if several agents wait for the same. */
export function waitsFor({ lanes, ...task }: TaskStanding): string {
  // Nothing else on the task can be done before the answer.
  if (lanes.some(({ asksOperator }) => asksOperator)) return "asks you";
  const waiting: readonly Waiting[] = lanes.length > 0 ? lanes : [task];
  const waits = waiting.flatMap((lane) => {
    if (lane.lateReturn?.isOpened) return [];
    const wait = waitOf(lane);
    if (!wait) return [];
    // The row names only the agent that is working.
    return task.stage === "working" && lane.agent
      ? `${nameOnOpenBoard(lane.agent)}: ${wait}`
      : wait;
  });
  return [...new Set(waits)].join(" · ");
}

function waitOf({ stage, acts: [next], ...lane }: Waiting): string | undefined {
  // A hold doesn't end the run.
  if (next === undefined || stage === "working") return undefined;
  if (next === "release" || next === "unblock") return "on hold";
  switch (stage) {
    case "accepted":
      return ACCEPTED_WAITS[next];
    case "returned":
      return "to review";
    case "ended":
      // The operator has answered what its agent asked.
      if (lane.returned === "BLOCKED") return toGoOn(next);
      return lane.hasFailedRun ? "run failed" : "no return";
    case "given":
      return toGoOn(next);
    default:
      return undefined;
  }
}

function toGoOn(next: StandingAct): string {
  if (next === "handOver") return "to hand over";
  return next === "start" ? "to start" : "to run";
}

const ACCEPTED_WAITS: Partial<Record<StandingAct, string>> = {
  merge: "to merge",
  checks: "to check again",
  requestChanges: "to commit",
};
