import { type ReactNode, useRef } from "react";
import { AutonomyBoundariesCard } from "../../boundaries/AutonomyBoundariesCard.js";
import { Drawer } from "../../components/ui/Drawer.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { CrewStatusPanel } from "../crew/CrewStatusPanel.js";
import { RecordedDecisionsPanel } from "../decisions/RecordedDecisionsPanel.js";
import { TaskSourceEditor } from "../source/TaskSourceEditor.js";
import { type MissionActs, MissionStatusCard } from "./MissionStatusCard.js";
import { isOnlyWritten, type MissionFacts } from "./missionStatus.js";
import { useTaskPage, useTaskPageStore } from "./taskPageStore.js";

interface Props extends MissionActs {
  facts: MissionFacts;
  within: HTMLElement | null;
}

/** A drawer over the right pane with the project's state and the possible actions. */
export function TaskPanel({ facts, within, ...acts }: Props) {
  const { project } = facts;
  const page = useTaskPageStore();
  const isOpen = useTaskPage((state) => state.isPanelOpen);
  return (
    <Drawer
      open={isOpen}
      modal={false}
      within={within}
      onClose={() => page.setState({ isPanelOpen: false, isEditingSource: false })}
      title={taskPanelCopy.panelTitle}
      subtitle={taskPanelCopy.panelSubtitle}
      className="task-panel"
      focus={{ begin: firstInPanel }}
    >
      <Cards>
        <TaskSourceEditor project={project} />
        <MissionStatusCard facts={facts} {...acts} />
        {!isOnlyWritten(facts) && (
          <>
            <AutonomyBoundariesCard projectId={project.id} projectTitle={project.title} />
            <CrewStatusPanel project={project} isAccepted={facts.taken !== null} />
          </>
        )}
        <RecordedDecisionsPanel project={project} />
      </Cards>
    </Drawer>
  );
}

/**
 * The element to focus first: the one that the operator asked for, or else the first button. Text
 * fields are further down.
 */
function firstInPanel(panel: HTMLElement): HTMLElement {
  return (
    panel.querySelector<HTMLElement>(".source-form input, .primed") ??
    panel.querySelector<HTMLElement>(".body button") ??
    panel
  );
}

function Cards({ children }: { children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return <div ref={place}>{children}</div>;
}
