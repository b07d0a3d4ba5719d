import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./measured.css";
import "./recordPair.css";

interface Side {
  label: string;
  value: ReactNode;
  /** A line under the value. */
  note?: ReactNode;
}

interface Props {
  record: Side;
  computer: Side;
  className?: string;
}

/** The record beside the machine. The two never share a sentence or a typeface. */
export function RecordPair({ record, computer, className }: Props) {
  return (
    <dl className={classNames("record-pair", className)}>
      <div>
        <dt>{record.label}</dt>
        <dd>
          {record.value}
          {record.note && <small className="muted">{record.note}</small>}
        </dd>
      </div>
      <div>
        <dt>{computer.label}</dt>
        <dd className="measured">
          {computer.value}
          {computer.note && <small className="muted">{computer.note}</small>}
        </dd>
      </div>
    </dl>
  );
}
