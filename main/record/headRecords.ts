import path from "node:path";
import type { BoardEventRecord, EventChainCheck } from "../../common/board/boardRecord.js";
import { isJsonObject, type JsonObject, parseJson, prettyJson } from "../../common/lib/json.js";
import { errorCodeOf, isHeldHandleCode, retryWhileHeld } from "../platform/heldFiles.js";
import { readsAsDate } from "../platform/times.js";
import { createWholeFile, writeFileAtomic } from "../platform/wholeFiles.js";
import { whileBoardIsThere } from "./boardPathSafety.js";
import { eventChainBoardRoot } from "./boardPlaces.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventChainEraMarkerUnreadableError } from "./errors.js";
import { type EventChainWalk, type WalkOptions, walkEventChain } from "./eventChain.js";
import { isRecordAway } from "./recordAway.js";

/**
 * The log alone can't show whether lines at its end are missing. The hash, position and time of the
 * last record are therefore kept in two head records outside the log. A marker shows permanently
 * that this board has both.
 */

/** A result whose end was also compared with the head records. */
export interface AnchoredEventChainWalk extends EventChainWalk {
  /** Whether its records can be trusted. Never true without `valid`. */
  readonly anchorValid: boolean;
}

export interface ChainHead {
  chainHash: string;
  chainPosition: number;
  at: string;
}

export function eventPathOf(boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", "events.jsonl");
}

export function eventChainHeadAnchorPath(eventPath: string): string {
  return path.join(path.dirname(eventPath), "events.head.json");
}

export function eventChainHeadGuardPath(eventPath: string): string {
  return path.join(eventChainBoardRoot(eventPath), ".corvane-events.head.json");
}

export function eventChainEraMarkerPath(eventPath: string): string {
  return path.join(eventChainBoardRoot(eventPath), ".corvane-events.era.json");
}

/**
 * Checks the log and its head records. Every reader of trusted records uses it. It takes no lock,
 * so `anchorValid` may be false while another writer is between its line and its head records.
 */
export async function walkAnchoredEventChain(
  eventPath: string,
  options: WalkOptions = {},
): Promise<AnchoredEventChainWalk> {
  const walk = await walkEventChain(eventPath, options);
  const anchorValid =
    walk.valid &&
    !(await isRecordAway(eventPath, walk, options.effects)) &&
    (await headsAgree(eventPath, walk, options.effects));
  return Object.freeze({ ...walk, anchorValid });
}

export function eventChainCheckFromWalk(walk: AnchoredEventChainWalk): EventChainCheck {
  return {
    valid: walk.anchorValid,
    recordsValid: walk.valid,
    checked: walk.chained.length,
    length: walk.length,
    brokenAt: walk.valid && !walk.anchorValid ? walk.length : walk.brokenAt,
  };
}

export async function verifyEventChain(
  eventPath: string,
  options: WalkOptions = {},
): Promise<EventChainCheck> {
  return eventChainCheckFromWalk(await walkAnchoredEventChain(eventPath, options));
}

/** Both head records of a board, and whether it has the marker. */
export async function readHeadRecords(eventPath: string, effects: BoardEffects) {
  const [local, guard, marker] = await Promise.all([
    readEventChainHeadAnchor(eventChainHeadAnchorPath(eventPath), effects),
    readEventChainHeadAnchor(eventChainHeadGuardPath(eventPath), effects),
    readEventChainEraMarker(eventPath, effects),
  ]);
  return { local, guard, marker };
}

async function headsAgree(
  eventPath: string,
  walk: EventChainWalk,
  effects = realEffects,
): Promise<boolean> {
  const { local, guard, marker } = await readHeadRecords(eventPath, effects);
  if (local.state === "invalid" || guard.state === "invalid") return false;
  if (marker === "invalid" || marker === "unreadable") return false;

  const present = [local, guard].flatMap((head) => (head.state === "present" ? [head.anchor] : []));
  const mirrored = present.filter((anchor) => anchor.mirrorVersion === 1).length;
  const mirrorsRequired = walk.requiresMirroredAnchors || marker === "present" || mirrored > 0;
  if (mirrorsRequired && mirrored < 2) return false;
  if (!present.every((anchor) => namesRecord(anchor, walk.chained, walk.chained.length))) {
    return false;
  }
  if (marker === "present" || mirrored < 2) return true;
  // These head records are older than the marker, so it is created now. No other file is created
  // while reading.
  return ensureEventChainEraMarker(eventPath, effects).then(
    () => true,
    () => false,
  );
}

