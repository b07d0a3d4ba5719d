import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import { useFieldControl } from "./Field.js";
import "./textInput.css";

/** One line of text, in a `Field` or with its own `aria-label`. */
export function TextInput({ className, ...rest }: ComponentProps<"input">) {
  return <input {...useFieldControl()} {...rest} className={classNames("input", className)} />;
}

/** Several lines of text, in a `Field` or with its own `aria-label`. */
export function TextArea({ className, ...rest }: ComponentProps<"textarea">) {
  return <textarea {...useFieldControl()} {...rest} className={classNames("input", className)} />;
}
