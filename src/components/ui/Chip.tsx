import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Mark, type MarkState } from "./Mark.js";
import { type Tone, toneClass } from "./tone.js";
import "./chip.css";

export type RecordKind = "task" | "audit" | "signal" | "canon" | "opnote" | "decision";

interface Props {
  tone?: Tone;
  /** Instead of a tone: names the kind of a record row, never a state. */
  kind?: RecordKind;
  mark?: MarkState;
  /** Without an edge, for a chip that is always there. */
  bare?: boolean;
  title?: string;
  className?: string;
  children: ReactNode;
}

/** A state in words. At most one with an edge stands in a row. */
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
