import path from "node:path";
import { OVERRIDE_REASON_MAX } from "../../../common/board/lanes.js";
import type { PromotionResult } from "../../../common/board/mergeRequest.js";
import { SAVED_PREFIX } from "../../../common/board/recognisedTexts.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { joinWithAnd } from "../../../common/lib/joinWithAnd.js";
import { textOrEmpty } from "../../../common/lib/json.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { RefusalError } from "../../../common/lib/refusals.js";
import { requireString, singleLine } from "../../../common/lib/signalText.js";
import { PRODUCT_NAME } from "../../../common/product.js";
import { commandInWords, remedyOf } from "../../../common/repository/toldCommand.js";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { fastForward, movedText, requireUnmoved } from "../../merging/fastForward.js";
import { commitMerge } from "../../merging/mergeCommit.js";
import { mergeMessage } from "../../merging/mergeMessage.js";
import { type LaneMerge, type MergePlan, planMerge } from "../../merging/mergePlan.js";
import { realOrResolved } from "../../platform/paths.js";
import { userFolder } from "../../platform/userFolders.js";
import { appendEventLine } from "../../record/appendEvent.js";
import {
  EVENT_LOCK_LEASE_ENV,
  type EventLockLease,
  withoutWriting,
} from "../../record/appendLock.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { type BoardEffects, realEffects } from "../../record/effects.js";
import { eventPathOf } from "../../record/headRecords.js";
import { containsCommit } from "../../repository/git/containsCommit.js";
import { workTreeAround } from "../../repository/git/folders.js";
import { askGit } from "../../repository/git/runner.js";
import { newPackagesInstalls, placesLackingPackages } from "../../verify/missing/packageInstall.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { canonicalTaskId, newRecordId } from "../lanes/fields.js";
import { withLaneVerbWrite } from "../lanes/laneVerbLock.js";
import { requestObject } from "../packets/packetRequest.js";
import { takeInReturns } from "../returns/ingestion.js";
import { judgeLane, type LaneRequest, reasonAgainst } from "./mayMerge.js";
import { readyBranch, refuseUnfinished } from "./readyBranch.js";
import { noteUnrecordedMerge } from "./unrecordedMerges.js";

const PROMOTE = "promoteLaneBranch";

interface Promotion extends LaneRequest {
  /** The branch that the operator was told. Empty if he wasn't. */
  baseBranch: string;
  overrideReason: string;
  lease: EventLockLease;
  effects: BoardEffects;
  /** Keeps the merge's record until it is on the board. */
  dataFolder: string;
}

interface PromotionOptions extends Partial<Pick<Promotion, "effects" | "dataFolder">> {
  /** Aborted when the operator doesn't wait for the merge any more. */
  left?: AbortSignal;
}

/** The first of two merges into a repository would move its branch away from under the second. */
const merges = createKeyedQueue();

/** Called before the process ends. */
export function whenMergesEnd(): Promise<void> {
  return merges.whenIdle();
}

/**
 * Merges a lane's checked commit into the branch that is checked out in the operator's repository.
 * Only the operator's request starts a merge. The board is locked while it is decided, and again when
 * it arrives in his folder. In between, the repository's hooks run, and everybody can go on.
 */
