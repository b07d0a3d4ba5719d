/*
 * Lets the operator describe, change or remove the source that a project's agents work from. What
 * is typed goes into a draft kept per project, so it outlasts the form; until the first change the
 * fields show the stored source instead. Saving, clearing and cancelling all empty the draft, and
 * the first two also hand the result to `onSave`. Nothing is stored here beyond the draft: the
 * parent has to act on the callbacks.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";
import { Block } from "../../components/ui/Block.js";
import { Button } from "../../components/ui/Button.js";
import { Field } from "../../components/ui/Field.js";
import { SelectControl } from "../../components/ui/SelectControl.js";
import { TextArea, TextInput } from "../../components/ui/TextInput.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { type DraftForm, useDraft } from "../../lib/drafts.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import type { ProjectSource } from "../../project/projectRecord.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";

/**
 * `as const` keeps each `value` a literal, from which `OfferedKind` is derived. A kind added here
 * is thereby allowed in drafts too.
 */
const SOURCE_KINDS = [
  { value: "repo", name: "Repository", hint: "Git repo or codebase folder" },
  { value: "folder", name: "Folder", hint: "General project or evidence folder" },
  { value: "url", name: "URL", hint: "Live app, vendor page, or SaaS surface" },
  { value: "app-export", name: "App export", hint: "Lovable, Bolt, Blink, Replit, or zip export" },
  {
    value: "automation",
    name: "Automation flow",
    hint: "n8n, Make, Zapier, webhook, or schedule",
  },
  { value: "docs", name: "Docs bundle", hint: "Requirements, reports, PDFs, or handoff files" },
] as const;

type OfferedKind = (typeof SOURCE_KINDS)[number]["value"];

interface WrittenSource {
  /** Empty while the operator hasn't changed anything. */
  kind: OfferedKind | "";
  target: string;
  notes: string;
}

/**
 * The empty `kind` is what marks a draft as untouched, so it must not become a real kind.
 */
const WRITTEN: DraftForm<WrittenSource> = {
  name: "source",
  empty: { kind: "", target: "", notes: "" },
};

interface Props {
  projectId: string;
  source: ProjectSource | undefined;
  onCancel: () => void;
  /** Undefined removes the source. */
  onSave: (source: ProjectSource | undefined) => void;
}

export function SourceForm({ projectId, source, onCancel, onSave }: Props) {
  const [written, setWritten] = useDraft(WRITTEN, projectId);
  // Without a source, or with a kind that isn't offered, the form starts at "repo".
  const stored = SOURCE_KINDS.find(({ value }) => value === source?.kind)?.value ?? "repo";
  // The draft is taken as a whole or not at all. Falling back field by field would bring the
  // stored target back as soon as the operator emptied the field.
  const { target, notes } =
    written.kind === "" ? { target: source?.target ?? "", notes: source?.notes ?? "" } : written;
  const kind = written.kind || stored;
  // Writes all the fields, not just the changed one. With "/shop" stored as a folder, typing
  // "/shop/list" drafts the kind "folder", the new target and the stored notes; from then on
  // `kind` is set and the draft is what shows.
  const change = (changes: Partial<WrittenSource>) =>
    setWritten({ kind, target, notes, ...changes });
  const [problem, setProblem] = useState<string>();
  const targetField = useRef<HTMLInputElement>(null);
  // The empty list makes this run on mount only; otherwise each keystroke in the notes would send
  // the focus back to the target.
  useEffect(() => targetField.current?.focus(), []);
  // Without a bridge there is no Choose button, and a hint asks for a pasted path instead. For a
  // URL neither appears.
  const bridge = getTavrinBridge();

  async function choose(): Promise<void> {
    setProblem(undefined);
    try {
      // No path leaves the target as it was. A failure is shown at the target field, and the next
      // try clears it first.
      const path = await bridge?.pickSourceTarget({ kind });
      if (path) change({ target: path });
    } catch (error) {
      setProblem(plainErrorText(error));
    }
  }
  // Empties the draft as well as passing the source on. A draft left behind would cover the saved
  // source the next time the form opens. The parameter hides the prop of the same name.
  function end(source: ProjectSource | undefined): void {
    setWritten(WRITTEN.empty);
    onSave(source);
  }
  function save(event: FormEvent): void {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    const words = notes.trim();
    // A target of nothing but spaces removes the source, along with any notes. Blank notes are
    // left out of the saved source, not saved as empty text.
    end(target.trim() ? { kind, target, ...(words && { notes: words }) } : undefined);
  }
  return (
    <Block heading={taskPanelCopy.sourceHeading}>
      <form className="source-form" onSubmit={save}>
        <p className="muted">Tell Ostrand what the agents should inspect or build against.</p>
        <Field label="Source type">
          <SelectControl
            value={kind}
            options={SOURCE_KINDS}
            onChange={(next) => change({ kind: next })}
          />
        </Field>
        <Field
          label="Path, URL, or export name"
          problem={problem}
          hint={
            !bridge &&
            kind !== "url" &&
            "Paste a path or URL here, or use the composer’s Attach control — on the web it opens a local folder (Chrome/Edge); the desktop app adds a native picker."
          }
        >
          <TextInput
            ref={targetField}
            value={target}
            placeholder="C:\Projects\shop, https://vendor.example/app, or Orders flow (n8n)"
            onChange={({ currentTarget }) => change({ target: currentTarget.value })}
          />
        </Field>
        {bridge && kind !== "url" && (
          <Button small onClick={() => void choose()}>
            Choose
          </Button>
        )}
        <Field label="Notes">
          <TextArea
            rows={2}
            value={notes}
            placeholder="What should the agents focus on?"
            onChange={({ currentTarget }) => change({ notes: currentTarget.value })}
          />
        </Field>
        <p className="line">
          <Button type="submit">Save source</Button>
          <Button
            kind="quiet"
            onClick={() => {
              // Leaving the page keeps the draft, so cancelling has to drop it explicitly.
              setWritten(WRITTEN.empty);
              onCancel();
            }}
          >
            Cancel
          </Button>
          {source && (
            <Button kind="quiet" className="end" onClick={() => end(undefined)}>
              Clear source
            </Button>
          )}
        </p>
      </form>
    </Block>
  );
}
