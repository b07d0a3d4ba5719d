import type { ChainPlace, LaneTarget, ProjectionIntegrity } from "./lanes.js";

/**
 * The records of adversarial reviews. A lane is armed once a dispatch records that its work needs a
 * review. In each round the operator names the commit, the second agent (the adversary) gives its
 * verdict, and the operator confirms it. A stand-down calls the review off.
 */

/** The `reviewPolicy` of a dispatch whose lane needs an adversarial review. */
export const GAUNTLET_REVIEW_POLICY = "adversarial";
/**
 * Recorded when a packet declares no review, which differs from a record that says nothing about
 * it.
 */
export const GAUNTLET_REVIEW_POLICY_NONE = "none";
/** A full commit id. */
export const GAUNTLET_HEAD_RE = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;
export const GAUNTLET_STAND_DOWN_ACTION = "gauntlet_stand_down";

interface GauntletBase extends LaneTarget, ChainPlace {
  id: string;
  type: "operator_gauntlet";
  adversary: string;
  round: number;
  reviewedHead: string;
  actor: "operator";
  priorState: string;
  at: string;
}

export interface GauntletRoundOpened extends GauntletBase {
  action: "gauntlet_round_opened";
  state: "ROUND_OPEN";
}

export interface GauntletVerdict extends GauntletBase {
  action: "gauntlet_verdict";
  state: "VERDICT_RECORDED";
  verdict: "SAFE" | "UNSAFE";
  findingsCount: number;
  /** The round that this verdict answers. */
  roundRecordId: string;
}

export interface GauntletOperatorVerified extends GauntletBase {
  action: "gauntlet_operator_verified";
  state: "OPERATOR_VERIFIED";
  /** The verdict that the operator confirmed. */
  verdictRecordId: string;
}

export type GauntletRecord = GauntletRoundOpened | GauntletVerdict | GauntletOperatorVerified;

export interface GauntletStandDown extends LaneTarget, ChainPlace {
  id: string;
  type: "operator_gauntlet_standdown";
  action: typeof GAUNTLET_STAND_DOWN_ACTION;
  state: "STOOD_DOWN";
  /** The dispatch whose review requirement is called off. */
  armedDispatchId: string;
  adversary: string;
  reason: string;
  actor: "operator";
  priorState: string;
  at: string;
}

interface GauntletRound {
  round: number;
  opened: GauntletRoundOpened;
  verdict?: GauntletVerdict;
  operatorVerified?: GauntletOperatorVerified;
}

/** The review rounds of one lane, numbered from 1 without gaps. */
export interface GauntletLane extends LaneTarget {
  rounds: GauntletRound[];
}

/** Whether a lane needs an adversarial review, and by which agent. */
export interface GauntletArmedLane {
  taskId: string;
  laneId: string;
  agent: string;
  armed: boolean;
  /** This and the next member are present only while the review is required. */
  armedDispatchId?: string;
  adversary?: string;
  /**
   * At some point a dispatch of the lane stated a review policy, or the operator called one off.
   */
  declaredEver: boolean;
  standDownRecordId?: string;
}

export interface GauntletProjection {
  integrity: ProjectionIntegrity;
  lanes: ReadonlyMap<string, GauntletLane>;
  records: readonly GauntletRecord[];
}

export interface GauntletArmingProjection {
  integrity: ProjectionIntegrity;
  lanes: ReadonlyMap<string, GauntletArmedLane>;
}
