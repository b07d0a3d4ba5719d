import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId, OVERRIDE_REASON_MAX } from "../../../common/board/lanes.js";
import type { PromotionResult } from "../../../common/board/promotion.js";
import { requireString, singleLine } from "../../../common/board/signalText.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject } from "../../../common/lib/json.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { boardOverlap } from "../../platform/folderOverlap.js";
import { appendEventLine } from "../../record/appendEvent.js";
import { EVENT_LOCK_LEASE_ENV, type EventLockLease } from "../../record/appendLock.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { orNull, required } from "../../repository/git/answers.js";
import { currentBranch } from "../../repository/git/currentBranch.js";
import { commitAt, headCommit } from "../../repository/git/headCommit.js";
import { isWorkTree } from "../../repository/git/isWorkTree.js";
import { mergeBase } from "../../repository/git/mergeBase.js";
import { askGit, type GitOptions, runGit } from "../../repository/git/runner.js";
import { topFolder } from "../../repository/git/topFolder.js";
import { hasTrackedChanges } from "../../verify/copyContent.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { canonicalTaskId, newRecordId } from "../lanes/fields.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { assertLaneFree } from "../lanes/laneControls.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { withLaneVerbWrite } from "../lanes/laneVerbLock.js";
import { requestObject } from "../packets/packetRequest.js";
import { takeInReturns } from "../returns/ingestion.js";
import { resolveChainAcceptGate } from "./acceptGate.js";

const PROMOTE = "promoteLaneBranch";

interface Promotion {
  boardFolderPath: string;
  eventPath: string;
  taskId: string;
  agentId: string;
  repoPath: string;
  lease: EventLockLease;
  effects: BoardEffects;
}

/**
 * Merges a lane's checked commit into the branch that the operator's repository has checked out.
 * Nothing merges on its own, and no other act on the lane comes between the decision and the merge.
 */
export async function promoteLaneBranch(
  input: unknown,
  effects: BoardEffects = realEffects,
): Promise<PromotionResult> {
  const request = requestObject(PROMOTE, input);
  const boardFolderPath = requireString(request.boardFolderPath, "boardFolderPath");
  const taskId = canonicalTaskId(requireString(request.taskId, "taskId"));
  const repoPath = requireString(request.repoPath, "repoPath");
  if (!path.isAbsolute(boardFolderPath) || !path.isAbsolute(repoPath)) {
    throw new Error(`${PROMOTE}: paths must be absolute`);
  }
  assertBoardPathSafe(boardFolderPath);
  // What the agent said since the last check speaks against it.
  await takeInReturns(boardFolderPath);
  return await withLaneVerbWrite(
    boardFolderPath,
    taskId,
    async (lease) => {
      const agent = singleLine(requireString(request.agentId, "agentId"));
      const agentId = await resolveStableAgentId(boardFolderPath, "", agent);
      const eventPath = eventPathOf(boardFolderPath);
      const promotion = { boardFolderPath, eventPath, taskId, agentId, repoPath, lease, effects };
      return await promoteLocked(promotion, visibleTrim(request.overrideReason));
    },
    { purpose: "promotion", effects },
  );
}

