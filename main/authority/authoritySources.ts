/** Reads everything that can decide a dispute on a board. It creates and changes nothing. */
import path from "node:path";
import {
  AUTHORITY_LAYERS,
  type AuthoritySnapshot,
  type CanonDoc,
  type DisputeCandidate,
  type DisputeRecord,
  type FrameworkRef,
  type OperatorOverride,
  type ResolutionRecord,
  type ResolutionVerdict,
} from "../../common/authority/authority.js";
import {
  isJsonObject,
  isNonEmptyText,
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  parseJson,
  textsIn,
} from "../../common/lib/json.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { byFixedCollation, requireString } from "../../common/lib/signalText.js";
import { walkWithSecondLook } from "../board/lanes/secondLook.js";
import { foreignTextWithoutMark } from "../platform/foreignText.js";
import { namesInFolder, readBytes } from "../platform/wholeFiles.js";
import { assertBoardPathSafe, requireBoardRoot } from "../record/boardPathSafety.js";
import { eventPathOf, type walkAnchoredEventChain } from "../record/headRecords.js";
import { questionHash } from "./disputeVerdict.js";
import { provenDecisions } from "./provenDecisions.js";

/** A caller that holds the append lock gives its own `walk`. */
export async function readAuthoritySnapshot(
  input: unknown,
  walk: typeof walkAnchoredEventChain = walkWithSecondLook,
): Promise<AuthoritySnapshot> {
  // The input may be the path itself or an object that contains it.
  const boardFolderPath = requireAuthorityBoard(
    isJsonObject(input) ? input.boardFolderPath : input,
  );
  // Awaited before the reads start, so nothing is read from a folder that is refused here.
  await requireBoardRoot(boardFolderPath);
  const [canonDocs, frameworkRefs, overrides, filed] = await Promise.all([
    loadCanonDocs(boardFolderPath),
    loadFrameworkRefs(boardFolderPath),
    readOverridesFile(boardFolderPath),
    loadDisputesAndResolutions(boardFolderPath),
  ]);
  // In the opposite order, a dispute filed between the two reads would be found in its folder but
  // not in the record, and would look unproven.
  const eventPath = eventPathOf(boardFolderPath);
  // Read after the files, which are written first.
  const record = await walk(eventPath);
  const proven = provenDecisions(record);
  // Three answers are possible: true, false, and null when the anchor of the record isn't valid.
  // Null means that nothing can be said, so it must not be treated like false.
  const ifRecordIsWhole = (isProven: boolean) => (record.anchorValid ? isProven : null);
  return {
    boardFolderPath,
    canonRoot: canonRootOf(boardFolderPath),
    disputesRoot: disputesRootOf(boardFolderPath),
    eventPath,
    canonDocs,
    disputes: filed.disputes.map(({ dispute, stored }) => ({
      ...dispute,
      isOnRecord: ifRecordIsWhole(proven.hasDispute(dispute, stored)),
    })),
    resolutions: filed.resolutions.map((resolution) => ({
      ...resolution,
      isOnRecord: ifRecordIsWhole(proven.hasResolution(resolution)),
    })),
    operatorOverrides: overrides.entries.map((ruling) => ({
      ...ruling,
      isOnRecord: ifRecordIsWhole(proven.hasRuling(ruling)),
    })),
    frameworkRefs,
  };
}

/** Requires an absolute path outside of synced folders. Doesn't check whether the board exists. */
export function requireAuthorityBoard(value: unknown): string {
  const boardFolderPath = requireString(value, "boardFolderPath");
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("boardFolderPath must be an absolute path");
  }
  assertBoardPathSafe(boardFolderPath);
  return boardFolderPath;
}

export function disputesRootOf(boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", "disputes");
}

export function overridesPathOf(boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", "operator-overrides.json");
}

function canonRootOf(boardFolderPath: string): string {
  return path.join(boardFolderPath, "canon");
}

// Canon

async function loadCanonDocs(boardFolderPath: string): Promise<CanonDoc[]> {
  const root = canonRootOf(boardFolderPath);
  // The ending may be in capitals, so `Rules.MD` counts too.
  const files = (await namesInFolder(root)).filter((name) => /\.md$/i.test(name));
  const docs = await Promise.all(
    files.map(async (name) => {
      const file = path.join(root, name);
      const body = await textOf(file);
      // A file without readable content becomes an empty list, which `flat` removes below.
      return body === undefined ? [] : [parseCanonDoc(file, body)];
    }),
  );
  // The order can affect a decision, so it must be the same on every machine.
  return docs.flat().sort((a, b) => byFixedCollation(a.slug, b.slug));
}

/**
 * Tags and the title are looked for in the first ten lines only. A line `Tags: x` further down is
 * ordinary text.
 */
const METADATA_LINES = 10;

