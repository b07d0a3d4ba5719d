/*
 * Shows a project's source in one of three views: the form while the page store's editing flag is
 * set, a placeholder when there is no source, and otherwise a card. The card inspects the source
 * once and hands that one result to both its status mark and the buttons that open the source, so
 * the two can't disagree. Saving closes the form and passes the new source to `updateTaskSource`;
 * the views read the project's source through `useProjectSource`.
 */
import { useState } from "react";
import { Block } from "../../components/ui/Block.js";
import { Button } from "../../components/ui/Button.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Mark, type MarkState } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { useProjectSource } from "../../dispatch/useTaskRepository.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import type { ProjectRecord, ProjectSource } from "../../project/projectRecord.js";
import { isOnlyText, sourceKindLabels } from "../../project/projectSource.js";
import { useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { updateTaskSource } from "../thread/threadInput.js";
import { SourceForm } from "./SourceForm.js";
import { type SourceLook, useSourceInspection } from "./useSourceInspection.js";
import "./source.css";

/** Lets the operator choose what the agents inspect or build on. */
export function TaskSourceEditor({ project }: { project: ProjectRecord }) {
  const page = useTaskPageStore();
  const isEditing = useTaskPage((state) => state.isEditingSource);
  const { id } = project;
  const source = useProjectSource(project);
  const edit = (isEditingSource: boolean) => page.setState({ isEditingSource });

  // Tested before the missing source, because "Add source" must be able to open the form while
  // there is none yet.
  if (isEditing) {
    return (
      <SourceForm
        projectId={id}
        source={source}
        onCancel={() => edit(false)}
        onSave={(next) => {
          // Closing doesn't wait for the update. If that takes time, the view shows the earlier
          // source until `useProjectSource` returns the new one.
          edit(false);
          void updateTaskSource(id, next);
        }}
      />
    );
  }
  if (!source) {
    return (
      <Block
        heading={
          <span className="line">
            <Mark state="plain" />
            No source attached
            <LinkButton className="end" onClick={() => edit(true)}>
              Add source
            </LinkButton>
          </span>
        }
      />
    );
  }
  return <SourceCard source={source} onEdit={() => edit(true)} />;
}

function SourceCard({ source, onEdit }: { source: ProjectSource; onEdit: () => void }) {
  // Called for text sources too, since a hook must run on every render. Their result isn't used
  // for the status.
  const look = useSourceInspection(source);
  const { inspection } = look;
  const isText = isOnlyText(source);
  // A source that is only text has no place to look at, so it gets a fixed status instead of
  // "Unchecked".
  const [word, mark] = isText ? ATTACHED : statusOf(look);
  return (
    <Block
      heading={
        <span className="line">
          <Mark state={mark} />
          {sourceKindLabels[source.kind]}
          <span className="muted">· {word.toLowerCase()}</span>
          <LinkButton className="end" onClick={onEdit}>
            Change
          </LinkButton>
        </span>
      }
    >
      <Measured className="cut" title={source.target}>
        {source.target}
      </Measured>
      {inspection && (
        <p className="hint">
          {inspection.message}
          {inspection.signals.length > 0 && ` ${inspection.signals.join(" · ")}`}
        </p>
      )}
      {source.notes && (
        <p className="source-notes" title={source.notes}>
          {source.notes}
        </p>
      )}
      {!isText && <SourceActs source={source} look={look} />}
    </Block>
  );
}

const ATTACHED = ["Attached", "done"] as const;
/**
 * A status without an entry here, such as "unchecked", gets the default of `statusOf`.
 */
const STATUSES: Readonly<Record<string, readonly [word: string, mark: MarkState]>> = {
  valid: ["Ready", "done"],
  missing: ["Missing", "caution"],
  invalid: ["Issue", "caution"],
};

function statusOf({ inspection, isInspecting }: SourceLook): readonly [string, MarkState] {
  // A running check wins over any inspection that is already at hand.
  if (isInspecting) return ["Checking", "plain"];
  // Without an inspection the key matches no entry, which gives "Unchecked". The status "missing"
  // gives "Missing" with the caution mark.
  return STATUSES[inspection?.status ?? ""] ?? ["Unchecked", "plain"];
}

/** A button to open the source, or the reason why it can't be opened. */
export function SourceActs({ source, look }: { source: ProjectSource; look: SourceLook }) {
  const bridge = getTavrinBridge();
  // The target is kept with the text, so a message disappears by itself once another target is
  // shown.
  const [problem, setProblem] = useState<{ target: string; text: string }>();
  const { inspection, isInspecting } = look;
  const target = inspection?.target ?? source.target;
  // This return must stay below `useState`, so that the order of hooks is the same on every
  // render.
  if (!bridge) return null;

  const open = async (act: (target: string) => Promise<unknown>) => {
    // Removes the message of the previous attempt, so that it isn't taken for the result of this
    // one.
    setProblem(undefined);
    // Turning a rejection into state here lets the buttons discard the promise. A failure that
    // arrives after the target has changed is stored but not shown, because its target no longer
    // matches.
    await act(target).catch((error: unknown) =>
      setProblem({ target, text: plainErrorText(error) }),
    );
  };
  // Without an inspection `canOpen` is undefined, so the buttons stay disabled until a finished
  // inspection allows opening.
  const disabled = isInspecting || !inspection?.canOpen;
  return (
    <>
      <p className="line">
        <Button small disabled={disabled} onClick={() => void open(bridge.openReference)}>
          Open source
        </Button>
        {inspection?.targetType !== "url" && (
          <Button
            kind="quiet"
            small
            disabled={disabled}
            onClick={() => void open(bridge.showItemInFolder)}
          >
            Show in folder
          </Button>
        )}
      </p>
      {problem?.target === target && (
        <p className="pending" role="alert">
          {problem.text}
        </p>
      )}
    </>
  );
}
