/*
 * Keeps the kinds of record and their labels in one table, which also serves the lookup of a
 * single label.
 */
import type { RecordKind } from "../components/ui/Chip.js";

/** In the order in which the filter lists them. */
export const RECORD_KINDS: readonly { kind: RecordKind; label: string }[] = [
  { kind: "task", label: "Task" },
  { kind: "audit", label: "Audit" },
  { kind: "signal", label: "Signal" },
  { kind: "canon", label: "Canon" },
  { kind: "opnote", label: "Operator note" },
  { kind: "decision", label: "Decision" },
];

/**
 * A kind that the table lacks is shown by its own name.
 */
export function recordKindLabel(kind: RecordKind): string {
  return RECORD_KINDS.find((each) => each.kind === kind)?.label ?? kind;
}
