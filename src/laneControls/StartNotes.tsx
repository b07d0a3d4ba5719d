/*
 * Gathers notes about the repository, trusted settings and left-out words for the agents that may
 * be started on a task. The repository notes follow the first agent that hasn't started yet, while
 * the other notes are drawn for all starts given.
 */
import { laneControlId } from "../../common/board/lanes.js";
import { TrustedSettingsLine } from "../dispatch/TrustedSettingsLine.js";
import { useWorkPlace } from "../dispatch/useTaskRepository.js";
import { LeftOutWords } from "../dispatch/WhoseWords.js";
import { isWebShell } from "../lib/bridge.js";
import { BoardNote } from "../settings/RepositoryPicker.js";
import { phaseOn, useLaneActsOfTask } from "./acts/laneActs.js";
import { ChecksSetup } from "./ChecksSetup.js";
import type { Start } from "./LaneStarts.js";

interface Props {
  starts: readonly Start[];
  boardFolderPath: string | null;
  taskId: string;
}

/**
 * What is worth knowing before these agents start. It is found out only after their forms are drawn,
 * so it stands below all buttons and moves none of them away under the mouse.
 */
export function StartNotes({ starts, boardFolderPath, taskId }: Props) {
  const acts = useLaneActsOfTask(boardFolderPath ?? "", taskId);
  // Nothing is shown in the web shell. The check follows the hook, so the hook order holds.
  if (isWebShell()) return null;
  // Counts as started if it resumes earlier work or its start phase already carries a run. A phase
  // without one, such as a failed launch, still counts as not started.
  const isStarted = ({ agent, resume }: Start) => {
    const start = phaseOn(acts, "start", laneControlId(taskId, agent.agentId));
    return resume !== undefined || (start !== undefined && "run" in start);
  };
  // With a resumed first agent and a fresh second one, this picks the second. If all have started,
  // the repository notes are left out.
  const first = starts.find((start) => !isStarted(start));
  return (
    <>
      {first && <RepositoryNotes taskId={taskId} agentId={first.agent.agentId} />}
      {starts.map(({ agent }) => (
        <TrustedSettingsLine key={agent.agentId} taskId={taskId} agentId={agent.agentId} />
      ))}
      {starts.map(({ agent }) => (
        <LeftOutWords key={agent.agentId} taskId={taskId} agent={agent.label} />
      ))}
    </>
  );
}

function RepositoryNotes({ taskId, agentId }: { taskId: string; agentId: string }) {
  // Empty until a repository is known. It is also the key of the checks setup, so another
  // repository gets fresh state.
  const repository = useWorkPlace(taskId, agentId);
  return (
    repository && (
      <>
        <BoardNote own={repository} />
        <ChecksSetup key={repository} repo={repository} />
      </>
    )
  );
}
