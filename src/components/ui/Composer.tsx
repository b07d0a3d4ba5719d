import type { ComponentProps, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./composer.css";

interface Props extends Omit<ComponentProps<"textarea">, "onChange" | "value"> {
  label: string;
  value: string;
  onChange: (text: string) => void;
  /** What is sent along with the text, and the button that sends it. */
  footer: ReactNode;
}

/** A text box for messages to Ostrand or the team. */
export function Composer({ label, value, onChange, footer, className, rows = 2, ...rest }: Props) {
  return (
    <div className={classNames("composer", className)}>
      <textarea
        {...rest}
        rows={rows}
        aria-label={label}
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
      <footer>{footer}</footer>
    </div>
  );
}