function parseCanonDoc(file: string, body: string): CanonDoc {
  const head = body.split(/\r?\n/, METADATA_LINES);
  // Several tag lines add up. `Tags: Auth, Billing;` is split into ` Auth`, ` Billing` and an
  // empty text, and the clean-up below leaves `auth` and `billing`. The title is the first heading
  // with a single `#`: `## Scope` doesn't match, because a blank has to follow the first sign.
  const tags = head.flatMap((line) => /^\s*tags?\s*:(.*)$/i.exec(line)?.[1]?.split(/[,;]/) ?? []);
  return {
    path: file,
    slug: path.parse(file).name,
    title: head.flatMap((line) => /^#\s+(\S.*)$/.exec(line)?.[1]?.trim() ?? [])[0] ?? null,
    tags: tags.map((tag) => tag.trim().toLowerCase()).filter((tag) => tag !== ""),
    body,
  };
}

/**
 * Drops references without a name or URL. Tags that aren't stored as a list stay absent instead of
 * becoming an empty list.
 */
async function loadFrameworkRefs(boardFolderPath: string): Promise<FrameworkRef[]> {
  const file = await jsonOf(path.join(canonRootOf(boardFolderPath), "framework-refs.json"));
  return objectsIn(membersOf(file).refs).flatMap(({ name, url, tags }) =>
    isNonEmptyText(name) && isNonEmptyText(url)
      ? [{ name, url, ...(Array.isArray(tags) && { tags: textsIn(tags) }) }]
      : [],
  );
}

// The operator's rulings

interface OverridesRead {
  entries: OperatorOverride[];
  /** The file isn't valid, so it isn't known what the operator decided. */
  damaged: boolean;
}

/**
 * Tells "no rulings" from "unknown rulings". A missing or blank file is an empty list and not
 * damaged. A text that isn't an object with an `overrides` list is damaged. A single incomplete
 * entry is left out without marking the file as damaged.
 */
export async function readOverridesFile(boardFolderPath: string): Promise<OverridesRead> {
  const text = (await textOf(overridesPathOf(boardFolderPath)))?.trim() ?? "";
  if (text === "") return { entries: [], damaged: false };
  const file = parseJson(text);
  if (!isJsonObject(file) || !Array.isArray(file.overrides)) return { entries: [], damaged: true };
  return { entries: objectsIn(file.overrides).flatMap(overrideOf), damaged: false };
}

/**
 * Returns a list of one or none, so `flatMap` drops what can't be used. The id, the question and
 * the verdict are required. A missing hash is computed from the question, so that the ruling can
 * still be matched by it.
 */
function overrideOf(stored: JsonObject): OperatorOverride[] {
  const { id, disputeId, question, verdict, questionHash: hash, filedBy, at } = stored;
  if (!isNonEmptyText(id) || !isNonEmptyText(question) || !isNonEmptyText(verdict)) return [];
  return [
    {
      id,
      ...(isNonEmptyText(disputeId) && { disputeId }),
      questionHash: typeof hash === "string" ? hash : questionHash(question),
      question,
      verdict,
      filedBy: typeof filedBy === "string" ? filedBy : "operator",
      at: typeof at === "string" ? at : new Date().toISOString(),
    },
  ];
}

// Disputes and what became of them

interface DisputeFile {
  dispute: DisputeRecord;
  /**
   * The object as it is in the file. The comparison with the record needs it beside `dispute`, in
   * which secrets are removed and missing values are filled in.
   */
  stored: JsonObject;
}

async function loadDisputesAndResolutions(
  boardFolderPath: string,
): Promise<{ disputes: DisputeFile[]; resolutions: ResolutionRecord[] }> {
  const root = disputesRootOf(boardFolderPath);
  const names = (await namesInFolder(root)).filter((name) => name.endsWith(".json"));
  // The prefix of the name only preselects the files. `disputeOf` and `resolutionOf` check the
  // stored `kind` as well, so a wrongly named file isn't taken for the other sort.
  const filesNamed = async (prefix: string) => {
    const files = names.filter((name) => name.startsWith(prefix));
    const stored = await Promise.all(files.map((name) => jsonOf(path.join(root, name))));
    return stored.filter(isJsonObject);
  };
  const [disputes, resolutions] = await Promise.all([
    filesNamed("DISPUTE-"),
    filesNamed("RESOLUTION-"),
  ]);
  // Resolutions with the same time are ordered by their hash. Without this second key their order
  // would depend on the order in which the folder lists them.
  return {
    disputes: disputes
      .flatMap((stored) => disputeOf(stored).map((dispute) => ({ dispute, stored })))
      .sort((a, b) => newestFirst(a.dispute.filedAt, b.dispute.filedAt)),
    resolutions: resolutions
      .flatMap(resolutionOf)
      .sort((a, b) => newestFirst(a.resolvedAt, b.resolvedAt) || newestFirst(a.hash, b.hash)),
  };
}

/**
 * Needs the kind and three texts, and fills in the rest. This is more lenient than `resolutionOf`,
 * where a missing time or hash makes the whole entry unusable.
 */
function disputeOf(stored: JsonObject): DisputeRecord[] {
  const { kind, id, taskId, question, tags, filedBy, filedAt } = stored;
  const names = typeof id === "string" && typeof taskId === "string";
  if (kind !== "dispute" || !names || typeof question !== "string") return [];
  return [
    {
      id,
      taskId,
      // Earlier versions removed fewer secrets, and a ruling has to match the question.
      question: withoutSecrets(question),
      tags: textsIn(tags),
      candidates: withoutSecrets(objectsIn(stored.candidates).flatMap(candidateOf)),
      filedBy: typeof filedBy === "string" ? filedBy : "operator",
      filedAt: typeof filedAt === "string" ? filedAt : new Date().toISOString(),
    },
  ];
}

function candidateOf(stored: JsonObject): DisputeCandidate[] {
  const { agent, position, reasoning, referencedEvidence } = stored;
  // A candidate without a position offers nothing to choose, so it is left out, while the dispute
  // and its other candidates stay.
  if (!isNonEmptyText(position)) return [];
  return [
    {
      agent: typeof agent === "string" ? agent : "unknown",
      position,
      ...(typeof reasoning === "string" && { reasoning }),
      ...(Array.isArray(referencedEvidence) && {
        referencedEvidence: textsIn(referencedEvidence),
      }),
    },
  ];
}

/**
 * Accepts only complete entries, because later disputes are decided by them and later resolutions
 * refer to them.
 */
function resolutionOf(stored: JsonObject): ResolutionRecord[] {
  const { kind, id, disputeId, taskId, question, questionHash: hashOfQuestion } = stored;
  // The default applies only to an absent field. Absent and null both mean that there is no
  // earlier resolution. An empty text is refused further down.
  const { resolvedAt, prevResolutionHash = null, hash } = stored;
  const verdict = verdictOf(stored.verdict);
  // Looking the value up in the list, instead of trusting the stored text, gives it the type of a
  // known layer. An unknown name gives undefined, and the entry is refused.
  const cascadeStop = AUTHORITY_LAYERS.find((layer) => layer === stored.cascadeStop);
  if (kind !== "resolution" || !verdict || !cascadeStop) return [];
  if (!isNonEmptyText(id) || !isNonEmptyText(disputeId) || !isNonEmptyText(taskId)) return [];
  if (!isNonEmptyText(question) || !isNonEmptyText(hashOfQuestion)) return [];
  if (!isNonEmptyText(resolvedAt) || !isNonEmptyText(hash)) return [];
  if (prevResolutionHash !== null && !isNonEmptyText(prevResolutionHash)) return [];
  return [
    {
      id,
      disputeId,
      taskId,
      question,
      questionHash: hashOfQuestion,
      verdict,
      cascadeStop,
      trace: objectsIn(stored.trace).flatMap(stepOf),
      resolvedAt,
      prevResolutionHash,
      hash,
    },
  ];
}

/**
 * Builds a new object with just the fields that belong to its kind, so other stored fields don't
 * get through. With a missing field, such as a `candidate` without its position, the result is
 * undefined and `resolutionOf` drops the whole resolution.
 */
function verdictOf(value: JsonValue | undefined): ResolutionVerdict | undefined {
  if (!isJsonObject(value)) return undefined;
  const { kind, candidateAgent, candidatePosition, verdict, reason } = value;
  if (kind === "candidate" && isNonEmptyText(candidateAgent) && isNonEmptyText(candidatePosition)) {
    return { kind, candidateAgent, candidatePosition };
  }
  if (kind === "override" && isNonEmptyText(verdict)) return { kind, verdict };
  if (kind === "operator_required" && isNonEmptyText(reason)) return { kind, reason };
  return undefined;
}

/**
 * An incomplete step is left out on its own. Unlike a bad verdict, it doesn't cost the resolution.
 */
function stepOf(stored: JsonObject): ResolutionRecord["trace"] {
  const layer = AUTHORITY_LAYERS.find((known) => known === stored.layer);
  const { consulted, matched, excerpt, candidateScores } = stored;
  if (!layer || typeof consulted !== "string" || typeof matched !== "boolean") return [];
  // Filtered one by one. The result is added below only if the file has a list, so "no scores
  // stored" stays different from "an empty list".
  const scores = objectsIn(candidateScores).flatMap(({ agent, position, score }) =>
    typeof agent === "string" && typeof position === "string" && typeof score === "number"
      ? [{ agent, position, score }]
      : [],
  );
  return [
    {
      layer,
      consulted,
      matched,
      ...(typeof excerpt === "string" && { excerpt }),
      ...(Array.isArray(candidateScores) && { candidateScores: scores }),
    },
  ];
}

// Files

async function textOf(file: string): Promise<string | undefined> {
  // Undefined means that there were no bytes to read. An empty byte array is an object and
  // therefore truthy, so it is still decoded.
  const bytes = await readBytes(file);
  return bytes && foreignTextWithoutMark(bytes);
}

async function jsonOf(file: string): Promise<JsonValue | undefined> {
  const text = await textOf(file);
  return text === undefined ? undefined : parseJson(text);
}

/**
 * Compares as plain text, independent of the machine's language. For ISO times in the same format
 * that is also the order in time. Equal texts give 0, which lets a second key decide.
 */
function newestFirst(a: string, b: string): number {
  return a < b ? 1 : a > b ? -1 : 0;
}
