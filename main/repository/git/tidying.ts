import { gitFoldersOf } from "./folders.js";
import { takeIntoPacks } from "./packs.js";
import { askGit } from "./runner.js";

/** By the git folders that are being tidied. */
const tidying = new Map<string, { stop: AbortController; ended: Promise<unknown> }>();

/**
 * Lets git join the packs of a repository and delete single objects that these hold, if there are many.
 * No agent may be at work there: git would delete what its links lead to.
 */
export async function tidyUp(folder: string): Promise<void> {
  const { common } = await gitFoldersOf(folder);
  // Removes links that were left.
  await takeIntoPacks(folder);
  if (tidying.has(common)) return;
  const stop = new AbortController();
  const settings = { "gc.autoDetach": "false" };
  const ended = askGit(folder, ["gc", "--auto", "--quiet"], { settings, signal: stop.signal });
  tidying.set(common, { stop, ended });
  await ended;
  tidying.delete(common);
}

/** Called before an agent starts that may write among the objects. The next merge tidies up again. */
export async function stopTidying(common: string): Promise<void> {
  const running = tidying.get(common);
  running?.stop.abort();
  await running?.ended;
}
