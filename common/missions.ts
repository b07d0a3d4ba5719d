/** The lines of `<board>/missions/<missionId>.jsonl`, with their members in the order of the file. */
export type MissionEvent = MissionInitEvent | BroadcastEvent | OperatorActionEvent;

export interface MissionInitEvent {
  type: "mission_init";
  missionId: string;
  name: string;
  tenantId: string;
  projectId: string;
  chainHead: string;
  at: string;
}

/** Something that the operator said to his agents. */
export interface BroadcastEvent {
  type: "broadcast";
  missionId: string;
  transmissionId: string;
  text: string;
  targets: readonly string[];
  bundle: { hash: string; recordCount: number; scope: string; isPlaceholder: boolean };
  dispatchedAt: string;
  from: "operator";
}

export interface OperatorActionEvent {
  type: "operator_action";
  missionId: string;
  /** The transmission that the action followed. */
  transmissionId: string;
  actionId: string;
  label: string;
  actor: "operator";
  at: string;
}
