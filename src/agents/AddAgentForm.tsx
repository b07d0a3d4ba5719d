/*
 * Collects the details of a custom agent in a draft that is kept per board, and saves them through
 * the desktop bridge. Every field edits the draft, and a name requested by another page is written
 * into the same draft, so both paths end in one object. Saving judges the input, builds an entry,
 * sends it and compares the answer with what was sent. Only a confirmed save drops the draft and
 * tells the caller; after a failure the input stays for another try.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";
import type { AgentProfile } from "../../common/agents/agents.js";
import { judgeAgentRole, MAX_AGENT_ROLE_CHARS } from "../../common/agents/agentVendors.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Field } from "../components/ui/Field.js";
import { Log } from "../components/ui/Log.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { TextInput } from "../components/ui/TextInput.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { type DraftForm, dropSentDraft, readDraft, useDraft, writeDraft } from "../lib/drafts.js";
import { sendAct } from "../lib/sendAct.js";
import {
  ADD_AGENT,
  type AgentConnection,
  buildCustomAgentEntry,
  MAX_AGENT_NAME_CHARS,
} from "./customAgent.js";
import { ModelCompanyField } from "./ModelCompanyField.js";
import { noCompanyChoice, parseModelCompanyChoice } from "./modelCompanies.js";
import "./agentForms.css";

interface Props {
  /** The board's folder, or null while it can't be written. */
  folder: string | null;
  agents: readonly AgentProfile[];
  onSaved: () => void;
  /**
   * The name of an agent that another page asked for and that isn't on the board yet. Empty if it
   * has no name.
   */
  prefillName: string | null;
}

/**
 * The form's starting values. The object itself also serves as the sign that nothing was typed, so
 * it must be neither changed nor copied where it stands for an empty draft.
 */
const NO_AGENT = {
  name: "",
  role: "Builder",
  company: noCompanyChoice,
  connection: "handoff" as AgentConnection,
  executable: "",
  argumentsText: '["{prompt}"]',
};
/**
 * Identifies this form's draft. The hook, the prefill effect and the save must all use it with the
 * same board, or they would work on different drafts.
 */
const NEW_AGENT: DraftForm<typeof NO_AGENT> = {
  name: "new-agent",
  empty: NO_AGENT,
  endsWithWindow: true,
};

/**
 * Choosing the handoff only hides the executable and arguments fields. Their values stay in the
 * draft, reappear when the CLI is chosen again, and are also passed to buildCustomAgentEntry.
 */
const CONNECTIONS: readonly { value: AgentConnection; name: string }[] = [
  { value: "handoff", name: "Handoff — use in its own app" },
  { value: "cli", name: "CLI adapter — supervised runs" },
];