async function promoteLocked(
  promotion: Promotion,
  overrideReason: string,
): Promise<PromotionResult> {
  const { boardFolderPath, repoPath, taskId, agentId, eventPath, effects } = promotion;
  assertSeparate(repoPath, boardFolderPath);
  assertLaneFree("promotion", await heldLanesFromEventPath(eventPath), taskId, agentId);
  if (!required(await isWorkTree(repoPath))) {
    throw new Error(`${PROMOTE}: not a git work tree: ${repoPath}`);
  }
  // The merge writes to all of the repository, whichever folder of it was chosen.
  const top = required(await topFolder(repoPath));
  assertSeparate(top, boardFolderPath);
  const laneBranch = await readLanePinBranch(promotion);
  if (laneBranch === null) {
    throw new Error(
      `promotion needs a chain-validated dispatch pin for agent '${agentId}' on ${taskId} — none exists (the chain is missing/broken, the dispatch predates branch pinning, or this agent was never dispatched on this task)`,
    );
  }
  const laneHead = await laneHeadOf(repoPath, laneBranch);
  const gate = await resolveChainAcceptGate(boardFolderPath, taskId, {
    agentId,
    laneHead,
    walk: walkAnchoredEventChain,
  });
  const baseBranch = await readyBaseBranch(repoPath, laneBranch);
  const isMerged = orNull(await mergeBase(repoPath, "HEAD", laneHead)) === laneHead;
  const overrideRecorded = !gate.green && !isMerged;
  if (overrideRecorded) await recordOverride(promotion, laneHead, gate.reason, overrideReason);

  const outcome = { baseBranch, laneBranch, laneHead, overrideRecorded, gateGreen: gate.green };
  const mergeCommit = isMerged
    ? null
    : await mergeLane(promotion, laneBranch, laneHead, baseBranch);
  if (mergeCommit === null) {
    const note = "nothing to merge — the lane commit is already contained in the base branch";
    return {
      merged: false,
      ...outcome,
      mergeCommit,
      chainRecorded: false,
      note: gate.green ? note : `${note}; ${gate.reason}`,
    };
  }
  const at = new Date();
  const record = {
    id: newRecordId("promotion", taskId, at),
    type: "promotion" as const,
    taskId,
    agent: agentId,
    laneBranch,
    baseBranch,
    mergeCommit,
    laneHead,
    repoPath,
    gateGreen: gate.green,
    verifyRecordId: (gate.green && gate.recordId) || null,
    overrideRecorded,
    at: at.toISOString(),
  };
  const merged = { merged: true, ...outcome, mergeCommit };
  try {
    const { warning } = await appendEventLine(eventPath, record, { assumeLocked: true, effects });
    return withLandedWarning({ ...merged, chainRecorded: true }, warning);
  } catch (error) {
    // The merge stands. A refusal would invite a second one.
    const note = `the merge LANDED (${mergeCommit.slice(0, 10)}) but the chain append failed — the event log is missing this promotion: ${errorMessageOf(error)}`;
    return { ...merged, chainRecorded: false, note };
  }
}

/** The words of a reason, without those that nobody sees. */
function visibleTrim(value: unknown): string {
  return typeof value === "string" ? value.replace(/[\u200b-\u200d\u2060\ufeff]/g, "").trim() : "";
}

function assertSeparate(repository: string, boardFolderPath: string): void {
  if (!boardOverlap(repository, boardFolderPath)) return;
  throw new Error(
    `${PROMOTE}: the board folder and the repo must be separate — a merge into a repo containing the board could overwrite the event chain itself. Move the board folder outside the repo.`,
  );
}