export async function promoteLaneBranch(
  input: unknown,
  {
    effects = realEffects,
    left = new AbortController().signal,
    dataFolder = userFolder("data", PRODUCT_NAME),
  }: PromotionOptions = {},
): Promise<PromotionResult> {
  const request = requestObject(PROMOTE, input);
  const boardFolderPath = requireString(request.boardFolderPath, "boardFolderPath");
  const taskId = canonicalTaskId(requireString(request.taskId, "taskId"));
  const repoPath = requireString(request.repoPath, "repoPath");
  if (!path.isAbsolute(boardFolderPath) || !path.isAbsolute(repoPath)) {
    throw new Error("the folders of the board and the repo must be absolute paths");
  }
  assertBoardPathSafe(boardFolderPath);
  const locked = async <Result extends object>(act: (promotion: Promotion) => Promise<Result>) => {
    // A return that has arrived since the last check can make that check outdated.
    await takeInReturns(boardFolderPath);
    const whole = async (lease: EventLockLease) => {
      const agent = singleLine(requireString(request.agentId, "agentId"));
      const agentId = await resolveStableAgentId(boardFolderPath, "", agent);
      const eventPath = eventPathOf(boardFolderPath);
      const overrideReason = visibleTrim(request.overrideReason);
      const baseBranch = textOrEmpty(request.baseBranch);
      const board = { boardFolderPath, eventPath, lease, effects, dataFolder };
      return await act({ ...board, taskId, agentId, repoPath, baseBranch, overrideReason });
    };
    const how = { purpose: "promotion", effects } as const;
    return await withLaneVerbWrite(boardFolderPath, taskId, whole, how);
  };
  return await merges.run(realOrResolved(workTreeAround(repoPath) ?? repoPath), async () => {
    left.throwIfAborted();
    const decided = await locked(decide);
    if ("merged" in decided) return decided;
    const { merge, plan, message } = decided;
    const commit = await commitMerge(merge, plan, { message, left });
    // Where nobody can tell what lacks packages, the merge neither fails for it nor has failed.
    const lacking = bringsPackageList(plan)
      ? await placesLackingPackages(merge.repository).catch(() => null)
      : null;
    const result = await locked(async (promotion) => {
      left.throwIfAborted();
      return await arrive(promotion, decided, commit);
    });
    const installable =
      lacking === null ? result : await withNewPackages(result, merge.repository, lacking);
    // Last, since the tests need the packages.
    return await withUncheckedChanges(installable, merge.repository, commit);
  });
}

interface DecidedMerge {
  merge: LaneMerge;
  plan: MergePlan;
  message: string;
  /** Why the operator had to give a reason. */
  gateReason: string | undefined;
}

/** Everything that can prevent the merge is looked for here, before any hook runs. */
async function decide(promotion: Promotion): Promise<DecidedMerge | PromotionResult> {
  const lane = await judgeLane(promotion);
  const { repository, laneBranch, laneHead } = lane;
  const into = await readyBranch(repository, lane, promotion.baseBranch);
  const plan = await planMerge({ repository, commit: laneHead }, lane.checkout);
  const gateReason = await reasonAgainst(promotion, lane, plan);
  if (plan.isMerged) {
    const gateGreen = gateReason === undefined;
    return nothingMerged({ baseBranch: into, laneBranch, laneHead, gateGreen }, gateReason);
  }
  assertMergeable(plan, into);
  requireReason(gateReason, promotion.overrideReason);
  const message = mergeMessage(laneBranch, into, promotion.taskId);
  const merge = { repository, into, onto: plan.onto, commit: laneHead };
  return { merge, plan, message, gateReason };
}

/**
 * Brings the merge's commit into the operator's branch and folder, unless something has changed
 * meanwhile.
 */
async function arrive(
  promotion: Promotion,
  { merge, plan, gateReason: known }: DecidedMerge,
  commit: string,
): Promise<PromotionResult> {
  const { boardFolderPath, eventPath, taskId, agentId, lease, effects, dataFolder } = promotion;
  const { repository, into } = merge;
  const lane = await judgeLane(promotion);
  const { laneBranch, laneHead, gate } = lane;
  if (laneHead !== merge.commit) throw new Error(movedText(laneBranch));
  const gateReason = await reasonAgainst(promotion, lane, plan);
  // The operator gave his reason for what he was told.
  requireReason(gateReason, gateReason === known ? promotion.overrideReason : "");
  await refuseUnfinished(repository);
  await requireUnmoved(merge);
  const overrideRecorded = gateReason !== undefined;
  if (overrideRecorded) await recordOverride(promotion, laneHead, gateReason);

  const at = new Date();
  const gateGreen = !overrideRecorded;
  const record = {
    id: newRecordId("promotion", taskId, at),
    type: "promotion" as const,
    taskId,
    agent: agentId,
    laneBranch,
    baseBranch: into,
    mergeCommit: commit,
    laneHead,
    repoPath: promotion.repoPath,
    gateGreen,
    verifyRecordId: (gate.green && gate.recordId) || null,
    overrideRecorded,
    at: at.toISOString(),
  };
  const forget = await noteUnrecordedMerge(dataFolder, {
    boardFolderPath,
    repository,
    promotion: record,
  });
  try {
    const variables = { [EVENT_LOCK_LEASE_ENV]: lease.token };
    await withoutWriting(lease, () => fastForward(merge, plan, commit, variables));
  } catch (error) {
    const hasArrived = containsCommit(repository, `refs/heads/${into}`, commit);
    if (!(await hasArrived.catch(() => true))) await forget();
    throw error;
  }
  const outcome = { baseBranch: into, laneBranch, laneHead, gateGreen, overrideRecorded };
  const result = withLandedWarning(
    { merged: true, ...outcome, mergeCommit: commit },
    plan.submodules.length > 0 ? submodulesText(plan.submodules) : null,
  );
  try {
    const { warning } = await appendEventLine(eventPath, record, { assumeLocked: true, effects });
    await forget();
    return withLandedWarning({ ...result, chainRecorded: true }, warning);
  } catch (error) {
    // The merge is done, so this isn't reported as a refusal: the operator would merge a second
    // time.
    const note = `the merge LANDED (${commit.slice(0, 10)}) but the chain append failed — the event log is missing this promotion: ${errorMessageOf(error)}`;
    return { ...result, chainRecorded: false, note };
  }
}

