import { isNonEmptyText } from "../../common/lib/json.js";
import { orNull } from "../repository/git/answers.js";
import { containsCommit } from "../repository/git/containsCommit.js";
import { namesIn } from "../repository/git/lists.js";
import { mergeBase } from "../repository/git/mergeBase.js";
import { tryGit } from "../repository/git/runner.js";

/** How far back the branch's own log is searched. */
const LOOKED_AT = 50;

/**
 * The commit at which the operator's branch was before something else moved it to the lane's work.
 * Null if nothing did. An agent can do that from its copy, but the operator's index still lists the
 * files as they were. It can also delete the branch's log, so callers name an `earlier` commit of the
 * branch where they know one.
 */
export async function commitBeforeMove(
  repository: string,
  branch: string,
  laneHead: string,
  earlier?: string | null,
): Promise<string | null> {
  const names = async (...ask: string[]) =>
    namesIn((await tryGit(repository, [...ask, "--name-only", "-z"])) ?? "");
  const staged = ["diff-index", "--cached"];
  if ((await names(...staged, "HEAD")).length === 0) return null;
  const shared = orNull(await mergeBase(repository, "HEAD", laneHead));
  if (shared === null) return null;
  const log = ["log", "--walk-reflogs", "--format=%H", `--max-count=${LOOKED_AT}`];
  const logged = (await tryGit(repository, [...log, `refs/heads/${branch}`])) ?? "";
  const known = [...logged.trim().split("\n"), earlier].filter(isNonEmptyText);
  for (const commit of new Set(known)) {
    const moved = await names("diff-tree", "-r", commit, "HEAD");
    const edited = new Set(await names(...staged, commit));
    if (moved.length === 0 || moved.some((name) => edited.has(name))) continue;
    const holdsLane = await containsCommit(repository, commit, shared).catch(() => true);
    if (!holdsLane) return commit;
  }
  return null;
}
