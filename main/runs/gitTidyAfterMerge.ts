import { realpath } from "node:fs/promises";
import { sameFolder } from "../platform/paths.js";
import { gitFoldersOf, workTreeAround } from "../repository/git/folders.js";
import { tidyUp } from "../repository/git/tidying.js";
import { liveWorkspaces } from "./runRecords.js";

/** After a merge, git may tidy up the repository, unless an agent works in one of its copies. */
export async function tidyAfterMerge(folder: string): Promise<void> {
  const top = workTreeAround(await realpath(folder)) ?? folder;
  await tidyUp(top, async () => {
    const { common } = await gitFoldersOf(top);
    const copies = await Promise.all(
      liveWorkspaces().map((copy) => gitFoldersOf(copy).catch(() => null)),
    );
    return !copies.some((git) => git && sameFolder(git.common, common));
  });
}
