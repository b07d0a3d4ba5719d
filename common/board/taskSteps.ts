import type { OverrideCause } from "./opsSnapshot.js";

/** What the record tells of one task, for its story. */
export type TaskStep = {
  at: string;
  /** The agent's slug. Missing if the record doesn't name one. */
  agent?: string | undefined;
} & (
  | { kind: "dispatch"; dispatchId: string }
  /** An agent can return that it can't go on, and ask the operator something. */
  | { kind: "return"; isUnfinished?: boolean; question?: string | undefined }
  /** What the operator wrote to an agent. It isn't a step of that agent's work. */
  | { kind: "note"; to: string; text: string }
  | { kind: "changes"; reason?: string | undefined }
  /** The operator gave another agent's task to this one. */
  | { kind: "move" }
  | { kind: "accept"; override?: boolean; cause?: OverrideCause | undefined }
  /** Where the work lies, unless the repository isn't the operator's. */
  | { kind: "merge"; merge?: { repository: string; commit: string } | undefined }
);

export interface TaskStepsRequest {
  boardFolderPath: string;
  taskId: string;
}
