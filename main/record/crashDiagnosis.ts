import path from "node:path";
import type {
  BoardEventRecord,
  CrashDiagnosis,
  CrashFinding,
  CrashFindingKind,
} from "../../common/board/boardRecord.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { type LockObstacle, withFreeEventLog } from "./appendLock.js";
import { isFolder, requireBoardPath } from "./boardPathSafety.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { END_UNCONFIRMED_ADVICE, RECORD_DAMAGED_ADVICE } from "./errors.js";
import { walkLogBytes } from "./eventChain.js";
import {
  type ChainHead,
  eventChainEraMarkerPath,
  eventChainHeadAnchorPath,
  eventChainHeadGuardPath,
  eventPathOf,
  type HeadAnchorRead,
  namesRecord,
  readHeadRecords,
  walkAnchoredEventChain,
} from "./headRecords.js";
import { type KeptFile, keptFileMatchesTail, unrecordedQuarantines } from "./tornLogFiles.js";

/**
 * Distinguishes the damage that a crash leaves on a board from any other disagreement between the
 * log and its head records. Records are written in a fixed order, so a crash can cause only a few
 * patterns. Anything else might be an edit.
 */

/** What the repair will do. */
export interface CrashRepairPlan {
  /** How many bytes of the log to keep. */
  bodyLength: number;
  /** The bytes to move to a separate file. */
  tail: Buffer | null;
  /** Only the line end of the last line is missing. */
  terminate: boolean;
  /** Where the head records belong, if they have to be rewritten. */
  head: ChainHead | null;
  /** An existing file that already contains exactly the tail. */
  reuseFile: string | null;
  /** Files with earlier tails that no record names yet; the repair's record must name them. */
  late: KeptFile[];
}

type PlannedCrashDiagnosis = CrashDiagnosis & { plan: CrashRepairPlan | null };

const CRASH_CLEAN_SUMMARY = "The event log and its head records agree; there is nothing to repair.";
const CRASH_NOT_REPAIRABLE_SUMMARY =
  "The event log and its head records disagree in a way a crash can't explain, so this can't be told apart from an edit. Nothing was changed.";

const CLEAN: PlannedCrashDiagnosis = {
  state: "clean",
  findings: [],
  summary: CRASH_CLEAN_SUMMARY,
  plan: null,
};

const NOT_REPAIRABLE: PlannedCrashDiagnosis = {
  state: "not_repairable",
  findings: [],
  summary: `${CRASH_NOT_REPAIRABLE_SUMMARY} ${RECORD_DAMAGED_ADVICE}`,
  plan: null,
};

const END_UNCONFIRMED: PlannedCrashDiagnosis = {
  ...NOT_REPAIRABLE,
  summary: `${CRASH_NOT_REPAIRABLE_SUMMARY} ${END_UNCONFIRMED_ADVICE}`,
};

/** Which record a head record names: the last one, the one before it, or none of the two. */
type HeadFit = "head" | "behind" | "absent" | "unreadable" | "other";
type HeadDefect = Exclude<HeadFit, "head" | "other">;

const ANCHOR_FINDINGS: Record<"local" | "guard", Record<HeadDefect, CrashFinding>> = {
  local: {
    behind: finding("local_anchor_behind", "the board's head record is one record behind"),
    unreadable: finding("local_anchor_unreadable", "the board's head record can't be read"),
    absent: finding("local_anchor_missing", "the board's head record is missing"),
  },
  guard: {
    behind: finding("guard_anchor_behind", "the backup head record is one record behind"),
    unreadable: finding("guard_anchor_unreadable", "the backup head record can't be read"),
    absent: finding("guard_anchor_missing", "the backup head record is missing"),
  },
};

function finding(kind: CrashFindingKind, detail: string): CrashFinding {
  return { kind, detail };
}

/**
 * The caller must hold the append lock, because otherwise a normal append can look like a crash.
 * Never rejects.
 */
