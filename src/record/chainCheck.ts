import type {
  CrashDiagnosis,
  EventChainCheck,
  RequestedChainCheck,
} from "../../common/board/boardRecord.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { PacketRecord } from "../board/packetRecord.js";

/** What a check of the board's record found. One judgement for every place that offers the check. */
export type ChainCheckOutcome =
  | { kind: "valid"; checked: number }
  /** A new board. */
  | { kind: "nothing" }
  /** The entries verify, but nothing proves where they end. */
  | { kind: "unanchored" }
  /** A writer was killed in the middle of its entry; the ones before it verify. */
  | { kind: "cut-off" }
  /** The end marker, the tasks or an earlier check know of entries that aren't there any more. */
  | { kind: "missing" }
  | { kind: "broken"; brokenAt: number | null };

/** `diagnosis` tells a crash from an edit; ask for it when the records don't verify. */
export function chainCheckOutcome(
  check: EventChainCheck & Partial<RequestedChainCheck>,
  diagnosis?: Pick<CrashDiagnosis, "state">,
): ChainCheckOutcome {
  if (!check.recordsValid) {
    // A writer that was killed leaves its lock, too, and until that is cleared nobody can tell more.
    const isCutOff = diagnosis?.state === "busy" && check.lastWriteUnfinished;
    return diagnosis?.state === "repairable" || isCutOff
      ? { kind: "cut-off" }
      : { kind: "broken", brokenAt: check.brokenAt };
  }
  if (check.checked === 0) return { kind: check.valid ? "nothing" : "missing" };
  return check.valid ? { kind: "valid", checked: check.checked } : { kind: "unanchored" };
}

/** Whether tasks were started on the board, and its record tells of none of them. */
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

/** In a few words, for a button that shows its own result. */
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
    case "broken":
      return `✗ chain broken at line ${(outcome.brokenAt ?? 0) + 1}`;
  }
}

/** What a usage event may say of it. Nothing for what is neither passed nor failed. */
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
