import type {
  CrashDiagnosis,
  EventChainCheck,
  RequestedChainCheck,
} from "../../common/board/boardRecord.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { PacketRecord } from "../board/packetRecord.js";

/**
 * The result of checking the board's record. Every page that offers the check uses this function,
 * so that they all agree.
 */
export type ChainCheckOutcome =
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
   * Tasks were started, but not on this record. They were copied here from another board, or the
   * whole record was removed; the files don't tell which.
   */
  | { kind: "unrecorded" }
  | { kind: "broken"; brokenAt: number | null };

/** `diagnosis` tells a crash from a manual change. Request it when the records don't verify. */
export function chainCheckOutcome(
  check: EventChainCheck & Partial<RequestedChainCheck>,
  diagnosis?: Pick<CrashDiagnosis, "state">,
): ChainCheckOutcome {
  if (!check.recordsValid) {
    // A killed program also leaves its lock behind. Until that is removed, the diagnosis says only
    // "busy".
    const isCutOff = diagnosis?.state === "busy" && check.lastWriteUnfinished;
    return diagnosis?.state === "repairable" || isCutOff
      ? { kind: "cut-off" }
      : { kind: "broken", brokenAt: check.brokenAt };
  }
  if (check.checked === 0) return { kind: check.valid ? "nothing" : "missing" };
  return check.valid ? { kind: "valid", checked: check.checked } : { kind: "unanchored" };
}

/** True if tasks were started on the board but its record mentions none of them. */
export function lacksStartedTasks(
  packets: readonly Pick<PacketRecord, "id" | "signals">[],
  {
    laneControlIntegrity,
    taskDispatchCounts,
  }: Pick<OpsSnapshot, "laneControlIntegrity" | "taskDispatchCounts">,
): boolean {
  if (laneControlIntegrity !== "verified") return false;
  const started = packets.filter(({ signals }) =>
    signals.some(({ action }) => action === "dispatch"),
  );
  return started.length > 0 && started.every(({ id }) => !taskDispatchCounts[id]);
}

/** A short text, for a button that shows its own result. */
export function chainCheckOutcomeText(outcome: ChainCheckOutcome): string {
  switch (outcome.kind) {
    case "valid":
      return `✓ ${outcome.checked} ${outcome.checked === 1 ? "event" : "events"} intact`;
    case "nothing":
      return "no chained entries to check";
    case "unanchored":
      return "end-marker does not match — entries checked out";
    case "cut-off":
      return "the last write was cut off";
    case "missing":
      return "entries are missing";
    case "unrecorded":
      return "started tasks aren't on this record";
    case "broken":
      return `✗ chain broken at line ${(outcome.brokenAt ?? 0) + 1}`;
  }
}

/** The result for usage statistics. Undefined if the check neither passed nor failed. */
export function chainCheckAnalyticsResult(
  outcome: ChainCheckOutcome,
  { checked }: Pick<EventChainCheck, "checked">,
): { result: "passed" | "failed" | "empty"; records: number } | undefined {
  if (outcome.kind === "valid") return { result: "passed", records: checked };
  if (outcome.kind === "broken") return { result: "failed", records: checked };
  return outcome.kind === "nothing" ? { result: "empty", records: 0 } : undefined;
}

export const bridgeLogVerifyTexts = {
  needsBoard:
    "Checking this log needs the installed Ostrand app with a board open. Open a board, then try again.",
  unreadable:
    "Couldn't read this board's log, so nothing was checked. Make sure the board folder is still available, then try again.",
} as const;
