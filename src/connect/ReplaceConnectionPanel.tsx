/*
 * Shows an offer and a button when `replaceOffer` finds something to replace and the bridge
 * exists, and otherwise renders nothing. A successful replacement goes up to the parent as a new
 * report; a failed one leaves a message under the button.
 */
import { useState } from "react";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import { Button } from "../components/ui/Button.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { replaceOffer } from "./provisionView.js";
import { replaceExistingConnections } from "./replaceConnections.js";

interface Props {
  report: ProvisionReport;
  /** Called with the new report. */
  onReplaced: (report: ProvisionReport) => void;
}

/** Offers to replace connections that may belong to another board. */
export function ReplaceConnectionPanel({ report, onReplaced }: Props) {
  const [replacing, setReplacing] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  const offer = replaceOffer(report);
  const bridge = getTavrinBridge();
  if (!offer || !bridge) return null;

  // Takes the bridge as a parameter because TypeScript doesn't carry the null check above into a
  // hoisted function. The old message is cleared first, so a retry doesn't show the last failure
  // while it runs.
  async function replace(over: NonNullable<typeof bridge>) {
    setReplacing(true);
    setMessage(null);
    const outcome = await replaceExistingConnections(over, report);
    setReplacing(false);
    if (outcome.ok) onReplaced(outcome.report);
    else setMessage(outcome.message);
  }

  return (
    <div className="stack">
      <p>{offer.explain}</p>
      <Button small busy={replacing} onClick={() => void replace(bridge)}>
        {replacing ? "Replacing…" : offer.button}
      </Button>
      {message && (
        <p className="pending" role="status">
          {message}
        </p>
      )}
    </div>
  );
}
