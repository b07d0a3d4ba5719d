import { SAVED_PREFIX } from "../../common/board/recognisedTexts.js";
import type { RecordType } from "../../common/board/recordTypes.js";
import { isJsonObject, JSON_MAX_LENGTH, type JsonObject } from "../../common/lib/json.js";
import { errorCodeOf, isMissing } from "../platform/heldFiles.js";
import { readsAsDate } from "../platform/times.js";
import { pathPresent } from "../platform/wholeFiles.js";
import { withEventLogLock } from "./appendLock.js";
import { requireBoardPath } from "./boardPathSafety.js";
import { diagnoseCrashLeftoversAt } from "./crashDiagnosis.js";
import {
  appendDurableLine,
  headBehindText,
  joinWarnings,
  rereadFailedText,
  withLandedWarning,
} from "./durableWrites.js";
import { type BoardEffects, realEffects } from "./effects.js";
import {
  END_UNCONFIRMED_ADVICE,
  EventLogCrashLeftoversError,
  EventLogMissingError,
  RECORD_AWAY_TEXT,
  RECORD_DAMAGED_ADVICE,
} from "./errors.js";
import {
  computeChainHash,
  type EventChainWalk,
  forgetWalks,
  type WalkOptions,
  walkEventChain,
} from "./eventChain.js";
import {
  type AnchoredEventChainWalk,
  eventChainEraMarkerPath,
  eventChainHeadAnchorPath,
  eventChainHeadGuardPath,
  eventPathOf,
  walkAnchoredEventChain,
  writeEventChainHeadAnchor,
} from "./headRecords.js";
import { noteOwnOrder } from "./ownOrders.js";
import { isRecordAway } from "./recordAway.js";

/** A record before it is appended: plain JSON data without chain members. */
export interface NewBoardEvent {
  id: string;
  type: RecordType;
  /** Must be a valid date. */
  at: string;
}

export interface AppendedEvent {
  chainPrev: string | null;
  chainHash: string;
  chainPosition: number;
  /** The record was written, but a later step failed. Don't write it again. */
  warning?: string;
  /**
   * Why the head records couldn't be updated. The next append is refused until the board is
   * repaired.
   */
  headBehind?: string;
}

interface AppendOptions {
  /** The caller already holds `withEventLogLock` for this log. */
  assumeLocked?: boolean;
  /** The caller checks the log itself, before its first append and after its last. */
  addedOnly?: boolean;
  effects?: BoardEffects;
}

/**
 * Appends to a board's record, `<board>/.tavrin/events.jsonl`. Every record goes through this
 * function.
 */
export async function appendEventLine<Event extends NewBoardEvent>(
  eventPath: string,
  event: Event,
  { assumeLocked = false, addedOnly = false, effects = realEffects }: AppendOptions = {},
): Promise<AppendedEvent> {
  const record = recordOf(event);
  if (assumeLocked) return appendLocked(eventPath, record, { addedOnly, effects });
  let releaseWarning: string | undefined;
  const appended = await withEventLogLock(
    eventPath,
    () => appendLocked(eventPath, record, { effects }),
    { effects, onReleaseBlocked: (warning) => (releaseWarning = warning) },
  );
  return withLandedWarning(appended, releaseWarning);
}

/** The same for other modules. It takes the board's folder and acquires the lock itself. */
export async function appendBoardEventLine<Event extends NewBoardEvent>(
  boardFolderPath: string,
  event: Event,
  effects?: BoardEffects,
): Promise<AppendedEvent> {
  const board = requireBoardPath(boardFolderPath, "appendBoardEventLine");
  return appendEventLine(eventPathOf(board), event, { effects });
}

type PlainRecord = JsonObject & { at: string };

/**
 * The record exactly as readers will parse it, without chain members. The hash must match the
 * written line, because a single invalid line would make the board unusable for good.
 */
function recordOf(event: NewBoardEvent): PlainRecord {
  const text = JSON.stringify(event);
  // Leaves room for the chain members.
  if (text.length > JSON_MAX_LENGTH - 1024) {
    throw new Error("appendEventLine: the record is longer than any reader accepts");
  }
  const parsed: unknown = JSON.parse(text);
  if (!isJsonObject(parsed)) throw new Error("appendEventLine: a record must be an object");
  const { chainPrev, chainPosition, chainHash, ...record } = parsed;
  if (!isDated(record)) throw new Error("appendEventLine: at must read as a date");
  return record;
}

function isDated(record: JsonObject): record is PlainRecord {
  return typeof record.at === "string" && readsAsDate(record.at);
}

