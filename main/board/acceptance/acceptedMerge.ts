/*
 * Merges the branch of one lane into the operator's checked out branch and writes the merge to the
 * board's event chain. After the request is validated, all steps run under one lock, and a
 * Promotion object carries its lease and the lane's identity through them. The branch comes from
 * the lane's dispatch record, never from the request. Reasons against the merge are then gathered
 * from the accept gate, the accepts and the merge plan, and any of them makes an override reason
 * necessary. The override is recorded before git merges, and the promotion after it.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { SAVED_PREFIX } from "../../../common/board/boardTexts.js";
import { laneControlId, OVERRIDE_REASON_MAX, safeAgentSlug } from "../../../common/board/lanes.js";
import type { PromotionResult } from "../../../common/board/promotion.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject, membersOf, textOrAbsent } from "../../../common/lib/json.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { requireString, singleLine } from "../../../common/lib/signalText.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { pinnedCheckout } from "../../copies/checkoutSettings.js";
import type { CheckoutSettings } from "../../copies/dispatchPin.js";
import { type LaneMerge, type MergePlan, mergeLane, planMerge } from "../../merging/laneMerge.js";
import { boardOverlap } from "../../platform/folderOverlap.js";
import { appendEventLine } from "../../record/appendEvent.js";
import {
  EVENT_LOCK_LEASE_ENV,
  type EventLockLease,
  withoutWriting,
} from "../../record/appendLock.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { orNull, required } from "../../repository/git/answers.js";
import { mergeBase } from "../../repository/git/mergeBase.js";
import { workTreeOf } from "../../repository/git/topFolder.js";
import { workTreeElsewhere } from "../../repository/git/workTreeSetting.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { assertOwnCopy, isBranchOfOther } from "../lanes/copyHolder.js";
import { canonicalTaskId, newRecordId } from "../lanes/fields.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { assertLaneFree } from "../lanes/laneControls.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { withLaneVerbWrite } from "../lanes/laneVerbLock.js";
import { requestObject } from "../packets/packetRequest.js";
import { takeInReturns } from "../returns/ingestion.js";
import { acceptsOf } from "./acceptedTasks.js";
import { resolveChainAcceptGate } from "./acceptGate.js";
import { reasonAgainstOtherMerge, reasonToPull } from "./mergeNote.js";
import { MERGE_MARK, readyBranch } from "./readyBranch.js";

const PROMOTE = "promoteLaneBranch";

/**
 * What the steps under the lock share. It is built only once the lock is held, as it carries the
 * lease, and its taskId and agentId are already in their resolved form.
 */
interface Promotion {
  boardFolderPath: string;
  eventPath: string;
  taskId: string;
  agentId: string;
  repoPath: string;
  lease: EventLockLease;
  effects: BoardEffects;
  left: AbortSignal;
}

interface PromotionOptions {
  effects?: BoardEffects;
  /** Aborted when the operator doesn't wait for the merge any more. */
  left?: AbortSignal;
}

/**
 * Merges a lane's checked commit into the branch that is checked out in the operator's repository.
 * Only the operator's request starts a merge. The lane stays locked from the decision until the
 * merge is done.
 */
export async function promoteLaneBranch(
  input: unknown,
  { effects = realEffects, left = new AbortController().signal }: PromotionOptions = {},
): Promise<PromotionResult> {
  const request = requestObject(PROMOTE, input);
  const boardFolderPath = requireString(request.boardFolderPath, "boardFolderPath");
  const taskId = canonicalTaskId(requireString(request.taskId, "taskId"));
  const repoPath = requireString(request.repoPath, "repoPath");
  // A relative path would depend on the folder in which this process happens to run.
  if (!path.isAbsolute(boardFolderPath) || !path.isAbsolute(repoPath)) {
    throw new Error("the folders of the board and the repo must be absolute paths");
  }
  assertBoardPathSafe(boardFolderPath);
  // A return that has arrived since the last check can make that check outdated.
  await takeInReturns(boardFolderPath);
  return await withLaneVerbWrite(
    boardFolderPath,
    taskId,
    async (lease) => {
      const agent = singleLine(requireString(request.agentId, "agentId"));
      const agentId = await resolveStableAgentId(boardFolderPath, "", agent);
      const eventPath = eventPathOf(boardFolderPath);
      const board = { boardFolderPath, eventPath, lease, effects };
      const promotion = { ...board, taskId, agentId, repoPath, left };
      // A missing reason becomes an empty string here, so recordOverride has a single case to
      // refuse.
      return await mergeLocked(promotion, visibleTrim(request.overrideReason));
    },
    { purpose: "promotion", effects },
  );
}

