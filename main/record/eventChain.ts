import { createHash, type Hash } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { RecordType } from "../../common/board/recordTypes.js";
import { isJsonObject, type JsonObject, parseJson, repeatsMember } from "../../common/lib/json.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { eventChainBoardRoot, withPresentPlaces } from "./boardPlaces.js";
import { chainCanonicalRecord } from "./chainCanonicalJson.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { noteNamedCopy } from "./namedCopies.js";

/**
 * The result of checking the log. It is frozen with all its records and can be shared. The same
 * bytes give the same `chained` list, so derived data can be cached with it, for example in a
 * `WeakMap`.
 */
export interface EventChainWalk {
  readonly valid: boolean;
  /** Non-empty lines, including those without a hash. Don't show this count to the operator. */
  readonly length: number;
  /** The bytes of the log that were checked. */
  readonly size: number;
  /** Counted from zero among the non-empty lines. */
  readonly brokenAt: number | null;
  /**
   * The validated records, oldest first; no others may be trusted. A record's position is its index
   * plus one. Paths in them were updated to where the board lies now, so hashes can be checked only
   * on the lines of the log itself.
   */
  readonly chained: readonly BoardEventRecord[];
  /** Some line shows that this board has both head records. */
  readonly requiresMirroredAnchors: boolean;
  /** The last line of the log is incomplete. */
  readonly lastWriteUnfinished: boolean;
}

export interface WalkOptions {
  /** Check every record again, even if the log hasn't changed since the last check. */
  fresh?: boolean;
  /**
   * Read only what was added since the last check. For writers of many records, who checked the log
   * after they took the append lock and check all of it again before they release it.
   */
  addedOnly?: boolean;
  effects?: BoardEffects;
}

/** The hash of a record that already has its `chainPrev` and `chainPosition`. */
export function computeChainHash(record: JsonObject, chainPrev: string | null): string {
  return createHash("sha256")
    .update(`${chainPrev ?? ""}\n${chainCanonicalRecord(record)}`)
    .digest("hex");
}

/**
 * Whether a record's own hash is correct, and covers all that its line says. False for a record
 * that is nested too deeply to be hashed.
 */
export function isHashedRight(line: string, record: JsonObject, chainPrev: string | null): boolean {
  try {
    return record.chainHash === computeChainHash(record, chainPrev) && !repeatsMember(line, record);
  } catch {
    return false;
  }
}

/**
 * Reads and checks the log. Damage is part of the result; only a log that can't be read is an
 * error.
 */
export async function walkEventChain(
  eventPath: string,
  { fresh = false, addedOnly = false, effects = realEffects }: WalkOptions = {},
): Promise<EventChainWalk> {
  const added = addedOnly && !fresh && (await walkAdded(eventPath, effects));
  if (added) return added;
  let bytes: Buffer;
  try {
    bytes = await effects.files.readFile(eventPath);
  } catch (error) {
    if (errorCodeOf(error) !== "ENOENT") throw error;
    remembered.delete(eventPath);
    return EMPTY_WALK;
  }
  return walkLogBytes(eventPath, bytes, fresh);
}

interface RememberedWalk {
  digest: string;
  /** Covers the bytes read so far, and can be continued with new ones. */
  hash: Hash;
  endsLine: boolean;
  walk: EventChainWalk;
}

/** The last valid result for each log. */
const remembered = new Map<string, RememberedWalk>();
/** Checks that are still running. A second caller with the same bytes waits for the same result. */
const running = new Map<string, Promise<EventChainWalk>>();

/** The next check of each log reads all of its paths anew. */
export function forgetWalks(): void {
  remembered.clear();
}

/**
 * Checks bytes that were read from the log. If they are unchanged, the last result is reused; if
 * the log has only grown, only the new lines are checked. Both are decided by a hash over all
 * bytes, because a file's size and times prove nothing.
 */
