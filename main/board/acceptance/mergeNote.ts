import { isTextList, type JsonValue, membersOf } from "../../../common/lib/json.js";
import { unpulledText } from "../../../common/verify/laneDiff.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import type { MergePlan } from "../../merging/mergePlan.js";
import type { MergePreview } from "../../merging/mergePreview.js";

/** What merging the work would have changed. Stored as `merge` with its checks and accept. */
export interface MergeNote {
  /** The operator's branch, and its last commit at the time. */
  into: string;
  onto: string;
  /** Includes both names of a renamed file. Null when they aren't stored, as there were too many. */
  files: string[] | null;
}

/** The limit keeps records small, because every read of a board reads its whole record. */
const NOTED_FILES = 500;

/** Undefined when there was no branch to merge into. */
export function noteOfMerge({ into, onto, changes }: MergePreview): MergeNote | undefined {
  if (into === null || onto === null) return undefined;
  const files = namesIn(changes);
  return { into, onto, files: files.length > NOTED_FILES ? null : files };
}

/** The same for an accept, which only has to say whether there was anything to merge. */
export function withoutNames(note: MergeNote | undefined): MergeNote | undefined {
  return note && { ...note, files: note.files?.length === 0 ? [] : null };
}

/** Undefined for records of an earlier version, which stored no such note. */
export function mergeNoteOf(value: JsonValue | undefined): MergeNote | undefined {
  const { into, onto, files } = membersOf(value);
  const isNoted = typeof into === "string" && typeof onto === "string";
  return isNoted ? { into, onto, files: isTextList(files) ? files : null } : undefined;
}

/**
 * The operator's branch has moved since the checks. Returns the reason why their result no longer
 * applies, or undefined if the merge would still change no other files.
 */
export function reasonAgainstOtherMerge(
  noted: MergeNote | undefined,
  { into, onto, changes }: MergePreview,
): string | undefined {
  if (!noted || noted.onto === onto) return undefined;
  const known = new Set(noted.files);
  const unknown = noted.files && namesIn(changes).filter((name) => !known.has(name));
  if (unknown?.length === 0) return undefined;
  const what = unknown ? namesInWords(unknown) : "more files than were noted";
  return noted.into === into
    ? `${into} has moved since the checks, and a merge would now also change ${what} — re-run the checks`
    : `the checks were about a merge into ${noted.into}, and one into ${into} would also change ${what} — re-run the checks`;
}

/**
 * A lane can settle a conflict with commits that the operator hasn't pulled yet by dropping them.
 * After the merge, git would take them for merged, and his next push would remove them for everybody.
 */
export function reasonToPull({ unpulled }: MergePlan): string | undefined {
  return unpulled ? unpulledText(unpulled) : undefined;
}

function namesIn(changes: MergePreview["changes"]): string[] {
  return changes.flatMap(({ paths }) => paths);
}
