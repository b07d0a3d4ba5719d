/*
 * Shows where a project's source stands: the state of the task, the attached source with its
 * inspection, a recommended adapter and the intake steps. The source is looked up first, merged
 * into the project and inspected, and the helpers below then work from that merged project.
 * `SourceBench` is keyed by the identity of the source, so attaching another one remounts it and a
 * result for the old source can't show up under the new one. Without a source, a link sets two
 * flags in the shared page store that open the panel in editing mode.
 */
import { useAgentNames } from "../../board/useAgentNames.js";
import { Chip } from "../../components/ui/Chip.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import type { Tone } from "../../components/ui/tone.js";
import { useProjectSource } from "../../dispatch/useTaskRepository.js";
import { isWebShell } from "../../lib/bridge.js";
import { savedHereText } from "../../lib/storedValues.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { type SourceLook, useSourceInspection } from "../source/useSourceInspection.js";
import { hasAnyReturnedCrew, hasLaunchedCrew } from "../state/crewSummary.js";
import { sourceIdentity } from "../state/laneEvidence.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import { SourceBench } from "./SourceBench.js";
import { sourceAdapterCard, sourceIntakeSteps } from "./sourceIntake.js";
import { workflowSteps } from "./workflowSteps.js";
import "./preview.css";

/** Shows a project's source, and whether it exists. */
export function SourceWorkbench(props: { project: ProjectRecord }) {
  const page = useTaskPageStore();
  const source = useProjectSource(props.project);
  // The looked-up source is spread last, so it wins over the one in the record. If the lookup
  // finds nothing, no key is added and the record's own value stays.
  const project = { ...props.project, ...(source && { source }) };
  const look = useSourceInspection(source);
  // Turns null into undefined, so the adapter and the intake steps see just one form of "no
  // inspection yet".
  const inspection = look.inspection ?? undefined;
  const adapter = sourceAdapterCard(project, inspection);
  const [label, tone] = inspectionChip(project, look);
  return (
    <div className="preview-pane">
      <section className="stack">
        <p className="hint">Source workbench</p>
        <h2>Point the agents at the real thing</h2>
        <p className="muted">
          {isWebShell()
            ? savedHereText("This task is saved in this browser.")
            : "Ostrand history is saved in your board folder."}{" "}
          This panel tracks the actual repo, app export, automation flow, URL, or docs bundle the
          agents should inspect before they work.
        </p>
      </section>
      <TaskState project={project} />
      <section className="stack">
        <header className="line">
          <h3>Task source</h3>
          <Chip tone={tone} className="end">
            {label}
          </Chip>
        </header>
        {source ? (
          <>
            {!isWebShell() && <p className="muted">Saved with this project.</p>}
            <SourceBench key={sourceIdentity(project)} source={source} look={look} />
          </>
        ) : (
          <>
            <p className="muted">No source was attached when this task was created.</p>
            <p>
              Add or change the task source from the header card above, or dispatch a new project
              with a source attached.{" "}
              <LinkButton
                onClick={() => page.setState({ isPanelOpen: true, isEditingSource: true })}
              >
                Attach source
              </LinkButton>
            </p>
          </>
        )}
      </section>
      <section className="stack">
        <p className="hint">Recommended adapter</p>
        <h3>{adapter.title}</h3>
        <p className="muted">{adapter.body}</p>
      </section>
      <section className="stack">
        <p className="hint">Service path</p>
        <Steps steps={sourceIntakeSteps(project, inspection)} />
      </section>
    </div>
  );
}

/**
 * Chooses the text and tone of the chip beside "Task source". The first match wins, so the order
 * matters: a missing source outranks the rest, and a running inspection shows "checking" even if
 * an earlier result is still present.
 */
function inspectionChip(
  { source }: ProjectRecord,
  { inspection, isInspecting }: SourceLook,
): readonly [string, Tone] {
  if (!source) return ["not set", "muted"];
  if (isInspecting) return ["checking", "pending"];
  if (!inspection) return ["queued", "muted"];
  // An inspection that isn't ok shows its own status as the text, in the same tone as one still
  // running.
  return inspection.ok ? ["ready", "verified"] : [inspection.status, "pending"];
}

/**
 * Describes the task by its crew's progress, then lists the steps of its workflow. A project with
 * no agents, or an empty list of them, reads "default agents", because joining nothing gives an
 * empty string.
 */
function TaskState({ project }: { project: ProjectRecord }) {
  const [heading, text] = taskStateText(project);
  const nameOf = useAgentNames();
  return (
    <section className="stack">
      <p className="line hint">
        {taskPanelCopy.stateEyebrow}
        <Chip className="end">{project.agents?.map(nameOf).join(", ") || "default agents"}</Chip>
      </p>
      <h3>{heading}</h3>
      <p className="muted">{text}</p>
      <Steps steps={workflowSteps[project.workflow]} />
    </section>
  );
}

/**
 * Picks heading and text by how far the crew has come, furthest stage first. A project that passes
 * both crew tests must read as returned, which would be lost if the test for launched lanes came
 * first.
 */
function taskStateText(project: ProjectRecord): readonly [heading: string, text: string] {
  if (hasAnyReturnedCrew(project)) {
    return [
      "Agent output returned",
      "Ostrand has a returned agent response. Review the evidence, then accept, request changes, or export the proof record.",
    ];
  }
  if (hasLaunchedCrew(project)) {
    return [
      "Agent lanes opened - waiting on proof",
      "Ostrand recorded opened lanes. Codex can return through its CLI lane; Claude and Cursor may still need a visible paste or confirm inside their app before they return proof.",
    ];
  }
  // Reached only when no crew has launched or returned. The web shell needs its own text here,
  // since agents work from the desktop app.
  if (isWebShell()) return ["Ready for an agent", "Agents work from the desktop app."];
  return [
    taskPanelCopy.savedReady,
    "Ostrand has saved your request, source context, and selected crew. No local agent app has opened or returned work yet.",
  ];
}

/**
 * Numbers the steps from 1 by position. The text of a step is also its React key, so the texts
 * within one list must differ.
 */
function Steps({ steps }: { steps: readonly string[] }) {
  return (
    <ol className="entries">
      {steps.map((step, index) => (
        <li key={step}>
          <span className="measured faint">{index + 1}</span>
          {step}
        </li>
      ))}
    </ol>
  );
}
