import type { ChainPlace, LaneTarget, ProjectionIntegrity } from "./lanes.js";

/** The `reviewPolicy` of a dispatch that arms its lane for adversarial review. */
export const GAUNTLET_REVIEW_POLICY = "adversarial";
/** Stated when a packet declares no review, so that this and saying nothing differ on the chain. */
export const GAUNTLET_REVIEW_POLICY_NONE = "none";
/** A full commit id. */
export const GAUNTLET_HEAD_RE = /^[0-9a-f]{40}$/;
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
  /** The opened round that it answers. */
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
  /** The dispatch whose arming it ends. */
  armedDispatchId: string;
  adversary: string;
  reason: string;
  actor: "operator";
  priorState: string;
  at: string;
}

export interface GauntletRound {
  round: number;
  opened: GauntletRoundOpened;
  verdict?: GauntletVerdict;
  operatorVerified?: GauntletOperatorVerified;
}

/** One lane's review rounds, numbered 1, 2, 3 and so on. */
export interface GauntletLane extends LaneTarget {
  rounds: GauntletRound[];
}

/** Whether a lane requires the review, and against whom. */
export interface GauntletArmedLane {
  taskId: string;
  laneId: string;
  agent: string;
  armed: boolean;
  /** Both only while armed. */
  armedDispatchId?: string;
  adversary?: string;
  /** A dispatch of the lane stated a policy, or a stand-down ended one. */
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
