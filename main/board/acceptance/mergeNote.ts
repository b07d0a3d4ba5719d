import { isTextList, type JsonValue, membersOf } from "../../../common/lib/json.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import type { MergePreview } from "../../verify/mergePreview.js";

/** What a merge of the checked work would have changed, as the `merge` of a verify record. */
export interface MergeNote {
  /** The operator's branch, and its last commit then. */
  into: string;
  onto: string;
  /** Both names of a renamed file. Null: too many to note. */
  files: string[] | null;
}

/** Each read of the board reads all of its record. */
const NOTED_FILES = 500;

/** undefined: there was no branch to merge into. */
export function noteOfMerge({ into, onto, changes }: MergePreview): MergeNote | undefined {
  if (into === null || onto === null) return undefined;
  const files = namesIn(changes);
  return { into, onto, files: files.length > NOTED_FILES ? null : files };
}

/** undefined: the record is of an earlier version, which noted none. */
export function mergeNoteOf(value: JsonValue | undefined): MergeNote | undefined {
  const { into, onto, files } = membersOf(value);
  const isNoted = typeof into === "string" && typeof onto === "string";
  return isNoted ? { into, onto, files: isTextList(files) ? files : null } : undefined;
}

/**
 * What speaks against a merge that the checks have seen on another commit of the operator's; undefined
 * when it would change no other files than then.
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
  return `${into} has moved since the checks, and a merge would now also change ${what} — re-run the checks`;
}

function namesIn(changes: MergePreview["changes"]): string[] {
  return changes.flatMap(({ paths }) => paths);
}
