import type { TavrinBridge } from "../../../common/bridge.js";
import type { DriftCompareRequest, DriftCompareResult } from "../../../common/hosted/referee.js";
import { paidCall } from "../../account/credits.js";
import { automaticHold, checkBoundary } from "../../boundaries/checkBoundary.js";
import { boundaryScope } from "../../lanes/boundaryScope.js";
import { enforceRefereeIndependence } from "./refereeChoice.js";

/**
 * Asks the hosted referee, if the operator's boundaries for these projects allow it. An answer from
 * a company that had to be avoided is rejected.
 */
export async function askReferee(
  bridge: Pick<TavrinBridge, "driftCompare">,
  request: DriftCompareRequest,
  projectIds: readonly string[],
): Promise<DriftCompareResult> {
  const held = await holdOf(request, projectIds);
  if (held !== null) {
    return { ok: false, error: "could_not_check", code: "held_by_boundary", message: held };
  }
  const { primaryVendor, avoidVendors = [] } = request;
  const avoided = [...new Set([primaryVendor, ...avoidVendors])];
  const answer = await paidCall(() => bridge.driftCompare({ ...request, avoidVendors: avoided }));
  return enforceRefereeIndependence(answer, avoided);
}

/** Why the operator's boundaries forbid a check that begins by itself, or null if they don't. */
export function automaticRefereeHold(projectIds: readonly string[]): string | null {
  return automaticHold({ kind: "drift-compare", ...boundaryScope(projectIds) });
}

async function holdOf(
  { origin }: DriftCompareRequest,
  projectIds: readonly string[],
): Promise<string | null> {
  if (origin === "auto") return automaticRefereeHold(projectIds);
  const action = { kind: "drift-compare", ...boundaryScope(projectIds) } as const;
  const decision = await checkBoundary(action);
  return decision.allowed ? null : decision.message;
}
