import type { DispatchResult } from "./dispatch.js";

/** One act of the operator on one task packet, as the page sends it. */
export interface PacketEventRequest {
  boardFolderPath: string;
  /** The packet. */
  filePath: string;
  taskId: string;
  /** The operator's words for the act. */
  verdict: string;
  /** Which act it is; any other word, or none, is a change of State or a plain note. */
  action?: string;
  /** The State to move to. A lane act other than accept has none. */
  state?: string;
  /** The State that the caller believes the packet is in. */
  fromState?: string;
  /** References that the caller vouches for, besides those in the packet. */
  evidenceCount?: number;
  /** SHA-256 of the packet's text as the caller last read it. */
  expectedHash?: string;
  owner?: string;
  reviewer?: string;
  next?: string;
  /** The registry id of the lane's agent. */
  agentId?: string;
  /** Accept and change request: the copy that holds the work. */
  workspacePath?: string;
  /** Accept: why in spite of the gate. */
  overrideReason?: string;
  changeRequestReason?: string;
  /** Hold, release, repair, reassign and stand-down. */
  operatorReason?: string;
  autonomyLevel?: string;
  steeringNote?: string;
  reassignToAgent?: string;
  /** One logical command; a repeated steer carries the same one. */
  laneCommandRequestId?: string;
  /** The assignment that the operator saw. */
  laneCommandAssignmentId?: string;
  gauntletAdversary?: string;
  gauntletReviewedHead?: string;
  gauntletVerdict?: string;
  gauntletFindingsCount?: number;
  gauntletVerdictRecordId?: string;
}

/** An act counts as done only when its own echo is here. */
export interface PacketEventResult {
  filePath: string;
  filename: string;
  /** SHA-256 of the packet's text after the act. */
  hash: string;
  /** Only when the act is recorded but the packet couldn't be updated. */
  unfinished?: DispatchResult["unfinished"];
  /** The accept went over a red gate, and the record says so. */
  overrideRecorded: boolean;
  changeRequestRecorded: boolean;
  laneControlRecorded?: "hold" | "release";
  laneControlRecordId?: string;
  laneControlChainHash?: string;
  laneControlRepairRecorded?: true;
  laneControlRecoveredLaneCount?: number;
  laneCommandRecorded?: "steer" | "reassign";
  laneCommandRecordId?: string;
  laneCommandChainHash?: string;
  gauntletRecorded?: "round_opened" | "verdict" | "operator_verified" | "stand_down";
  gauntletRecordId?: string;
  gauntletChainHash?: string;
  warning?: string;
}

/** A reference to outside evidence, as the page adds it to a packet. */
export interface EvidenceRefRequest {
  boardFolderPath: string;
  filePath: string;
  taskId: string;
  evidenceRef: string;
  note?: string;
  expectedHash?: string;
}

export type EvidenceRefResult = Pick<PacketEventResult, "filePath" | "filename" | "hash">;
