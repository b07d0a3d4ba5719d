import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type { OverrideCause } from "../../../common/board/opsSnapshot.js";
import {
  isJsonObject,
  type JsonObject,
  textOrAbsent,
  textOrEmpty,
} from "../../../common/lib/json.js";
import {
  STARTED_WITHOUT_CHECKS,
  sameWorkspacePath,
  VERIFY_FAULTS,
} from "../../../common/verify/verifyPass.js";
import { pathPresent } from "../../platform/wholeFiles.js";
import { type AnchoredEventChainWalk, eventPathOf } from "../../record/headRecords.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { commitAt } from "../../repository/git/headCommit.js";
import { resolveStableAgentId } from "../lanes/agentIdentity.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";
import { evaluateLaneCommands, type LaneCommandEvaluation } from "../lanes/laneAuthority.js";
import { evaluateGauntletArming } from "../lanes/reviewArming.js";
import { evaluateGauntletRounds } from "../lanes/reviewRounds.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { authorsOfReturns } from "../returns/returnAuthors.js";
import { type MergeNote, mergeNoteOf } from "./mergeNote.js";
import { brokenLineOf } from "./pinnedDispatch.js";

export type AcceptGateVerdict =
  | { green: false; reason: string }
  | {
      green: true;
      reason: "";
      /** The id of the passing verification. */
      recordId?: string;
      recordAt?: string;
      /** The copy that the lane's dispatch names. */
      workspace: string;
      /** The commit that the checks ran on. */
      verifiedHead: string;
      /** What merging that commit would have changed at the time. */
      verifiedMerge?: MergeNote;
    };

export interface GateOptions {
  /**
   * The copy that the caller believes to hold the work. It only narrows the search and is never
   * trusted.
   */
  claimedWorkspace?: string;
  /** The lane's agent, by its id in the agent list. */
  agentId?: string;
  /** The commit that the caller is about to merge. Default: the one that a merge would take now. */
  laneHead?: string;
  /**
   * A caller that already holds the append lock must pass the plain walk. The default may take the
   * lock itself.
   */
  walk?: (eventPath: string) => Promise<AnchoredEventChainWalk>;
}

/**
 * Whether the validated record shows that a lane's current work passed its checks. Answers with the
 * first reason against it. "Newer" always means later on the record; clock times aren't used.
 * Writes nothing.
 */
export async function resolveChainAcceptGate(
  boardFolderPath: string,
  taskId: string,
  { claimedWorkspace, agentId, laneHead, walk = walkWithSecondLook }: GateOptions = {},
): Promise<AcceptGateVerdict> {
  try {
    const eventPath = eventPathOf(boardFolderPath);
    if (!(await pathPresent(eventPath))) {
      refuse("no event chain exists for this board yet — nothing has been verified");
    }
    const walked = await walk(eventPath);
    const { anchorValid, chained } = walked;
    if (!anchorValid) {
      refuse(
        `event chain integrity is broken at line ${brokenLineOf(walked)} — no record on it can be trusted`,
      );
    }
    const lanes = evaluateLaneCommands(chained);
    if (!lanes.valid) {
      refuse(
        "lane assignment/steering state is UNVERIFIABLE because the command schema cannot be validated",
      );
    }
    const agent = agentId ? await resolveStableAgentId(boardFolderPath, "", agentId) : undefined;
    const dispatch = currentDispatch(chained, lanes, taskId, agent, claimedWorkspace);
    const verify = passingVerify(chained, dispatch);
    const reviewed = reviewedHead(chained, laneControlId(taskId, dispatch.agent));
    const merged = laneHead ?? (await commitToMerge(dispatch, verify));
    return {
      green: true,
      reason: "",
      recordId: textOrAbsent(verify.id),
      recordAt: textOrAbsent(verify.at),
      workspace: dispatch.workspace,
      verifiedHead: gradedHead(verify, merged, reviewed),
      verifiedMerge: mergeNoteOf(verify.merge),
    };
  } catch (error) {
    if (error instanceof GateRefusal) return { green: false, reason: error.message };
    throw error;
  }
}

/** Carries a reason against the pass to the function above, which catches it. */
class GateRefusal extends Error {}

function refuse(reason: string): never {
  throw new GateRefusal(reason);
}

/** The dispatch that began the lane's current assignment. */
interface CurrentDispatch {
  taskId: string;
  /** The agent's id or slug. */
  agent: string;
  position: number;
  pin: JsonObject;
  workspace: string;
}

