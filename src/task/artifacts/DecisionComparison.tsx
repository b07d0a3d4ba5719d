import { CHARGED_TEXT } from "../../account/credits.js";
import { Button } from "../../components/ui/Button.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { compareWithDecisions } from "../launch/compareWithDecisions.js";
import { useTaskPage, useTaskPageStore } from "../page/taskPageStore.js";
import { useHostedReviewAccess } from "../page/useHostedReviewAccess.js";

interface Props {
  project: ProjectRecord;
  artifactId: string;
}

/** Lets the hosted service compare a return with the recorded decisions, if it is available. */
export function DecisionComparison({ project, artifactId }: Props) {
  const page = useTaskPageStore();
  const note = useTaskPage((state) => state.comparisonNotes[artifactId]);
  const hasReturn = useTaskPage((state) => state.returnBodies[artifactId] !== undefined);
  const comparedId = useTaskPage((state) => state.comparedArtifactId);
  const access = useHostedReviewAccess();
  const canCompare =
    access?.isSignedIn === true &&
    getTavrinBridge() !== undefined &&
    hasReturn &&
    (project.canon?.decisions.length ?? 0) > 0;
  if (!canCompare && !note) return null;
  const isComparing = comparedId === artifactId;
  return (
    <div className="line">
      {canCompare && (
        <Button
          small
          busy={isComparing}
          disabled={comparedId !== null}
          onClick={() => compareWithDecisions(project.id, artifactId, page)}
        >
          {isComparing
            ? "Comparing against recorded decisions…"
            : "Check against recorded decisions"}
        </Button>
      )}
      {canCompare && <span className="hint">{CHARGED_TEXT}</span>}
      {note && <p className="hint">{note}</p>}
    </div>
  );
}