async function mergeLocked(promotion: Promotion, overrideReason: string): Promise<PromotionResult> {
  const { boardFolderPath, taskId, agentId, eventPath, effects } = promotion;
  // Tests the folder as the operator gave it, before git is asked about it. The top folder is
  // tested again once git has named it.
  assertSeparate(promotion.repoPath, boardFolderPath);
  assertLaneFree("promotion", await heldLanesFromEventPath(eventPath), taskId, agentId);
  // A missing pin isn't refused yet. The repository is looked at first, so a folder that is no
  // work tree is reported before the lack of a dispatch.
  const pin = await readLanePin(promotion);
  if (pin?.workspace !== undefined) await assertOwnCopy(pin.workspace, boardFolderPath);
  const repoPath = await presentRepository(promotion, pin?.workspace);
  // The full name, so that git can't confuse the branch with a tag or an option.
  const revisions = pin ? [`refs/heads/${pin.laneBranch}`] : [];
  const workTree = required(await workTreeOf(repoPath, revisions));
  // If the work tree is set to be elsewhere, that explanation is more useful than the general
  // message.
  if (workTree === null) {
    throw new Error((await workTreeElsewhere(repoPath)) ?? `not a git work tree: ${repoPath}`);
  }
  const { top: repository, commits } = workTree;
  // Without a pin no revision was asked for, so there is no commit either. That is why the pin is
  // tested before laneHead below: otherwise the message would blame a missing branch.
  const [laneHead = null] = commits;
  // A merge writes to the whole repository, even if the operator chose a folder within it.
  assertSeparate(repository, boardFolderPath);
  if (pin === null) {
    throw new Error(
      `promotion needs a chain-validated dispatch pin for agent '${agentId}' on ${taskId} — none exists (the chain is missing/broken, the dispatch predates branch pinning, or this agent was never dispatched on this task)`,
    );
  }
  const { laneBranch, workspace: copy, checkout } = pin;
  // This is false for a pin that names no copy, and the question about another board is then left
  // out.
  const lane = copy !== undefined && { repository, branch: laneBranch, copy };
  if (lane && (await isBranchOfOther(lane, boardFolderPath))) {
    throw new Error(
      `the branch ${laneBranch} was made anew after this task was started, as another board does for a task of the same number. Start the task again to make a new copy.`,
    );
  }
  // The gate is asked even if the branch is missing, because the refusal that follows adds the
  // gate's own reason to its message.
  const gate = await resolveChainAcceptGate(boardFolderPath, taskId, {
    agentId,
    laneHead: laneHead ?? undefined,
    walk: walkAnchoredEventChain,
  });
  if (laneHead === null) {
    const missing = `lane branch does not exist in the repo: ${laneBranch}`;
    throw new Error(gate.green ? missing : `${missing} — ${gate.reason}`);
  }
  // The branch name and commit found here are what the plan, the override and the merge all refer
  // to. The commit was read once above, so later commits of the agent don't slip into this merge.
  const baseBranch = await readyBranch(repository, { laneBranch, laneHead });
  const merge = { repository, into: baseBranch, commit: laneHead };
  const plan = await planMerge(merge, checkout);
  // All reasons are gathered, not just the first, so that the operator's one override answers the
  // whole list. If the gate is red with "not checked" and the plan gives "pull first", the result
  // is "not checked; pull first". A green gate adds a reason only if the merge it verified differs
  // from this plan.
  const gateReason = joined([
    await reasonAgainstLane(promotion, merge),
    gate.green ? reasonAgainstOtherMerge(gate.verifiedMerge, plan) : gate.reason,
    reasonToPull(plan),
  ]);
  // This is stricter than gate.green: checks that passed still give false here if the operator had
  // accepted other work or should pull first.
  const gateGreen = gateReason === undefined;
  const outcome = { baseBranch, laneBranch, laneHead, gateGreen };
  // Returns before an override is asked for, as there is nothing to override. The reasons still
  // appear in the note.
  if (plan.isMerged) return nothingMerged({ ...outcome, overrideRecorded: false }, gateReason);
  // This must come before the override is recorded, or a conflict would leave an override on the
  // chain for a merge that can't be made.
  assertMergeable(plan, baseBranch);
  const overrideRecorded = gateReason !== undefined;
  if (overrideRecorded) await recordOverride(promotion, laneHead, gateReason, overrideReason);

  // Hooks that check messages know the first line from git's own merges.
  const message = `Merge ${laneBranch} into ${baseBranch}\n\n${MERGE_MARK}${taskId} (${laneBranch} -> ${baseBranch})`;
  const variables = { [EVENT_LOCK_LEASE_ENV]: promotion.lease.token };
  const merged = await withoutWriting(promotion.lease, () =>
    mergeLane(merge, plan, { message, variables, left: promotion.left }),
  );
  // The plan still had something to merge, but the merge itself found nothing. An override may be
  // on the chain by now, so the real value is passed on instead of false.
  if (merged === null) return nothingMerged({ ...outcome, overrideRecorded }, gateReason);
  const at = new Date();
  // The branch is taken from what was really merged into, not from the plan. verifyRecordId is
  // null if the gate is red, or if it is green without naming a record.
  const record = {
    id: newRecordId("promotion", taskId, at),
    type: "promotion" as const,
    taskId,
    agent: agentId,
    laneBranch,
    baseBranch: merged.into,
    mergeCommit: merged.commit,
    laneHead,
    repoPath,
    gateGreen,
    verifyRecordId: (gate.green && gate.recordId) || null,
    overrideRecorded,
    at: at.toISOString(),
  };
  // The order of the fields matters: baseBranch comes after the spread outcome, so the branch that
  // was merged into replaces the planned one. Each warning is null if it doesn't apply.
  const result = withLandedWarning(
    {
      merged: true,
      ...outcome,
      baseBranch: merged.into,
      overrideRecorded,
      mergeCommit: merged.commit,
    },
    merged.isAsPlanned ? null : OTHER_THAN_SHOWN,
    plan.submodules.length > 0 ? submodulesText(plan.submodules) : null,
  );
  // Only the append is covered here. An error from the merge itself goes to the caller, while an
  // error after it turns into a result with merged true and chainRecorded false.
  try {
    const { warning } = await appendEventLine(eventPath, record, { assumeLocked: true, effects });
    return withLandedWarning({ ...result, chainRecorded: true }, warning);
  } catch (error) {
    // The merge is done, so this isn't reported as a refusal: the operator would merge a second
    // time.
    const note = `the merge LANDED (${merged.commit.slice(0, 10)}) but the chain append failed — the event log is missing this promotion: ${errorMessageOf(error)}`;
    return { ...result, chainRecorded: false, note };
  }
}

