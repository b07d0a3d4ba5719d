import { useState } from "react";
import { LinkButton } from "../../components/ui/LinkButton.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useProvenPlan } from "../page/provenPlan.js";
import { useProjectChain } from "../proof/useProjectChain.js";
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

function PlanOrSource({ project }: { project: ProjectRecord }) {
  const plan = useProvenPlan(project);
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
