import type { RequestHandlers } from "./requestHandlers.js";
import type { Shell } from "./shell.js";

/** The handler modules of all subjects; a new one adds its line. */
export function allHandlers(_shell: Shell): RequestHandlers[] {
  return [];
}