/**
 * Added to the result if the merge reports that it isn't as planned.
 */
const OTHER_THAN_SHOWN = `${SAVED_PREFIX}the merge holds something else than Ostrand had shown, because a hook or merge driver of the repository changed it. Look at it before you push.`;

/** Git leaves the folders of submodules as they are, and `commit -a` would then move them back. */
function submodulesText(names: readonly string[]): string {
  return `${SAVED_PREFIX}${namesInWords(names)} in your folder isn't at the merged commit yet. Run “git submodule update” there before you commit anything else.`;
}

/** Undefined when there is no reason. */
function joined(reasons: readonly (string | undefined)[]): string | undefined {
  // Joining an empty list gives an empty string, which the last part turns into undefined. Callers
  // compare with undefined, so an empty string would count as a reason and demand an override.
  return reasons.filter((reason) => reason !== undefined).join("; ") || undefined;
}

/**
 * The result for both places where the work turns out to be contained already: when planning, and
 * when merging. There is no merge commit and no promotion record, but overrideRecorded comes from
 * the caller.
 */
function nothingMerged(
  outcome: Omit<PromotionResult, "merged" | "mergeCommit" | "chainRecorded">,
  gateReason: string | undefined,
): PromotionResult {
  const note = "nothing to merge — the lane commit is already contained in the base branch";
  return {
    merged: false,
    ...outcome,
    mergeCommit: null,
    chainRecorded: false,
    note: gateReason === undefined ? note : `${note}; ${gateReason}`,
  };
}