/** The branch of the lane's current dispatch. An agent never inherits another lane's. */
async function readLanePinBranch({
  eventPath,
  taskId,
  agentId,
}: Promotion): Promise<string | null> {
  const { valid, anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  const lanes = evaluateLaneCommands(chained);
  if (!valid || !anchorValid || !lanes.valid) return null;
  const assignmentId = lanes.assignments.get(laneControlId(taskId, agentId))?.assignmentId;
  const isLanes = ({ type, id, taskId: task }: BoardEventRecord) =>
    type === "dispatch" && id === assignmentId && task === taskId;
  const pin = chained.find((record) => isLanes(record) && isJsonObject(record.pin))?.pin;
  return isJsonObject(pin) && typeof pin.sandboxBranch === "string" ? pin.sandboxBranch : null;
}

/** Named in full, so that neither a tag of that name nor an option is taken for the branch. */
async function laneHeadOf(repoPath: string, laneBranch: string): Promise<string> {
  const commit = orNull(await commitAt(repoPath, `refs/heads/${laneBranch}`));
  if (commit !== null) return commit;
  throw new Error(`${PROMOTE}: lane branch does not exist in the repo: ${laneBranch}`);
}

/** The branch that gets the merge. Refuses a repository that the merge could mix with other work. */
async function readyBaseBranch(repoPath: string, laneBranch: string): Promise<string> {
  const baseBranch = required(await currentBranch(repoPath));
  if (baseBranch === "HEAD") {
    throw new Error(`${PROMOTE}: the repo is on a detached HEAD — check out a branch first`);
  }
  if (baseBranch === laneBranch) {
    throw new Error(
      `${PROMOTE}: the repo is ON the lane branch (${laneBranch}) — check out the base branch first`,
    );
  }
  if (await isMerging(repoPath)) {
    throw new Error(
      `${PROMOTE}: a merge is already in progress in this repo — finish or abort it first`,
    );
  }
  if (await hasTrackedChanges(repoPath)) {
    throw new Error(
      `${PROMOTE}: the repo has uncommitted changes to tracked files — commit or stash them first so a conflicted merge cannot mix with your work`,
    );
  }
  return baseBranch;
}

async function isMerging(repoPath: string): Promise<boolean> {
  return (await commitAt(repoPath, "MERGE_HEAD")).ok;
}

/** The reason is on the record before anything is merged. */
async function recordOverride(
  { eventPath, taskId, agentId, effects }: Promotion,
  laneHead: string,
  gateReason: string,
  overrideReason: string,
): Promise<void> {
  if (overrideReason === "") {
    throw new RefusalError(
      "WORK_NOT_VERIFIED",
      `promotion requires verified work: ${gateReason}. To promote anyway, provide an explicit override reason — it will be recorded on the event chain.`,
      gateReason,
    );
  }
  const at = new Date();
  const record = {
    id: newRecordId("promotion-override", taskId, at),
    type: "promotion_override" as const,
    taskId,
    agent: agentId,
    laneHead,
    reason: singleLine(overrideReason).slice(0, OVERRIDE_REASON_MAX),
    gateReason,
    at: at.toISOString(),
  };
  const { headBehind } = await appendEventLine(eventPath, record, { assumeLocked: true, effects });
  if (headBehind === undefined) return;
  throw new Error(
    `promotion stopped before merging: your override reason is recorded, but the board's head record couldn't be updated (${headBehind}), so the board needs Repair before anything else is recorded. Nothing was merged. Use Repair, then promote again.`,
  );
}

/** The new merge commit; null when the base branch held the lane's commit already. */
async function mergeLane(
  { repoPath, taskId, lease }: Promotion,
  laneBranch: string,
  laneHead: string,
  baseBranch: string,
): Promise<string | null> {
  const underLease = { variables: { [EVENT_LOCK_LEASE_ENV]: lease.token } };
  const before = required(await headCommit(repoPath));
  const message = `Ostrand promotion: ${taskId} (${laneBranch} -> ${baseBranch})`;
  try {
    // A branch can have options of its own, which would leave the merge without its commit.
    const whole = ["--no-squash", "--commit", "--no-ff"];
    const merge = ["merge", ...whole, "--no-edit", "-m", message, laneHead];
    await runGit(repoPath, merge, underLease);
  } catch (error) {
    // Hooks and the summary come after the commit, so the call can fail on a merge that landed.
    if (!(await isMergeOf(repoPath, before, laneHead))) {
      await abortMerge(repoPath, underLease);
      throw new Error(
        `promotion merge failed and was aborted${await restoredNote(repoPath)}: ${errorMessageOf(error)}`,
      );
    }
    // Git didn't get to forgetting that it was merging.
    await runGit(repoPath, ["merge", "--quit"], underLease).catch(() => {});
  }
  const after = required(await headCommit(repoPath));
  return after === before ? null : after;
}

/**
 * Another git, an editor's for one, may hold the index. Git then remembers a merge that never began,
 * and the operator's next commit would pass for it without any of its files.
 */
async function abortMerge(repoPath: string, underLease: GitOptions): Promise<void> {
  const { ok } = await askGit(repoPath, ["merge", "--abort"], underLease);
  if (ok || (await hasTrackedChanges(repoPath).catch(() => true))) return;
  await askGit(repoPath, ["merge", "--quit"], underLease);
}

async function restoredNote(repoPath: string): Promise<string> {
  if (await isMerging(repoPath)) {
    return " — WARNING: git still counts the merge as begun, run `git merge --abort` in the repo";
  }
  try {
    return (await hasTrackedChanges(repoPath))
      ? " — WARNING: working tree still shows tracked changes, inspect the repo"
      : " (working tree restored clean)";
  } catch {
    return " — WARNING: could not re-check the working tree, inspect the repo";
  }
}

/** Whether HEAD is a merge of the lane's commit onto the commit that was there before. */
async function isMergeOf(repoPath: string, before: string, laneHead: string): Promise<boolean> {
  const parentOf = async (place: 1 | 2) => orNull(await commitAt(repoPath, `HEAD^${place}`));
  return (await parentOf(1)) === before && (await parentOf(2)) === laneHead;
}
