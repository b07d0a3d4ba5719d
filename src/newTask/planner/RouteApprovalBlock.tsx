/*
 * Shows why a model needs approval and collects the operator's written reason. The reason is kept
 * here until it is approved; the caller decides what approving and cancelling do.
 */
import { useState } from "react";
import type { RoutingDecision } from "../../../common/hosted/roadmapRouting.js";
import { Button } from "../../components/ui/Button.js";
import { Field } from "../../components/ui/Field.js";
import { TextArea } from "../../components/ui/TextInput.js";
import { approvalNeededText } from "./plannerTexts.js";

/**
 * Counted after trimming. The button's tooltip states the same number as fixed text, so both have
 * to change together.
 */
const SHORTEST_REASON = 8;

interface Props {
  decision: RoutingDecision;
  onApprove: (reason: string) => void;
  onCancel: () => void;
}

/** Asks the operator whether the chosen model may receive the task. */
export function RouteApprovalBlock({ decision, onApprove, onCancel }: Props) {
  const [reason, setReason] = useState("");
  // Without a selected model there is nothing to approve, however long the reason is. Spaces at
  // the ends don't count: “  fine  ” has 4 characters, not 8. `onApprove` still gets the text as
  // typed.
  const isReady = decision.selected !== null && reason.trim().length >= SHORTEST_REASON;
  return (
    <div className="stack">
      <p>{approvalNeededText(decision)}</p>
      {decision.reasons.length > 0 && (
        <ul>
          {decision.reasons.map((line) => (
            <li key={line}>{line}</li>
          ))}
        </ul>
      )}
      <Field label="Why this model is right for this task (recorded with the approval)">
        <TextArea
          rows={2}
          value={reason}
          onChange={({ currentTarget }) => setReason(currentTarget.value)}
        />
      </Field>
      <div className="line">
        <Button
          disabled={!isReady}
          title={isReady ? undefined : "Write at least 8 characters."}
          onClick={() => onApprove(reason)}
        >
          Approve and plan
        </Button>
        <Button kind="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
