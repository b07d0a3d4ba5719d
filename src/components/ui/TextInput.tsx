import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import { useFieldControl } from "./Field.js";
import "./textInput.css";

/** One line of text. Needs a `Field` around it or an `aria-label`. */
export function TextInput({ className, ...rest }: ComponentProps<"input">) {
  return <input {...useFieldControl()} {...rest} className={classNames("input", className)} />;
}

/** Several lines of text. Needs a `Field` around it or an `aria-label`. */
export function TextArea({ className, ...rest }: ComponentProps<"textarea">) {
  return <textarea {...useFieldControl()} {...rest} className={classNames("input", className)} />;
}
