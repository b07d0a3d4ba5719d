import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import type {
  ForeignKillApproval,
  KillOutcome,
  ProcessJudgement,
  ReclaimOutcome,
  ReclaimSurvey,
  WorktreeSurvey,
} from "../../../common/runs/leftovers.js";
import { reclaimWorktrees } from "../../copies/worktreeReclaim.js";
import { waitWhile } from "../../platform/heldFiles.js";
import { isProcessAlive } from "../../platform/processFacts.js";
import { stopProcesses } from "../../platform/processStops.js";
import { type AppendedEvent, appendBoardEventLine } from "../../record/appendEvent.js";
import { joinWarnings } from "../../record/durableWrites.js";
import type { BoardEffects } from "../../record/effects.js";
import { liveWorkspaces, unwatchedRuns } from "../runRecords.js";
import { recordedOwnChildren, type SurveyOptions, surveyReclaim } from "./findLeftovers.js";
import { type OwnChildRecord, ownProcessFinder } from "./ownChildren.js";
import { type BoundApproval, planRecord, resultRecord } from "./reclaimRecords.js";
import { sweepRunTempDirs, tempRoot } from "./runTempLifecycle.js";
import { stopUnwatchedRun } from "./unwatchedRuns.js";

export interface ReclaimInput extends SurveyOptions {
  /** The board on which the clean-up is recorded. */
  boardFolderPath: string;
  approvedForeignKills?: readonly ForeignKillApproval[];
  /** Used to write the records; tests replace it. */
  effects?: BoardEffects;
}

/**
 * Ends processes and removes files that earlier runs left behind. The plan is recorded on the board
 * before anything is done, so that the evidence for each ended process can be looked up. Rejects
 * only when the plan can't be recorded; then nothing was done.
 */
export async function applyReclaim(input: ReclaimInput): Promise<ReclaimOutcome> {
  const { boardFolderPath, approvedForeignKills = [], base, now = Date.now(), effects } = input;
  const survey = await surveyReclaim({ ...input, now });
  const approvals = approvedForeignKills.map((approval) => bindApproval(approval, survey));
  const noop =
    survey.corvaneOrphans.length === 0 &&
    approvals.every(({ refusal }) => refusal !== null) &&
    survey.reclaimableTempDirs.length === 0 &&
    survey.worktrees.every(({ reclaimable }) => reclaimable.length === 0);

  // If there is nothing to do, nothing is recorded either.
  const plan = noop ? undefined : planRecord(survey, approvals, now);
  const planned = plan && (await appendBoardEventLine(boardFolderPath, plan, effects));
  const outcome: ReclaimOutcome = {
    survey,
    ownProcessesKilled: [],
    approvedForeignOutcomes: [],
    tempSweep: { root: tempRoot(base), removed: [], skipped: [], reclaimedBytes: 0 },
    worktreeReclaims: [],
    ...(plan && planned && { planRecordId: plan.id, planChainHash: planned.chainHash }),
    noop,
  };
  if (planned?.headBehind !== undefined) {
    // The result couldn't be recorded, so nothing is done.
    outcome.notActed = reclaimNotActedText(planned.headBehind);
    return outcome;
  }

  await act(outcome, approvals, input, now);
  if (!plan || !planned) return outcome;
  const recorded = await recordResult(boardFolderPath, plan.id, outcome);
  const warning = joinWarnings(planned.warning, recorded.warning);
  return { ...outcome, ...recorded.members, ...(warning !== undefined && { warning }) };
}

function reclaimNotActedText(code: string): string {
  return `The plan is recorded, but the board's head record couldn't be updated (${code}), so the board needs Repair before anything is reclaimed. Nothing was stopped or removed. Use Repair, then reclaim again.`;
}

/** The processes that were ended, Ostrand's own first. Refused ones aren't included. */
export function reclaimedPids(outcome: ReclaimOutcome): number[] {
  return [...outcome.ownProcessesKilled, ...outcome.approvedForeignOutcomes]
    .filter(({ killed }) => killed)
    .map(({ pid }) => pid);
}

/** Ends everything that the run started, as the stop button of a run does. */
async function stopLeftRun(child: OwnChildRecord): Promise<void> {
  const run = unwatchedRuns.get(child.runId);
  // The caller checks afterwards which processes are still alive.
  if (run) await stopUnwatchedRun(run).catch(() => {});
  else await stopProcesses(ownProcessFinder(child)).catch(() => {});
}

/** A process that isn't Ostrand's is only asked to end, without its descendants. */
function askToEnd(pid: number): boolean {
  try {
    return process.kill(pid, "SIGTERM");
  } catch {
    return false;
  }
}

/**
 * Checks that an approval still refers to the same process, because its id may have been reused.
 */
