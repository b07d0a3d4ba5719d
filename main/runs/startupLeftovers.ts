import type { ReclaimOutcome, ReclaimSurvey } from "../../common/runs/leftovers.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { surveyReclaim, withoutSettledLeftovers } from "./leftovers.js";
import { type OwnChildRecord, readOwnChildRegistry } from "./ownChildren.js";
import { applyReclaim, type ReclaimInput, reclaimedPids } from "./reclaim.js";
import { sweepRunTempDirs } from "./runTempLifecycle.js";
import { takeUpEarlierRuns } from "./unwatchedRuns.js";

/** Null when it failed. */
let startupSurvey: Promise<ReclaimSurvey | null> = Promise.resolve(null);
/**
 * The run processes of earlier starts of the application, read before anything is swept away and
 * kept for as long as this one runs.
 */
let startupOwnChildren: readonly OwnChildRecord[] = [];
/** What the operator has stopped since; never offered again. */
const reclaimedLeftoverPids = new Set<number>();

/**
 * Looks at what earlier starts left behind, and only then sweeps their temp folders: the sweep
 * deletes the markers that prove a leftover to be ours. Never rejects and holds nothing up.
 */
export async function surveyAtStartUp(): Promise<void> {
  startupSurvey = surveyWithMarkers().catch((error) => {
    console.warn("[resource] startup survey failed:", error);
    return null;
  });
  const survey = await startupSurvey;
  const leftovers = survey?.corvaneOrphans.length ?? 0;
  if (leftovers > 0) {
    console.log(
      `[resource] startup survey: ${leftovers} run process(es) from a previous session may still be running`,
    );
  }
  await sweepAtStartUp();
}

async function surveyWithMarkers(): Promise<ReclaimSurvey> {
  const recorded = readOwnChildRegistry();
  await takeUpEarlierRuns(recorded);
  startupOwnChildren = await recorded;
  return await surveyReclaim({ ownChildren: startupOwnChildren });
}

async function sweepAtStartUp(): Promise<void> {
  try {
    const { removed, reclaimedBytes, root } = await sweepRunTempDirs();
    if (removed.length === 0) return;
    const directories = removed.length === 1 ? "directory" : "directories";
    console.log(
      `[resource] startup sweep reclaimed ${removed.length} run ${directories} (${Math.round(reclaimedBytes / 1024)} KB) from ${root}`,
    );
  } catch (error) {
    console.warn("[resource] startup temp sweep failed:", error);
  }
}

/** The survey of this start, without what has been stopped or has ended since. */
export async function settledStartupSurvey(): Promise<ReclaimSurvey | null> {
  const survey = await startupSurvey;
  return (
    survey &&
    withoutSettledLeftovers(survey, {
      reclaimedPids: reclaimedLeftoverPids,
      isAlive: isProcessAlive,
    })
  );
}

/** A fresh look that still knows the leftovers whose markers are gone. */
export function surveyLeftovers(): Promise<ReclaimSurvey> {
  return surveyReclaim({ extraOwnChildren: startupOwnChildren });
}

export async function reclaimLeftovers(
  request: Pick<ReclaimInput, "boardFolderPath" | "approvedForeignKills" | "repoPaths">,
): Promise<ReclaimOutcome> {
  const outcome = await applyReclaim({ ...request, extraOwnChildren: startupOwnChildren });
  for (const pid of reclaimedPids(outcome)) reclaimedLeftoverPids.add(pid);
  startupSurvey = settledStartupSurvey();
  return outcome;
}
