import { useState } from "react";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { useProvenPlan } from "../page/laneAnchors.js";
import type { ProjectRecord } from "../projectRecord.js";
import { PlanReviewPane } from "./PlanReviewPane.js";
import { SourceWorkbench } from "./SourceWorkbench.js";

/** The project's plan, or else what it is to be worked on. */
export function TaskPreviewPane({ project }: { project: ProjectRecord }) {
  const plan = useProvenPlan(project);
  /** Undefined: the operator hasn't been there yet. */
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
