/*
 * Shows the refusals kept from a project's last launch, one block for each group of agents that
 * shares a refusal. Changes made in a note go back to the launch state, and a retry calls the
 * launch handler of the parent.
 */
import { joinWithAnd } from "../../../common/lib/joinWithAnd.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { StartRefusalNote } from "../../laneControls/StartRefusalNote.js";
import { changeLaunchRefusal, useLaunchRefusals } from "./refusedAgents.js";

interface Props {
  projectId: string;
  onLaunch: (() => void) | undefined;
}

/** What kept agents from starting at the last launch, and what the operator can do about it. */
export function LaunchRefusals({ projectId, onLaunch }: Props) {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const refusals = useLaunchRefusals(projectId);
  // This return stands after both hooks, because React needs the same hooks in each render.
  if (!boardFolderPath) return null;
  return refusals.map((known) => (
    <div key={known.agents.join()} className="stack">
      <p>
        <b>{joinWithAnd(known.agents.map((agent) => agentDisplayName(agent)))}</b>
      </p>
      <StartRefusalNote
        refusal={known.refusal}
        boardFolderPath={boardFolderPath}
        agentId={known.agents[0] ?? ""}
        onChange={(refusal) => changeLaunchRefusal(projectId, known, refusal)}
        onRetry={onLaunch}
      />
    </div>
  ));
}
