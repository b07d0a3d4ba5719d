/*
 * Sends a review request over the bridge and turns the review that comes back into text for a
 * thread. `askFleetReview` answers a missing bridge and a thrown error in the same failed form, so
 * its callers handle one kind of result. `fleetReviewResult` cleans the text line by line, cuts it
 * to a fixed length and adds the known facts below it.
 */
import type { HostedResult } from "../../../common/hosted/hosted.js";
import type { FleetReview, FleetReviewRequest } from "../../../common/hosted/hostedReviews.js";
import { displayText } from "../../../common/lib/displayText.js";
import { serviceWords } from "../../../common/lib/serviceWords.js";
import { paidCall } from "../../account/credits.js";
import { getBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { keptText } from "../state/keptText.js";

export type FleetReviewAnswer = HostedResult<{ response: FleetReview }, "bridge_missing">;

/** Lets models from several providers review a project. A failure is returned, not thrown. */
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
    // The `await` matters: if the promise were returned bare, its rejection would bypass the
    // `catch` below.
    return await paidCall(() => bridge.fleetReview(request));
  } catch (error) {
    const message = `Unexpected review bridge failure: ${plainErrorText(error)}`;
    return { ok: false, error: "network", message };
  }
}

const KEPT_CHARS = 200_000;
const CUT_NOTE = "This is the beginning. Ostrand keeps the first 200,000 characters of a review.";

/** The review as a message for the project's thread. Missing scores are left out. */
export function fleetReviewResult(response: FleetReview): ReturnType<typeof keptText> {
  const { synthesizedResponse, veldrumScore, modelAgreement, providersQueried, requestId } =
    response;
  // Scores are compared with undefined, so a score of 0 stays and reads "0.00". An empty request
  // id or provider list leaves no line.
  const facts = [
    veldrumScore !== undefined && `Veldrum score: ${veldrumScore.toFixed(2)}`,
    modelAgreement !== undefined && `Model agreement: ${modelAgreement.toFixed(2)}`,
    providersQueried.length > 0 && `Providers: ${serviceWords(providersQueried.join(", "))}`,
    requestId && `Request: ${serviceWords(requestId)}`,
  ].filter(Boolean);
  const lines = synthesizedResponse
    .split(/\r?\n/)
    .map((line) => displayText(line.replaceAll("\t", "  ")));
  const review = keptText(lines.join("\n").trim(), KEPT_CHARS, CUT_NOTE);
  // The facts are added after the cut, so a long review can't push them out, and the body may
  // exceed KEPT_CHARS by their length.
  return { ...review, body: [review.body, facts.join("\n")].filter(Boolean).join("\n\n") };
}
