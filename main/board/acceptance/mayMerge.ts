import { existsSync } from "node:fs";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import { isJsonObject, membersOf, textOrAbsent } from "../../../common/lib/json.js";
import { pinnedCheckout } from "../../copies/checkoutSettings.js";
import type { CheckoutSettings } from "../../copies/dispatchPin.js";
import type { MergePlan } from "../../merging/mergePlan.js";
import { boardOverlap } from "../../platform/folderOverlap.js";
import { walkAnchoredEventChain } from "../../record/headRecords.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { required } from "../../repository/git/answers.js";
import { containsCommit } from "../../repository/git/containsCommit.js";
import { workTreeOf } from "../../repository/git/topFolder.js";
import { workTreeElsewhere } from "../../repository/git/workTreeSetting.js";
import { assertOwnCopy, isBranchOfOther } from "../lanes/copyHolder.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { assertLaneFree } from "../lanes/laneHolds.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { acceptsOf } from "./acceptedTasks.js";
import { type AcceptGateVerdict, resolveChainAcceptGate } from "./acceptGate.js";
import { reasonAgainstOtherMerge, reasonToPull } from "./mergeNote.js";

/** The lane whose work the operator wants to have merged, and where. */
export interface LaneRequest {
  boardFolderPath: string;
  eventPath: string;
  taskId: string;
  agentId: string;
  repoPath: string;
}

interface JudgedLane {
  /** The top folder of the operator's repository. */
  repository: string;
  laneBranch: string;
  laneHead: string;
  checkout: CheckoutSettings | null;
  gate: AcceptGateVerdict;
}

/** What the record and git say of the lane now. Refuses one that isn't free, or isn't this board's. */
export async function judgeLane(request: LaneRequest): Promise<JudgedLane> {
  const { boardFolderPath, taskId, agentId, eventPath } = request;
  assertSeparate(request.repoPath, boardFolderPath);
  assertLaneFree("promotion", await heldLanesFromEventPath(eventPath), taskId, agentId);
  const pin = await readLanePin(request);
  if (pin?.workspace !== undefined) await assertOwnCopy(pin.workspace, boardFolderPath);
  const repoPath = await presentRepository(request, pin?.workspace);
  // The full name, so that git can't confuse the branch with a tag or an option.
  const revisions = pin ? [`refs/heads/${pin.laneBranch}`] : [];
  const workTree = required(await workTreeOf(repoPath, revisions));
  if (workTree === null) {
    throw new Error((await workTreeElsewhere(repoPath)) ?? `not a git work tree: ${repoPath}`);
  }
  const { top: repository, commits } = workTree;
  const [laneHead = null] = commits;
  // A merge writes to the whole repository, even if the operator chose a folder within it.
  assertSeparate(repository, boardFolderPath);
  if (pin === null) {
    throw new Error(
      `promotion needs a chain-validated dispatch pin for agent '${agentId}' on ${taskId} — none exists (the chain is missing/broken, the dispatch predates branch pinning, or this agent was never dispatched on this task)`,
    );
  }
  const { laneBranch, workspace: copy, checkout } = pin;
  const lane = copy !== undefined && { repository, branch: laneBranch, copy };
  if (lane && (await isBranchOfOther(lane, boardFolderPath))) {
    throw new Error(
      `the branch ${laneBranch} was made anew after this task was started, as another board does for a task of the same number. Start the task again to make a new copy.`,
    );
  }
  const gate = await resolveChainAcceptGate(boardFolderPath, taskId, {
    agentId,
    laneHead: laneHead ?? undefined,
    walk: walkAnchoredEventChain,
  });
  if (laneHead === null) {
    const missing = `lane branch does not exist in the repo: ${laneBranch}`;
    throw new Error(gate.green ? missing : `${missing} — ${gate.reason}`);
  }
  return { repository, laneBranch, laneHead, checkout, gate };
}

/** Why the merge needs the operator's own reason, or undefined. */
export async function reasonAgainst(
  request: LaneRequest,
  { repository, laneHead, gate }: JudgedLane,
  plan: MergePlan,
): Promise<string | undefined> {
  const reasons = [
    await reasonAgainstLane(request, repository, laneHead),
    gate.green ? reasonAgainstOtherMerge(gate.verifiedMerge, plan) : gate.reason,
    reasonToPull(plan),
  ];
  return reasons.filter((reason) => reason !== undefined).join("; ") || undefined;
}

function assertSeparate(repository: string, boardFolderPath: string): void {
  if (!boardOverlap(repository, boardFolderPath)) return;
  throw new Error(
    `the board folder and the repo must be separate — a merge into a repo containing the board could overwrite the event chain itself. Move the board folder outside the repo.`,
  );
}

/** The given repository, or where the lane's copy belongs if it was renamed since. */
async function presentRepository(
  { repoPath }: LaneRequest,
  copy: string | undefined,
): Promise<string> {
  if (copy === undefined || existsSync(repoPath)) return repoPath;
  return (await repositoryOfCopy(copy)) ?? repoPath;
}

interface LanePin {
  laneBranch: string;
  /** The lane's copy. */
  workspace: string | undefined;
  checkout: CheckoutSettings | null;
}

/** What the lane's current dispatch recorded. An agent never gets another lane's branch. */
async function readLanePin({ eventPath, taskId, agentId }: LaneRequest): Promise<LanePin | null> {
  const { anchorValid, chained } = await walkAnchoredEventChain(eventPath);
  const lanes = evaluateLaneCommands(chained);
  const isValid = anchorValid && lanes.valid;
  const assignmentId = lanes.assignments.get(laneControlId(taskId, agentId))?.assignmentId;
  const isLanes = ({ type, id, taskId: task }: BoardEventRecord) =>
    type === "dispatch" && id === assignmentId && task === taskId;
  const dispatch = chained.find((record) => isLanes(record) && isJsonObject(record.pin));
  const { sandboxBranch, sandboxWorkspace, checkout } = membersOf(isValid ? dispatch?.pin : null);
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
  { eventPath, taskId, agentId }: LaneRequest,
  repository: string,
  commit: string,
): Promise<string | undefined> {
  const { chained } = await walkAnchoredEventChain(eventPath);
  const { standing, outdated } = acceptsOf(chained);
  const { agent = agentId } = standing.get(taskId) ?? outdated.get(taskId) ?? {};
  if (safeAgentSlug(agent) !== safeAgentSlug(agentId)) {
    return `you accepted the work of ${agent} on ${taskId}, not that of ${agentId}`;
  }
  const { commit: accepted = commit, byChecks, byMerge } = standing.get(taskId) ?? {};
  // This is also so after a merge of the accepted work, which doesn't end the accept.
  const hasGoneOn =
    !byChecks &&
    !byMerge &&
    accepted !== commit &&
    !(await containsCommit(repository, accepted, commit).catch(() => false));
  return outdated.has(taskId) || hasGoneOn
    ? `${agentId} has worked on ${taskId} since you accepted it — look at what changed, and accept it again`
    : undefined;
}
