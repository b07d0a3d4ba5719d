/**
 * What the operator can do about disagreements between agents: file a dispute, have it decided, or
 * decide it himself. Each action writes its file first and then its record.
 */
import path from "node:path";
import type {
  AuthoritySnapshot,
  DisputeCandidate,
  DisputeRecord,
  Filed,
  OperatorOverride,
  ResolutionRecord,
} from "../../common/authority/authority.js";
import {
  type JsonObject,
  type JsonValue,
  membersOf,
  prettyJson,
  textsIn,
} from "../../common/lib/json.js";
import { removedPassages, withoutSecrets } from "../../common/lib/redaction.js";
import { underAppendLock } from "../board/lanes/systemRecords.js";
import { sha256 } from "../platform/sha256.js";
import { compactTimestamp } from "../platform/times.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";
import { type NewBoardEvent, requireVerifiableRecord } from "../record/appendEvent.js";
import { makeBoardFolder, requireStartedBoard } from "../record/boardPathSafety.js";
import { withLandedWarning } from "../record/durableWrites.js";
import { walkAnchoredEventChain } from "../record/headRecords.js";
import {
  disputesRootOf,
  overridesPathOf,
  readAuthoritySnapshot,
  readOverridesFile,
  requireAuthorityBoard,
} from "./authoritySources.js";
import { questionHash, resolveDispute } from "./disputeVerdict.js";
import { contentHash, provenDecisions, wordsHash } from "./provenDecisions.js";

/**
 * The length is counted after trimming and after secrets are taken out, and exactly 8 characters
 * are enough. Filing and overriding share the limit, so a question that is long enough to be filed
 * is also long enough to be ruled on.
 */
const QUESTION_MIN_CHARS = 8;

/**
 * The request is checked in full before the lock is taken, so a bad one throws without leaving a
 * file or a record. One reading of the clock then serves the id, the file and the event, which
 * ties the three together.
 */
export async function fileDispute(input: unknown): Promise<Filed<DisputeRecord>> {
  const request = membersOf(input);
  const boardFolderPath = requireAuthorityBoard(request.boardFolderPath);
  const facts = disputeFactsOf(request);
  return onRecord(boardFolderPath, async (append) => {
    const filedAt = new Date().toISOString();
    const { taskId, question } = facts;
    // The time is part of the hash, so the same question about the same task gets a new id when
    // it's filed again in a later millisecond. Without it, a second filing would share the first
    // one's id, and looking up a dispute by id would be ambiguous.
    const id = `dispute-${sha256(`${taskId}\n${question}\n${filedAt}`).slice(0, 24)}`;
    const dispute: DisputeRecord = { id, ...facts, filedAt };
    // This same object, with its kind, is written to the file and hashed for the event. A member
    // added to only one of the two would make the file and the record disagree.
    const content = { kind: "dispute", ...dispute };
    await writeDisputeFile(boardFolderPath, "DISPUTE", id, content);
    return await append(dispute, {
      id: recordId("dispute_filed", id),
      type: "dispute_filed",
      disputeId: id,
      taskId,
      question,
      filedBy: dispute.filedBy,
      contentHash: contentHash(content),
      at: filedAt,
      ...originOf(request),
    });
  });
}

function disputeFactsOf(request: JsonObject): Omit<DisputeRecord, "id" | "filedAt"> {
  // Case and outer spaces don't matter: " task-0001 " becomes "TASK-0001". A missing or null id
  // becomes an empty text, which the pattern refuses.
  const taskId = String(request.taskId ?? "")
    .trim()
    .toUpperCase();
  // One or two groups may follow the prefix, so TASK-0001 and TASK-AB-12 pass, while TASK- and
  // TASK-1-2-3 don't.
  if (!/^TASK-[A-Z0-9]+(?:-[A-Z0-9]+)?$/.test(taskId)) {
    throw new Error(`fileDispute: taskId must match TASK-XXXX; got ${String(request.taskId)}`);
  }
  // Evidence packs contain this line of the record unchanged.
  const question = withoutSecrets(trimmed(request.question));
  // Checking the cleaned text means that what is stored meets the limit, not just what was typed.
  if (question.length < QUESTION_MIN_CHARS) {
    throw new Error(`fileDispute: question must be at least ${QUESTION_MIN_CHARS} characters`);
  }
  return {
    taskId,
    question,
    ...withoutSecrets({
      tags: textsIn(request.tags),
      candidates: candidatesOf(request.candidates),
    }),
    filedBy: typeof request.filedBy === "string" ? request.filedBy : "operator",
  };
}

