import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Mark, type MarkState } from "./Mark.js";
import { type Tone, toneClass } from "./tone.js";
import "./chip.css";

export type RecordKind = "task" | "audit" | "signal" | "canon" | "opnote" | "decision";

interface Props {
  tone?: Tone;
  /** Used in place of a tone to name the kind of a record, never for a state. */
  kind?: RecordKind;
  mark?: MarkState;
  /** Without a border, for a chip that is always shown. */
  bare?: boolean;
  title?: string;
  className?: string;
  children: ReactNode;
}

/** A state in words. Use at most one with a border per row. */
export function Chip({ tone, kind, mark, bare, title, className, children }: Props) {
  return (
    <span
      className={classNames(
        "chip",
        toneClass(tone),
        kind && `kind-${kind}`,
        bare && "bare",
        className,
      )}
      title={title}
    >
      {mark && <Mark state={mark} />}
      {children}
    </span>
  );
}
