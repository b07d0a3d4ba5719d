/*
 * Lets the operator describe work, choose a workflow and attach a source, then makes a project of
 * it and goes to that project's page. The text and the attachment are drafts under the same place,
 * and `write` keeps the text's draft up to date. Starting waits for a folder that may still be
 * read. Only then does `openTask` read both drafts, create the project, add a first chat message
 * and empty the drafts.
 */
import { useRef, useState } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Choice } from "../components/ui/Choice.js";
import { Composer } from "../components/ui/Composer.js";
import { hasHostedService } from "../lib/bridge.js";
import { type DraftForm, readDraft, useDraft, writeDraft } from "../lib/drafts.js";
import { useGoTo } from "../lib/goTo.js";
import { hostedPrivacyNote } from "../lib/hostedPrivacyNote.js";
import { isComposing } from "../lib/isComposing.js";
import { canStore, NOTHING_KEPT_TEXT } from "../lib/storedValues.js";
import { projectsStore, useProjects } from "../project/projectsStore.js";
import { attachedDraft, attachedSource, leftOutText } from "../task/attach/attachedSource.js";
import { folderRead } from "../task/attach/folderReading.js";
import { SourceContextAttach } from "../task/attach/SourceContextAttach.js";
import { UnsavedWork } from "../task/page/UnsavedWork.js";
import { composerTexts, composerWorkflows } from "./composer.js";
import { SavedTasks } from "./SavedTasks.js";
import "./missionComposer.css";

interface NewWork {
  idea: string;
  workflow: (typeof composerWorkflows)[number]["id"];
}

/**
 * The empty value is both what an untouched composer starts from and what is written to clear the
 * draft.
 */
const newWork: DraftForm<NewWork> = { name: "new-work", empty: { idea: "", workflow: "build" } };
/** There is one text at a time that no task belongs to yet. */
const PLACE = "new";

/** Where work begins in a browser: the operator describes a task and starts it. */
export function MissionComposer() {
  const goTo = useGoTo();
  const [draft, keepDraft] = useDraft(newWork, PLACE);
  const { idea } = draft;
  // The choice is held here as well as in the draft. While there is no text, `write` keeps the
  // empty draft, and the choice would otherwise jump back to `build`.
  const [workflow, setWorkflow] = useState(draft.workflow);
  const [canKeep] = useState(canStore);
  // Needs both a working storage and a projects store with nothing unsaved. It decides whether
  // this page and the task list speak of saved work.
  const isSaved = useProjects(({ unsaved }) => unsaved === null) && canKeep;
  const [isOpening, setOpening] = useState(false);
  // A ref changes at once, whereas state changes with the next render. A second click or key press
  // in between is therefore refused.
  const hasOpened = useRef(false);

  function write(work: NewWork): void {
    setWorkflow(work.workflow);
    // A choice without a text is nothing to keep.
    keepDraft(work.idea ? work : newWork.empty);
  }
  async function open(): Promise<void> {
    if (!idea.trim() || hasOpened.current) return;
    hasOpened.current = true;
    setOpening(true);
    // A null or undefined result counts as nothing to wait for, and the task opens. After false
    // the operator stays on this page.
    const isAttached = (await folderRead(PLACE)) ?? true;
    setOpening(false);
    // After a success this stays true, so the same composer can't make a second task while the
    // page changes. After false it is released for another try.
    hasOpened.current = isAttached;
    if (isAttached) goTo(`/project/${openTask()}?tab=preview`);
  }

  return (
    <div className="mission-composer">
      <header>
        <h1>{composerTexts.title}</h1>
        <p className="muted">
          {composerTexts.subtitle} {isSaved && composerTexts.kept} {composerTexts.agents}
        </p>
      </header>
      {canKeep ? <UnsavedWork /> : <Banner tone="pending">{NOTHING_KEPT_TEXT}</Banner>}
      <div className="stack">
        <Composer
          label="The work"
          rows={5}
          placeholder="e.g. A dashboard for a small team to track AI governance: per-tenant spend, blocked prompt-injection counts, and a verifiable audit trail."
          value={idea}
          onChange={(text) => write({ idea: text, workflow })}
          onKeyDown={(event) => {
            // Enter alone still starts a new line. Only Ctrl or Meta with Enter opens the task,
            // and not while `isComposing` holds for the event.
            if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || isComposing(event))
              return;
            event.preventDefault();
            void open();
          }}
          footer={
            <>
              <SourceContextAttach place={PLACE} web />
              <Choice
                label="Workflow"
                value={workflow}
                options={composerWorkflows.map(({ id, label }) => ({ value: id, name: label }))}
                onChange={(chosen) => write({ idea, workflow: chosen })}
              />
              <Button
                kind="primary"
                className="end"
                busy={isOpening}
                disabled={!idea.trim()}
                onClick={() => void open()}
              >
                {isOpening ? composerTexts.primaryRunningLabel : composerTexts.primaryLabel}
              </Button>
            </>
          }
        />
        <p className="hint">{composerTexts.launchHint}</p>
      </div>
      <SavedTasks isSaved={isSaved} />
      {hasHostedService() && <p className="hint">{hostedPrivacyNote}</p>}
    </div>
  );
}

/** Makes a task of what the operator wrote and attached, and returns its project's id. */
function openTask(): string {
  // The drafts are read at this moment and not passed in, so changes made while `open` waited for
  // the folder are included.
  const { idea, workflow } = readDraft(newWork, PLACE);
  const ask = idea.trim();
  const intake = readDraft(attachedDraft, PLACE);
  const source = attachedSource(intake);
  const leftOut = leftOutText(intake, source);
  const { create, appendChat } = projectsStore.getState();
  const { id } = create({ workflow, title: ask, ask, ...(source && { source }) });
  // The state is fetched again after `create`, because an object taken earlier wouldn't show a
  // later change to `unsaved`.
  const isSaved = projectsStore.getState().unsaved === null;
  // Parts that don't apply are falsy and are filtered out below. A saved task with nothing left
  // out gets the first and the last sentence.
  const sentences = [
    isSaved && "Saved in this browser.",
    leftOut && `Of what you attached, not everything is kept: ${leftOut}.`,
    "To have an agent do it, write the task in the desktop app: work in this browser doesn't appear there.",
  ];
  appendChat(id, {
    id: `m-${id}-local-dispatch`,
    role: "system",
    label: "Ostrand",
    body: sentences.filter(Boolean).join(" "),
    pill: { variant: "done", text: "Mission ready" },
  });
  // Both drafts are emptied only after the project has been created, so an error thrown before
  // this point leaves the operator's text in place.
  writeDraft(newWork, PLACE, newWork.empty);
  writeDraft(attachedDraft, PLACE, attachedDraft.empty);
  return id;
}