/** Refuses a merge that git can't make, before anything is recorded or begun. */
function assertMergeable({ conflicts, obstacle }: MergePlan, baseBranch: string): void {
  // An obstacle is reported before conflicts, so with both the operator hears of the obstacle
  // alone.
  if (obstacle !== null) {
    throw new RefusalError("REPOSITORY_NOT_READY", `Nothing was merged: ${obstacle}`);
  }
  if (conflicts.length > 0) {
    // The files are also given as data, so that a caller needn't read them out of the message.
    throw new RefusalError(
      "MERGE_CONFLICT",
      `${namesInWords(conflicts)}: ${baseBranch} changed the same lines; send it back to have them merged`,
      undefined,
      { files: conflicts },
    );
  }
}

/** Trims a reason, also of invisible characters. */
function visibleTrim(value: unknown): string {
  // trim() alone keeps a zero-width space, so a reason of nothing but such characters would look
  // blank and still pass as given. They are removed within the text too. Anything but a string
  // gives an empty string, which counts as no reason.
  return typeof value === "string" ? value.replace(/[\u200b-\u200d\u2060\ufeff]/g, "").trim() : "";
}

/**
 * Needed for both the chosen folder and its repository. If the operator chooses /work/shop/src and
 * the board is in /work/shop/board, the two don't overlap, but the top folder /work/shop contains
 * the board.
 */
function assertSeparate(repository: string, boardFolderPath: string): void {
  if (!boardOverlap(repository, boardFolderPath)) return;
  throw new Error(
    `the board folder and the repo must be separate — a merge into a repo containing the board could overwrite the event chain itself. Move the board folder outside the repo.`,
  );
}

/** The given repository, or where the lane's copy belongs if it was renamed since. */
async function presentRepository(
  { repoPath }: Promotion,
  copy: string | undefined,
): Promise<string> {
  // The folder that the operator gave is used as long as it exists. The copy is asked only if it
  // is gone.
  if (copy === undefined || existsSync(repoPath)) return repoPath;
  const repository = await repositoryOfCopy(copy);
  return repository === copy ? repoPath : repository;
}

/**
 * The part of a dispatch record that a merge needs. The branch is required, while a dispatch may
 * lack the copy.
 */
interface LanePin {
  laneBranch: string;
  /** The lane's copy. */
  workspace: string | undefined;
  /**
   * Handed to planMerge as it is, also when it is null.
   */
  checkout: CheckoutSettings | null;
}

