import { type FileHook, withFileHook } from "../../platform/testing/fileHook.js";
import { type BoardEffects, realEffects } from "../effects.js";

/** The real effects, with a hook before every file operation. */
export function hookedEffects(hook: FileHook, effects: BoardEffects = realEffects): BoardEffects {
  return withFileHook(hook, effects);
}
