import type { AgentProfile } from "../../../common/agents/agents.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { DispatchBridge } from "../../dispatch/dispatchTask.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import type { LaunchedPacket } from "./laneOutcome.js";

export interface LocalLaunch {
  project: ProjectRecord;
  boardFolderPath: string;
  bridge: DispatchBridge &
    Pick<TavrinBridge, "probeAgentAuth" | "createTask" | "startAgentRun" | "launchAgent">;
  /** The agents that the operator's rules allow, in the project's order. */
  crew: readonly string[];
  supervisedRunHeld: readonly string[];
  /** The board's agents. Null if they couldn't be read. */
  agents: readonly AgentProfile[] | null;
  defaultRepoPath: string | null;
  /** The project's task, if nobody has received it yet. */
  ownPacket?: HashedPacket | undefined;
  /**
   * Called each time an agent makes progress. `isOutcome` means that nothing more will be done for
   * it.
   */
  onLane: (lane: CrewLaneStatus, isOutcome: boolean) => void;
}

export interface HashedPacket extends LaunchedPacket {
  hash: string | undefined;
}
