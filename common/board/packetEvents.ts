import type { DispatchResult } from "./dispatch.js";

/** One action of the operator on a task packet, as the page sends it. */
export interface PacketEventRequest {
  boardFolderPath: string;
  /** The path of the packet. */
  filePath: string;
  taskId: string;
  /** The operator's comment. */
  verdict: string;
  /** The kind of action. Any other word, or none, means a change of State or a plain note. */
  action?: string;
  /** The new State. Of the actions on lanes, only accept has one. */
  state?: string;
  /** The State in which the page last saw the packet. */
  fromState?: string;
  /** Evidence that the page knows of besides the references in the packet. */
  evidenceCount?: number;
  /** SHA-256 of the packet's text as the page last read it. */
  expectedHash?: string;
  owner?: string;
  reviewer?: string;
  next?: string;
  /** The lane's agent, by its id in the agent list. */
  agentId?: string;
  /** For accept and request changes: the copy that holds the work. */
  workspacePath?: string;
  /** For accept: the commit whose changes the page has shown. */
  shownCommit?: string;
  /** For accept: the reason to override the gate. */
  overrideReason?: string;
  changeRequestReason?: string;
  /** For hold, release, repair, reassign and stand-down. */
  operatorReason?: string;
  autonomyLevel?: string;
  steeringNote?: string;
  reassignToAgent?: string;
  /** Identifies one command. A retried steer sends the same id again. */
  laneCommandRequestId?: string;
  /** The assignment that the operator saw. */
  laneCommandAssignmentId?: string;
  gauntletAdversary?: string;
  gauntletReviewedHead?: string;
  gauntletVerdict?: string;
  gauntletFindingsCount?: number;
  gauntletVerdictRecordId?: string;
}

/** An action is done only if this result repeats it. */
export interface PacketEventResult {
  filePath: string;
  filename: string;
  /** SHA-256 of the packet's text after the act. */
  hash: string;
  /** Set when the action is on the record but the packet couldn't be updated. */
  unfinished?: DispatchResult["unfinished"];
  /** The work was accepted although it failed the gate, and the record says so. */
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

/** A reference to evidence elsewhere, which the page adds to a packet. */
export interface EvidenceRefRequest {
  boardFolderPath: string;
  filePath: string;
  taskId: string;
  evidenceRef: string;
  note?: string;
  expectedHash?: string;
}

export type EvidenceRefResult = Pick<PacketEventResult, "filePath" | "filename" | "hash">;
