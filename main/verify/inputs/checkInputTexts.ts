/*
 * Turns differences between the noted and the present state of check inputs into sentences for the
 * user. One function writes the core clause for a single change, chosen by its code; the text for
 * a check that did not run joins up to three such clauses with a cause and the next steps, while
 * the shorter notes cover one input each. Nothing here reads the disk or keeps state: the wording
 * follows from the keys, the states, the folder of the copy and the platform, which decides how
 * paths are written.
 */
import type { CheckInputState } from "../../../common/verify/checkInputs.js";
import {
  inputPath,
  isAboveBinFolder,
  isNpmConfigKey,
  NPM_USER_CONFIG,
  unique,
} from "./checkInputKeys.js";
import { CHECK_INPUT_MAX_BYTES, CHECK_INPUT_MAX_ENTRIES } from "./checkInputs.js";
import { type CheckInputChange, isEdit } from "./checkInputsCompare.js";

/**
 * The texts about changed check inputs. The companion program uses the same ones, word for word.
 */

type Platform = NodeJS.Platform;

export const PACKAGES_CAVEAT =
  "packages were installed or changed during the task, so the programs in node_modules were not compared with the start";

export function installedProgramNote(
  { at }: CheckInputChange,
  runCopy: string,
  platform: Platform = process.platform,
): string {
  return `packages were installed during the task, so ${inputLabel(runCopy, at, platform)} was not compared with the start`;
}

export function notNotedCaveat(detail: string): string {
  return `the programs the checks run were not compared with the start: ${detail}`;
}

export function namedInputNote(
  change: CheckInputChange,
  runCopy: string,
  platform: Platform = process.platform,
): string {
  // Git is not asked here, so the caller must pass only changes to tracked files.
  const difference = describeCheckInputChange(change, runCopy, platform);
  return `${difference}; git tracks it, so the edit is in the changed files`;
}

export function unnotedNote(
  change: CheckInputChange,
  runCopy: string,
  platform: Platform = process.platform,
): string {
  const label = inputLabel(runCopy, change.at, platform);
  return `${label} was not noted when the task started, so it was not compared`;
}

const NAMED_CHANGES = 3;
const CHANGED_TAIL =
  " Files like these are usually left out of git, so the changed files may not show them. If the change is yours, or one the work needed, start the task again so Ostrand notes it as it is now; if not, undo it and run the checks again.";
/**
 * The endings begin with a space because they are appended directly after a full stop, one behind
 * the other.
 */
const NEXT_UNREADABLE = " Check that Ostrand can read it, then run the checks again.";
const NEXT_TOO_LARGE =
  " Ostrand does not read a folder or file that large, so a check that reads it can’t run here.";
const NEXT_START_AGAIN = " Start the task again so Ostrand notes it, then run the checks again.";

/** Why a check with these differences didn't run. */
export function checkInputsProblem(
  checkName: string,
  changes: readonly CheckInputChange[],
  runCopy: string,
  platform: Platform = process.platform,
): string {
  // Expects at least one change, since an empty list would leave nothing after the colon. Five
  // changes give three clauses and `; and 2 more`; three or fewer give no count.
  const named = changes
    .slice(0, NAMED_CHANGES)
    .map((change) => describeCheckInputChange(change, runCopy, platform))
    .join("; ");
  const left = changes.length - NAMED_CHANGES;
  const differences = left > 0 ? `${named}; and ${left} more` : named;
  const start = `could not run check "${checkName}": `;
  const cause = "something that picks the program this check runs changed after the task started";
  // One change that `isEdit` accepts is enough for the firm wording, even if other inputs merely
  // could not be compared.
  if (changes.some(isEdit)) {
    return `${start}${cause}, so the check did not run: ${differences}.${CHANGED_TAIL}`;
  }
  // Changes past the third count here too, although they are not named. Equal sentences are
  // merged, so two unreadable files give the advice once.
  const nextSteps = unique(changes.map(nextStep)).join("");
  return `${start}Ostrand could not tell whether ${cause}, so the check did not run: ${differences}.${nextSteps}`;
}

/** Why a check didn't run when its recorded inputs can't be read. */
export function unusablePinProblem(checkName: string): string {
  return `could not run check "${checkName}": Ostrand could not read what it noted, when the task started, about what picks the program this check runs, so it can’t tell whether that changed, and the check did not run. Start the task again so Ostrand notes it, then run the checks again.`;
}

function nextStep({ at, code }: CheckInputChange): string {
  if (code === "unreadable") return NEXT_UNREADABLE;
  // Such a folder couldn't be recorded in time at the next start either.
  if (code === "too_large" || (code === "unread" && isAboveBinFolder(at))) return NEXT_TOO_LARGE;
  // Reached by `not_noted`, and by an `unread` input that is not a bin folder above the copy; a
  // new start records both again.
  return NEXT_START_AGAIN;
}

/**
 * Inputs outside the copy get their absolute path: with the copy at `/w/copy`, `../.npmrc` reads
 * `/w/.npmrc`. Inputs inside keep the short key, with backslashes on Windows.
 */
