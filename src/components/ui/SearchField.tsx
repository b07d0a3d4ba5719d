import { Search } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Icon } from "./Icon.js";
import "./textInput.css";
import "./searchField.css";

interface Props extends Omit<ComponentProps<"input">, "onChange" | "value"> {
  value: string;
  onChange: (text: string) => void;
  /** The name for screen readers. Default: the placeholder. */
  label?: string;
  /** Shown at the end of the line, for example `Keys`. */
  end?: ReactNode;
  /** Without a border, as the first line of a dialog. */
  bare?: boolean;
}

/** Filters a list on the same page. */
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