export async function diagnoseCrashLeftoversAt(
  eventPath: string,
  effects: BoardEffects = realEffects,
): Promise<PlannedCrashDiagnosis> {
  let bytes: Buffer;
  try {
    bytes = await effects.files.readFile(eventPath);
  } catch (error) {
    const code = errorCodeOf(error);
    if (code !== "ENOENT") {
      const summary = `The event log can't be read right now (${code || "read error"}); nothing was changed.`;
      return { ...NOT_REPAIRABLE, summary };
    }
    bytes = Buffer.alloc(0);
  }
  const verifies = async () => {
    const walk = await walkAnchoredEventChain(eventPath, { effects }).catch(() => null);
    return walk?.anchorValid === true;
  };
  const bodyLength = bytes.lastIndexOf("\n") + 1;
  const tail = bodyLength < bytes.length ? bytes.subarray(bodyLength) : null;
  const plan: CrashRepairPlan = {
    bodyLength,
    tail,
    terminate: false,
    head: null,
    reuseFile: null,
    late: [],
  };
  if (tail && (await verifies())) {
    return repairable(
      [
        finding(
          "unterminated_last_line",
          "the last record is whole, but its line ending was never written",
        ),
      ],
      { ...plan, bodyLength: bytes.length, tail: null, terminate: true },
    );
  }

  const { valid, chained, requiresMirroredAnchors } = await walkLogBytes(
    eventPath,
    bytes.subarray(0, bodyLength),
  );
  if (!valid) return NOT_REPAIRABLE;
  const headFindings = await findHeadDefects(eventPath, chained, requiresMirroredAnchors, effects);
  if (!headFindings) return END_UNCONFIRMED;
  if (headFindings.length > 0) {
    plan.head = headOf(chained);
    if (!plan.head) return END_UNCONFIRMED;
  }

  plan.late = await unrecordedQuarantines(eventPath, chained, effects);
  for (const { file } of tail ? plan.late : []) {
    if (!tail || !(await keptFileMatchesTail(siblingOf(eventPath, file), tail, effects))) continue;
    plan.reuseFile = file;
    plan.late = plan.late.filter((kept) => kept.file !== file);
    break;
  }

  const findings = [
    ...(tail ? [finding("torn_tail", `a partial last record (${tail.length} bytes)`)] : []),
    ...headFindings,
    ...plan.late.map(({ file, bytes: size }) =>
      finding(
        "unrecorded_quarantine",
        `a kept file ${file} (${size} bytes) that no repair record names`,
      ),
    ),
  ];
  if (findings.length === plan.late.length && !(await verifies())) return END_UNCONFIRMED;
  return findings.length === 0 ? CLEAN : repairable(findings, plan);
}

/** Null when the head records disagree in a way that no crash causes. */
async function findHeadDefects(
  eventPath: string,
  chained: readonly BoardEventRecord[],
  requiresMirroredAnchors: boolean,
  effects: BoardEffects,
): Promise<CrashFinding[] | null> {
  const { local, guard, marker } = await readHeadRecords(eventPath, effects);
  if (marker === "invalid" || marker === "unreadable") return null;
  const mirrorsRequired =
    requiresMirroredAnchors || marker === "present" || isMirrored(local) || isMirrored(guard);
  const fits = { local: fitOf(local, chained), guard: fitOf(guard, chained) };
  if (fits.local === "absent" && fits.guard === "absent" && !mirrorsRequired) return [];
  // At least one of the two must still show where the record ends.
  if (![fits.local, fits.guard].some((fit) => fit === "head" || fit === "behind")) return null;

  const findings: CrashFinding[] = [];
  for (const side of ["local", "guard"] as const) {
    const fit = fits[side];
    if (fit === "other") return null;
    if (fit === "head" || (fit === "absent" && !mirrorsRequired)) continue;
    findings.push(ANCHOR_FINDINGS[side][fit]);
  }
  return findings;
}

function isMirrored(read: HeadAnchorRead): boolean {
  return read.state === "present" && read.anchor.mirrorVersion === 1;
}

function fitOf(read: HeadAnchorRead, chained: readonly BoardEventRecord[]): HeadFit {
  if (read.state !== "present") return read.state === "absent" ? "absent" : "unreadable";
  if (namesRecord(read.anchor, chained, chained.length)) return "head";
  return namesRecord(read.anchor, chained, chained.length - 1) ? "behind" : "other";
}

function headOf(chained: readonly BoardEventRecord[]): ChainHead | null {
  const last = chained.at(-1);
  if (typeof last?.at !== "string") return null;
  return { chainHash: last.chainHash, chainPosition: chained.length, at: last.at };
}