export async function walkLogBytes(
  eventPath: string,
  bytes: Buffer,
  fresh = false,
): Promise<EventChainWalk> {
  const known = fresh ? undefined : remembered.get(eventPath);
  const { hash, digest, beginning } = await digestsOf(bytes, known?.walk.size);
  if (known?.digest === digest) return known.walk;

  const key = `${fresh ? "fresh" : "any"} ${digest} ${eventPath}`;
  const shared = running.get(key);
  if (shared) return shared;
  const grown = known?.endsLine && known.digest === beginning;
  const walking = grown
    ? walkInSlices(eventPath, bytes.subarray(known.walk.size), known.walk)
    : walkInSlices(eventPath, bytes);
  running.set(key, walking);
  try {
    const walk = await walking;
    remember(eventPath, { digest, hash, endsLine: endsLine(bytes), walk });
    return walk;
  } finally {
    running.delete(key);
  }
}

function remember(eventPath: string, walked: RememberedWalk): void {
  if (walked.walk.valid) remembered.set(eventPath, walked);
  else remembered.delete(eventPath);
}

/** Undefined when the whole log has to be read. */
async function walkAdded(
  eventPath: string,
  effects: BoardEffects,
): Promise<EventChainWalk | undefined> {
  const known = remembered.get(eventPath);
  if (!known?.endsLine) return undefined;
  const added = await readFrom(eventPath, known.walk.size, effects);
  if (!added) return undefined;
  if (added.length === 0) return known.walk;
  const walk = await walkInSlices(eventPath, added, known.walk);
  const hash = known.hash.copy().update(added);
  const digest = hash.copy().digest("hex");
  remember(eventPath, { digest, hash, endsLine: endsLine(added), walk });
  return walk;
}

/** Undefined when the file is shorter than that. */
async function readFrom(
  file: string,
  start: number,
  effects: BoardEffects,
): Promise<Buffer | undefined> {
  const handle = await effects.files.open(file, "r");
  try {
    const { size } = await handle.stat();
    if (size < start) return undefined;
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(size - start), 0, null, start);
    return bytesRead === size - start ? buffer : undefined;
  } finally {
    await handle.close();
  }
}

/** How much is hashed, and how long records are checked, before other work gets a turn. */
const DIGEST_SLICE_BYTES = 4 * 1024 * 1024;
const WALK_SLICE_MS = 10;

/** The SHA-256 of all bytes, and of the first `beginningSize` bytes. */
async function digestsOf(
  bytes: Buffer,
  beginningSize = -1,
): Promise<{ hash: Hash; digest: string; beginning: string | undefined }> {
  const hash = createHash("sha256");
  let beginning: string | undefined;
  let at = 0;
  while (at < bytes.length) {
    const stop = at < beginningSize ? Math.min(beginningSize, bytes.length) : bytes.length;
    const end = Math.min(at + DIGEST_SLICE_BYTES, stop);
    hash.update(bytes.subarray(at, end));
    at = end;
    if (at === beginningSize) beginning = hash.copy().digest("hex");
    if (at < bytes.length) await nextTurn();
  }
  return { hash, digest: hash.copy().digest("hex"), beginning };
}

/** `before` is the result for the lines in front of these bytes. */
async function walkInSlices(
  eventPath: string,
  bytes: Buffer,
  before?: EventChainWalk,
): Promise<EventChainWalk> {
  const progress = { ...startOf(before), board: eventChainBoardRoot(eventPath) };
  let at = 0;
  for (;;) {
    at = takeLines(progress, bytes, at, performance.now() + WALK_SLICE_MS);
    if (at >= bytes.length) return finished(progress, bytes);
    await nextTurn();
  }
}

/**
 * Checks a text in one go. For a long log use `walkEventChain`, which lets other work run in
 * between.
 */
export function walkEventChainText(text: string): EventChainWalk {
  const bytes = Buffer.from(text);
  const progress = startOf();
  takeLines(progress, bytes, 0, Number.POSITIVE_INFINITY);
  return finished(progress, bytes);
}

interface WalkProgress {
  length: number;
  /** The bytes of the earlier result that is being continued. */
  earlierSize: number;
  brokenAt: number | null;
  /** The first invalid line isn't JSON at all. */
  brokenText: boolean;
  /** The records of the earlier result that is being continued. */
  earlier: readonly BoardEventRecord[];
  added: BoardEventRecord[];
  requiresMirroredAnchors: boolean;
  /** Absent for a text that belongs to no board. */
  board?: string;
}

