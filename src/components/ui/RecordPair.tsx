import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./measured.css";
import "./recordPair.css";

interface Side {
  label: string;
  value: ReactNode;
  /** A line below the value. */
  note?: ReactNode;
}

interface Props {
  record: Side;
  computer: Side;
  className?: string;
}

/**
 * Shows what the record says beside what the computer reports. The two are never mixed in one
 * sentence.
 */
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
