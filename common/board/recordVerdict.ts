import type { CrashDiagnosis, EventChainCheck } from "./boardRecord.js";
import type { OpsSnapshot } from "./opsSnapshot.js";

/**
 * Whether the board's record is whole. Every page and every evidence pack asks here, so that they
 * all agree; each has its own words for the answer.
 */
export type RecordVerdict =
  | { kind: "valid"; checked: number }
  /** A new board without entries. */
  | { kind: "nothing" }
  /** The entries verify, but nothing proves that the last one is really the last. */
  | { kind: "unanchored" }
  /** A program was killed while writing an entry. The entries before it verify. */
  | { kind: "cut-off" }
  /** Entries are gone: the end marker or an earlier check knew more of them. */
  | { kind: "missing" }
  /**
   * Tasks were started that this record doesn't know. It was removed or replaced, or the tasks were
   * copied from another board; the files don't tell which.
   */
  | { kind: "unrecorded" }
  | { kind: "broken"; brokenAt: number | null };

interface RecordFacts extends EventChainCheck {
  lastWriteUnfinished?: boolean;
}

/**
 * `diagnosis` tells a crash from a manual change when the records don't verify. Without it, an
 * incomplete last line counts as a crash.
 */
export function judgeRecord(
  check: RecordFacts,
  diagnosis?: Pick<CrashDiagnosis, "state">,
): RecordVerdict {
  if (!check.recordsValid) {
    // A killed program also leaves its lock behind. Until that is removed, the diagnosis says only
    // "busy".
    const isUndiagnosed = !diagnosis || diagnosis.state === "busy";
    const isCutOff = isUndiagnosed && check.lastWriteUnfinished;
    return diagnosis?.state === "repairable" || isCutOff
      ? { kind: "cut-off" }
      : { kind: "broken", brokenAt: check.brokenAt };
  }
  if (!check.valid) return { kind: check.checked === 0 ? "missing" : "unanchored" };
  if (check.lacksStartedTasks) return { kind: "unrecorded" };
  return check.checked === 0 ? { kind: "nothing" } : { kind: "valid", checked: check.checked };
}

type RecordView = Pick<OpsSnapshot, "eventChain" | "chainHeadPosition">;

/** The same for the board's snapshot. */
export function recordVerdictOf({
  eventChain,
  chainHeadPosition = 0,
}: RecordView): RecordVerdict | { kind: "unreadable" } {
  switch (eventChain.status) {
    case "unreadable":
      return { kind: "unreadable" };
    case "broken":
      return judgeRecord({
        ...eventChain.check,
        lastWriteUnfinished: eventChain.lastWriteUnfinished,
      });
    case "verified":
      if (eventChain.lacksStartedTasks) return { kind: "unrecorded" };
      return chainHeadPosition === 0
        ? { kind: "nothing" }
        : { kind: "valid", checked: chainHeadPosition };
  }
}
