/*
 * Offers a list of companies and, for the entry covering other or several companies, a text field
 * for their names. It holds no state: each edit passes a complete new choice to the parent form,
 * which keeps it and parses it again when saving.
 */
import { Field } from "../components/ui/Field.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { TextInput } from "../components/ui/TextInput.js";
import { hasHostedService } from "../lib/bridge.js";
import {
  type CompanyChoice,
  modelCompanyOptions,
  otherCompaniesChoice,
  parseModelCompanyChoice,
  unrecognisedCompaniesNote,
} from "./modelCompanies.js";

interface Props {
  value: CompanyChoice;
  /**
   * Receives the whole choice, not just the changed part. Picking another entry keeps the typed
   * names, so they return if the user switches back.
   */
  onChange: (value: CompanyChoice) => void;
  disabled?: boolean;
}

/** Asks for the company whose models an agent runs on. Invalid names are refused when saving. */
export function ModelCompanyField({ value, onChange, disabled = false }: Props) {
  // Parsed on each render, only to show a note about names that weren't recognised. If parsing
  // fails, nothing is shown here, so a half-typed name doesn't raise an error.
  const parsed = parseModelCompanyChoice(value);
  const note = parsed.ok ? unrecognisedCompaniesNote(parsed.value) : null;
  return (
    <>
      <Field
        label="Whose model does it run on?"
        hint={`${hasHostedService() ? "A referee from a different company checks this agent’s work, so Ostrand needs to know who makes the model it runs on — the" : "The"} maker, not where it is hosted. If it varies, choose “Another company, or several…” and list every one it may use. You can change this later.`}
      >
        <SelectControl
          value={value.choice}
          options={modelCompanyOptions}
          disabled={disabled}
          onChange={(choice) => onChange({ ...value, choice })}
        />
      </Field>
      {value.choice === otherCompaniesChoice && (
        <Field label="Company">
          <TextInput
            value={value.other}
            placeholder="Company names, separated by commas"
            disabled={disabled}
            onChange={({ currentTarget }) => onChange({ ...value, other: currentTarget.value })}
          />
        </Field>
      )}
      {note && <p role="status">{note}</p>}
    </>
  );
}
