/*
 * Draws the controls that edit a set of filters owned by the caller. A changed control hands its
 * value to one helper, which builds a new set with withFilter and passes it up; the result comes
 * back as a prop. The only state kept here is whether a date field has been left, which decides
 * when a wrong date is reported.
 */
import { useState } from "react";
import { Button } from "../components/ui/Button.js";
import { Choice } from "../components/ui/Choice.js";
import { Field } from "../components/ui/Field.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { TextInput } from "../components/ui/TextInput.js";
import { isRealDate, type RecordFilters, withFilter } from "./recordFilters.js";
import { RECORD_KINDS } from "./recordKinds.js";

interface Props {
  filters: RecordFilters;
  /**
   * Receives the complete new set, not a change to be merged into the old one.
   */
  onChange: (filters: RecordFilters) => void;
  /**
   * Number of rows that pass the filters.
   */
  matching: number;
  /**
   * Number of rows before filtering.
   */
  total: number;
  /** All missions that occur in the list. */
  missions: readonly string[];
}

/** Lets the operator choose which records are listed. */
export function RecordFilterSidebar({ filters, onChange, matching, total, missions }: Props) {
  // The type parameter ties each value to its filter, so a date can't be stored as a list of
  // missions, for example.
  const set = <Key extends keyof RecordFilters>(key: Key, value: RecordFilters[Key]) =>
    onChange(withFilter(filters, key, value));
  // Clear all is offered while the set has at least one key, whatever its value. The choice "any"
  // exists just in the control: it is turned into undefined before it is stored, and undefined is
  // shown as "any" again.
  return (
    <aside className="filters" aria-label="Filters">
      <header>
        <h2>Filters</h2>
        {Object.keys(filters).length > 0 && (
          <LinkButton onClick={() => onChange({})}>Clear all</LinkButton>
        )}
        <span className="muted">
          {matching} of {total} rows
        </span>
      </header>
      <Toggles
        heading="Type"
        options={RECORD_KINDS.map(({ kind, label }) => ({ value: kind, label }))}
        chosen={filters.types ?? []}
        onChange={(types) => set("types", types)}
      />
      <Toggles
        heading="Mission"
        options={missions.map((value) => ({ value, label: value }))}
        chosen={filters.missions ?? []}
        onChange={(chosen) => set("missions", chosen)}
        without="no missions in view"
      />
      <section>
        <h3>Verification</h3>
        <Choice
          upright
          label="Verification"
          value={filters.verifyState ?? "any"}
          options={[
            { value: "any", name: "Any" },
            { value: "verified", name: "Verified only" },
            {
              value: "unverified",
              name:
                filters.verifyState === "unverified" ? (
                  <span className="pending">Unverified only</span>
                ) : (
                  "Unverified only"
                ),
            },
          ]}
          onChange={(value) => set("verifyState", value === "any" ? undefined : value)}
        />
      </section>
      <Field label="Hash search">
        <TextInput
          className="measured"
          placeholder="abc123..."
          spellCheck={false}
          value={filters.hashPrefix ?? ""}
          onChange={({ currentTarget }) => set("hashPrefix", currentTarget.value)}
        />
      </Field>
      <fieldset>
        <legend>Date range</legend>
        <DateField
          label="From"
          text={filters.startDate ?? ""}
          onChange={(text) => set("startDate", text)}
        />
        <DateField
          label="To"
          text={filters.endDate ?? ""}
          onChange={(text) => set("endDate", text)}
        />
      </fieldset>
    </aside>
  );
}

interface TogglesProps<Value extends string> {
  heading: string;
  /**
   * Each value also serves as the React key, so it must be unique within the list.
   */
  options: readonly { value: Value; label: string }[];
  chosen: readonly Value[];
  /**
   * Gets the whole new selection, not just the option that was clicked.
   */
  onChange: (chosen: Value[]) => void;
  /**
   * Shown when there are no options at all, as with a list of records that names no mission.
   */
  without?: string;
}

/**
 * Several options may be on at once. A click builds a new array and leaves chosen untouched: with
 * a and b chosen, clicking b gives [a], and clicking c gives [a, b, c]. Newly chosen values go to
 * the end, so the order is that of the clicks and not that of the options.
 */
function Toggles<Value extends string>(props: TogglesProps<Value>) {
  const { heading, options, chosen, onChange, without } = props;
  return (
    <section>
      <h3>{heading}</h3>
      <div className="toggles">
        {options.map(({ value, label }) => {
          const isChosen = chosen.includes(value);
          return (
            <Button
              key={value}
              small
              aria-pressed={isChosen}
              title={label}
              onClick={() =>
                onChange(isChosen ? chosen.filter((each) => each !== value) : [...chosen, value])
              }
            >
              <span className="cut">{label}</span>
            </Button>
          );
        })}
        {options.length === 0 && <span className="muted">{without}</span>}
      </div>
    </section>
  );
}

interface DateFieldProps {
  label: string;
  /**
   * The text as typed so far, which may be half a date.
   */
  text: string;
  /**
   * Called on each change with the trimmed text, whether or not it is a real date yet.
   */
  onChange: (text: string) => void;
}

function DateField({ label, text, onChange }: DateFieldProps) {
  // Starts as false, so a field isn't reported before somebody has been in it. Focus resets it,
  // which hides the message while the date is being corrected.
  const [isLeft, setIsLeft] = useState(false);
  // An empty field is never reported. This controls the message alone and doesn't hold back the
  // text passed to onChange.
  const isWrong = isLeft && text !== "" && !isRealDate(text);
  return (
    <Field label={label} problem={isWrong && "Enter the date as YYYY-MM-DD."}>
      <TextInput
        aria-label={`${label} date`}
        placeholder="YYYY-MM-DD"
        inputMode="numeric"
        value={text}
        onFocus={() => setIsLeft(false)}
        onBlur={() => setIsLeft(true)}
        onChange={({ currentTarget }) => onChange(currentTarget.value.trim())}
      />
    </Field>
  );
}
