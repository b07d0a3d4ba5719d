/*
 * Lays a plan out to be read from top to bottom, from its headline to the project's source.
 * `PlanReviewPane` takes most texts from the plan and the brief from the chat; `Part` frames most
 * sections, while `Lane`, `StateChip` and `SourcePart` draw the pieces that have rules of their
 * own. Clarifying questions and the roadmap lose their whole section when they are empty. The only
 * action, inspecting the source, is left to the caller.
 */
import type { ReactNode } from "react";
import { agentDisplayName } from "../../agents/agentNames.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Quote } from "../../components/ui/Quote.js";
import { useProjectSource } from "../../dispatch/useTaskRepository.js";
import { isWebShell } from "../../lib/bridge.js";
import { ownPlan } from "../../project/generatedRoadmap.js";
import type { ProjectPlan, ProjectRecord, ProjectSource } from "../../project/projectRecord.js";
import {
  previewSourceKindLabels,
  proofGateLabels,
  roadmapStepLabels,
  type StateLabel,
} from "./previewLabels.js";
import { type ReviewLane, reviewLanes } from "./reviewLanes.js";
import "./preview.css";

/**
 * `plan` is passed apart from `project`, because a plan can be shown here even if `ownPlan` finds
 * none in the project.
 */
interface Props {
  project: ProjectRecord;
  plan: ProjectPlan;
  onInspectSource: () => void;
  /** The operator returned here from looking at the source. */
  wasInspecting: boolean;
}

/** Shows a project's plan, which the operator can read before and while the agents work. */
export function PlanReviewPane({ project, plan, onInspectSource, wasInspecting }: Props) {
  const { title, agents = [], chat } = project;
  // This can be a source that the project itself doesn't hold. It is laid over the project's own
  // for `reviewLanes`, so that the lanes and the source section speak of the same one.
  const source = useProjectSource(project);
  const { headline, summary, clarifyingQuestions = [], roadmap, proofGates, nextMove } = plan;
  // Without a plan of its own, the project's roadmap is listed with no state beside its steps.
  const isPlanned = ownPlan(project) !== undefined;
  // The operator's first message is the brief, however many follow. The title steps in only if
  // there is no such message; an empty body would be kept.
  const brief = chat.find(({ role }) => role === "operator")?.body ?? title;
  // `wasInspecting` puts the focus back on the button that led to the source, so that keyboard use
  // goes on from there. It acts only when the button mounts, not when the prop changes later.
  return (
    <div className="preview-pane">
      <section className="stack">
        <p className="hint">Review pane</p>
        <h2>{headline}</h2>
        <p className="muted as-written">{summary}</p>
      </section>
      <section className="lanes">
        <p className="line hint">
          Review stack <span className="end">Up to three review lanes</span>
        </p>
        {reviewLanes({ ...project, source }, plan).map((lane) => (
          <Lane key={lane.title} lane={lane} />
        ))}
      </section>
      <Part name="Operator brief" heading={title}>
        {agents.length > 0 && <Chip>{agents.map((id) => agentDisplayName(id)).join(", ")}</Chip>}
        <Quote className="as-written">{brief}</Quote>
      </Part>
      {clarifyingQuestions.length > 0 && (
        <Part name="Clarifying questions">
          <ul>
            {clarifyingQuestions.map((question) => (
              <li key={question}>
                <span className="pending">?</span> {question}
              </li>
            ))}
          </ul>
        </Part>
      )}
      {roadmap.length > 0 && (
        <Part name={`Roadmap · ${roadmap.length} phases`} heading="What Ostrand will drive next">
          <ol className="entries">
            {roadmap.map((step, index) => (
              <li key={step.id}>
                <span className="measured faint">{index + 1}</span>
                <span>
                  <b>{step.title}</b>
                  <small className="hint">{step.owner}</small>
                  <small className="hint">{step.detail}</small>
                </span>
                {isPlanned && <StateChip state={roadmapStepLabels[step.state]} />}
              </li>
            ))}
          </ol>
        </Part>
      )}
      <Part name="Next move">
        <p className="as-written">{nextMove}</p>
      </Part>
      <Part name="Proof gates">
        <ul className="entries">
          {proofGates.map((gate) => (
            <li key={gate.id}>
              <span>
                <b>{gate.title}</b>
                <small className="hint">{gate.detail}</small>
              </span>
              <StateChip state={proofGateLabels[gate.state]} />
            </li>
          ))}
        </ul>
      </Part>
      <SourcePart project={project}>
        <Button kind="quiet" autoFocus={wasInspecting} onClick={onInspectSource}>
          Inspect source
        </Button>
      </SourcePart>
    </div>
  );
}

