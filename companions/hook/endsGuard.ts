import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { settingsFolderOf } from "../../main/agents/settingsFolders.js";
import { findGuardHooks } from "../../main/guard/guardHooks.js";
import { isPathInside, realPathOfExistingPart } from "../../main/platform/paths.js";
import { readRegularTextSync } from "../../main/platform/regularFiles.js";
import type { FileUse } from "./fileUses.js";
import { UNKNOWN } from "./shellScope.js";

/** Finds changes after which Claude Code would no longer run the guard. */

/** The folder of this program and of its launcher. */
const PROGRAMS = dirname(fileURLToPath(import.meta.url));
const CLAUDE_SETTINGS = /(?:^|[\\/])\.claude[\\/]+settings[^\\/]*\.json$/i;

interface Change extends FileUse {
  how: "write" | "remove";
}

/** `place` is the real path if it is known, and `command` the shell command that makes the change. */
export function endsGuard(
  change: Change,
  place: string | undefined,
  { home, command = "" }: { home: string; command?: string },
): boolean {
  if (change.isKept) return false;
  if (place === undefined) {
    const isAtHome = /~|home/i.test(command) || command.includes(home);
    return CLAUDE_SETTINGS.test(change.path) && speaksOfHooks(command, isAtHome);
  }
  const settings = realPathOfExistingPart(join(settingsFolderOf("claude", home), "settings.json"));
  if (isPathInside(place, PROGRAMS)) return true;
  if (change.how === "remove") {
    const isGone = isPathInside(settings, place) && guardsIn(textOf(settings) ?? "").length > 0;
    return isGone || isPathInside(PROGRAMS, place);
  }
  if (place !== settings && !CLAUDE_SETTINGS.test(place)) return false;
  const before = textOf(place) ?? "";
  const after = textAfter(change, before);
  if (after === undefined) return speaksOfHooks(command, place === settings);
  const kept = guardsIn(after);
  return (
    guardsIn(before).some((guard) => !kept.includes(guard)) ||
    (switchesHooksOff(after) && !switchesHooksOff(before))
  );
}

/**
 * Judges a command that doesn't show the new text of the settings. Those of a project can't remove
 * the guard, only switch all hooks off.
 */
function speaksOfHooks(command: string, isAtHome: boolean): boolean {
  return (isAtHome ? /hook|PreToolUse|corvane/i : /disableAllHooks/).test(command);
}

function textAfter({ becomes, from, folder = "/" }: Change, before: string): string | undefined {
  const text = from === undefined ? becomes?.(before) : textOf(resolve(folder, from));
  return text?.includes(UNKNOWN) ? undefined : text;
}

function textOf(file: string): string | undefined {
  try {
    return readRegularTextSync(file);
  } catch {
    return undefined;
  }
}

/** The entries that start the guard, with the tools that it watches. */
function guardsIn(text: string): string[] {
  const settings = parseJson(text);
  if (!isJsonObject(settings) || switchesHooksOff(text)) return [];
  return findGuardHooks(settings).map((guard) => JSON.stringify(guard));
}

function switchesHooksOff(text: string): boolean {
  const settings = parseJson(text);
  return isJsonObject(settings) && settings.disableAllHooks === true;
}
