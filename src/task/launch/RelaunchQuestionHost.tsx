/*
 * Shows the pending relaunch question as a dialog and hands the operator's choice back through the
 * question's `answer`. Nothing is rendered while no question is pending.
 */
import { Button } from "../../components/ui/Button.js";
import { Dialog } from "../../components/ui/Dialog.js";
import { useQuestions } from "../../lib/questions.js";
import { relaunchQuestions } from "../state/relaunchQuestion.js";

/** Asks whether the operator wants a second task. */
export function RelaunchQuestionHost() {
  const question = useQuestions(relaunchQuestions.register, false);
  if (!question) return null;
  const { number, request, answer } = question;
  // The question's number is the key, so a new question gets a fresh dialog without state from the
  // one before. Closing the dialog counts as Cancel, and only the primary button answers true.
  return (
    <Dialog
      key={number}
      open
      role="alertdialog"
      title="Make a second task?"
      onClose={() => answer(false)}
      footer={
        <>
          <Button onClick={() => answer(false)}>Cancel</Button>
          <Button kind="primary" onClick={() => answer(true)}>
            Relaunch agents
          </Button>
        </>
      }
    >
      <p>
        {request.taskId} stays as it is. A new task beside it goes to {request.agents}, and each run
        uses your own model account.
      </p>
      {request.isUnmerged && (
        <p>The work on {request.taskId} isn’t merged yet, so they start without it.</p>
      )}
      <p className="hint">
        To have {request.taskId} changed, request changes in Crew status instead.
      </p>
    </Dialog>
  );
}
