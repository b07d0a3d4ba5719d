import type { HostedResult } from "../../../common/hosted/hosted.js";
import type { FleetReview, FleetReviewRequest } from "../../../common/hosted/hostedReviews.js";
import { getBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";

export type FleetReviewAnswer = HostedResult<{ response: FleetReview }, "bridge_missing">;

/** Has several model providers review a project. Every failure is an answer too. */
export async function askFleetReview(request: FleetReviewRequest): Promise<FleetReviewAnswer> {
  const bridge = getBridge();
  if (!bridge) {
    return {
      ok: false,
      error: "bridge_missing",
      message:
        "Ostrand review bridge unavailable - neither the desktop IPC bridge nor the web cloud client is reachable.",
    };
  }
  try {
    return await bridge.fleetReview(request);
  } catch (error) {
    const message = `Unexpected review bridge failure: ${plainErrorText(error)}`;
    return { ok: false, error: "network", message };
  }
}

/** The review as the project's thread shows it. A score that wasn't given has no line. */
export function fleetReviewResultText(response: FleetReview): string {
  const { synthesizedResponse, veldrumScore, modelAgreement, providersQueried, requestId } =
    response;
  const facts = [
    veldrumScore !== undefined && `Veldrum score: ${veldrumScore.toFixed(2)}`,
    modelAgreement !== undefined && `Model agreement: ${modelAgreement.toFixed(2)}`,
    providersQueried.length > 0 && `Providers: ${providersQueried.join(", ")}`,
    requestId && `Request: ${requestId}`,
  ].filter(Boolean);
  return [synthesizedResponse.trim(), facts.join("\n")].filter(Boolean).join("\n\n");
}
