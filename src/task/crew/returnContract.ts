import { agentDisplayName } from "../../agents/agentNames.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";
import { crewOut } from "../state/crewSummary.js";

/**
 * Tells an agent that can't return its work on its own what to write. The operator passes this text
 * on.
 */
export function returnContractText(lane: CrewLaneStatus): string {
  const { id, taskId, handoffPath, inboxPath, reportPath } = lane;
  const handoff = handoffPath || inboxPath || "the Ostrand handoff file";
  const report = reportPath || "path-to-your-report.md";
  return [
    `Read ${handoff} first, then return this exact fenced block in your report or packet:`,
    "",
    "```text",
    "TAVRIN_SIGNAL:",
    `task=${taskId || "TASK-XXXX"}`,
    `agent=${agentDisplayName(id, id)}`,
    "state=RETURNED",
    "verdict=short result, or BLOCKED with the reason",
    `report=${report}`,
    "next=what Ostrand or the operator should do next",
    "```",
  ].join("\n");
}

/** These instructions for all agents that haven't returned. Empty if there are none. */
export function missingReturnInstructions(crew: readonly CrewLaneStatus[]): string {
  const asked = crewOut(crew).filter(({ taskId }) => taskId);
  if (asked.length === 0) return "";
  const contracts = asked.map(
    (lane) => `${agentDisplayName(lane.id)} return contract\n${returnContractText(lane)}`,
  );
  return [
    "Ostrand missing-agent return instructions",
    "Rail-connected agents return on their own. For an agent OFF the rail: paste its block into that agent, then use Paste return (fallback) when it answers.",
    contracts.join("\n---\n"),
  ].join("\n");
}
