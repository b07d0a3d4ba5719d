import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { pressable } from "./pressable.js";
import "./choice.css";

interface Props<Value extends string> {
  /** The group's name for screen readers. */
  label: string;
  value: Value | null;
  options: readonly {
    value: Value;
    name: ReactNode;
    title?: string | undefined;
    disabled?: boolean | undefined;
  }[];
  onChange: (value: Value) => void;
  disabled?: boolean;
  /** Places the options below each other, when they don't fit on one line. */
  upright?: boolean;
  className?: string;
}

/** Selects one of two to four views or filters. */
export function Choice<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled,
  upright,
  className,
}: Props<Value>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be laid out as part of a line
    <div
      role="group"
      aria-label={label}
      className={classNames("choice", upright && "upright", className)}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          title={option.title}
          {...pressable({
            disabled: disabled || option.disabled,
            onClick: () => onChange(option.value),
          })}
        >
          {option.name}
        </button>
      ))}
    </div>
  );
}