interface PartProps {
  name: string;
  heading?: string;
  children: ReactNode;
}

function Part({ name, heading, children }: PartProps) {
  return (
    <section className="stack">
      <p className="hint">{name}</p>
      {heading && <h3>{heading}</h3>}
      {children}
    </section>
  );
}

/** The state may be unknown if another version stored the plan. Then nothing is shown. */
function StateChip({ state }: { state: StateLabel | undefined }) {
  // An unknown state finds no label in the lookup, and React draws nothing for undefined.
  return (
    state && (
      <Chip bare tone={state.tone} mark={state.mark} className="end">
        {state.label}
      </Chip>
    )
  );
}

/**
 * Draws a folded lane with a small bar chart. Each number in `bars` is a percentage of the 16-unit
 * height, and `y` counts from the top: 50 gives a bar 8 high at y 8, and 100 one 16 high at y 0.
 * Bars are 7 wide and start 9 apart, so three fill the view box, the last from 18 to 25; a fourth
 * would start at 27, outside its width of 26.
 */
function Lane({ lane: { title, meta, bars, body } }: { lane: ReviewLane }) {
  return (
    <details>
      <summary>
        <svg viewBox="0 0 26 16" aria-hidden="true">
          {bars.map((percent, index) => (
            <rect
              // biome-ignore lint/suspicious/noArrayIndexKey: bars have no identity except their position
              key={index}
              x={index * 9}
              y={16 - 0.16 * percent}
              width={7}
              height={0.16 * percent}
            />
          ))}
        </svg>
        <span>
          <b>{title}</b>
          <small className="hint">{meta}</small>
        </span>
        <span className="link end">Expand</span>
      </summary>
      <p className="as-written">{body}</p>
    </details>
  );
}

/**
 * Tells three cases apart: no source, a source attached to the project, and one that the agents
 * work in without its being attached. In a browser, the second text leaves out that the source is
 * saved.
 */
function sourceText(source: ProjectSource | undefined, isAttached: boolean): string {
  if (!source) {
    return "You can start from an idea first. Attach a repo, export, URL, automation, or folder when the crew needs real material.";
  }
  return isAttached
    ? `The source target ${isWebShell() ? "" : "is saved with this project and "}can still be inspected from the source workbench.`
    : "Its agents work in isolated copies of this repository.";
}

function SourcePart({ project, children }: { project: ProjectRecord; children: ReactNode }) {
  const source = useProjectSource(project);
  // Compares the objects themselves, not their fields. A copy of the project's source with equal
  // values would count as not attached.
  const isAttached = source !== undefined && source === project.source;
  // The chip says "attached" or "later". A source that was found but isn't the project's own gets
  // no chip, since neither word fits it.
  return (
    <Part
      name="Source"
      heading={source ? previewSourceKindLabels[source.kind] : "Not attached yet"}
    >
      {(isAttached || !source) && (
        <Chip tone={source ? "verified" : "pending"}>{source ? "attached" : "later"}</Chip>
      )}
      <p className="muted">{sourceText(source, isAttached)}</p>
      {source && <p className="measured as-written">{source.target}</p>}
      {children}
    </Part>
  );
}
