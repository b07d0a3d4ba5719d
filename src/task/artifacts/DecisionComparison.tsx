/*
 * Offers a button that starts a comparison of one return with the project's decisions, and shows
 * the note left by a comparison. The click only starts the work; progress and note come back
 * through `useComparedReturn`, so nothing is kept in the component.
 */
import { CHARGED_TEXT } from "../../account/credits.js";
import { Button } from "../../components/ui/Button.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useProjectWork } from "../../project/projectWork.js";
import { compareWithDecisions } from "../launch/compareWithDecisions.js";
import { useComparedReturn } from "../state/comparedReturns.js";
import { useHostedReviewAccess } from "../state/useHostedReviewAccess.js";

interface Props {
  project: ProjectRecord;
  artifactId: string;
}

/** Lets the hosted service compare a return with the recorded decisions, if it is available. */
export function DecisionComparison({ project, artifactId }: Props) {
  const checks = useComparedReturn(artifactId);
  // This is asked for the whole project, so a comparison of another return disables the button
  // here too, while only the return's own state makes it busy.
  const isOneRunning = useProjectWork(project.id, "comparison");
  const access = useHostedReviewAccess();
  // `checks` must exist as well, and a project without a canon counts as having no decisions.
  const canCompare =
    access?.isSignedIn === true &&
    getTavrinBridge() !== undefined &&
    checks !== undefined &&
    (project.canon?.decisions.length ?? 0) > 0;
  const { note, isCompared = false } = checks ?? {};
  // A note outlives the conditions for comparing: after signing out, for example, the button goes
  // but the note can still be read.
  if (!canCompare && !note) return null;
  return (
    <div className="line">
      {canCompare && (
        <Button
          small
          busy={isCompared}
          disabled={isOneRunning}
          onClick={() => compareWithDecisions(project.id, artifactId)}
        >
          {isCompared
            ? "Comparing against recorded decisions…"
            : "Check against recorded decisions"}
        </Button>
      )}
      {canCompare && <span className="hint">{CHARGED_TEXT}</span>}
      {note && <p className="hint">{note}</p>}
    </div>
  );
}
