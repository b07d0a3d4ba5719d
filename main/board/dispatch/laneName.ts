import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { laneBranch } from "../../../common/repository/copyPlaces.js";
import { isSafeComponent, placeOfCopy } from "../../copies/agentBridge.js";
import { noteOfCheckout, readCheckout } from "../../copies/checkoutSettings.js";
import { readContentBeyond } from "../../copies/copyContent.js";
import { boardOfCopy } from "../../copies/worktreeLifecycle.js";
import { sameFolder } from "../../platform/paths.js";
import { canonicalLockPath } from "../../record/appendLock.js";
import { eventPathOf } from "../../record/headRecords.js";
import { laneNameAt, laneNameOf, repositoryOfCopy } from "../../repository/copyPlaces.js";
import { orNull } from "../../repository/git/answers.js";
import { workTreeAround } from "../../repository/git/folders.js";
import { commitAt, headCommit } from "../../repository/git/headCommit.js";
import { objectIds } from "../../repository/git/objectIds.js";
import { tryGit } from "../../repository/git/runner.js";
import { isBranchOfOther, otherHolderOf } from "../lanes/copyHolder.js";
import { copiesOf } from "../lanes/dispatchRecord.js";
import { laneControlUnverifiableRefusal } from "../lanes/refusals.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import type { AskedDispatch } from "./dispatchRequest.js";

interface LaneName {
  name: string;
  /** The record knows no work of the lane under this name. */
  isNew: boolean;
}

/**
 * The name for a lane's copy and branch in a repository: the one that the lane already has there,
 * or else the first free one. What another board, or an earlier one, left under a name stays as it
 * is. `taken` are names that turned out not to be free.
 */
export async function laneNameFor(
  repository: string,
  { boardFolderPath, taskId }: Pick<AskedDispatch, "boardFolderPath" | "taskId">,
  agentId: string,
  taken: ReadonlySet<string> = new Set(),
): Promise<LaneName> {
  const top = workTreeAround(await realpath(repository).catch(() => repository));
  // Whoever makes the copy says what is wrong.
  if (top === null || !isSafeComponent(agentId) || !isSafeComponent(taskId)) {
    return { name: taskId, isNew: true };
  }
  const walk = await walkWithSecondLook(eventPathOf(boardFolderPath));
  // Without its record, the lane would seem to have no copy yet.
  if (!walk.anchorValid) throw laneControlUnverifiableRefusal("dispatch");
  for (const copy of new Set(copiesOf(walk, taskId, agentId))) {
    const name = laneNameOf(copy, agentId, taskId);
    if (name === null || taken.has(name) || !(await canBelongTo(top, copy))) continue;
    const other = await otherHolderOf(copy, boardFolderPath);
    if (other !== null && !other.isSuccessor) continue;
    const lane = { repository: top, branch: laneBranch(agentId, name), copy };
    if (!(await isBranchOfOther(lane, boardFolderPath))) return { name, isNew: false };
  }
  for (let position = 1; ; position += 1) {
    const name = laneNameAt(taskId, position);
    if (taken.has(name)) continue;
    const place = await placeOfCopy(top, agentId, name);
    if (existsSync(place)) {
      const isOwn = (await boardOfCopy(place)) === canonicalLockPath(boardFolderPath);
      if (isOwn && (await isUnused(place, top, laneBranch(agentId, name)))) {
        return { name, isNew: true };
      }
    } else if (!(await hasBranch(top, laneBranch(agentId, name)))) {
      return { name, isNew: true };
    }
  }
}

/**
 * Also at a remote: a colleague's board counts its tasks from 1 too, and a server keeps one branch of
 * each name.
 */
async function hasBranch(top: string, branch: string): Promise<boolean> {
  if ((await commitAt(top, `refs/heads/${branch}`)).ok) return true;
  return Boolean(await tryGit(top, ["for-each-ref", `refs/remotes/**/${branch}`]));
}

/**
 * A start that was refused at the last moment leaves its copy behind. Anything else there is the
 * work of a board that lay in the same folder before.
 */
async function isUnused(copy: string, top: string, branch: string): Promise<boolean> {
  const begun = orNull(await headCommit(top));
  const commits = orNull(await objectIds(copy, ["HEAD^{commit}", `refs/heads/${branch}^{commit}`]));
  if (begun === null || !commits?.every((commit) => commit === begun)) return false;
  // No dispatch has noted the copy's filters, and they may be an agent's.
  const settings = await readCheckout(copy).catch(() => null);
  if (settings === null) return false;
  const checkout = { ...noteOfCheckout(settings), filters: {} };
  const changes = readContentBeyond({
    ...{ folder: copy, commit: begun },
    origin: { commit: begun, checkout },
  });
  return (await changes.catch(() => null))?.length === 0;
}

/** Nothing tells which repository a copy belonged to if both were renamed or deleted since. */
async function canBelongTo(top: string, copy: string): Promise<boolean> {
  const repository = await repositoryOfCopy(copy);
  return repository === null || sameFolder(repository, top);
}
