/*
 * Edits the role and model companies of an existing agent and sends only the parts that differ
 * from what the board holds. The form copies the agent's values when it mounts, judges them on
 * submit, and leaves out each unchanged part. If nothing differs, it closes without calling the
 * bridge. After a successful save it first reports the save and then asks to be closed, while a
 * refusal keeps it open with the reason.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";
import type { AgentProfile } from "../../common/agents/agents.js";
import {
  judgeAgentRole,
  MAX_AGENT_ROLE_CHARS,
  normalizeModelVendors,
} from "../../common/agents/agentVendors.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { TextInput } from "../components/ui/TextInput.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { ModelCompanyField } from "./ModelCompanyField.js";
import { companyChoiceOf, parseModelCompanyChoice, sameCompanyList } from "./modelCompanies.js";

interface Props {
  agent: AgentProfile;
  /** The board's folder, or null while it can't be written to. */
  folder: string | null;
  onSaved: () => void;
  /** Called when the form can be closed. */
  onDone: () => void;
}

/** Edits what the board says about one agent. Only changes are sent. */
export function AgentDeclarationForm({ agent, folder, onSaved, onDone }: Props) {
  // Fixed when the form mounts, so a board refresh during editing neither resets the fields nor
  // shifts what counts as untouched. To edit another agent, mount a new form.
  const [starting] = useState(() => ({
    role: agent.role,
    company: companyChoiceOf(agent.modelVendors),
  }));
  const [role, setRole] = useState(starting.role);
  const [company, setCompany] = useState(starting.company);
  const [isSaving, setSaving] = useState(false);
  const [refusal, setRefusal] = useState<string>();
  const firstField = useRef<HTMLInputElement>(null);
  useEffect(() => firstField.current?.focus(), []);
  const bridge = getTavrinBridge();
  // Also narrows the types: once save has checked it, the compiler knows that bridge and folder
  // are present.
  const canSave = bridge !== undefined && folder !== null;

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (isSaving || !canSave) return;
    const judgedRole = judgeAgentRole(role);
    const { choice, other } = starting.company;
    const isCompanySame = company.choice === choice && company.other === other;
    // An untouched company isn't parsed at all and so can't be refused. A stored value that the
    // parser would reject therefore doesn't block a change to the role.
    const parsed = isCompanySame ? null : parseModelCompanyChoice(company);
    // Finds the first refusal, the role before the company. A null parse result is passed over,
    // since it means that the company is unchanged.
    const refused = [judgedRole, parsed].find((judged) => judged?.ok === false);
    if (refused?.ok === false) {
      setRefusal(`${refused.message} Nothing was changed.`);
      return;
    }
    // Undefined means "leave as it is". The comparison trims the stored role, so if " Builder " is
    // stored and the judged role is "Builder", nothing is sent.
    const newRole =
      judgedRole.ok && judgedRole.value !== agent.role.trim() ? judgedRole.value : undefined;
    // The stored list is normalised before the comparison, so that differences which normalising
    // removes don't count as an edit.
    const stored = normalizeModelVendors(agent.modelVendors);
    // An empty list still counts as a value, because arrays are truthy in the spread below. It is
    // sent if it differs from the stored list.
    const modelVendors =
      parsed?.ok && !sameCompanyList(parsed.value.vendors, stored)
        ? parsed.value.vendors
        : undefined;
    // Nothing was written, so onSaved is not called.
    if (newRole === undefined && modelVendors === undefined) {
      onDone();
      return;
    }
    setSaving(true);
    setRefusal(undefined);
    const outcome = await sendAct(() =>
      bridge.setAgentDeclaration({
        boardFolderPath: folder,
        agentId: agent.id,
        ...(newRole !== undefined && { role: newRole }),
        ...(modelVendors && { modelVendors }),
      }),
    );
    setSaving(false);
    if (outcome.kind !== "done") {
      setRefusal(outcome.message);
      return;
    }
    // Shown as a notification because the form is about to close and would take an inline message
    // with it.
    if (outcome.warning) notify.warning(outcome.warning);
    onSaved();
    onDone();
  }

  return (
    <form className="agent-form" onSubmit={(event) => void save(event)}>
      <Field label="Role">
        <TextInput
          ref={firstField}
          value={role}
          maxLength={MAX_AGENT_ROLE_CHARS}
          placeholder="What this agent does for you"
          disabled={isSaving}
          onChange={({ currentTarget }) => setRole(currentTarget.value)}
        />
      </Field>
      <ModelCompanyField value={company} onChange={setCompany} disabled={isSaving} />
      {refusal && (
        <p role="alert" className="alarm">
          {refusal}
        </p>
      )}
      {!canSave && (
        <p className="hint">
          Saving needs the updated desktop app and a connected folder. Nothing was changed.
        </p>
      )}
      <div className="line">
        <Button type="submit" busy={isSaving} disabled={!canSave}>
          {isSaving ? "Saving…" : "Save"}
        </Button>
        <Button kind="quiet" disabled={isSaving} onClick={onDone}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
