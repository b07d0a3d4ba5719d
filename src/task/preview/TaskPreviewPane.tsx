import { useState } from "react";
import { HOSTED_PLANNING_ENABLED } from "../../../common/featureSwitches.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { ownPlan } from "../../project/generatedRoadmap.js";
import type { ProjectPlan, ProjectRecord } from "../../project/projectRecord.js";
import { useProjectChain } from "../proof/useProjectChain.js";
import { hasLaunchedCrew } from "../state/crewSummary.js";
import { missionStatus } from "../state/missionStatus.js";
import { useProvenPlan } from "../state/provenPlan.js";
import { useMissionFacts } from "../state/useMissionFacts.js";
import { PlanReviewPane } from "./PlanReviewPane.js";
import { SamplePreview } from "./SamplePreview.js";
import { SourceWorkbench } from "./SourceWorkbench.js";
import { sampleScreenOf } from "./sampleScreens.js";

/**
 * Shows the project's plan, or its source if there is no plan. For a sample project, it shows an
 * invented screen.
 */
export function TaskPreviewPane({ project }: { project: ProjectRecord }) {
  const isSample = sampleScreenOf(project, undefined) !== undefined;
  return isSample ? <SamplePane project={project} /> : <PlanOrSource project={project} />;
}

function SamplePane({ project }: { project: ProjectRecord }) {
  const { stats } = useProjectChain(project);
  const screen = sampleScreenOf(project, stats);
  return screen && <SamplePreview screen={screen} />;
}

/**
 * A template promises a plan, so it only helps before the agents begin, and while somebody can make
 * that plan. Otherwise its place is taken by how the task stands. It never knows the next step.
 */
function usePlanOrStatus(project: ProjectRecord): ProjectPlan | undefined {
  const plan = useProvenPlan(project);
  const facts = useMissionFacts(project);
  const { headline, explanation: summary, next: nextMove } = missionStatus(facts);
  if (!plan || ownPlan(project)) return plan;
  return hasLaunchedCrew(project) || !HOSTED_PLANNING_ENABLED
    ? { ...plan, headline, summary, nextMove, roadmap: [], clarifyingQuestions: [] }
    : { ...plan, nextMove };
}

function PlanOrSource({ project }: { project: ProjectRecord }) {
  const plan = usePlanOrStatus(project);
  /** Undefined until the operator has opened the source. */
  const [isInspecting, setIsInspecting] = useState<boolean>();
  if (!plan) return <SourceWorkbench project={project} />;
  if (isInspecting) {
    return (
      <div className="stack">
        <p>
          <LinkButton autoFocus onClick={() => setIsInspecting(false)}>
            Back to the plan
          </LinkButton>
        </p>
        <SourceWorkbench project={project} />
      </div>
    );
  }
  return (
    <PlanReviewPane
      project={project}
      plan={plan}
      onInspectSource={() => setIsInspecting(true)}
      wasInspecting={isInspecting === false}
    />
  );
}