function repairable(findings: CrashFinding[], plan: CrashRepairPlan): PlannedCrashDiagnosis {
  const details = findings.map(({ detail }) => detail).join("; ");
  const summary = findings.every(({ kind }) => kind === "unrecorded_quarantine")
    ? `A kept partial-record file is on the board that no repair record names: ${details}. Repair notes it on the chain; the file stays where it is, and its contents are never added to the chain.`
    : `The event log was left unfinished, by a crash or by a write that was stopped part-way: ${details}. Repair sets any partial record aside (it is kept, not deleted), brings the head records up to the last whole record, and records the repair on the chain.`;
  return { state: "repairable", findings, summary, plan };
}

export function siblingOf(eventPath: string, name: string): string {
  return path.join(path.dirname(eventPath), name);
}

const MEMO_MAX_BOARDS = 32;

/**
 * The latest result for each board, with the sizes and times of its files to tell whether it is
 * still valid.
 */
const crashDiagnosisMemo = new Map<string, { key: string; diagnosis: CrashDiagnosis }>();

export function forgetCrashDiagnosis(eventPath: string): void {
  crashDiagnosisMemo.delete(eventPath);
}

/**
 * The damage that a crash left, for the page, which asks every few seconds. It never waits for a
 * writer: during a write it answers "busy".
 */
export async function diagnoseCrashLeftovers(
  boardFolderPath: string,
  effects: BoardEffects = realEffects,
): Promise<CrashDiagnosis> {
  const eventPath = eventPathOf(requireBoardPath(boardFolderPath, "diagnoseCrashLeftovers"));
  if (!(await isFolder(path.dirname(eventPath), effects))) return withoutPlan(CLEAN);
  const known = crashDiagnosisMemo.get(eventPath);
  if (known && known.key === (await crashDiagnosisKey(eventPath, effects))) return known.diagnosis;

  const look = await withFreeEventLog(eventPath, () => diagnoseAnew(eventPath, effects), effects);
  return "result" in look ? look.result : busyDiagnosis(look.obstacle);
}

async function diagnoseAnew(eventPath: string, effects: BoardEffects): Promise<CrashDiagnosis> {
  const key = await crashDiagnosisKey(eventPath, effects);
  const planned = await diagnoseCrashLeftoversAt(eventPath, effects);
  const diagnosis = withoutPlan(planned);
  // Another program may have had one of the files open, which doesn't show in their times.
  if (planned === END_UNCONFIRMED) return diagnosis;
  if (crashDiagnosisMemo.size >= MEMO_MAX_BOARDS) crashDiagnosisMemo.clear();
  crashDiagnosisMemo.set(eventPath, { key, diagnosis });
  return diagnosis;
}

function withoutPlan({ plan: _, ...diagnosis }: PlannedCrashDiagnosis): CrashDiagnosis {
  return diagnosis;
}

async function crashDiagnosisKey(eventPath: string, effects: BoardEffects): Promise<string> {
  const files = [
    eventPath,
    eventChainHeadAnchorPath(eventPath),
    eventChainHeadGuardPath(eventPath),
    eventChainEraMarkerPath(eventPath),
  ];
  const states = files.map((file) =>
    effects.files.stat(file).then(
      ({ size, mtimeMs, ctimeMs }) => `${size}:${mtimeMs}:${ctimeMs}`,
      () => "-",
    ),
  );
  return (await Promise.all(states)).join("|");
}

type BusyReason = NonNullable<CrashDiagnosis["reason"]>;

const BUSY_SUMMARIES: Record<BusyReason, string> = {
  writer:
    "The board is being written right now, so it wasn't checked; it is checked again shortly.",
  wedged:
    "The board's append lock is held by a process that is no longer running, so the log wasn't checked. Clear the lock first.",
  unknown:
    "The board's append lock is held and its holder can't be judged from here, so the log wasn't checked.",
  lock_unavailable:
    "The board's append lock couldn't be taken (the disk may be full, or the folder read-only), so the log wasn't checked.",
};

function busy(reason: BusyReason): CrashDiagnosis {
  return { state: "busy", findings: [], summary: BUSY_SUMMARIES[reason], reason };
}

function busyDiagnosis(obstacle: LockObstacle): CrashDiagnosis {
  if (obstacle.kind === "own_writer") return busy("writer");
  if (obstacle.kind === "io_error") return busy("lock_unavailable");
  if (obstacle.kind === "absent" || obstacle.verdict === "unknown") return busy("unknown");
  return busy(obstacle.verdict === "alive" ? "writer" : "wedged");
}
