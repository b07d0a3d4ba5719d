import { ChevronDown } from "lucide-react";
import { agentDisplayName } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { Button } from "../../components/ui/Button.js";
import { Icon } from "../../components/ui/Icon.js";
import { Menu, MenuItem } from "../../components/ui/Menu.js";
import { projectCrew } from "../../project/crew.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";

/**
 * Lets the operator choose which of the board's agents get the task. This can't be changed after it
 * was sent.
 */
export function CrewChoice({ project }: { project: ProjectRecord }) {
  const ops = useBoard((board) => board.opsSnapshot);
  const offered = (ops?.agents ?? []).filter(({ kind }) => kind !== "human");
  const crew = projectCrew(
    project,
    ops?.agents.map(({ id }) => id),
  );
  const toggle = (agentId: string) =>
    projectsStore
      .getState()
      .chooseAgents(
        project.id,
        crew.includes(agentId) ? crew.filter((id) => id !== agentId) : [...crew, agentId],
      );
  return (
    <Menu
      align="start"
      trigger={
        <Button small>
          <span className="cut">Agents: {crew.map((id) => agentDisplayName(id)).join(", ")}</span>
          <Icon of={ChevronDown} />
        </Button>
      }
    >
      {offered.map(({ id, name }) => (
        <MenuItem
          key={id}
          checked={crew.includes(id)}
          // The last agent can't be removed, because a task without agents couldn't be started.
          disabled={crew.length === 1 && crew.includes(id)}
          staysOpen
          onSelect={() => toggle(id)}
        >
          {agentDisplayName(id, name)}
        </MenuItem>
      ))}
    </Menu>
  );
}