/** Whether a head record names the record at that position, counted from one. */
export function namesRecord(
  anchor: JsonObject,
  chained: readonly BoardEventRecord[],
  position: number,
): boolean {
  const record = chained[position - 1];
  return (
    record !== undefined &&
    anchor.version === 1 &&
    (!Object.hasOwn(anchor, "mirrorVersion") || anchor.mirrorVersion === 1) &&
    anchor.chainPosition === position &&
    anchor.chainHash === record.chainHash &&
    typeof anchor.at === "string" &&
    anchor.at === record.at &&
    readsAsDate(anchor.at)
  );
}

export type HeadAnchorRead =
  { state: "absent" } | { state: "invalid" } | { state: "present"; anchor: JsonObject };

/** Reads only once: a file that another program blocks counts as invalid. */
async function readEventChainHeadAnchor(
  file: string,
  effects = realEffects,
): Promise<HeadAnchorRead> {
  try {
    const value = parseJson(await effects.files.readFile(file, "utf8"));
    // An array is treated as a head record that matches nothing.
    const anchor = Array.isArray(value) ? {} : value;
    return isJsonObject(anchor) ? { state: "present", anchor } : { state: "invalid" };
  } catch (error) {
    return { state: errorCodeOf(error) === "ENOENT" ? "absent" : "invalid" };
  }
}

/** Replaces both head records, the local one first. The caller holds the append lock. */
export async function writeEventChainHeadAnchor(
  eventPath: string,
  { chainHash, chainPosition, at }: ChainHead,
  { onLocalWritten, effects }: { onLocalWritten?: () => void; effects?: BoardEffects } = {},
): Promise<void> {
  await ensureEventChainEraMarker(eventPath, effects);
  const text = prettyJson({ version: 1, chainHash, chainPosition, at, mirrorVersion: 1 });
  await writeFileAtomic(eventChainHeadAnchorPath(eventPath), text, { effects });
  onLocalWritten?.();
  const guardPath = await whileBoardIsThere(eventChainHeadGuardPath(eventPath), effects);
  await writeFileAtomic(guardPath, text, { effects });
}

type EraMarkerState = "absent" | "present" | "invalid" | "unreadable";

/** How long to retry when another program blocks the marker. */
const ERA_MARKER_HELD_RETRY_MS = 500;

async function readEventChainEraMarker(
  eventPath: string,
  effects?: BoardEffects,
): Promise<EraMarkerState> {
  return (await readEventChainEraMarkerWithCode(eventPath, effects)).state;
}

async function readEventChainEraMarkerWithCode(
  eventPath: string,
  effects = realEffects,
): Promise<{ state: EraMarkerState; code: string }> {
  try {
    const text = await retryWhileHeld(
      () => effects.files.readFile(eventChainEraMarkerPath(eventPath), "utf8"),
      { pauseMs: 25, budgetMs: ERA_MARKER_HELD_RETRY_MS, clock: effects },
    );
    const marker = parseJson(text);
    const valid =
      isJsonObject(marker) && marker.version === 1 && marker.requiresMirroredAnchors === true;
    return { state: valid ? "present" : "invalid", code: "" };
  } catch (error) {
    const code = errorCodeOf(error);
    if (code === "ENOENT") return { state: "absent", code };
    return { state: isHeldHandleCode(code) ? "unreadable" : "invalid", code };
  }
}

/** Creates the marker if there is none. A wrong marker stays, as evidence. */
async function ensureEventChainEraMarker(eventPath: string, effects?: BoardEffects): Promise<void> {
  const markerPath = eventChainEraMarkerPath(eventPath);
  const found = await readEventChainEraMarkerWithCode(eventPath, effects);
  if (found.state === "present") return;
  if (found.state === "unreadable") {
    throw new EventChainEraMarkerUnreadableError(found.code, markerPath);
  }
  if (found.state === "invalid") {
    throw new Error(
      `event chain era marker is invalid at ${markerPath}; refusing to replace tamper evidence`,
    );
  }
  const text = prettyJson({ version: 1, requiresMirroredAnchors: true });
  if (await createWholeFile(await whileBoardIsThere(markerPath, effects), text, { effects }))
    return;

  const made = await readEventChainEraMarkerWithCode(eventPath, effects);
  if (made.state === "present") return;
  if (made.state === "unreadable") {
    throw new EventChainEraMarkerUnreadableError(made.code, markerPath);
  }
  throw new Error(
    `event chain era marker appeared but is invalid at ${markerPath}; refusing to return a verified chain`,
  );
}
