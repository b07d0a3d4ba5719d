import { gitFoldersOf } from "./folders.js";
import { deleteReplaced, takeIntoPacks } from "./packs.js";
import { askGit } from "./runner.js";

/** By the git folders that are being tidied. */
const tidying = new Map<string, { stop: AbortController; ended: Promise<unknown> }>();

/**
 * Lets git join the packs of a repository and delete single objects that these hold, if there are many.
 * No agent may be at work there: git would delete what its links lead to. So `isFree` is asked when an
 * agent that starts can already stop this.
 */
export async function tidyUp(folder: string, isFree: () => Promise<boolean>): Promise<void> {
  const { common } = await gitFoldersOf(folder);
  if (tidying.has(common)) return;
  const stop = new AbortController();
  const { signal } = stop;
  const tidy = async () => {
    if (!(await isFree())) return;
    // Removes links that were left, and what git would read while it makes new packs.
    await takeIntoPacks(folder);
    await deleteReplaced(folder);
    if (signal.aborted) return;
    const settings = { "gc.autoDetach": "false" };
    await askGit(folder, ["gc", "--auto", "--quiet"], { settings, signal });
  };
  // Begins only after it was noted.
  const ended = Promise.resolve()
    .then(tidy)
    .finally(() => tidying.delete(common));
  tidying.set(common, { stop, ended });
  await ended;
}

/** Called before an agent starts that may write among the objects. The next merge tidies up again. */
export async function stopTidying(common: string): Promise<void> {
  const running = tidying.get(common);
  running?.stop.abort();
  await running?.ended.catch(() => {});
}
