import { isJsonObject } from "../../../common/lib/json.js";
import {
  CHECK_INPUT_STATES,
  CHECK_INPUTS_VERSION,
  type CheckInputRecord,
  type CheckInputState,
} from "../../../common/verify/checkInputs.js";
import { comparableName } from "../../platform/paths.js";
import { attributesIn } from "../../repository/git/lists.js";
import { isInRunCopyKey, isNpmConfigKey, PACKAGES_KEY } from "./checkInputKeys.js";

/**
 * Compares the check inputs at the start of a task with the current ones, and decides what each
 * difference means for the check. The companion program decides in the same way.
 */

export interface CheckInputChange {
  at: string;
  code: "not_noted" | "unreadable" | "unread" | "too_large" | "appeared" | "gone" | "changed";
  /** Absent for `not_noted`. */
  was?: CheckInputState;
  now: CheckInputState;
}

interface CheckInputVerdict {
  /** Differences because of which the check isn't run. */
  refuse: CheckInputChange[];
  /** Changes of files that git tracks. They appear among the changed files anyway. */
  named: CheckInputChange[];
  /** The copy's installed programs differ, as they do after any install. */
  packages: boolean;
  /** Settings files of npm that weren't recorded at the start. */
  unnoted: CheckInputChange[];
}

/** Validates the recorded inputs of a pin. Null when it has none. */
export function readPinnedCheckInputs(raw: unknown): CheckInputRecord | "unusable" | null {
  if (raw === undefined || raw === null) return null;
  if (!isJsonObject(raw) || raw.version !== CHECK_INPUTS_VERSION) return "unusable";
  const inputs: unknown = raw.inputs;
  if (!Array.isArray(inputs) || !inputs.every(isCheckInputState)) return "unusable";
  return { version: CHECK_INPUTS_VERSION, inputs };
}

function isCheckInputState(value: unknown): value is CheckInputState {
  if (!isJsonObject(value)) return false;
  const { at, state, sha256, via, target, entries, exec } = value;
  const isState = CHECK_INPUT_STATES.some((known) => known === state);
  const isText = (field: unknown) => field === undefined || typeof field === "string";
  return (
    typeof at === "string" &&
    isState &&
    [sha256, via, target].every(isText) &&
    (entries === undefined || Number.isInteger(entries)) &&
    (exec === undefined || exec === true)
  );
}

export function compareCheckInputs(
  pinned: CheckInputRecord,
  current: readonly CheckInputState[],
): CheckInputChange[] {
  const noted = new Map(pinned.inputs.map((state) => [state.at, state]));
  return current.flatMap((now) => compareCheckInput(noted.get(now.at), now) ?? []);
}

/** Null when nothing differs. */
function compareCheckInput(
  was: CheckInputState | undefined,
  now: CheckInputState,
): CheckInputChange | null {
  const { at } = now;
  if (!was) return { at, code: "not_noted", now };
  // Inputs that couldn't be read never count as equal, not even when both sides are unreadable.
  for (const code of ["unreadable", "unread", "too_large"] as const) {
    if (was.state === code || now.state === code) return { at, code, was, now };
  }
  if (isSameState(was, now)) return null;
  const code = was.state === "absent" ? "appeared" : now.state === "absent" ? "gone" : "changed";
  return { at, code, was, now };
}

function isSameState(one: CheckInputState, other: CheckInputState): boolean {
  const fields = ["state", "sha256", "entries", "via", "target", "exec"] as const;
  return fields.every((field) => one[field] === other[field]);
}

export function isEdit({ code }: CheckInputChange): boolean {
  return code === "appeared" || code === "gone" || code === "changed";
}

function isPackagesKey(key: string): boolean {
  return key === PACKAGES_KEY || key.startsWith(`${PACKAGES_KEY}/`);
}

/** `tracked` holds the paths for which git reports every change. */
export function classifyCheckInputChanges(
  changes: readonly CheckInputChange[],
  tracked: readonly string[],
  platform: NodeJS.Platform = process.platform,
): CheckInputVerdict {
  const shown = new Set(tracked.map((name) => comparableName(name, platform)));
  const verdict: CheckInputVerdict = { refuse: [], named: [], packages: false, unnoted: [] };
  for (const change of changes) {
    const { at, code } = change;
    if (isPackagesKey(at)) verdict.packages = true;
    else if (code === "not_noted" && isNpmConfigKey(at)) verdict.unnoted.push(change);
    else if (isEdit(change) && isInRunCopyKey(at) && shown.has(comparableName(at, platform))) {
      verdict.named.push(change);
    } else verdict.refuse.push(change);
  }
  return verdict;
}

// What git tracks

/** The keys for which it matters whether git tracks them. */
export function keysToAskGitAbout(changes: readonly CheckInputChange[]): string[] {
  const keys = changes
    .filter((change) => isEdit(change) && isInRunCopyKey(change.at) && !isPackagesKey(change.at))
    .map(({ at }) => at);
  return [...new Set(keys)];
}

/** The files without special flags in the output of `git ls-files -v -z`. */
export function trackedCleanPaths(output: string): string[] {
  return output
    .split("\0")
    .filter((entry) => entry.length > 2 && entry.startsWith("H "))
    .map((entry) => entry.slice(2));
}

/**
 * The paths that have a filter, from the output of `git check-attr -z filter`. A filter can give
 * git the committed content although the file differs.
 */
export function filteredPaths(output: string): string[] {
  const filters = attributesIn(output).filter(([, attribute]) => attribute === "filter");
  return [...new Set(filters.map(([path]) => path))];
}