function bindApproval(approval: ForeignKillApproval, survey: ReclaimSurvey): BoundApproval {
  const { pid, startedAt: bound } = approval;
  const judged = survey.foreignOrphans.find((orphan) => orphan.pid === pid);
  const refuse = (refusal: string | null) => ({ approval, judged, refusal });
  if (!judged) {
    return refuse(
      `pid ${pid} is no longer reported as a foreign orphan — it may have exited, or it is now protected. Nothing was done to it.`,
    );
  }
  const now = judged.startedAt;
  switch (startedAtBinding(now, bound, survey.platform)) {
    case "unreadable":
      return refuse(
        `pid ${pid}'s start time could not be read (approval bound to ${bound}, now reported as ${now}), so the approval cannot be bound to a process; refusing.`,
      );
    case "different-process":
      return refuse(
        `pid ${pid} now reports start time ${now} but the approval was bound to ${bound}. The pid was reused; refusing.`,
      );
    case "holds":
      return refuse(null);
  }
}

/** On systems other than Windows, the start time is calculated from an age in whole seconds. */
const POSIX_STARTED_AT_TOLERANCE_MS = 2000;

export function startedAtBinding(
  reportedNow: string | null,
  boundTo: string | null,
  platform: string,
): "holds" | "different-process" | "unreadable" {
  if (reportedNow === null || boundTo === null) return "unreadable";
  if (reportedNow === boundTo) return "holds";
  const apart = Math.abs(Date.parse(reportedNow) - Date.parse(boundTo));
  return platform !== "win32" && apart <= POSIX_STARTED_AT_TOLERANCE_MS
    ? "holds"
    : "different-process";
}

const STOPPED_WITHIN_MS = 2000;

/** Takes one step after the other. */
async function act(
  outcome: ReclaimOutcome,
  approvals: readonly BoundApproval[],
  input: ReclaimInput,
  now: number,
): Promise<void> {
  const { base, repoPaths = [], worktreeGraceMs: graceMs } = input;
  const { corvaneOrphans } = outcome.survey;
  const leftRuns = new Set(corvaneOrphans.map(({ runId }) => runId));
  for (const child of await recordedOwnChildren(input)) {
    if (leftRuns.has(child.runId)) await stopLeftRun(child);
  }
  outcome.ownProcessesKilled = corvaneOrphans.map((orphan) => outcomeOf(orphan, true));
  for (const { approval, judged, refusal } of approvals) {
    const { pid } = approval;
    outcome.approvedForeignOutcomes.push(
      judged && refusal === null
        ? outcomeOf(judged, askToEnd(pid))
        : {
            pid,
            name: judged?.name ?? "unknown",
            killed: false,
            refusedReason: refusal ?? "",
            evidence: judged?.evidence ?? [],
          },
    );
  }
  // Removing temporary folders skips those of running agents, so processes that were asked to end
  // get a moment.
  const asked = reclaimedPids(outcome);
  await waitWhile(() => asked.some(isProcessAlive), STOPPED_WITHIN_MS);
  outcome.ownProcessesKilled = outcome.ownProcessesKilled.map(asItTurnedOut);
  outcome.approvedForeignOutcomes = outcome.approvedForeignOutcomes.map(asItTurnedOut);
  outcome.tempSweep = await sweepRunTempDirs(base, { now });
  for (const [index, repoPath] of repoPaths.entries()) {
    const section = outcome.survey.worktrees[index];
    const plan = section && planOf(section);
    const options = { plan, now, graceMs, liveWorkspaces: liveWorkspaces() };
    outcome.worktreeReclaims.push(await reclaimWorktrees(repoPath, options));
  }
}

function outcomeOf({ pid, name, evidence }: ProcessJudgement, killed: boolean): KillOutcome {
  const refusal = killed ? {} : { refusedReason: "the signal did not land (already gone?)" };
  return { pid, name, killed, ...refusal, evidence };
}

/** A program may ignore the signal. */
function asItTurnedOut(outcome: KillOutcome): KillOutcome {
  if (!outcome.killed || !isProcessAlive(outcome.pid)) return outcome;
  const refusedReason = "it was asked to stop and is still running";
  return { ...outcome, killed: false, refusedReason };
}

/** Uses the recorded plan and doesn't judge the copies again. */
function planOf({ reclaimable, spared, ...section }: WorktreeSurvey) {
  return { ...section, entries: [...reclaimable, ...spared] };
}

/** Records the result. What was done stays done, even if this fails. */
async function recordResult(
  boardFolderPath: string,
  planId: string,
  outcome: ReclaimOutcome,
): Promise<{ warning?: string; members: Partial<ReclaimOutcome> }> {
  const record = resultRecord(planId, outcome);
  let appended: AppendedEvent;
  try {
    appended = await appendBoardEventLine(boardFolderPath, record);
  } catch (error) {
    const reason = errorMessageOf(error);
    const resultNotRecorded = `The reclaim ran, but what it did couldn't be added to the board's record: ${reason}`;
    return { members: { resultNotRecorded } };
  }
  const members = { resultRecordId: record.id, resultChainHash: appended.chainHash };
  return { warning: appended.warning, members };
}