/**
 * One bad entry refuses the whole dispute. Dropping it instead could leave a single position, with
 * nothing to decide between.
 */
function candidatesOf(value: JsonValue | undefined): DisputeCandidate[] {
  if (!Array.isArray(value) || value.length < 2) {
    throw new Error("fileDispute: at least 2 candidate positions required");
  }
  return value.map((entry) => {
    const { agent, position, reasoning, referencedEvidence } = membersOf(entry);
    if (typeof agent !== "string" || typeof position !== "string") {
      throw new Error("fileDispute: each candidate needs string agent + position");
    }
    // Optional members are left out when they have the wrong type: spreading false adds nothing.
    // The stored candidate therefore has no members that are undefined.
    return {
      agent,
      position,
      ...(typeof reasoning === "string" && { reasoning }),
      ...(Array.isArray(referencedEvidence) && {
        referencedEvidence: textsIn(referencedEvidence),
      }),
    };
  });
}

const ORIGINS = [
  "projectId",
  "missionId",
  "transmissionId",
  "sourceResponseId",
  "auditId",
] as const;

/** The dispute's project, and where an automatic audit found it. */
function originOf(request: JsonObject): JsonObject {
  // Only the listed keys can pass from the request into the event, and only as non-empty texts.
  // For example, { projectId: "p-1", auditId: "", note: "x" } gives { projectId: "p-1" }.
  const given = ORIGINS.filter((key) => typeof request[key] === "string" && request[key] !== "");
  return Object.fromEntries(given.map((key) => [key, request[key]]));
}

/**
 * The id is compared exactly as given, without trimming. All reading, the verdict and both writes
 * happen inside one hold of the lock, so the predecessor found here is still the last resolution
 * when the new one is appended.
 */
export async function resolveDisputeOnDisk(input: unknown): Promise<Filed<ResolutionRecord>> {
  const request = membersOf(input);
  const boardFolderPath = requireAuthorityBoard(request.boardFolderPath);
  const { disputeId } = request;
  if (typeof disputeId !== "string" || disputeId === "") {
    throw new Error("resolveDispute: disputeId required");
  }
  return onRecord(boardFolderPath, async (append) => {
    const sources = await readAuthoritySnapshot(boardFolderPath, walkAnchoredEventChain);
    await requireReadableRulings(boardFolderPath);
    const dispute = filedDispute(sources, disputeId);
    // A resolution or override that exists only as a file has no say in the verdict. Nor can such
    // a resolution become the predecessor, which would link the chain to something the record
    // doesn't know.
    const priorDecisions = sources.resolutions.filter(({ isOnRecord }) => isOnRecord);
    const operatorOverrides = sources.operatorOverrides.filter(({ isOnRecord }) => isOnRecord);
    const { isRuledOn } = provenDecisions(await walkAnchoredEventChain(sources.eventPath));
    // The first entry is taken as the newest, so this depends on the order in which the snapshot
    // lists resolutions. Filtering keeps that order.
    const [predecessor] = priorDecisions;
    // The snapshot is spread first so that the filtered lists replace its own; the other way
    // round, entries that aren't on the record would count again. Without a predecessor the
    // previous hash is null, and this resolution starts the chain.
    const resolution = resolveDispute(
      dispute,
      { ...sources, priorDecisions, operatorOverrides, isRuledOn },
      {
        nowIso: laterThan(predecessor?.resolvedAt),
        prevResolutionHash: predecessor?.hash ?? null,
      },
    );
    // The event takes its time from the resolution instead of reading the clock again, because
    // that time may have been moved past the predecessor's.
    const { id, taskId, cascadeStop, hash, resolvedAt: at } = resolution;
    await writeDisputeFile(boardFolderPath, "RESOLUTION", id, {
      kind: "resolution",
      ...resolution,
    });
    // The event repeats the resolution's hash and the previous one, so the links between
    // resolutions can be followed in the record as well as in the files.
    return await append(resolution, {
      id: recordId("resolution_recorded", id),
      type: "resolution_recorded",
      disputeId,
      resolutionId: id,
      taskId,
      cascadeStop,
      verdictKind: resolution.verdict.kind,
      hash,
      prevHash: resolution.prevResolutionHash,
      at,
    });
  });
}