/** What the lane's current dispatch recorded. An agent never gets another lane's branch. */
async function readLanePin({ eventPath, taskId, agentId }: Promotion): Promise<LanePin | null> {
  // The chain, its anchor and the lane commands must all be valid. If one isn't, the pin is
  // treated as absent, and the merge is refused with the same message as for an agent that was
  // never dispatched.
  const { valid, anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  const lanes = evaluateLaneCommands(chained);
  const isValid = valid && anchorValid && lanes.valid;
  const assignmentId = lanes.assignments.get(laneControlId(taskId, agentId))?.assignmentId;
  // The task is compared as well as the id, so a dispatch counts only if it belongs to the lane's
  // current assignment and to this task.
  const isLanes = ({ type, id, taskId: task }: BoardEventRecord) =>
    type === "dispatch" && id === assignmentId && task === taskId;
  const dispatch = chained.find((record) => isLanes(record) && isJsonObject(record.pin));
  const { sandboxBranch, sandboxWorkspace, checkout } = membersOf(isValid ? dispatch?.pin : null);
  // A pin without a branch name is no use for a merge, so it counts as none.
  return typeof sandboxBranch === "string"
    ? {
        laneBranch: sandboxBranch,
        workspace: textOrAbsent(sandboxWorkspace),
        checkout: pinnedCheckout(checkout),
      }
    : null;
}

/**
 * Set if the operator accepted other work than this: that of another agent, or what the agent had
 * done before. Work that he never accepted can be merged on its checks alone.
 */
async function reasonAgainstLane(
  { eventPath, taskId, agentId }: Promotion,
  { repository, commit }: LaneMerge,
): Promise<string | undefined> {
  const { chained } = await walkAnchoredEventChain(eventPath);
  const { standing, outdated } = acceptsOf(chained);
  // Without an accept, or with one that names no agent, the agent defaults to this one and the
  // comparison passes. A standing accept goes before an outdated one.
  const { agent = agentId } = standing.get(taskId) ?? outdated.get(taskId) ?? {};
  // The slugs are compared, so that two spellings of a name with the same slug count as one agent.
  if (safeAgentSlug(agent) !== safeAgentSlug(agentId)) {
    return `you accepted the work of ${agent} on ${taskId}, not that of ${agentId}`;
  }
  // Without a standing accept, or with one that names no commit, `accepted` equals the commit to
  // merge and nothing has gone on. Otherwise git decides: if B was committed on top of the
  // accepted A, their merge base is A, not B, so the agent has gone on. If the branch was set back
  // to a commit before A, the merge base is that commit itself, and the accept still covers it.
  const { commit: accepted = commit, byChecks, byMerge } = standing.get(taskId) ?? {};
  // This is also so after a merge of the accepted work, which doesn't end the accept.
  const hasGoneOn =
    !byChecks &&
    !byMerge &&
    accepted !== commit &&
    orNull(await mergeBase(repository, accepted, commit)) !== commit;
  // An outdated accept is enough by itself, whatever the commits say.
  return outdated.has(taskId) || hasGoneOn
    ? `${agentId} has worked on ${taskId} since you accepted it — look at what changed, and accept it again`
    : undefined;
}

/** Puts the operator's reason on the record before anything is merged. */
async function recordOverride(
  { eventPath, taskId, agentId, effects }: Promotion,
  laneHead: string,
  gateReason: string,
  overrideReason: string,
): Promise<void> {
  // The refusal carries the reasons twice: in the message for the operator, and by themselves for
  // the caller.
  if (overrideReason === "") {
    throw new RefusalError(
      "WORK_NOT_VERIFIED",
      `promotion requires verified work: ${gateReason}. To promote anyway, provide an explicit override reason — it will be recorded on the event chain.`,
      gateReason,
    );
  }
  const at = new Date();
  // A reason that is too long is cut, not refused. It is made a single line first, so the limit
  // applies to the text as it is stored.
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
  // The lock is already held by promoteLaneBranch, so the append is told not to take it.
  const { headBehind } = await appendEventLine(eventPath, record, { assumeLocked: true, effects });
  // With the head record behind, the promotion couldn't be recorded properly after the merge, so
  // it stops here while the repository is still untouched. After a merge the same trouble could
  // only be a warning.
  if (headBehind === undefined) return;
  throw new Error(
    `promotion stopped before merging: your override reason is recorded, but the board's head record couldn't be updated (${headBehind}), so the board needs Repair before anything else is recorded. Nothing was merged. Use Repair, then promote again.`,
  );
}
