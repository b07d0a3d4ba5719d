import { useRef, useState } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Choice } from "../components/ui/Choice.js";
import { Composer } from "../components/ui/Composer.js";
import { useGoTo } from "../lib/goTo.js";
import { hostedPrivacyNote } from "../lib/hostedPrivacyNote.js";
import { canStore } from "../lib/storedValues.js";
import { projectsStore } from "../project/projectsStore.js";
import { SourceContextAttach } from "../task/attach/SourceContextAttach.js";
import { attachedSource, emptyIntake } from "../task/attachedSource.js";
import { composerTexts, composerWorkflows } from "../task/composer.js";
import "./missionComposer.css";

type ComposerWorkflow = (typeof composerWorkflows)[number]["id"];

/** Where work begins in a browser: the operator describes a task and starts it. */
export function MissionComposer() {
  const goTo = useGoTo();
  const [idea, setIdea] = useState("");
  const [workflow, setWorkflow] = useState<ComposerWorkflow>("build");
  const [intake, setIntake] = useState(emptyIntake);
  const [canKeep] = useState(canStore);
  const hasOpened = useRef(false);

  function open(): void {
    const ask = idea.trim();
    if (!ask || hasOpened.current) return;
    hasOpened.current = true;
    const source = attachedSource(intake);
    const { create, appendChat } = projectsStore.getState();
    const { id } = create({ workflow, title: ask, ask, ...(source && { source }) });
    appendChat(id, {
      id: `m-${id}-local-dispatch`,
      role: "system",
      label: "Ostrand",
      body: "Saved in this browser. To have an agent do it, write the task in the desktop app: work saved here doesn't appear there.",
      pill: { variant: "done", text: "Mission ready" },
    });
    goTo(`/project/${id}?tab=preview`);
  }

  return (
    <div className="mission-composer">
      <header>
        <h1>{composerTexts.title}</h1>
        <p className="muted">{composerTexts.subtitle}</p>
      </header>
      {!canKeep && (
        <Banner tone="pending">
          This browser doesn’t let Ostrand save anything. What you write here is gone when you close
          the page.
        </Banner>
      )}
      <div className="stack">
        <Composer
          label="The work"
          rows={5}
          placeholder="e.g. A dashboard for a small team to track AI governance: per-tenant spend, blocked prompt-injection counts, and a verifiable audit trail."
          value={idea}
          onChange={setIdea}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
            event.preventDefault();
            open();
          }}
          footer={
            <>
              <SourceContextAttach intake={intake} onChange={setIntake} web />
              <Choice
                label="Workflow"
                value={workflow}
                options={composerWorkflows.map(({ id, label }) => ({ value: id, name: label }))}
                onChange={setWorkflow}
              />
              <Button kind="primary" className="end" disabled={!idea.trim()} onClick={open}>
                {composerTexts.primaryLabel}
              </Button>
            </>
          }
        />
        <p className="hint">{composerTexts.launchHint}</p>
      </div>
      <p className="hint">{hostedPrivacyNote}</p>
    </div>
  );
}
