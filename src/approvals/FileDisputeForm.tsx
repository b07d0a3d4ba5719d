/*
 * Collects a disagreement as an editable draft and sends it through the fileDispute function it is
 * given. The draft belongs to the board's folder path and is the one source of the field values:
 * an edit makes a changed copy, setDraft stores it, and the form renders again from it. On submit,
 * disputeOf turns the draft into the dispute to file. A null answer means success and drops the
 * draft, while a text is shown as the problem and leaves the draft in place for another try.
 */
import { X } from "lucide-react";
import { useId, useState } from "react";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { TextArea, TextInput } from "../components/ui/TextInput.js";
import { dropSentDraft, useDraft } from "../lib/drafts.js";
import type { Authority } from "./authorityClient.js";
import { type CandidateDraft, disputeOf, emptyCandidate, newDisputeDraft } from "./newDispute.js";

/** Files a disagreement between two or more agents. */
export function FileDisputeForm({ fileDispute }: Pick<Authority, "fileDispute">) {
  const board = useBoard(({ folderPath }) => folderPath) ?? "";
  // newDisputeDraft and the board path together name the stored draft. The call to dropSentDraft
  // has to use the same pair, or it would address a different draft.
  const [draft, setDraft] = useDraft(newDisputeDraft, board);
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const { candidates } = draft;

  async function submit(): Promise<void> {
    // A second submit event while the first request is still running ends here, so it doesn't file
    // the dispute twice.
    if (isSubmitting) return;
    setIsSubmitting(true);
    setProblem(null);
    const failure = await fileDispute(disputeOf(draft));
    setIsSubmitting(false);
    // The draft passed here is the one this submit was started with, since the closure keeps it
    // across the await. It is therefore what was sent, even if the operator typed more in the
    // meantime.
    if (failure === null) dropSentDraft(newDisputeDraft, board, draft);
    else setProblem(failure);
  }
  // Replaces the whole list and keeps the other draft fields. Callers find the row to change or
  // remove by object identity, so two candidates with the same text are still told apart. An edit
  // must therefore build a new object and leave the others as they are.
  const setCandidates = (changed: readonly CandidateDraft[]) =>
    setDraft({ ...draft, candidates: changed });
  return (
    <form
      className="file-dispute"
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load a page, which would end the
        // running app view.
        event.preventDefault();
        void submit();
      }}
    >
      <h3>File a new dispute</h3>
      <TaskIdField taskId={draft.taskId} onChange={(taskId) => setDraft({ ...draft, taskId })} />
      <Field label="Tags (comma-separated)">
        <TextInput
          placeholder="e.g. testing, tooling"
          value={draft.tags}
          onChange={({ currentTarget }) => setDraft({ ...draft, tags: currentTarget.value })}
        />
      </Field>
      <Field label="Question">
        <TextArea
          required
          rows={2}
          placeholder="e.g. Which test runner should this project use?"
          value={draft.question}
          onChange={({ currentTarget }) => setDraft({ ...draft, question: currentTarget.value })}
        />
      </Field>
      {candidates.map((candidate) => (
        <CandidateFields
          key={candidate.key}
          candidate={candidate}
          onChange={(changed) =>
            setCandidates(candidates.map((each) => (each === candidate ? changed : each)))
          }
          onRemove={
            candidates.length > 2
              ? () => setCandidates(candidates.filter((each) => each !== candidate))
              : undefined
          }
        />
      ))}
      <LinkButton
        onClick={() => {
          // One above the highest key in use, not the length of the list, because rows can be
          // removed from the middle. With keys 1, 2 and 3, removing 2 leaves 1 and 3: this gives
          // 4, whereas length + 1 would give 3 a second time. The list isn't empty here, as
          // removal is offered only above two candidates.
          const key = Math.max(...candidates.map((each) => each.key)) + 1;
          setCandidates([...candidates, emptyCandidate(key)]);
        }}
      >
        + add another candidate
      </LinkButton>
      {problem && (
        <p className="alarm" role="alert">
          {problem}
        </p>
      )}
      <Button type="submit" kind="primary" busy={isSubmitting}>
        File dispute
      </Button>
    </form>
  );
}

function TaskIdField({ taskId, onChange }: { taskId: string; onChange: (id: string) => void }) {
  // The board's packets are suggestions, and a datalist still accepts an id that isn't among them.
  // The options are keyed by filename, so two packets with the same id don't clash.
  const packets = useBoard((board) => board.packets);
  const suggestions = useId();
  return (
    <Field label="Task id">
      <TextInput
        required
        list={suggestions}
        placeholder="e.g. TASK-0001"
        value={taskId}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
      <datalist id={suggestions}>
        {packets.map(({ id, filename }) => (
          <option key={filename} value={id} />
        ))}
      </datalist>
    </Field>
  );
}

interface CandidateProps {
  candidate: CandidateDraft;
  onChange: (candidate: CandidateDraft) => void;
  /** Undefined when only two positions are left, since a dispute needs two. */
  onRemove: (() => void) | undefined;
}

/**
 * Holds no state of its own. An edit hands the parent a copy of the candidate with one field
 * changed, and the copy keeps its key, so React keeps the same row and the cursor stays in the
 * field.
 */
function CandidateFields({ candidate, onChange, onRemove }: CandidateProps) {
  return (
    <fieldset>
      <Field label="Agent">
        <TextInput
          placeholder="claude / codex / cursor"
          value={candidate.agent}
          onChange={({ currentTarget }) => onChange({ ...candidate, agent: currentTarget.value })}
        />
      </Field>
      {onRemove && (
        <Button
          kind="quiet"
          small
          icon={X}
          aria-label={`Remove candidate ${candidate.agent}`}
          onClick={onRemove}
        />
      )}
      <TextArea
        rows={2}
        aria-label="Position"
        placeholder="position — what this agent thinks should happen"
        value={candidate.position}
        onChange={({ currentTarget }) => onChange({ ...candidate, position: currentTarget.value })}
      />
      <TextArea
        rows={1}
        aria-label="Reasoning"
        placeholder="reasoning (optional)"
        value={candidate.reasoning}
        onChange={({ currentTarget }) => onChange({ ...candidate, reasoning: currentTarget.value })}
      />
    </fieldset>
  );
}
