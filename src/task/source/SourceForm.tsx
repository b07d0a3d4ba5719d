import { type FormEvent, useEffect, useRef, useState } from "react";
import { Block } from "../../components/ui/Block.js";
import { Button } from "../../components/ui/Button.js";
import { Field } from "../../components/ui/Field.js";
import { SelectControl } from "../../components/ui/SelectControl.js";
import { TextArea, TextInput } from "../../components/ui/TextInput.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import type { ProjectSource } from "../project/projectRecord.js";
import { taskPanelCopy } from "../taskPanelCopy.js";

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

interface Props {
  source: ProjectSource | undefined;
  onCancel: () => void;
  /** Undefined removes the source. */
  onSave: (source: ProjectSource | undefined) => void;
}

export function SourceForm({ source, onCancel, onSave }: Props) {
  const stored = SOURCE_KINDS.find(({ value }) => value === source?.kind)?.value;
  const [kind, setKind] = useState<OfferedKind>(stored ?? "repo");
  const [target, setTarget] = useState(source?.target ?? "");
  const [notes, setNotes] = useState(source?.notes ?? "");
  const [problem, setProblem] = useState<string>();
  const targetField = useRef<HTMLInputElement>(null);
  useEffect(() => targetField.current?.focus(), []);
  const bridge = getTavrinBridge();

  async function choose(): Promise<void> {
    setProblem(undefined);
    try {
      const path = await bridge?.pickSourceTarget({ kind });
      if (path) setTarget(path);
    } catch (error) {
      setProblem(plainErrorText(error));
    }
  }
  function save(event: FormEvent): void {
    event.preventDefault();
    const words = notes.trim();
    onSave(target.trim() ? { kind, target, ...(words && { notes: words }) } : undefined);
  }
  return (
    <Block heading={taskPanelCopy.sourceHeading}>
      <form className="source-form" onSubmit={save}>
        <p className="muted">Tell Ostrand what the agents should inspect or build against.</p>
        <Field label="Source type">
          <SelectControl value={kind} options={SOURCE_KINDS} onChange={setKind} />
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
            onChange={({ currentTarget }) => setTarget(currentTarget.value)}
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
            onChange={({ currentTarget }) => setNotes(currentTarget.value)}
          />
        </Field>
        <p className="line">
          <Button type="submit">Save source</Button>
          <Button kind="quiet" onClick={onCancel}>
            Cancel
          </Button>
          {source && (
            <Button kind="quiet" className="end" onClick={() => onSave(undefined)}>
              Clear source
            </Button>
          )}
        </p>
      </form>
    </Block>
  );
}
