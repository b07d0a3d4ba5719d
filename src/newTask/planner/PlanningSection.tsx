/*
 * Offers to plan the task with a model and copies the finished plan into the form around it. The
 * planner's state decides what is shown: the button, an approval step in its place, a receipt line
 * or an error. A finished plan reaches the form through an effect that calls `onPlanned`, and from
 * then on it is ordinary form text that the operator can edit.
 */
import { useEffect, useRef, useState } from "react";
import type { DataClass } from "../../../common/hosted/roadmapRouting.js";
import { Button } from "../../components/ui/Button.js";
import { Choice } from "../../components/ui/Choice.js";
import { isWebShell } from "../../lib/bridge.js";
import { readApiMode } from "../../lib/workSettings.js";
import { planningErrorText, roadmapTaskDraft, routingReceiptLine } from "./plannerTexts.js";
import { RouteApprovalBlock } from "./RouteApprovalBlock.js";
import type { RoadmapPlanner } from "./useRoadmapPlanner.js";

interface PlannedFields {
  title: string;
  objective: string;
  acceptance: string;
}

interface Props {
  planner: RoadmapPlanner;
  fields: PlannedFields;
  onPlanned: (fields: PlannedFields) => void;
}

/** Lets a model fill in the form for a new task. */
export function PlanningSection({ planner, fields, onPlanned }: Props) {
  const { state } = planner;
  // Sent with the request for a plan. The choice is locked while a plan is running or waits for
  // approval, so it can't drift from what was submitted.
  const [dataClass, setDataClass] = useState<DataClass>("internal");
  const apiMode = readApiMode();
  // The objective is preferred and the title is used only when the objective is blank. If both are
  // blank, the button is disabled.
  const idea = fields.objective.trim() || fields.title.trim();
  const isPlanning = state.status === "running";
  // Null again while another plan is running, so the receipt line of the earlier plan disappears
  // meanwhile.
  const roadmap = state.status === "done" ? state.roadmap : null;

  // Each plan fills in the form only once, so that the operator's changes aren't overwritten.
  const filledFrom = useRef(roadmap);
  // The form passes a new `onPlanned` on each of its renders, so this runs far more often than
  // plans arrive. The ref makes those extra runs harmless. It starts with the plan present at
  // mounting, so such a plan isn't copied in again.
  useEffect(() => {
    if (!roadmap || filledFrom.current === roadmap) return;
    // Marked before the form is changed, because that change renders this again with the same
    // plan.
    filledFrom.current = roadmap;
    // Criteria the operator has already written win over those of the plan. If the field holds
    // only spaces, the plan's criteria are used.
    const draft = roadmapTaskDraft(roadmap, fields);
    onPlanned({
      ...draft,
      acceptance: fields.acceptance.trim() ? fields.acceptance : draft.acceptance,
    });
  }, [roadmap, fields, onPlanned]);

  return (
    <fieldset>
      <legend>Plan it with a model (optional)</legend>
      <div className="stack">
        <p className="hint">
          Sends the objective to an approved model on{" "}
          {apiMode === "byo" ? "your own provider key" : "Ostrand credits"} and fills in the fields
          above. Tokens are spent only when you click Plan.
        </p>
        <Choice
          label="What data is in this task?"
          value={dataClass}
          options={[
            { value: "internal", name: "Internal data" },
            { value: "public", name: "Public data" },
          ]}
          disabled={isPlanning || state.status === "approval_required"}
          onChange={setDataClass}
        />
        {state.status === "approval_required" ? (
          <RouteApprovalBlock
            decision={state.decision}
            onApprove={(reason) => void planner.approve(reason)}
            onCancel={planner.reset}
          />
        ) : (
          <Button
            busy={isPlanning}
            disabled={!idea}
            onClick={() =>
              void planner.generate({ idea, workflow: "build", dataClasses: [dataClass], apiMode })
            }
          >
            {isPlanning ? "Planning…" : roadmap ? "Plan again" : "Plan with a model"}
          </Button>
        )}
        {roadmap && (
          <p role="status">
            {routingReceiptLine(roadmap)}. The plan is in the fields above; nothing is created until
            you click Create task.
          </p>
        )}
        {state.status === "error" && (
          <p role="alert">{planningErrorText(state.error, state.message, isWebShell())}</p>
        )}
      </div>
    </fieldset>
  );
}
