import type { AgentProfile } from "../../../common/agents/agents.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { CrewLaneStatus, ProjectRecord } from "../project/projectRecord.js";
import type { DispatchBridge } from "./dispatchTask.js";
import type { LaunchedPacket } from "./laneOutcome.js";

export interface LocalLaunch {
  project: ProjectRecord;
  boardFolderPath: string;
  bridge: DispatchBridge &
    Pick<TavrinBridge, "probeAgentAuth" | "createTask" | "startAgentRun" | "launchAgent">;
  /** Those that the operator's rules let through, in the project's order. */
  crew: readonly string[];
  supervisedRunHeld: readonly string[];
  /** The board's list; null when it couldn't be read. */
  agents: readonly AgentProfile[] | null;
  defaultRepoPath: string | null;
  /** The task that the project is about, while nobody has been given it. */
  ownPacket?: HashedPacket | undefined;
  /** Each time that an agent is further. `isOutcome`: nothing more will be done for it. */
  onLane: (lane: CrewLaneStatus, isOutcome: boolean) => void;
}

export interface HashedPacket extends LaunchedPacket {
  hash: string | undefined;
}