function inputLabel(runCopy: string, key: string, platform: Platform = process.platform): string {
  const path = inputPath(runCopy, key, platform);
  if (isNpmConfigKey(key)) {
    return `npm’s ${key.startsWith(NPM_USER_CONFIG) ? "user" : "global"} settings file ${path}`;
  }
  if (key.startsWith("../")) return path;
  return `${platform === "win32" ? key.replaceAll("/", "\\") : key} in the run’s copy`;
}

/**
 * Returns a clause without a full stop, because callers put `; ` between clauses or add more text
 * behind them.
 */
export function describeCheckInputChange(
  { at, code, was, now }: CheckInputChange,
  runCopy: string,
  platform: Platform = process.platform,
): string {
  const label = inputLabel(runCopy, at, platform);
  // Used only for a `node_modules/.bin` above the copy, where noting it again would meet the same
  // limit.
  const tooMany = "so npm checks can’t run while it holds this many entries";
  switch (code) {
    case "not_noted":
      return `${label} was not noted when the task started`;
    case "unreadable":
      return `Ostrand could not read ${label}${whenText("unreadable", was, now)}`;
    case "unread":
      return isAboveBinFolder(at)
        ? `${label} can’t be noted in time, ${tooMany}`
        : `Ostrand did not finish noting ${label}${whenText("unread", was, now)}`;
    case "too_large": {
      // With the present constants this reads `10,000 entries or 64 MB of files`. Taking the
      // numbers from the reader keeps the text true when a limit changes.
      const limits = `${grouped(CHECK_INPUT_MAX_ENTRIES)} entries or ${CHECK_INPUT_MAX_BYTES / 1024 / 1024} MB of files`;
      const text = `${label} holds more than Ostrand reads (${limits})`;
      return isAboveBinFolder(at) ? `${text}, ${tooMany}` : text;
    }
    case "appeared":
      if (now.state === "link") {
        // The link can be a folder on the way: if `.cargo` is a link, the change is at
        // `.cargo/config` but the sentence has to name `.cargo`.
        const link = linkLabel(now, runCopy, platform);
        return `${link} was not there when the task started and is now a link to ${now.target ?? ""}`;
      }
      return now.state === "folder"
        ? `${label} was not there when the task started and now holds ${entriesText(now)}`
        : `${label} was not there when the task started and is now`;
    case "gone":
      return was?.state === "folder"
        ? `${label} held ${entriesText(was)} when the task started and is gone now`
        : `${label} was there when the task started and is gone now`;
    default:
      return changedText(label, was, now, linkLabel(now, runCopy, platform));
  }
}

function changedText(
  label: string,
  was: CheckInputState | undefined,
  now: CheckInputState,
  link: string,
): string {
  if (was?.state === "folder" && now.state === "folder") {
    // Both numbers can be equal, because the folder digest also covers names, link targets and
    // file contents, not just the count.
    return `${label} changed: ${entriesText(was)} when the task started, ${grouped(now.entries ?? 0)} now`;
  }
  if (was?.state === "file" && now.state === "file") {
    // A file's state holds only its digest and whether it may be run, so equal digests leave the
    // run permission as the difference.
    return was.sha256 === now.sha256
      ? `${label} changed whether it can be run`
      : `${label} changed`;
  }
  const before = was ? shapeText(was) : "";
  // The present link goes by its own name, while the earlier state is described under the input's
  // name, as the two can be different places.
  if (now.state === "link") {
    return `${link} is a link to ${now.target ?? ""} now; when the task started ${label} was ${before}`;
  }
  return `${label} was ${before} when the task started and is ${shapeText(now)} now`;
}

/** The link may be the input itself or a folder on the way to it. */
function linkLabel({ at, via }: CheckInputState, runCopy: string, platform: Platform): string {
  // For npm's settings files, `via` is either the key itself or an absolute folder path, which is
  // shown as it is. For other inputs it is written like a key and can be labelled like one.
  if (via === undefined || via === at) return inputLabel(runCopy, at, platform);
  return isNpmConfigKey(at) ? via : inputLabel(runCopy, via, platform);
}

function shapeText(state: CheckInputState): string {
  if (state.state === "file") return "a file";
  if (state.state === "folder") return `a folder of ${entriesText(state)}`;
  if (state.state === "link") return `a link to ${state.target ?? ""}`;
  // Every state not handled above ends here, `absent` included, so callers must deal with a
  // missing input first.
  return "something other than a file or a folder";
}

function whenText(
  state: CheckInputState["state"],
  was: CheckInputState | undefined,
  now: CheckInputState,
): string {
  // If the earlier state was fine or unknown, the trouble is present now. If both states have it,
  // the text leaves open which one mattered; if only the earlier one has it, it names the start.
  if (was?.state !== state) return " now";
  return now.state === state ? ", when the task started or now" : " when the task started";
}

function entriesText({ entries = 0 }: CheckInputState): string {
  return `${grouped(entries)} ${entries === 1 ? "entry" : "entries"}`;
}

/**
 * The fixed locale gives `10,000` on every machine, whatever its language settings.
 */
function grouped(count: number): string {
  return count.toLocaleString("en-US");
}
