/*
 * Records an answer that the operator pastes for the agent in pastedAgentId. The text lives in an
 * uncontrolled field: it comes from a draft, goes back to the draft when the field is removed, and
 * is read once on saving. Saving checks the preconditions, sends the text over the bridge, and on
 * success passes it to captureReturn before the draft is dropped. A save can outlast its form, so
 * the steps after it must not assume that the form is still there.
 */
import { useCallback, useRef, useState } from "react";
import { agentDisplayName } from "../../agents/agentNames.js";
import { boardClient } from "../../board/useBoard.js";
import { Button } from "../../components/ui/Button.js";
import { Dialog } from "../../components/ui/Dialog.js";
import { Field } from "../../components/ui/Field.js";
import { TextArea } from "../../components/ui/TextInput.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { type DraftForm, dropSentDraft, readDraft, writeDraft } from "../../lib/drafts.js";
import { sendAct } from "../../lib/sendAct.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { crewEntriesOf } from "../state/crewSummary.js";
import { useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { captureReturn } from "./captureReturn.js";

/** Lets the operator paste an agent's answer, so that it is recorded. */
export function PasteReturnDialog({ project }: { project: ProjectRecord }) {
  const agentId = useTaskPage((state) => state.pastedAgentId);
  const lane = crewEntriesOf(project).find(({ id }) => id === agentId);
  // The key gives another agent a fresh form. Without it, React would reuse the field, and one
  // agent's text would stay visible under the name of the next.
  return lane ? <PasteForm key={lane.id} projectId={project.id} lane={lane} /> : null;
}

const PASTED: DraftForm<string> = { name: "pasted-return", empty: "", endsWithWindow: true };

function PasteForm({ projectId, lane }: { projectId: string; lane: CrewLaneStatus }) {
  const page = useTaskPageStore();
  /**
   * The text can be very long, so it is read only when it is sent or the dialog closes, not on each
   * key press.
   */
  const text = useRef<HTMLTextAreaElement>(null);
  // Drafts are kept apart by project and agent, as in "p-1/codex".
  const place = `${projectId}/${lane.id}`;
  // React detaches and attaches a ref again whenever its function changes. A new function on each
  // render would therefore write the draft each time, so this one changes only with the place.
  const keepText = useCallback(
    (field: HTMLTextAreaElement) => {
      text.current = field;
      // Runs when the field goes away, however the form was closed. The value is taken from the
      // field itself, because no state holds it.
      return () => {
        text.current = null;
        writeDraft(PASTED, place, field.value);
      };
    },
    [place],
  );
  const [isCapturing, setIsCapturing] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const name = agentDisplayName(lane.id);
  const close = () => page.setState({ pastedAgentId: null });

  const save = async () => {
    if (isCapturing) return;
    // Read once, so that the text that is sent, recorded and dropped from the drafts is the same
    // even if the operator types during the save.
    const body = text.current?.value ?? "";
    const { folderPath: boardFolderPath, refresh } = boardClient.getState();
    const bridge = getTavrinBridge();
    if (!bridge || !boardFolderPath) {
      setProblem(
        "Ostrand needs the installed app and a connected project folder to capture a return.",
      );
      return;
    }
    const { taskId } = lane;
    if (!taskId) {
      setProblem(`Launch ${name} first so Ostrand can attach this return to a real task.`);
      return;
    }
    // Trimming serves this check alone; the text is sent with its blank lines, exactly as pasted.
    if (body.trim() === "") {
      setProblem(`Paste the ${name} response first.`);
      return;
    }
    setIsCapturing(true);
    setProblem(null);
    const request = { boardFolderPath, projectId, taskId, agentId: lane.id, agent: name, body };
    const outcome = await sendAct(() => bridge.ingestManualAgentReturn(request), { refresh });
    setIsCapturing(false);
    // The form stays open with its text, so the operator can try again.
    if (outcome.kind !== "done") {
      setProblem(outcome.message);
      return;
    }
    captureReturn(projectId, { lane, saved: outcome.answer, body });
    // The operator may have closed the dialog meanwhile, and be pasting another agent's answer.
    if (text.current) {
      // Must be emptied before closing, since the field writes its value to the draft when it is
      // removed, and the sent answer would turn up again the next time.
      text.current.value = "";
      close();
    }
    // Needed also when the form was closed during the save: by then its text had been stored as a
    // draft.
    dropSentDraft(PASTED, place, body);
  };
  return (
    <Dialog
      open
      onClose={close}
      title={`Paste ${name} return`}
      className="paste-return"
      footer={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button kind="primary" busy={isCapturing} disabled={isCapturing} onClick={save}>
            {isCapturing ? "Capturing..." : "Save return"}
          </Button>
        </>
      }
    >
      <p className="muted">
        Paste the agent output here. Ostrand saves it as a report, records the return, and updates
        this task.
      </p>
      <Field label={`Task: ${lane.taskId ?? "Launch required"}`} problem={problem}>
        {/* Wrapping a long text without spaces can take the browser seconds. */}
        <TextArea
          ref={keepText}
          defaultValue={readDraft(PASTED, place)}
          rows={12}
          wrap="off"
          placeholder={`Paste ${name}'s response or TAVRIN_SIGNAL here...`}
        />
      </Field>
    </Dialog>
  );
}
