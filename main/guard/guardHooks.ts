import { isJsonObject, type JsonObject, textOfJson } from "../../common/lib/json.js";
import { isGuardCommand } from "./guardHookCommand.js";

/** An entry in the settings that starts this application's guard. */
export interface GuardHookFound {
  command: string;
  /** The matcher of the group that contains the entry. */
  matcher: unknown;
  entry: JsonObject;
}

export function findGuardHooks(settings: JsonObject): GuardHookFound[] {
  const groups = isJsonObject(settings.hooks) ? settings.hooks.PreToolUse : undefined;
  return (Array.isArray(groups) ? groups : [])
    .filter(isJsonObject)
    .flatMap(({ matcher, hooks }) =>
      (Array.isArray(hooks) ? hooks : [])
        .filter(isJsonObject)
        .map((entry) => ({ command: textOfJson(entry.command ?? ""), matcher, entry })),
    )
    .filter(({ command }) => isGuardCommand(command));
}
