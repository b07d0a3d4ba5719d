/*
 * Shows the instructions for a handed-off task in a read-only field and lets the operator copy
 * them. The same string fills the field and goes to the clipboard, so when copying fails the
 * operator can still select the text by hand.
 */
import { useState } from "react";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { TextArea } from "../components/ui/TextInput.js";
import { handoffInstructionsText } from "../dispatch/agentModes.js";
import type { Handoff } from "../dispatch/runAgent.js";
import { copyToClipboard } from "../lib/clipboard.js";

/** For an agent that works in its own program, which Ostrand can't run. */
export function HandoffInstructions({ handoffPath, workspace }: Handoff) {
  // Stays undefined until the first copy has settled, so that no status shows before. Then true
  // gives the confirmation and false the alarm; a later copy replaces the value.
  const [isCopied, setCopied] = useState<boolean>();
  const instructions = handoffInstructionsText(handoffPath, workspace);
  const copy = () => copyToClipboard(instructions).then(setCopied);
  return (
    <>
      <p>
        Handoff ready. Open your agent in the workspace below; live output and stop controls require
        a CLI adapter.
      </p>
      <Field label="Task instructions">
        <TextArea readOnly rows={4} value={instructions} />
      </Field>
      <Button kind="primary" onClick={() => void copy()}>
        Copy handoff instructions
      </Button>
      {isCopied !== undefined && (
        <p role="status" className={isCopied ? undefined : "alarm"}>
          {isCopied
            ? "Handoff instructions copied. No agent was started."
            : "Clipboard unavailable. Select and copy the instructions above."}
        </p>
      )}
    </>
  );
}
