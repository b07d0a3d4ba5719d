import type { AgentProfile } from "../../common/agents/agents.js";
import { createdFrom, OPERATOR } from "../../common/board/packet/newTask.js";
import type { PacketRecord } from "./packetRecord.js";
import { taskCreation } from "./taskObjective.js";

type Agents = readonly Pick<AgentProfile, "id" | "kind">[] | undefined;

/**
 * Who is to work on a task that nobody has been given yet, as a name or an id. A task that an agent
 * proposed has no owner but the operator, so it goes to that agent.
 */
export function taskOwner(packet: PacketRecord, agents: Agents): string | null {
  const { owner } = packet;
  return owner === OPERATOR ? (taskProposer(packet, agents) ?? owner) : owner;
}

/** The agent that proposed the task. Anybody can write a packet, so it has to be on the board. */
export function taskProposer(packet: PacketRecord, agents: Agents): string | undefined {
  const said = taskCreation(packet)?.verdict;
  return agents?.find(({ id, kind }) => kind !== "human" && said === createdFrom(id))?.id;
}