/** Adds a custom agent to the board. This doesn't start anything. */
export function AddAgentForm({ folder, agents, onSaved, prefillName }: Props) {
  // The draft hook needs a key even while the folder is null. Saving checks the folder itself, so
  // this substitute is never used as a place to save to.
  const board = folder ?? "";
  const [agent, setAgent] = useDraft(NEW_AGENT, board);
  // Compares by identity: the form starts closed only if the hook returns NO_AGENT itself. An
  // equal copy would open it.
  const [isOpen, setOpen] = useState(agent !== NO_AGENT);
  const [isSaving, setSaving] = useState(false);
  const [note, setNote] = useState<{ text: string; failed?: boolean }>();
  const bridge = getTavrinBridge();
  // Merges into the draft of this render. Two calls in one event would lose the first change, so
  // fields that change together belong in one call.
  const change = (changes: Partial<typeof NO_AGENT>) => setAgent({ ...agent, ...changes });

  const [seenPrefill, setSeenPrefill] = useState<string | null>(null);
  // Opens the form once per requested name, during rendering, so that it is already open when the
  // effect below sets the focus. Remembering the name stops a render loop and lets the user close
  // the form while the same request stands. An empty name still counts as a request; only null
  // doesn't.
  if (prefillName !== seenPrefill) {
    setSeenPrefill(prefillName);
    if (prefillName !== null) setOpen(true);
  }

  const nameField = useRef<HTMLInputElement>(null);
  // Reads the stored draft instead of the rendered one, so that the draft needn't be a dependency.
  // Otherwise the effect would run on every keystroke and refill a name the user had just cleared.
  // With "Reviewer" requested, a draft named "My bot" keeps its name, while a blank or all-space
  // name becomes "Reviewer". The field gets the focus in both cases.
  useEffect(() => {
    if (prefillName === null) return;
    const written = readDraft(NEW_AGENT, board);
    if (written.name.trim() === "") {
      writeDraft(NEW_AGENT, board, { ...written, name: prefillName.trim() });
    }
    nameField.current?.focus();
  }, [prefillName, board]);

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Matches the conditions that disable the button, and also assures the compiler that bridge
    // and folder exist for the call below.
    if (!bridge || !folder || isSaving || agent.name.trim() === "") return;
    const role = judgeAgentRole(agent.role);
    const company = parseModelCompanyChoice(agent.company);
    if (!role.ok || !company.ok) {
      // Names one problem at a time, the role before the company. The inner check only narrows the
      // type, because at least one of the two has failed here.
      const message = role.ok ? !company.ok && company.message : role.message;
      setNote({ text: `${message} Nothing was saved.`, failed: true });
      return;
    }
    setSaving(true);
    setNote(undefined);
    // Building the entry and checking the answer happen inside the callback, so an error thrown
    // there reaches sendAct as a rejected promise, just as a failed bridge call would.
    const outcome = await sendAct(async () => {
      // The id is made here so that the answer can be matched to this request. Each attempt gets a
      // new one.
      const id = `custom-${crypto.randomUUID()}`;
      const declared = { role: role.value, modelVendors: company.value.vendors };
      // The order of the spreads matters: the judged role must replace the raw text from the
      // draft.
      const entry = buildCustomAgentEntry({ ...agent, ...declared, id }, agents);
      const answer = await bridge.saveAgentProfile({ boardFolderPath: folder, agent: entry });
      // The answer must carry the id that was sent. If the entry has a headless command, the saved
      // agent must also report a managed run; a handoff entry without one skips that second check.
      if (answer.agent.id !== id || (entry.headlessExec && !answer.agent.hasManagedRun)) {
        throw new Error(
          "The saved adapter was not confirmed. Refresh the registry before retrying.",
        );
      }
      return answer;
    });
    setSaving(false);
    if (outcome.kind !== "done") {
      setNote({ text: outcome.message, failed: true });
      return;
    }
    const saved = `${outcome.answer.agent.name} saved. Installation and login have not been checked. Nothing was started.`;
    setNote({ text: outcome.warning ? `${saved} ${outcome.warning}` : saved });
    // Runs only after a confirmed save, with the agent as it was submitted. The earlier returns
    // leave the draft alone, so nothing has to be typed again.
    dropSentDraft(NEW_AGENT, board, agent);
    onSaved();
  }

  return (
    <Disclosure summary={ADD_AGENT} open={isOpen} onToggle={setOpen}>
      <form className="agent-form" onSubmit={(event) => void save(event)}>
        <p className="hint">
          Use your preferred CLI, editor, or app. Agents without a compatible CLI can still receive
          a task handoff.
        </p>
        <Field label="Agent name">
          <TextInput
            ref={nameField}
            value={agent.name}
            maxLength={MAX_AGENT_NAME_CHARS}
            placeholder="Your agent’s name"
            disabled={isSaving}
            onChange={({ currentTarget }) => change({ name: currentTarget.value })}
          />
        </Field>
        <Field label="Role">
          <TextInput
            value={agent.role}
            maxLength={MAX_AGENT_ROLE_CHARS}
            placeholder="What this agent does for you"
            disabled={isSaving}
            onChange={({ currentTarget }) => change({ role: currentTarget.value })}
          />
        </Field>
        <ModelCompanyField
          value={agent.company}
          disabled={isSaving}
          onChange={(company) => change({ company })}
        />
        <Field label="Connection">
          <SelectControl
            value={agent.connection}
            options={CONNECTIONS}
            disabled={isSaving}
            onChange={(connection) => change({ connection })}
          />
        </Field>
        {agent.connection === "cli" && (
          <>
            <Field label="Executable on PATH">
              <TextInput
                value={agent.executable}
                placeholder="Your installed agent executable"
                spellCheck={false}
                disabled={isSaving}
                onChange={({ currentTarget }) => change({ executable: currentTarget.value })}
              />
            </Field>
            <Field
              label="Arguments (JSON array)"
              hint="Use the agent’s documented noninteractive command. Put {prompt} or {handoffPath} in its own argument; {cwd} and {packetPath} are also available. Keep credentials in the agent’s own settings, never in these arguments. The command will run with your local account when you explicitly start it."
            >
              <TextInput
                value={agent.argumentsText}
                spellCheck={false}
                disabled={isSaving}
                onChange={({ currentTarget }) => change({ argumentsText: currentTarget.value })}
              />
            </Field>
            <Log aria-label="The command">
              {agent.executable.trim() || "(executable)"} {agent.argumentsText}
            </Log>
          </>
        )}
        <div className="line">
          <Button
            type="submit"
            busy={isSaving}
            disabled={!folder || !bridge || agent.name.trim() === ""}
          >
            {isSaving ? "Saving…" : "Save agent"}
          </Button>
        </div>
        <p role="status" className={note?.failed ? "alarm" : undefined}>
          {note?.text}
        </p>
      </form>
    </Disclosure>
  );
}
