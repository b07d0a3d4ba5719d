import { isJsonObject } from "../lib/json.js";

/**
 * Check inputs are the files and folders that decide which program a check really runs. They are
 * recorded when a task starts and compared when its work is verified. A companion program reads and
 * writes the same records.
 */

export const CHECK_INPUTS_VERSION = 1;

/** Stands on the record as `checkInputs` in the pin of a dispatch. */
export interface CheckInputRecord {
  version: typeof CHECK_INPUTS_VERSION;
  /** One entry for each key, in the order in which they were read. */
  inputs: CheckInputState[];
}

export interface CheckInputState {
  /** The key, such as `.npmrc`, `../node_modules/.bin` or `npm-userconfig:/home/ana/.npmrc`. */
  at: string;
  state: CheckInputStateName;
  /** The hash of a file's bytes, or of a folder's listing. */
  sha256?: string;
  /** Set for an executable file (never on Windows). */
  exec?: true;
  /** The number of entries in a folder. */
  entries?: number;
  /** The first link on the path to the input, if there is one. */
  via?: string;
  /** The target of that link. */
  target?: string;
}

export const CHECK_INPUT_STATES = [
  "absent",
  "file",
  "folder",
  "link",
  "other",
  "unreadable",
  "unread",
  "too_large",
] as const;

type CheckInputStateName = (typeof CHECK_INPUT_STATES)[number];

const CHECK_INPUT_STATUSES = ["compared", "unusable", "not_noted"] as const;

/** How the inputs at verification compare with those at the start. */
export interface CheckInputsStatus {
  status: (typeof CHECK_INPUT_STATUSES)[number];
  /** Why there was nothing to compare with. Set only for `not_noted`. */
  detail?: string;
  caveats: string[];
}

/** The part of a `verify` record about its inputs, or undefined if it isn't well formed. */
export function verifyCheckInputsOf(
  value: unknown,
): Pick<CheckInputsStatus, "status" | "caveats"> | undefined {
  if (!isJsonObject(value) || !Array.isArray(value.caveats)) return undefined;
  const status = CHECK_INPUT_STATUSES.find((known) => known === value.status);
  const caveats = value.caveats.filter((caveat) => typeof caveat === "string");
  return status && caveats.length === value.caveats.length ? { status, caveats } : undefined;
}
