import type { AgentProfile } from "../../../common/agents/agents.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { CrewPermit } from "../../dispatch/mayStart.js";
import type { PacketTerms } from "../../drift/textCheck/packetDecisions.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import type { LaunchedPacket } from "./launchOutcome.js";

export interface LocalLaunch {
  project: ProjectRecord;
  boardFolderPath: string;
  bridge: Pick<TavrinBridge, "createTask" | "dispatchPacket" | "startAgentRun" | "launchAgent">;
  /** The agents that may get the task, in the project's order. */
  crew: readonly CrewPermit[];
  /** The board's agents. Null if they couldn't be read. */
  agents: readonly AgentProfile[] | null;
  /** The project's task, if nobody has received it yet. */
  ownPacket?: HashedPacket | undefined;
  /** What the project's last packet required and ruled out. A new packet repeats it. */
  terms?: PacketTerms | undefined;
  /**
   * Called each time an agent makes progress. `isOutcome` means that nothing more will be done for
   * it.
   */
  onLane: (lane: CrewLaneStatus, isOutcome: boolean) => void;
}

export interface HashedPacket extends LaunchedPacket {
  hash: string | undefined;
}
