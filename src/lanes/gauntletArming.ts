/** Whether a lane must pass an adversarial review, and how far that is. */
import type {
  GauntletArmedStanding,
  GauntletLaneStanding,
  OpsSnapshot,
} from "../../common/board/opsSnapshot.js";
import { nameOnBoard } from "../agents/agentNames.js";
import type { Tone } from "../components/ui/tone.js";
import { latestVerifyOnPin } from "./verifyState.js";

export type GauntletArmingView = { taskId: string } & (
  | { kind: "unverifiable" | "not_armed" }
  | ({ kind: "round_open"; round: number } & ArmedLane)
  | ({ kind: "offered"; armedDispatchId: string } & ArmedLane)
);

export type ArmedLaneView = Extract<GauntletArmingView, ArmedLane>;

interface ArmedLane {
  laneId: string;
  agent: string;
  adversary: string;
  adversaryName: string;
  step: ReviewStep;
}

/** What the record allows next. Commits are given by their full ids. */
type ReviewStep =
  /** `head` is the commit that was checked. Null if the checks saw none. */
  | { kind: "open"; round: number; head: string | null }
  | { kind: "judge"; round: number; head: string }
  | { kind: "confirm"; round: number; head: string; verdictId: string; findings: number }
  /** The review holds for this commit. */
  | { kind: "passed"; head: string };

/** One view for each lane of the task that must pass a review, or one that says why there is none. */
export function gauntletArming(ops: OpsSnapshot | null, taskId: string): GauntletArmingView[] {
  if (ops?.gauntletArmingIntegrity !== "verified" || ops.gauntletIntegrity !== "verified") {
    return [{ taskId, kind: "unverifiable" }];
  }
  const armed = ops.gauntletArmedLanes.filter((lane) => lane.taskId === taskId);
  return armed.length > 0
    ? armed.map((lane) => armedView(ops, lane))
    : [{ taskId, kind: "not_armed" }];
}

function armedView(
  ops: OpsSnapshot,
  { taskId, laneId, agent, adversary, armedDispatchId }: GauntletArmedStanding,
): GauntletArmingView {
  const review = ops.gauntletLanes.find((lane) => lane.laneId === laneId);
  const checked = latestVerifyOnPin(ops, taskId, agent)?.workspaceHead ?? null;
  const adversaryName = nameOnBoard(adversary, ops.agents);
  const step = stepOf(review, adversary, checked);
  const lane = { taskId, laneId, agent, adversary, adversaryName, step };
  return review?.openRound
    ? { kind: "round_open", round: review.openRound.round, ...lane }
    : { kind: "offered", armedDispatchId, ...lane };
}

function stepOf(
  review: GauntletLaneStanding | undefined,
  adversary: string,
  checked: string | null,
): ReviewStep {
  const { openRound, lastVerdict, roundCount = 0 } = review ?? {};
  if (openRound) return { kind: "judge", round: openRound.round, head: openRound.reviewedHead };
  const next = { kind: "open", round: roundCount + 1, head: checked } as const;
  if (lastVerdict?.verdict !== "SAFE" || lastVerdict.adversary !== adversary) return next;
  const { round, reviewedHead: head, recordId: verdictId, findingsCount: findings } = lastVerdict;
  // The lane has other commits by now, which nobody has reviewed.
  if (checked !== null && checked !== head) return next;
  return lastVerdict.operatorVerified
    ? { kind: "passed", head }
    : { kind: "confirm", round, head, verdictId, findings };
}

/** The lane's work can't be accepted before its review has gone on. */
export function isReviewDue(ops: OpsSnapshot, taskId: string, laneId: string): boolean {
  return gauntletArming(ops, taskId).some(
    (view) => "step" in view && view.laneId === laneId && view.step.kind !== "passed",
  );
}

export function gauntletArmingText(view: GauntletArmingView): { text: string; tone: Tone } {
  switch (view.kind) {
    case "offered":
      return { text: `Armed for adversarial review by ${view.adversary}.`, tone: "amber" };
    case "round_open":
      return {
        text: `Round ${view.round} is open with ${view.adversary} — record the verdict before standing down.`,
        tone: "amber",
      };
    case "unverifiable":
      return {
        text: 'Arming projection unverifiable — whether this lane is armed is UNKNOWN, not "no".',
        tone: "faint",
      };
    case "not_armed":
      return { text: "No adversarial review armed on this lane.", tone: "operator" };
  }
}
