import type { ReclaimSurvey, WorktreeSurvey } from "../../../common/runs/leftovers.js";
import { planWorktreeReclaim } from "../../copies/worktreeReclaim.js";
import { liveWorkspaces } from "../runRecords.js";
import {
  findOwnChildren,
  mergeOwnChildren,
  type OwnChildRecord,
  readOwnChildRegistry,
} from "./ownChildren.js";
import { type ProcessInventory, readProcessInventory } from "./processInventory.js";
import { classifyProcesses } from "./processJudgement.js";
import { planRunTempSweep } from "./runTempLifecycle.js";

const PROTECTED_SAMPLES = 25;

export interface SurveyOptions {
  /** The folder for temporary files. Default: that of the system. */
  base?: string;
  now?: number;
  selfPid?: number;
  inventory?: ProcessInventory;
  /** Replaces what the temporary folders of runs record now. */
  ownChildren?: readonly OwnChildRecord[];
  /** Added to that: processes whose records an earlier clean-up has removed. */
  extraOwnChildren?: readonly OwnChildRecord[];
  idleHoursThreshold?: number;
  /** Repositories whose isolated copies are examined. Default: none. */
  repoPaths?: readonly string[];
  worktreeGraceMs?: number;
}

/** Finds what agent runs have left on this computer. Removes and stops nothing. */
export async function surveyReclaim(options: SurveyOptions = {}): Promise<ReclaimSurvey> {
  const { base, now = Date.now(), selfPid = process.pid, idleHoursThreshold } = options;
  const inventory = options.inventory ?? (await readProcessInventory({ now }));
  const ownChildren = await findOwnChildren(await recordedOwnChildren(options));
  const context = { selfPid, ownChildren, now, idleHoursThreshold };
  const judgements = classifyProcesses(inventory, context);
  const ofClass = (name: string) => judgements.filter((judgement) => judgement.class === name);
  const spared = ofClass("protected");
  const { root, entries } = await planRunTempSweep(base, { now });

  return {
    at: new Date(now).toISOString(),
    platform: inventory.platform,
    inventoryOk: inventory.ok,
    ...(inventory.error !== undefined && { inventoryError: inventory.error }),
    inventoryLimits: inventory.limits,
    processCount: inventory.samples.length,
    deniedCount: inventory.deniedCount,
    corvaneOrphans: ofClass("corvane-orphan"),
    foreignOrphans: ofClass("foreign-orphan"),
    protectedCount: spared.length,
    protectedSamples: spared.slice(0, PROTECTED_SAMPLES),
    insufficientEvidenceCount: ofClass("insufficient-evidence").length,
    tempRoot: root,
    reclaimableTempDirs: entries.flatMap(({ wouldRemove, ...entry }) =>
      wouldRemove ? [entry] : [],
    ),
    worktrees: await surveyWorktrees(options, now),
  };
}

export async function recordedOwnChildren(options: SurveyOptions): Promise<OwnChildRecord[]> {
  return mergeOwnChildren(
    options.ownChildren ?? (await readOwnChildRegistry(options.base)),
    options.extraOwnChildren ?? [],
  );
}

/** One repository after the other, because each needs several git commands for every copy. */
async function surveyWorktrees(
  { repoPaths = [], worktreeGraceMs: graceMs }: SurveyOptions,
  now: number,
): Promise<WorktreeSurvey[]> {
  const sections: WorktreeSurvey[] = [];
  for (const repoPath of repoPaths) {
    const options = { now, graceMs, liveWorkspaces: liveWorkspaces() };
    const { entries, ...section } = await planWorktreeReclaim(repoPath, options);
    sections.push({
      ...section,
      reclaimable: entries.filter((entry) => entry.class === "reclaimable"),
      spared: entries.filter((entry) => entry.class === "spared"),
    });
  }
  return sections;
}

/**
 * Removes processes that were stopped or have ended since the survey. Nothing is added or judged
 * again.
 */
export function withoutSettledLeftovers(
  survey: ReclaimSurvey,
  settled: { reclaimedPids: ReadonlySet<number>; isAlive: (pid: number) => boolean },
): ReclaimSurvey {
  const remains = ({ pid }: { pid: number }) =>
    !settled.reclaimedPids.has(pid) && settled.isAlive(pid);
  const corvaneOrphans = survey.corvaneOrphans.filter(remains);
  const foreignOrphans = survey.foreignOrphans.filter(remains);
  const isSame =
    corvaneOrphans.length === survey.corvaneOrphans.length &&
    foreignOrphans.length === survey.foreignOrphans.length;
  return isSame ? survey : { ...survey, corvaneOrphans, foreignOrphans };
}
