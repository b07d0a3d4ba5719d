import { Search } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Icon } from "./Icon.js";
import "./textInput.css";
import "./searchField.css";

interface Props extends Omit<ComponentProps<"input">, "onChange" | "value"> {
  value: string;
  onChange: (text: string) => void;
  /** Names the field for screen readers; default: its placeholder. */
  label?: string;
  /** At the end of the line, as a `Keys`. */
  end?: ReactNode;
  /** As the first line of a layer, without an edge of its own. */
  bare?: boolean;
}

/** Filters a list in place. */
export function SearchField({ value, onChange, label, end, bare, className, ...rest }: Props) {
  return (
    <label className={classNames(!bare && "input", "search", className)}>
      <Icon of={Search} />
      <input
        aria-label={label ?? rest.placeholder}
        {...rest}
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
      {end}
    </label>
  );
}
