/*
 * Shows the task panel and decides where the focus goes in it. The places are found by searching
 * the rendered elements for class names and a test id, so renaming one of these in another
 * component changes the focus without any compile error. The same search serves the drawer when it
 * opens and showNextStep when a button elsewhere leads here, and Cards uses the part of it that
 * finds the next step.
 */
import { type ReactNode, useRef } from "react";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import { AutonomyBoundariesCard } from "../../boundaries/AutonomyBoundariesCard.js";
import { Drawer } from "../../components/ui/Drawer.js";
import { leadTo } from "../../components/ui/layerFocus.js";
import { nextStepIn, openFormIn } from "../../laneControls/nextStepPlace.js";
import { useFocusOnNextStep } from "../../laneControls/useFocusOnNextStep.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { CrewStatusPanel } from "../crew/CrewStatusPanel.js";
import { RecordedDecisionsPanel } from "../decisions/RecordedDecisionsPanel.js";
import { TaskSourceEditor } from "../source/TaskSourceEditor.js";
import { isOnlyWritten, type MissionFacts } from "../state/missionStatus.js";
import { type TaskPageStore, useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { type MissionActs, MissionStatusCard } from "./MissionStatusCard.js";

/**
 * The inherited acts aren't used here but passed on unchanged to MissionStatusCard.
 */
interface Props extends MissionActs {
  facts: MissionFacts;
  /**
   * Null until the page's body is mounted.
   */
  within: HTMLElement | null;
}

/** A drawer over the right pane with the project's state and the possible actions. */
export function TaskPanel({ facts, within, ...acts }: Props) {
  const { project } = facts;
  const page = useTaskPageStore();
  const isOpen = useTaskPage((state) => state.isPanelOpen);
  // A form that is already open gets the focus before anything that firstInPanel would choose.
  // Closing ends the editing of the source too. The cards for boundaries and crew are left out as
  // long as the project is only written.
  return (
    <Drawer
      open={isOpen}
      modal={false}
      within={within}
      onClose={() => page.setState({ isPanelOpen: false, isEditingSource: false })}
      title={taskPanelCopy.panelTitle}
      subtitle={taskPanelCopy.panelSubtitle}
      className="task-panel"
      focus={{ begin: (panel) => openFormIn(panel) ?? firstInPanel(panel, facts) }}
    >
      <Cards facts={facts}>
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
function firstInPanel(panel: HTMLElement, facts: MissionFacts): HTMLElement {
  // The order is the priority. If there is no source form, no next step and no enabled primary
  // button, the first button of the body is taken, and at last the panel itself, so there is a
  // result in any case.
  return (
    panel.querySelector<HTMLElement>(".source-form input") ??
    nextStepOf(facts, panel) ??
    panel.querySelector<HTMLElement>(".mission-status .button.primary:enabled") ??
    panel.querySelector<HTMLElement>(".body button") ??
    panel
  );
}

/** Its button is in the row of its agent, or above all rows if it is about the whole task. */
function nextStepOf({ nextAct, nextAgent }: MissionFacts, panel: HTMLElement): HTMLElement | null {
  // Null lets firstInPanel go on to its next choice.
  if (!nextAct) return null;
  const rows = [...panel.querySelectorAll<HTMLElement>("[data-testid=crew-lane]")];
  // The agent's name in the row is turned into a slug first, because nextAgent is compared in that
  // form.
  const row = rows.find(({ dataset }) => safeAgentSlug(dataset.agent ?? "") === nextAgent);
  const status = panel.querySelector<HTMLElement>(".mission-status");
  // Falls back to the status card both when no row belongs to the agent and when the row lacks the
  // control.
  return (row && nextStepIn(row, nextAct)) ?? (status && nextStepIn(status, nextAct));
}

/** Opens the panel at the control for the next step. */
export function showNextStep(page: TaskPageStore, facts: MissionFacts): void {
  // Editing is ended here because firstInPanel would prefer the input of a source form to the next
  // step.
  page.setState({ isPanelOpen: true, isEditingSource: false, isResumePrimed: false });
  // The panel may not be in the document before the next frame. If it still isn't there, the focus
  // stays where it was.
  requestAnimationFrame(() => {
    const panel = document.querySelector<HTMLElement>(".task-panel");
    if (panel) leadTo(firstInPanel(panel, facts));
  });
}

function Cards({ facts, children }: { facts: MissionFacts; children: ReactNode }) {
  const { project, nextAct: button, nextAgent: agent } = facts;
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  // Project, agent and act together identify the step. The search is limited to the cards, and it
  // may find nothing.
  useFocusOnNextStep(place, { taskId: project.id, agent, button }, (cards) =>
    nextStepOf(facts, cards),
  );
  return <div ref={place}>{children}</div>;
}
