/*
 * Builds the two records that a clean-up adds to the board: the plan from the survey and the bound
 * approvals, and the result from the finished outcome. Both are plain data and nothing is written
 * here; the caller appends them. The result names the plan's id in reclaimRecordId, which ties the
 * pair together. The result has to be built last, when the outcome's lists no longer change.
 */
import { randomBytes } from "node:crypto";
import type {
  ForeignKillApproval,
  KillOutcome,
  ProcessJudgement,
  ReclaimOutcome,
  ReclaimSurvey,
  WorktreeSurvey,
} from "../../../common/runs/leftovers.js";

/** An approval, compared with the new survey. */
export interface BoundApproval {
  /**
   * As it was passed in, with the start time that the approver was shown or null.
   */
  approval: ForeignKillApproval;
  /**
   * Undefined if the survey doesn't report the pid as a foreign orphan; bindApproval then sets a
   * refusal too.
   */
  judged: ProcessJudgement | undefined;
  /**
   * Null means that the approval holds and the process may be asked to end. A text says why it is
   * left alone.
   */
  refusal: string | null;
}

/**
 * The record of what a clean-up is about to do, with the evidence. It also lists what will be left
 * alone.
 */
export function planRecord(
  survey: ReclaimSurvey,
  approvals: readonly BoundApproval[],
  now: number,
) {
  // Without a judgement this gives an empty list, so the evidence member is present in either
  // case.
  const detailsOf = (judged?: ProcessJudgement) =>
    judged?.evidence.map(({ detail }) => detail) ?? [];
  // Refused approvals count here as well. Their processes are listed with the reason under
  // approvedForeignPlanned and so don't appear a second time among those only reported.
  const approvedPids = new Set(approvals.map(({ approval }) => approval.pid));
  // Joins the sections of the repositories into one flat list, which is why the entries below
  // carry their repo.
  const inRepositories = <T>(read: (section: WorktreeSurvey) => T[]) =>
    survey.worktrees.flatMap(read);
  // An unknown name or sparedBy becomes null, because JSON would drop an undefined member.
  return {
    id: recordId("reclaim", now),
    type: "operator_reclaim" as const,
    action: "operator_reclaim",
    state: "PLANNED",
    actor: "operator",
    at: new Date(now).toISOString(),
    platform: survey.platform,
    inventoryLimits: survey.inventoryLimits,
    processCount: survey.processCount,
    deniedCount: survey.deniedCount,
    ownProcessesPlanned: survey.corvaneOrphans.map((orphan) => ({
      pid: orphan.pid,
      name: orphan.name,
      startedAt: orphan.startedAt,
      evidence: detailsOf(orphan),
    })),
    ownTempDirsPlanned: survey.reclaimableTempDirs.map((folder) => folder.path),
    approvedForeignPlanned: approvals.map(({ approval, judged, refusal }) => ({
      pid: approval.pid,
      boundStartedAt: approval.startedAt,
      name: judged?.name ?? null,
      evidence: detailsOf(judged),
      refusedReason: refusal,
    })),
    foreignOrphansReportedOnly: survey.foreignOrphans
      .filter(({ pid }) => !approvedPids.has(pid))
      .map((orphan) => ({ pid: orphan.pid, name: orphan.name, evidence: detailsOf(orphan) })),
    worktreesPlanned: inRepositories(({ repo, reclaimable }) =>
      reclaimable.map(({ path, branch, head, staleRegistration, idleHours }) => ({
        repo,
        path,
        branch,
        head,
        staleRegistration,
        idleHours,
      })),
    ),
    worktreesSparedReportedOnly: inRepositories(({ repo, spared }) =>
      spared.map(({ path, sparedBy = null, dirtyFileCount, summary }) => ({
        repo,
        path,
        sparedBy,
        dirtyFileCount,
        summary,
      })),
    ),
  };
}

/** The record of what the plan led to. */
export function resultRecord(planId: string, outcome: ReclaimOutcome) {
  // Taken after the work, whereas the plan carries the time that was passed to it.
  const now = Date.now();
  // Leaves out the evidence, which the plan already holds.
  const stops = (outcomes: readonly KillOutcome[]) =>
    outcomes.map(({ pid, name, killed, refusedReason = null }) => ({
      pid,
      name,
      killed,
      refusedReason,
    }));
  const { removed, skipped, reclaimedBytes } = outcome.tempSweep;
  // An entry in worktreesRemoved isn't proof of a removal: its own removed member tells, and
  // refusedReason may say why not.
  return {
    id: recordId("reclaimed", now),
    type: "operator_reclaim" as const,
    action: "operator_reclaim_result",
    state: "RECLAIMED",
    actor: "operator",
    at: new Date(now).toISOString(),
    reclaimRecordId: planId,
    ownProcessesKilled: stops(outcome.ownProcessesKilled),
    approvedForeignOutcomes: stops(outcome.approvedForeignOutcomes),
    tempDirsRemoved: removed.map(({ path, reason, sizeBytes }) => ({ path, reason, sizeBytes })),
    tempDirsSkipped: skipped.map(({ path, reason }) => ({ path, reason })),
    reclaimedBytes,
    worktreesRemoved: outcome.worktreeReclaims.flatMap(({ repo, removed: worktrees }) =>
      worktrees.map(({ path, branch, head, removed: gone, refusedReason = null }) => ({
        repo,
        path,
        branch,
        head,
        removed: gone,
        refusedReason,
      })),
    ),
  };
}

/**
 * For 2026-01-01T00:00:02.001Z the digits are cut to 20260101000002, without the milliseconds. The
 * random part tells apart records made within the same second.
 */
function recordId(kind: string, at: number): string {
  const digits = new Date(at).toISOString().replace(/\D/g, "").slice(0, 14);
  return `${kind}-${digits}-${randomBytes(3).toString("hex")}`;
}