async function appendLocked(
  eventPath: string,
  plain: PlainRecord,
  options: { addedOnly?: boolean; effects: BoardEffects },
): Promise<AppendedEvent> {
  const { effects } = options;
  const before = await walkAnchoredEventChain(eventPath, options);
  await refuseUnverifiable(eventPath, before, effects);

  const chainPrev = before.chained.at(-1)?.chainHash ?? null;
  const chainPosition = before.chained.length + 1;
  const record = { ...plain, chainPrev, chainPosition };
  const chainHash = computeChainHash(record, chainPrev);
  const line = JSON.stringify({ ...record, chainHash });
  // The record is the first to name a computer, whose paths weren't looked at before.
  if (await noteOwnOrder(record, chainHash)) forgetWalks();
  await appendDurableLine(eventPath, line, before.size, effects);

  // The record is written. From here on, a disk error is a warning and not a failure.
  const landed = { chainPrev, chainHash, chainPosition };
  const rereadWarning = await confirmLanded(eventPath, landed, plain.id, options);
  try {
    await writeEventChainHeadAnchor(
      eventPath,
      { chainHash, chainPosition, at: plain.at },
      { effects },
    );
  } catch (error) {
    const headBehind = errorCodeOf(error);
    if (headBehind === "") throw error; // An invalid era marker: tampering, not a passing fault.
    const warning = joinWarnings(
      rereadWarning,
      logged(SAVED_PREFIX + headBehindText(headBehind), eventPath),
    );
    return { ...landed, warning, headBehind };
  }
  return withLandedWarning(landed, rereadWarning);
}

/**
 * Throws the same refusal as an append if the record can't take an entry. For callers that act
 * before they append. They must hold the lock.
 */
export async function requireVerifiableRecord(eventPath: string): Promise<void> {
  await refuseUnverifiable(eventPath, await walkAnchoredEventChain(eventPath), realEffects);
}

async function refuseUnverifiable(
  eventPath: string,
  walk: AnchoredEventChainWalk,
  effects: BoardEffects,
): Promise<void> {
  if (walk.anchorValid) return;
  if (await eventLogMissingButAnchored(eventPath, effects)) throw new EventLogMissingError();
  if (await isRecordAway(eventPath, walk, effects)) throw new Error(RECORD_AWAY_TEXT);
  const diagnosis = await diagnoseCrashLeftoversAt(eventPath, effects);
  if (diagnosis.state === "repairable") {
    const details = diagnosis.findings.map((finding) => finding.detail).join("; ");
    throw new EventLogCrashLeftoversError(eventPath, details);
  }
  throw new Error(
    walk.valid
      ? `the end of the board's record can't be confirmed now, so nothing can be added to it. ${END_UNCONFIRMED_ADVICE}`
      : `the board's record isn't what was written to it, so nothing can be added to it. ${RECORD_DAMAGED_ADVICE}`,
  );
}

/** Reads the log back to confirm the record. Returns a warning if only the reading failed. */
async function confirmLanded(
  eventPath: string,
  { chainHash }: AppendedEvent,
  id: unknown,
  options: WalkOptions,
): Promise<string | undefined> {
  let walk: EventChainWalk;
  try {
    walk = await walkEventChain(eventPath, options);
  } catch (error) {
    const code = errorCodeOf(error);
    if (code === "") throw error;
    return logged(SAVED_PREFIX + rereadFailedText(code), eventPath);
  }
  // The log was there a moment ago, so its disk has gone.
  if (walk.length === 0) return logged(SAVED_PREFIX + rereadFailedText("ENOENT"), eventPath);
  const name = typeof id === "string" && id ? id : chainHash;
  if (!walk.valid) {
    throw new Error(`event record ${name} landed, but the chain no longer validates`);
  }
  if (walk.chained.findLast((record) => record.chainHash === chainHash) === undefined) {
    throw new Error(`event record ${name} landed, but its chain position could not be resolved`);
  }
  return undefined;
}

function logged(warning: string, eventPath: string): string {
  console.warn(`[board] ${warning} (${eventPath})`);
  return warning;
}

/** Whether the log is missing although its head records show that it had entries. */
export async function eventLogMissingButAnchored(
  eventPath: string,
  effects = realEffects,
): Promise<boolean> {
  try {
    await effects.files.lstat(eventPath);
    return false;
  } catch (error) {
    if (!isMissing(error)) return false;
  }
  const traces = [eventChainHeadGuardPath, eventChainEraMarkerPath, eventChainHeadAnchorPath];
  const found = await Promise.all(traces.map((of) => pathPresent(of(eventPath), effects)));
  return found.includes(true);
}

/** The guard rules that the record names as changed, or null when the record can't be verified. */
export async function recordedGuardSettingsRules(
  boardFolderPath: string,
): Promise<string[] | null> {
  const walk = await walkAnchoredEventChain(eventPathOf(boardFolderPath)).catch(() => null);
  if (!walk?.anchorValid) return null;
  const rules = walk.chained
    .filter((record) => record.type === "guard_settings")
    .flatMap((record) => (Array.isArray(record.changes) ? record.changes : []))
    .flatMap((change) =>
      isJsonObject(change) && typeof change.rule === "string" ? [change.rule] : [],
    );
  return [...new Set(rules)];
}