function currentDispatch(
  chained: readonly BoardEventRecord[],
  lanes: LaneCommandEvaluation,
  taskId: string,
  agent: string | undefined,
  claimedWorkspace: string | undefined,
): CurrentDispatch {
  const laneId = agent && laneControlId(taskId, agent);
  const former = laneId && lanes.former.get(laneId);
  if (former) {
    refuse(
      `${agent} is a former assignee; REASSIGN ${former.reassignRecordId} placed ${taskId} with ${former.assignedAgent}. A former-assignee return requires operator review and cannot satisfy this lane gate.`,
    );
  }
  const assignments = [...lanes.assignments.values()].filter(
    (assignment) => assignment.taskId === taskId && (!laneId || assignment.laneId === laneId),
  );
  if (assignments.length === 0) {
    refuse(
      laneId
        ? `no chain-validated dispatch pin exists for ${agent} on ${taskId}; the requested lane has no current assignment epoch`
        : `no chain-validated dispatch pin exists for ${taskId}; the task has no current assignment epoch`,
    );
  }

  const epochs = new Set(assignments.map(({ assignmentId }) => assignmentId));
  const pinned = chained.flatMap((record, index) => {
    const { type, id, pin } = record;
    if (type !== "dispatch" || record.taskId !== taskId || !isJsonObject(pin)) return [];
    const by = dispatchedAgent(record);
    if (typeof id !== "string" || !epochs.has(id) || (agent && by !== agent)) return [];
    return [{ taskId, agent: by, position: index + 1, pin, workspace: pin.sandboxWorkspace }];
  });
  const candidates = claimedWorkspace
    ? pinned.filter(
        ({ workspace }) =>
          typeof workspace === "string" && sameWorkspacePath(workspace, claimedWorkspace),
      )
    : pinned;
  if (pinned.length > 0 && candidates.length === 0) {
    refuse(
      `claimed workspace ${claimedWorkspace} is not the dispatched sandbox for the current assignment epoch`,
    );
  }
  if (!agent && !claimedWorkspace && assignments.length > 1) {
    refuse(
      "more than one current assignment exists for this task — select the exact agent lane before acceptance",
    );
  }
  const [dispatch, another] = candidates;
  if (!dispatch) {
    refuse(
      assignments.some(({ assignmentId }) => !lanes.dispatches.has(assignmentId))
        ? "the current assignment is awaiting its next dispatch boundary — old dispatches and verifications cannot satisfy the new assignment epoch"
        : NO_COPY,
    );
  }
  if (another) {
    refuse(
      "more than one current assignment matches this acceptance request — select the exact agent lane or sandbox",
    );
  }
  const { workspace } = dispatch;
  if (typeof workspace !== "string") refuse("the dispatch pin carries no sandbox workspace");
  return { ...dispatch, workspace };
}

const NO_COPY =
  "no chain-validated dispatch pin exists for the current assignment epoch, so there is no trusted sandbox whose checks could count";
const NEVER_CHECKED = "no verification has been recorded for the dispatched sandbox";
const ZERO_CHECKS = "the exam ran zero checks — nothing was executed";
const OUT_OF_SCOPE = "checks passed but the work violated the scope policy";
const CHECKED_BEFORE =
  "the newest verification predates the newest dispatch for this lane - re-run the checks";

/** Earlier versions recorded the last one for a task that was started without checks. */
const NO_CHECKS_RAN: ReadonlySet<unknown> = new Set([
  NO_COPY,
  NEVER_CHECKED,
  ZERO_CHECKS,
  STARTED_WITHOUT_CHECKS,
]);

/** By the reason that the gate gave for its refusal, as recorded. */
export function overrideCause(gateReason: unknown): OverrideCause | undefined {
  if (gateReason === OUT_OF_SCOPE) return "scope";
  return NO_CHECKS_RAN.has(gateReason) ? "noChecks" : undefined;
}

/** The newest verification of the copy, if it passed and is still up to date. */
function passingVerify(
  chained: readonly BoardEventRecord[],
  { taskId, agent, position, workspace }: CurrentDispatch,
): BoardEventRecord {
  const isOfCopy = (record: BoardEventRecord) =>
    record.type === "verify" &&
    record.taskId === taskId &&
    sameWorkspacePath(textOrEmpty(record.workspace), workspace);
  const newest = chained.findLastIndex(isOfCopy);
  const verify = chained[newest];
  if (!verify) refuse(NEVER_CHECKED);
  // Copies are reused, so a pass from before the newest dispatch says nothing about the new work.
  if (newest + 1 < position) {
    // Where no checks were ever found, none have judged older work.
    refuse(chained.filter(isOfCopy).every(VERIFY_FAULTS.noChecks) ? NEVER_CHECKED : CHECKED_BEFORE);
  }
  for (const [fault, reason] of VERIFY_REASONS) {
    if (VERIFY_FAULTS[fault](verify)) refuse(reason(verify));
  }
  const authorsOf = authorsOfReturns();
  const lastReturn = chained
    .map((record) => record.taskId === taskId && authorsOf(record).includes(agent))
    .lastIndexOf(true);
  if (lastReturn > newest) {
    refuse(
      "the agent returned again after the last verification — the pass describes older work; re-run the checks",
    );
  }
  return verify;
}