/**
 * More than one file may carry the same id; one that is on the record is enough. The two errors
 * tell an id that no file has from a dispute whose file and record don't match.
 */
function filedDispute({ disputes }: AuthoritySnapshot, disputeId: string): DisputeRecord {
  const named = disputes.filter(({ id }) => id === disputeId);
  const dispute = named.find(({ isOnRecord }) => isOnRecord);
  if (dispute) return dispute;
  throw new Error(
    named.length === 0
      ? `resolveDispute: unknown disputeId ${disputeId}`
      : "The board's record doesn't have this dispute as its file has it, so nothing was decided. File it again.",
  );
}

/**
 * The newest resolution is found by its time, so a clock that was set back must not make it older
 * than the last.
 */
function laterThan(predecessor: string | undefined): string {
  // With a predecessor at 10:00:00.000 and a clock that says 09:59, the result is 10:00:00.001.
  // With no predecessor the parse gives NaN, and the fallback to 0 below lets the clock win; NaN
  // would otherwise pass through Math.max and make toISOString throw.
  const earliest = Date.parse(predecessor ?? "") + 1;
  return new Date(Math.max(Date.now(), earliest || 0)).toISOString();
}

/**
 * There is at most one ruling for each question hash: a new one takes the place of the earlier
 * one. The file is changed before the event is appended, so a failed append has to be undone here.
 */
export async function fileOperatorOverride(input: unknown): Promise<Filed<OperatorOverride>> {
  const request = membersOf(input);
  const boardFolderPath = requireAuthorityBoard(request.boardFolderPath);
  // Cleaned in the same way as in the dispute, or the ruling wouldn't match it.
  const question = withoutSecrets(trimmed(request.question));
  const verdict = withoutSecrets(trimmed(request.verdict));
  if (question.length < QUESTION_MIN_CHARS || verdict === "") {
    throw new Error(
      `fileOperatorOverride: question (>= ${QUESTION_MIN_CHARS} chars) + verdict required`,
    );
  }
  return onRecord(boardFolderPath, async (append) => {
    // Naming a dispute is optional. If one is named, the lookup is made only for its error, so
    // that a ruling can't point to a dispute that isn't on the record.
    const ruledOn = trimmed(request.disputeId);
    if (ruledOn !== "") {
      filedDispute(await readAuthoritySnapshot(boardFolderPath, walkAnchoredEventChain), ruledOn);
    }
    const at = new Date().toISOString();
    const id = `override-${sha256(`${question}\n${at}`).slice(0, 20)}`;
    // Once passages have been removed, different questions can read the same, so the ruling is
    // tied to the named dispute. If nothing was removed, the override carries no disputeId, even
    // when the request named one.
    const disputeId = removedPassages(question) > 0 && ruledOn !== "" ? ruledOn : undefined;
    const override: OperatorOverride = {
      id,
      ...(disputeId !== undefined && { disputeId }),
      questionHash: questionHash(question, disputeId ?? id),
      question,
      verdict,
      filedBy: typeof request.filedBy === "string" ? request.filedBy : "governor",
      at,
    };
    // This comes before the first write, so a damaged file throws while it is still untouched. The
    // list also serves as the copy to put back if the append fails.
    const earlier = await requireReadableRulings(boardFolderPath);
    const others = earlier.filter((ruling) => ruling.questionHash !== override.questionHash);
    const write = (overrides: OperatorOverride[]) =>
      writeFileAtomic(overridesPathOf(boardFolderPath), prettyJson({ version: 1, overrides }));
    // The file is replaced as a whole, with the new ruling in front and the others in their old
    // order.
    await write([override, ...others]);
    const filed = append(override, {
      id: recordId("operator_override", override.id),
      type: "operator_override_filed",
      overrideId: override.id,
      questionHash: override.questionHash,
      wordsHash: wordsHash(override),
      filedBy: override.filedBy,
      at,
    });
    // The earlier ruling stays in force if the new one didn't get onto the record.
    return await filed.catch(async (error: unknown) => {
      // Writing the old list back is sound only because the lock is still held; otherwise a ruling
      // made meanwhile on another console would be lost. The error is thrown again so that the
      // caller doesn't take the ruling as filed.
      await write(earlier);
      throw error;
    });
  });
}

