import type { ReclaimOutcome, ReclaimSurvey } from "../../../common/runs/leftovers.js";
import { isProcessAlive } from "../../platform/processFacts.js";
import { surveyReclaim, withoutSettledLeftovers } from "./findLeftovers.js";
import { type OwnChildRecord, readOwnChildRegistry } from "./ownChildren.js";
import { applyReclaim, type ReclaimInput, reclaimedPids } from "./reclaim.js";
import { sweepRunTempDirs } from "./runTempLifecycle.js";
import { takeUpEarlierRuns } from "./unwatchedRuns.js";

/** Null when the survey failed. */
let startupSurvey: Promise<ReclaimSurvey | null> = Promise.resolve(null);
/**
 * Processes that earlier sessions recorded. They are read before their markers are deleted, and
 * kept for the whole session.
 */
let startupOwnChildren: readonly OwnChildRecord[] = [];
/** Processes that the operator has ended since, and that aren't offered again. */
const reclaimedLeftoverPids = new Set<number>();

/**
 * Looks for leftovers of earlier sessions, and only then removes their temporary folders, because
 * these contain the markers that identify a leftover. Never rejects, and nothing waits for it.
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

/** The survey from the start, without processes that were stopped or have ended since. */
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

/** A new survey that still knows the leftovers whose markers were deleted. */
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
