import { isJsonObject } from "../lib/json.js";

/**
 * Check inputs: the files and folders that decide which program a check really runs. They are noted
 * when a task starts and compared when its work is verified. The companion program reads and writes
 * the same records.
 */

export const CHECK_INPUTS_VERSION = 1;

/** On the chain, as the `checkInputs` of a dispatch record's pin. */
export interface CheckInputRecord {
  version: typeof CHECK_INPUTS_VERSION;
  /** One for each key, in the order in which they were read. */
  inputs: CheckInputState[];
}

export interface CheckInputState {
  /** The key: `.npmrc`, `../node_modules/.bin`, `npm-userconfig:/home/ana/.npmrc`. */
  at: string;
  state: CheckInputStateName;
  /** Of a file's bytes, or a folder's digest. */
  sha256?: string;
  /** A file that may be run (never on Windows). */
  exec?: true;
  /** How many a folder holds. */
  entries?: number;
  /** Where on the way to the input a link was met. */
  via?: string;
  /** What that link says. */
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

/** What a verification says about the comparison with the start. */
export interface CheckInputsStatus {
  status: (typeof CHECK_INPUT_STATUSES)[number];
  /** Why there was nothing to compare with; only for `not_noted`. */
  detail?: string;
  caveats: string[];
}

/** What a `verify` record says about its inputs; undefined unless it has the form written here. */
export function verifyCheckInputsOf(
  value: unknown,
): Pick<CheckInputsStatus, "status" | "caveats"> | undefined {
  if (!isJsonObject(value) || !Array.isArray(value.caveats)) return undefined;
  const status = CHECK_INPUT_STATUSES.find((known) => known === value.status);
  const caveats = value.caveats.filter((caveat) => typeof caveat === "string");
  return status && caveats.length === value.caveats.length ? { status, caveats } : undefined;
}