function startOf(walk?: EventChainWalk): WalkProgress {
  return {
    length: walk?.length ?? 0,
    earlierSize: walk?.size ?? 0,
    brokenAt: null,
    brokenText: false,
    earlier: walk?.chained ?? [],
    added: [],
    requiresMirroredAnchors: walk?.requiresMirroredAnchors ?? false,
  };
}

function finished(progress: WalkProgress, bytes: Buffer): EventChainWalk {
  const { length, brokenAt, brokenText, earlier, added, requiresMirroredAnchors } = progress;
  return Object.freeze({
    valid: brokenAt === null,
    length,
    size: progress.earlierSize + bytes.length,
    brokenAt,
    chained: Object.freeze(earlier.length > 0 ? earlier.concat(added) : added),
    requiresMirroredAnchors,
    lastWriteUnfinished: brokenText && brokenAt === length - 1 && !endsLine(bytes),
  });
}

const EMPTY_WALK = finished(startOf(), Buffer.alloc(0));

const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;

function endsLine(bytes: Buffer): boolean {
  return bytes.length === 0 || bytes.at(-1) === LINE_FEED;
}

/** Checks lines from `at` on until the deadline. Returns where it stopped. */
function takeLines(progress: WalkProgress, bytes: Buffer, at: number, deadline: number): number {
  let start = at;
  while (start < bytes.length && performance.now() < deadline) {
    const lineFeed = bytes.indexOf(LINE_FEED, start);
    const stop = lineFeed === -1 ? bytes.length : lineFeed;
    const end = lineFeed > start && bytes[stop - 1] === CARRIAGE_RETURN ? stop - 1 : stop;
    if (end > start) takeLine(progress, bytes.subarray(start, end));
    start = stop + 1;
  }
  return start;
}

function takeLine(progress: WalkProgress, line: Buffer): void {
  const index = progress.length++;
  if (progress.brokenAt !== null) return;
  const text = line.toString();
  const record = parseJson(text);
  if (isJsonObject(record)) {
    if (showsMirroredAnchors(record)) progress.requiresMirroredAnchors = true;
    // A line from before the chain began. It has no hash and is never trusted.
    if (typeof record.chainHash !== "string" || record.chainHash === "") return;
    if (continuesChain(text, record, progress)) {
      const { board } = progress;
      const present = board === undefined ? record : withPresentPlaces(record, board);
      freezeDeeply(present);
      progress.added.push(present);
      if (board !== undefined) noteNamedCopy(present);
      return;
    }
  }
  progress.brokenAt = index;
  progress.brokenText = record === undefined;
}

const MIRRORED_ANCHOR_TYPES: ReadonlySet<unknown> = new Set<RecordType>([
  "operator_lane_control",
  "operator_lane_control_repair",
  "operator_lane_command",
  "operator_reclaim",
]);

/**
 * Lines without a hash count too. Otherwise, removing a line's hash would also remove this
 * evidence.
 */
function showsMirroredAnchors(record: JsonObject): boolean {
  return (
    Object.hasOwn(record, "chainPosition") ||
    Object.hasOwn(record, "mirrorVersion") ||
    MIRRORED_ANCHOR_TYPES.has(record.type)
  );
}

function continuesChain(
  line: string,
  record: JsonObject,
  { earlier, added }: WalkProgress,
): record is BoardEventRecord {
  const chainPrev = (added.at(-1) ?? earlier.at(-1))?.chainHash ?? null;
  const position = earlier.length + added.length + 1;
  if (record.chainPrev !== chainPrev) return false;
  if (Object.hasOwn(record, "chainPosition") && record.chainPosition !== position) return false;
  return isHashedRight(line, record, chainPrev);
}

/**
 * Uses a list in place of recursion, because a deeply nested record could exhaust the call stack.
 */
function freezeDeeply(record: JsonObject): void {
  const open: JsonObject[keyof JsonObject][] = [record];
  while (open.length > 0) {
    const value = open.pop();
    if (typeof value !== "object" || value === null || Object.isFrozen(value)) continue;
    Object.freeze(value);
    for (const member of Object.values(value)) {
      if (typeof member === "object" && member !== null) open.push(member);
    }
  }
}
