import { type ReactNode, useRef } from "react";
import { AutonomyBoundariesCard } from "../../boundaries/AutonomyBoundariesCard.js";
import { Drawer } from "../../components/ui/Drawer.js";
import { nextStepIn } from "../../laneControls/nextStepPlace.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { CrewStatusPanel } from "../crew/CrewStatusPanel.js";
import { RecordedDecisionsPanel } from "../decisions/RecordedDecisionsPanel.js";
import { TaskSourceEditor } from "../source/TaskSourceEditor.js";
import { isOnlyWritten, type MissionFacts } from "../state/missionStatus.js";
import { type TaskPageStore, useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { type MissionActs, MissionStatusCard } from "./MissionStatusCard.js";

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
      focus={{ begin: (panel) => firstInPanel(panel, facts) }}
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
 * The element to focus first: the one that the operator asked for, or else the next step. Other text
 * fields are further down.
 */
function firstInPanel(panel: HTMLElement, { nextAct }: MissionFacts): HTMLElement {
  return (
    panel.querySelector<HTMLElement>(".source-form input, .primed") ??
    (nextAct && nextStepIn(panel, nextAct)) ??
    panel.querySelector<HTMLElement>(".mission-status .button.primary:enabled") ??
    panel.querySelector<HTMLElement>(".body button") ??
    panel
  );
}

/** Opens the panel at the control for the next step. */
export function showNextStep(page: TaskPageStore, facts: MissionFacts): void {
  page.setState({ isPanelOpen: true, isEditingSource: false, isResumePrimed: false });
  requestAnimationFrame(() => {
    const panel = document.querySelector<HTMLElement>(".task-panel");
    if (panel) firstInPanel(panel, facts).focus();
  });
}

function Cards({ children }: { children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return <div ref={place}>{children}</div>;
}
