/*
 * Brings a board's event log and its head records back to a state that takes appends, and enters
 * the repair in the log itself. Everything runs under the append lock: old temporary files are
 * swept, a fresh diagnosis yields a plan, the plan is carried out, and the repair record is
 * appended last, since an append is refused while the last line is unfinished. One progress object
 * goes through these steps, so that a late failure can tell what was already changed.
 */
import { createHash, randomBytes } from "node:crypto";
import type { CrashRepairResult } from "../../common/board/boardRecord.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { compactTimestamp } from "../platform/times.js";
import { createWholeFile, writeAllToHandle } from "../platform/wholeFiles.js";
import { appendEventLine } from "./appendEvent.js";
import { withEventLogLock } from "./appendLock.js";
import { requireBoardPath } from "./boardPathSafety.js";
import {
  type CrashRepairPlan,
  diagnoseCrashLeftoversAt,
  forgetCrashDiagnosis,
  siblingOf,
} from "./crashDiagnosis.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { eventPathOf, writeEventChainHeadAnchor } from "./headRecords.js";
import { sweepStaleTempFiles } from "./tempFileSweep.js";
import { TORN_LOG_PREFIX } from "./tornLogFiles.js";

/** The steps that a repair has completed, to tell the operator if a later one fails. */
interface RepairProgress {
  done: string[];
  /** The file that holds the partial record. */
  keptFile: string | null;
}

/**
 * Repairs the damage of a crash at the operator's request. No byte is lost: whatever is cut from
 * the log is first saved in another file. If the repair is interrupted, it can be run again.
 */
export async function repairCrashLeftovers(
  boardFolderPath: string,
  effects: BoardEffects = realEffects,
): Promise<CrashRepairResult> {
  // This stands outside the try, so a refused path rejects the promise, while later failures come
  // back as a result with ok: false.
  const eventPath = eventPathOf(requireBoardPath(boardFolderPath, "repairCrashLeftovers"));
  try {
    return await withEventLogLock(eventPath, () => repairLocked(eventPath, effects), { effects });
  } catch (error) {
    return { ok: false, reason: errorMessageOf(error) };
  }
}

async function repairLocked(eventPath: string, effects: BoardEffects): Promise<CrashRepairResult> {
  await sweepStaleTempFiles(eventPath, effects);
  const { state, findings, summary, plan } = await diagnoseCrashLeftoversAt(eventPath, effects);
  if (state === "clean") return { ok: true, repaired: [], quarantineFile: null, summary };
  if (!plan) return { ok: false, reason: summary };

  const repaired = findings.map(({ kind }) => kind);
  const progress: RepairProgress = { done: [], keptFile: null };
  try {
    await carryOut(plan, eventPath, progress, effects);
    // The lock is already held by repairCrashLeftovers, so the append must not take it again.
    const { headBehind } = await appendEventLine(
      eventPath,
      crashRepairRecord(repaired, plan, progress.keptFile, effects),
      { assumeLocked: true, effects },
    );
    // The record is in the log by now and only the head is behind. A further run finds that and
    // moves the head.
    if (headBehind) {
      progress.done.push("recorded the repair");
      return incomplete(
        `the repair was recorded, but the board's head record couldn't be moved to it (${headBehind})`,
        progress,
      );
    }
    return { ok: true, repaired, quarantineFile: progress.keptFile, summary };
  } catch (error) {
    // With no step done, the error goes on to repairCrashLeftovers and becomes a plain failure
    // without the incomplete mark.
    if (progress.done.length === 0) throw error;
    return incomplete(errorMessageOf(error), progress);
  } finally {
    // Even a failed repair may have changed files, so a remembered diagnosis can't be relied on
    // after any outcome.
    forgetCrashDiagnosis(eventPath);
  }
}

async function carryOut(
  plan: CrashRepairPlan,
  eventPath: string,
  progress: RepairProgress,
  effects: BoardEffects,
): Promise<void> {
  if (plan.tail) {
    // The tail must be in its own file before the log is cut, or a crash in between would lose it.
    // A file from an earlier, interrupted run is used again instead of making a second copy.
    progress.keptFile = plan.reuseFile ?? (await setAside(plan.tail, eventPath, progress, effects));
    const log = await effects.files.open(eventPath, "r+");
    try {
      await log.truncate(plan.bodyLength);
      await log.sync();
    } finally {
      await log.close();
    }
    progress.done.push("cut the log back to its last whole record");
  }
  // The last record is whole and lacks only its line feed. Without it, the repair record would run
  // into the same line.
  if (plan.terminate) {
    const log = await effects.files.open(eventPath, "a");
    try {
      await writeAllToHandle(log, Buffer.from("\n"));
      await log.datasync();
    } finally {
      await log.close();
    }
    progress.done.push("finished the last record's line");
  }
  if (plan.head) {
    await writeEventChainHeadAnchor(eventPath, plan.head, {
      effects,
      // Noted as soon as the first of the two heads is written, so the report is right even if the
      // backup head then fails.
      onLocalWritten: () =>
        progress.done.push("brought the board's own head record up to the last whole record"),
    });
    progress.done.push("brought the backup head record up to the last whole record");
  }
}

async function setAside(
  tail: Buffer,
  eventPath: string,
  progress: RepairProgress,
  effects: BoardEffects,
): Promise<string> {
  const name = `${TORN_LOG_PREFIX}${stampedId(effects)}`;
  // A false result means that the name is taken. The existing file is left alone and the repair
  // stops before the log is cut.
  if (!(await createWholeFile(siblingOf(eventPath, name), tail, { effects }))) {
    throw new Error(`could not set the partial record aside: ${name} already exists`);
  }
  progress.done.push(`set the partial record aside in ${name}`);
  return name;
}

function crashRepairRecord(
  repaired: string[],
  { tail, late }: CrashRepairPlan,
  quarantineFile: string | null,
  effects: BoardEffects,
) {
  // Without a tail this gives 0 bytes and no hash. Kept files that no earlier record names are
  // entered under recordedQuarantines, which is left out when there are none.
  return {
    id: `crash-repair-${stampedId(effects)}`,
    type: "operator_maintenance" as const,
    action: "repair_crash_leftovers",
    actor: "operator",
    repaired,
    quarantinedBytes: tail?.length ?? 0,
    quarantinedSha256: tail && createHash("sha256").update(tail).digest("hex"),
    quarantineFile,
    recordedQuarantines: late.length > 0 ? late : undefined,
    at: new Date(effects.now()).toISOString(),
  };
}

function stampedId(effects: BoardEffects): string {
  // Three random bytes give six hex digits, such as 00ffaa, to tell apart ids made at the same
  // time.
  return `${compactTimestamp(new Date(effects.now()))}-${randomBytes(3).toString("hex")}`;
}

function incomplete(message: string, { done, keptFile }: RepairProgress): CrashRepairResult {
  const kept = keptFile ? ` The partial record is kept in ${keptFile}.` : "";
  return {
    ok: false,
    incomplete: true,
    quarantineFile: keptFile,
    reason: `repair incomplete: ${message}. Already done: ${done.join("; ")}.${kept} Run the repair again to finish it.`,
  };
}
