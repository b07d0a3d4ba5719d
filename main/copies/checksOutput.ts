import { isTextList, type JsonValue, membersOf } from "../../common/lib/json.js";
import { foldersAround } from "./folderNames.js";

/**
 * What the checks of a copy left there beyond its commit. Their record notes it, and until the next
 * checks nobody takes it for the agent's.
 */
export interface ChecksOutput {
  /** Files, and folders that hold nothing else. */
  names: readonly string[];
  /** When the last of these files changed, in milliseconds. */
  until: number;
}

/** Null for records of an earlier version, and for checks that left nothing. */
export function checksOutputOf(value: JsonValue | undefined): ChecksOutput | null {
  const { names, until } = membersOf(value);
  return isTextList(names) && typeof until === "number" ? { names, until } : null;
}

/** Tells whether a file or folder belongs to the output. */
export function isIn(output: ChecksOutput | null | undefined): (name: string) => boolean {
  if (!output) return () => false;
  const noted = new Set(output.names.map(asFolder));
  return (name) => foldersAround(asFolder(name)).some((folder) => noted.has(folder));
}

const asFolder = (name: string) => (name.endsWith("/") ? name : `${name}/`);
