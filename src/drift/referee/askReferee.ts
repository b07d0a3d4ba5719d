import type { TavrinBridge } from "../../../common/bridge.js";
import type { DriftCompareRequest, DriftCompareResult } from "../../../common/hosted/referee.js";
import { paidCall } from "../../account/credits.js";
import { enforceRefereeIndependence } from "./refereeChoice.js";

/** Asks the hosted referee. An answer from a company that had to be avoided is rejected. */
export async function askReferee(
  bridge: Pick<TavrinBridge, "driftCompare">,
  request: DriftCompareRequest,
): Promise<DriftCompareResult> {
  const { primaryVendor, avoidVendors = [] } = request;
  const avoided = [...new Set([primaryVendor, ...avoidVendors])];
  const answer = await paidCall(() => bridge.driftCompare({ ...request, avoidVendors: avoided }));
  return enforceRefereeIndependence(answer, avoided);
}
