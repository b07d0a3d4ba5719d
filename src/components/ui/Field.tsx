import { createContext, type ReactNode, useContext, useId } from "react";
import { classNames } from "../../lib/classNames.js";
import { Mark } from "./Mark.js";
import "./field.css";

interface Props {
  label: string;
  /** One `TextInput`, `TextArea` or `SelectControl`, which this component labels. */
  children: ReactNode;
  /** Shown below the control. */
  hint?: ReactNode;
  /** A remark that doesn't prevent saving. */
  warning?: ReactNode;
  /** What has to be corrected. Replaces the hint. */
  problem?: ReactNode;
  className?: string;
}

/** A control with a label above and notes below. */
export function Field({ label, children, hint, warning, problem, className }: Props) {
  const id = useId();
  const notes = [warning && `${id}-warning`, (problem || hint) && `${id}-note`].filter(Boolean);
  const control = {
    id,
    "aria-describedby": notes.join(" ") || undefined,
    "aria-invalid": problem ? true : undefined,
  };
  return (
    <div className={classNames("field", className)}>
      <label htmlFor={id}>{label}</label>
      <FieldControl value={control}>{children}</FieldControl>
      {warning && (
        <small id={`${id}-warning`} className="pending">
          {warning}
        </small>
      )}
      {problem ? (
        <small id={`${id}-note`} className="problem">
          <Mark state="failed" />
          {problem}
        </small>
      ) : (
        hint && <small id={`${id}-note`}>{hint}</small>
      )}
    </div>
  );
}

interface ControlProps {
  id?: string;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: boolean | undefined;
}

const FieldControl = createContext<ControlProps>({});

/** The attributes that connect a control to the `Field` around it. Empty outside of one. */
export function useFieldControl(): ControlProps {
  return useContext(FieldControl);
}