/**
 * If a ruling can't be read, nothing else may decide in its place, and it must not be overwritten.
 */
async function requireReadableRulings(boardFolderPath: string): Promise<OperatorOverride[]> {
  const { entries, damaged } = await readOverridesFile(boardFolderPath);
  if (!damaged) return entries;
  throw new Error(
    `The operator's rulings can't be read: ${overridesPathOf(boardFolderPath)}. Mend the file or move it away; nothing was changed.`,
  );
}

async function writeDisputeFile(
  boardFolderPath: string,
  prefix: "DISPUTE" | "RESOLUTION",
  id: string,
  content: object,
): Promise<void> {
  const root = disputesRootOf(boardFolderPath);
  await makeBoardFolder(boardFolderPath, root);
  // A name looks like DISPUTE-20260501-100000-1a2b3c4d.json. Its time is read at this moment and
  // can differ from the time in the content, and its id is shortened, so the content is what
  // identifies the dispute.
  await writeFileAtomic(
    path.join(root, `${prefix}-${stamp()}-${shortId(id)}.json`),
    prettyJson(content),
  );
}

/**
 * The entry isn't written by this call. It is what the action returns once its event has been
 * appended, and the type parameter keeps its exact type for the caller.
 */
type Append = <Entry extends object>(
  entry: Entry,
  event: NewBoardEvent & JsonObject,
) => Promise<Filed<Entry>>;

/**
 * Other consoles can act on the same board, so its lock is held from reading the files until the
 * action is on the record. Otherwise rulings would be lost and the resolutions' chain would fork.
 */
async function onRecord<Entry extends object>(
  boardFolderPath: string,
  act: (append: Append) => Promise<Filed<Entry>>,
): Promise<Filed<Entry>> {
  await requireStartedBoard(boardFolderPath);
  return await underAppendLock(boardFolderPath, async (eventPath, append) => {
    // What can't be recorded would decide nothing, so it isn't written either.
    await requireVerifiableRecord(eventPath);
    // A warning from the append isn't a failure: the entry is returned together with it. Only a
    // rejected append reaches the caller as an error, and that is what makes an override get
    // rolled back.
    return await act(async (entry, event) => {
      const { warning } = await append(event);
      return withLandedWarning(entry, warning);
    });
  });
}

/**
 * For example, "dispute_filed" and "dispute-1a2b3c4d5e6f" give
 * "dispute_filed-1a2b3c4d-20260501-100000".
 */
function recordId(type: string, id: string): string {
  return `${type}-${shortId(id)}-${stamp()}`;
}

/**
 * The word before the first hyphen is cut off first, or the eight characters would mostly be
 * "dispute-" or "override" and tell nothing apart.
 */
function shortId(id: string): string {
  return id.slice(id.indexOf("-") + 1).slice(0, 8);
}

/** `YYYYMMDD-HHMMSS` in UTC. */
function stamp(): string {
  return compactTimestamp(new Date(), { utc: true }).replace("T", "-");
}

/**
 * Anything but text becomes empty instead of being converted, so the callers' checks for length
 * and emptiness refuse it too.
 */
function trimmed(value: JsonValue | undefined): string {
  return typeof value === "string" ? value.trim() : "";
}