/** Git leaves the folders of submodules as they are, and `commit -a` would then move them back. */
function submodulesText(names: readonly string[]): string {
  return `${SAVED_PREFIX}${namesInWords(names)} in your folder isn't at the merged commit yet. Run “git submodule update” there before you commit anything else.`;
}

/** Work that passed its checks alone can still break what the operator's branch got since. */
async function withUncheckedChanges(
  result: PromotionResult,
  repository: string,
  commit: string,
): Promise<PromotionResult> {
  if (!result.gateGreen) return result;
  const compare = ["diff-tree", "--quiet", "--ignore-submodules=none", result.laneHead, commit];
  const answer = await askGit(repository, compare);
  if (answer.ok || answer.code !== 1) return result;
  return withLandedWarning(
    result,
    `${result.baseBranch} also has changes that these checks didn’t see. Run your tests there before you push.`,
  );
}

function bringsPackageList({ merged }: MergePlan): boolean {
  return merged.some(({ name }) => path.posix.basename(name) === "package.json");
}

/** Tells how the operator's folder gets the packages that came with a merge. */
async function withNewPackages(
  result: PromotionResult,
  repository: string,
  lackedBefore: readonly string[],
): Promise<PromotionResult> {
  const installs = await newPackagesInstalls(repository, lackedBefore).catch(() => []);
  if (installs.length === 0) return result;
  return withLandedWarning(
    { ...result, remedy: installs.flatMap((install) => remedyOf(install) ?? []).join("\n") },
    `${SAVED_PREFIX}your folder lacks new packages. Run ${joinWithAnd(installs.map(commandInWords))}.`,
  );
}

function nothingMerged(
  outcome: Pick<PromotionResult, "baseBranch" | "laneBranch" | "laneHead" | "gateGreen">,
  gateReason: string | undefined,
): PromotionResult {
  const note = "nothing to merge — the lane commit is already contained in the base branch";
  return {
    merged: false,
    ...outcome,
    overrideRecorded: false,
    mergeCommit: null,
    chainRecorded: false,
    note: gateReason === undefined ? note : `${note}; ${gateReason}`,
  };
}

/** Refuses a merge that git can't make, before anything is recorded or begun. */
function assertMergeable(
  plan: MergePlan,
  baseBranch: string,
): asserts plan is MergePlan & { onto: string } {
  const { conflicts, obstacle } = plan;
  if (obstacle !== null) {
    throw new RefusalError("REPOSITORY_NOT_READY", `Nothing was merged: ${obstacle}`);
  }
  if (conflicts.length > 0) {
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
  return typeof value === "string" ? value.replace(/[\u200b-\u200d\u2060\ufeff]/g, "").trim() : "";
}

/** The page asks for a reason if it gets this refusal. */
function requireReason(gateReason: string | undefined, overrideReason: string): void {
  if (gateReason === undefined || overrideReason !== "") return;
  throw new RefusalError(
    "WORK_NOT_VERIFIED",
    `promotion requires verified work: ${gateReason}. To promote anyway, provide an explicit override reason — it will be recorded on the event chain.`,
    gateReason,
  );
}

/** Puts the operator's reason on the record before anything is merged. */
async function recordOverride(
  { eventPath, taskId, agentId, overrideReason, effects }: Promotion,
  laneHead: string,
  gateReason: string,
): Promise<void> {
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