/** In the order in which the reasons are checked. */
const VERIFY_REASONS: [keyof typeof VERIFY_FAULTS, (verify: BoardEventRecord) => string][] = [
  ["uncounted", () => "the newest verify record predates check counting — re-run the checks"],
  ["noChecks", () => ZERO_CHECKS],
  [
    "checksFailed",
    ({ failCount, checkCount }) => `${failCount} of ${checkCount} committed checks failed`,
  ],
  [
    "checksNotRun",
    ({ infraCount, checkCount }) =>
      `${infraCount} of ${checkCount} checks could not run (environment) — not a failure, and not a pass`,
  ],
  ["notPassed", () => "the newest verification did not pass"],
  ["policyUnchecked", () => "checks passed but the scope policy could not be checked"],
  ["policyViolated", () => OUT_OF_SCOPE],
  [
    "unanchored",
    ({ pinStatus }) =>
      `the exam is not anchored to the dispatch pin (${pinStatus ?? "none recorded"})`,
  ],
  [
    "pinCaveats",
    ({ pinDetails }) =>
      `the pin verdict carries caveats: ${Array.isArray(pinDetails) ? pinDetails.join("; ") : ""}`,
  ],
];

/** The commit that the adversarial review found safe; undefined when no review is required. */
function reviewedHead(chained: readonly BoardEventRecord[], laneId: string): string | undefined {
  const arming = evaluateGauntletArming(chained);
  if (!arming.valid) {
    refuse(
      'adversarial-review ARMING is UNVERIFIABLE — a dispatch dropped or contradicted a declared review_policy without a recorded operator stand-down; an omission is never read as "not required"',
    );
  }
  const { armed, adversary } = arming.lanes.get(laneId) ?? {};
  if (!armed) return undefined;
  const reviews = evaluateGauntletRounds(chained);
  if (!reviews.valid) {
    refuse(
      "lane declares adversarial review but the gauntlet record is UNVERIFIABLE — a malformed, forged, or mis-sequenced round/verdict row means no verdict can be trusted; restore the chain before accept",
    );
  }
  const last = reviews.lanes.get(laneId)?.rounds.at(-1);
  if (!last) {
    refuse(
      `lane declares adversarial review (adversary: ${adversary}) but no gauntlet round has been opened — open a round bound to the exact head under review`,
    );
  }
  const { round, opened, verdict, operatorVerified } = last;
  if (!verdict) {
    refuse(
      `gauntlet round ${round} is OPEN without a verdict — the declared adversary (${opened.adversary}) must record SAFE or UNSAFE before accept`,
    );
  }
  if (verdict.adversary !== adversary) {
    refuse(
      `the latest gauntlet verdict is from ${verdict.adversary}, but the dispatch declares adversary ${adversary} — a substitute reviewer does not satisfy the declaration`,
    );
  }
  if (verdict.verdict !== "SAFE") {
    refuse(
      `the latest gauntlet verdict is UNSAFE (${verdict.findingsCount} finding(s) by ${verdict.adversary}, round ${round}) — the lane cannot merge on an unsafe verdict`,
    );
  }
  if (!operatorVerified) {
    refuse(
      `gauntlet verdict ${verdict.id} is not operator-verified — the operator must independently confirm the adversary's SAFE verdict before it satisfies the gate`,
    );
  }
  return verdict.reviewedHead;
}

/**
 * The last commit of the lane's branch. Undefined when the copy is gone; then the record alone
 * decides.
 */
async function commitToMerge(
  { workspace, pin }: CurrentDispatch,
  { offBranch }: BoardEventRecord,
): Promise<string | undefined> {
  const branch = textOrAbsent(pin.sandboxBranch);
  if (branch === undefined || !(await pathPresent(workspace))) return undefined;
  const repository = (await repositoryOfCopy(workspace)) ?? workspace;
  const head = await commitAt(repository, `refs/heads/${branch}`);
  // A program that only stands for git can end with the same code, and says why.
  if (!head.ok && head.code === 1 && head.said === "") {
    refuse(textOrAbsent(offBranch) ?? `the lane's branch ${branch} is gone — re-run the checks`);
  }
  if (!head.ok) refuse(`git could not tell which commit a merge would take: ${head.detail}`);
  return head.value;
}

/** The commit that the checks ran on, provided that a merge would take the same one. */
function gradedHead(
  { workspaceHead, workspaceClean, offBranch, unpushed }: BoardEventRecord,
  laneHead: string | undefined,
  reviewed: string | undefined,
): string {
  const verified = workspaceClean === true ? textOrAbsent(workspaceHead) : undefined;
  if (verified === undefined) {
    refuse(
      textOrAbsent(unpushed) ??
        "the passing verify record does not pin the lane commit it graded (dirty workspace at verify time, or a record predating head pinning) — commit the work and re-run the checks",
    );
  }
  const merged = laneHead ?? verified;
  if (verified !== merged) {
    refuse(
      textOrAbsent(offBranch) ??
        `the lane advanced after verification (verified ${short(verified)}, now ${short(merged)}) — the checks never saw the newer commits; re-run the checks`,
    );
  }
  if (reviewed !== undefined && reviewed !== merged) {
    refuse(
      `the lane advanced after the gauntlet SAFE verdict (reviewed ${short(reviewed)}, now ${short(merged)}) — the adversary never saw the newer commits; open a new gauntlet round bound to the current head`,
    );
  }
  return verified;
}

function short(commit: string): string {
  return commit.slice(0, 8);
}
