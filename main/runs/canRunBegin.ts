import type { RunCheckRequest } from "../../common/runs/runs.js";
import { findAgentProgram } from "../agents/agentProcess.js";
import { agentNameOnBoard, findAgentRegistryEntry } from "../agents/agentRegistry.js";
import { assertBoardPathSafe } from "../record/boardPathSafety.js";
import { assertBelowBrake } from "./budget/brakeReservations.js";
import { programOfRun } from "./command/headlessCommand.js";

/**
 * Throws when this computer would refuse the run whatever its task is. It is asked before a task is
 * handed over for the run, so that nothing is written for a run that can't begin.
 */
export async function assertRunCanBegin(run: RunCheckRequest): Promise<void> {
  const { boardFolderPath, agentId: agent, taskId = "the new task" } = run;
  assertBoardPathSafe(boardFolderPath);
  const program = programOfRun(agent, await findAgentRegistryEntry(boardFolderPath, agent));
  if (program !== null && findAgentProgram(program) === null) {
    const name = await agentNameOnBoard(boardFolderPath, agent);
    throw new Error(
      `Ostrand can't run ${name}: ${program} was not found on PATH. Install it, then start again.`,
    );
  }
  await assertBelowBrake({ boardFolderPath, agent, taskId });
}
