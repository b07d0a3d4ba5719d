import { guardedTools } from "../../common/guard/guardedTools.js";
import type { GuardSetup } from "../../common/guard/guardStatus.js";
import { brokenJsonLine } from "../../common/lib/brokenJsonLine.js";
import { membersOf, objectsIn, parseJson, textOrEmpty } from "../../common/lib/json.js";
import {
  greetingCommand,
  guardProgramName,
  isGuardCommand,
  railGuardCommand,
} from "../../main/guard/guardHookCommand.js";
import { GUARD_HOOK_TIMEOUT_SECONDS } from "../../main/guard/guardSetup.js";
import { jsonTextOf, type Place, valueAt, withItem, withoutItem } from "./jsonText.js";
import { changeSettingsFile, UnreadableTextError } from "./settingsFile.js";

/**
 * Manages the hooks in Claude Code's settings: the guard, which runs before tool calls, and the
 * greeting.
 */

/** What to do with the guards in the settings. */
interface GuardChange {
  removes(command: string): boolean;
  /** Whether to add this application's guard for this board. */
  adds: boolean;
}

/** Replaces all guards by this application's. */
export const REPLACE_ALL: GuardChange = { removes: () => true, adds: true };

/** What Connect may change without asking. Undefined when another guard is in use. */
export function guardChangeFor(setup: GuardSetup): GuardChange | undefined {
  switch (setup.state) {
    case "not-installed":
    case "program-missing":
    case "other-record":
    case "older-form":
    case "unrecognised":
      return REPLACE_ALL;
    case "stale-entry":
      return { removes: (command) => setup.dead.includes(guardProgramName(command)), adds: false };
    case "configured":
      return { removes: () => false, adds: false };
    default:
      return undefined;
  }
}

/** False when nothing was written. */
export async function writeGuard(
  settingsPath: string,
  { removes, adds }: GuardChange,
  { hook, board }: { hook: string; board: string },
): Promise<boolean> {
  const guard = railGuardCommand(hook, board);
  const greeting = greetingCommand(hook, board);
  if (guard === null || greeting === null) return false;
  const greetsHere = (command: string) =>
    command.endsWith(greeting.slice(greeting.indexOf(GREETS)));
  return changeSettingsFile(settingsPath, (written, isLate) => {
    const before = jsonTextOf(written, isLate);
    // Claude Code ignores a file with comments, so a guard in it would never run.
    if (parseJson(before) === undefined)
      throw new UnreadableTextError(`not valid JSON in line ${brokenJsonLine(before)}`);
    let text = withoutHooks(before, "PreToolUse", (old) => isGuardCommand(old) && removes(old));
    if (adds) text = withHook(text, "PreToolUse", guard, { matcher: guardedTools.join("|") });
    text = withoutHooks(text, "SessionStart", (old) => isGreeting(old) && !greetsHere(old));
    const isGreeted = hooksOf(text, "SessionStart").some(({ command }) => greetsHere(command));
    return isGreeted ? text : withHook(text, "SessionStart", greeting);
  });
}

const GREETS = " sessionstart --board ";

function isGreeting(command: string): boolean {
  return command.includes("corvane-hook") && command.includes(GREETS);
}

type HookEvent = "PreToolUse" | "SessionStart";

/**
 * Every hook for an event with its place in the file. A hook that is alone in its group has the
 * group's place.
 */
function hooksOf(text: string, event: HookEvent): { command: string; place: Place }[] {
  return objectsIn(valueAt(text, ["hooks", event])).flatMap((group, groupIndex) => {
    const hooks = Array.isArray(group.hooks) ? group.hooks : [];
    return hooks.map((hook, index) => {
      const ofGroup = ["hooks", event, groupIndex];
      return {
        command: textOrEmpty(membersOf(hook).command),
        place: hooks.length === 1 ? ofGroup : [...ofGroup, "hooks", index],
      };
    });
  });
}

function withoutHooks(
  text: string,
  event: HookEvent,
  isGone: (command: string) => boolean,
): string {
  // Removes one hook at a time, because each removal changes the places of those after it.
  const gone = hooksOf(text, event).find(({ command }) => isGone(command));
  return gone ? withoutHooks(withoutItem(text, gone.place), event, isGone) : text;
}

function withHook(text: string, event: HookEvent, command: string, group = {}): string {
  const hook = { type: "command", command, timeout: GUARD_HOOK_TIMEOUT_SECONDS };
  return withItem(text, ["hooks", event], { ...group, hooks: [hook] });
}
