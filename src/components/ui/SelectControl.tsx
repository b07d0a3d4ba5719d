import { Check, ChevronDown } from "lucide-react";
import { Select } from "radix-ui";
import { type KeyboardEvent, useState } from "react";
import { classNames } from "../../lib/classNames.js";
import { useFieldControl } from "./Field.js";
import { Icon } from "./Icon.js";
import "./textInput.css";
import "./menu.css";
import "./selectControl.css";

export interface SelectOption<Value extends string = string> {
  value: Value;
  name: string;
  hint?: string | undefined;
  disabled?: boolean | undefined;
}

interface Props<Value extends string> {
  /** `null` while nothing is selected. */
  value: Value | null;
  options: readonly SelectOption<Value>[];
  onChange: (value: Value) => void;
  placeholder?: string;
  /** The name for screen readers, needed outside of a `Field`. */
  label?: string;
  disabled?: boolean;
  className?: string;
  testId?: string;
}

/**
 * With thousands of options, the component library takes up to a second to open its list, so the
 * browser's own list is used.
 */
export const LONGEST_DRAWN_LIST = 200;

/** Selects one of many options, each with a name and a hint. */
export function SelectControl<Value extends string>(props: Props<Value>) {
  return props.options.length > LONGEST_DRAWN_LIST ? (
    <NativeSelect {...props} />
  ) : (
    <DrawnSelect {...props} />
  );
}

function DrawnSelect<Value extends string>({
  value,
  options,
  onChange,
  placeholder,
  label,
  disabled,
  className,
  testId,
}: Props<Value>) {
  const field = useFieldControl();
  const [open, setOpen] = useState(false);
  const chosen = options.find((option) => option.value === value);

  function closeOnTab(event: KeyboardEvent): void {
    // The component library ignores Tab. This returns the focus to the control, so that the next
    // Tab moves on.
    if (event.key === "Tab") setOpen(false);
  }

  return (
    <Select.Root
      value={chosen ? toItem(chosen.value) : ""}
      onValueChange={(item) => {
        const next = options.find((option) => toItem(option.value) === item);
        if (next && !disabled) onChange(next.value);
      }}
      open={open && !disabled}
      onOpenChange={setOpen}
    >
      <Select.Trigger
        {...field}
        aria-label={label}
        aria-disabled={disabled || undefined}
        data-testid={testId}
        className={classNames("input select", className)}
      >
        <span className="cut">
          {chosen ? chosen.name : <span className="faint">{placeholder}</span>}
          {chosen?.hint && <span className="muted chosen-hint">{chosen.hint}</span>}
        </span>
        <Icon of={ChevronDown} />
      </Select.Trigger>
      <Select.Portal>
        <Select.Content
          position="popper"
          sideOffset={4}
          className="menu select-list"
          onKeyDown={closeOnTab}
        >
          <Select.Viewport className="options">
            {options.map((option) => (
              <Select.Item
                key={option.value}
                value={toItem(option.value)}
                textValue={option.name}
                disabled={option.disabled}
                // Otherwise screen readers would leave out the hint.
                aria-labelledby={undefined}
              >
                <span>
                  <Select.ItemText>{option.name}</Select.ItemText>
                  {option.hint && <small>{option.hint}</small>}
                </span>
                <Select.ItemIndicator className="end">
                  <Icon of={Check} />
                </Select.ItemIndicator>
              </Select.Item>
            ))}
          </Select.Viewport>
        </Select.Content>
      </Select.Portal>
    </Select.Root>
  );
}

/**
 * The component library uses an empty value for "nothing selected", while here it may belong to an
 * option.
 */
function toItem(value: string): string {
  return `=${value}`;
}

function NativeSelect<Value extends string>({
  value,
  options,
  onChange,
  placeholder,
  label,
  disabled,
  className,
  testId,
}: Props<Value>) {
  const index = options.findIndex((option) => option.value === value);
  return (
    <select
      {...useFieldControl()}
      aria-label={label}
      disabled={disabled}
      data-testid={testId}
      className={classNames("input", className)}
      value={index}
      onChange={({ currentTarget }) => {
        const next = options[Number(currentTarget.value)];
        if (next) onChange(next.value);
      }}
    >
      {index < 0 && (
        <option value={-1} disabled>
          {placeholder}
        </option>
      )}
      {options.map((option, at) => (
        <option key={option.value} value={at} disabled={option.disabled}>
          {option.hint ? `${option.name} · ${option.hint}` : option.name}
        </option>
      ))}
    </select>
  );
}
