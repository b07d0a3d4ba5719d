import {
  askProviders,
  boundedFor,
  DEFAULT_PROVIDERS,
  missingText,
} from "../../common/hosted/askProviders.js";
import {
  type HostedDependencies,
  REJECTED_IN_DESKTOP,
  validationFailure,
} from "../../common/hosted/callHosted.js";
import type { HostedResult } from "../../common/hosted/hosted.js";
import type { FleetComparison } from "../../common/hosted/hostedReviews.js";
import { isJsonObject } from "../../common/lib/json.js";

const MAX_COMPARE_RETURN_BODY = 60_000;
const MAX_CANON_ATTACHMENT = 180_000;

/** The page accepts a contradiction only if both quotes match the texts exactly. */
const COMPARE_SYSTEM_PROMPT = [
  "You are Ostrand decision-drift comparison.",
  "The attachment lists the operator's recorded decisions for one project, each with a stable decision id.",
  "Compare the agent return in the prompt against those recorded decisions.",
  'Respond with ONLY a JSON object — no markdown, no commentary: {"contradictions":[{"decisionRef":"<decision id from the attachment>","decisionQuote":"<verbatim substring of that decision\'s chosen text or one of its rejected alternatives>","returnQuote":"<verbatim substring of the agent return>","reason":"<one sentence>"}]}.',
  "Only report a contradiction when the return proposes or asserts something the recorded decision rejected or forecloses.",
  "Every quote must be copied character-for-character from the source text.",
  'If there are no contradictions, respond {"contradictions":[]}.',
].join(" ");

/**
 * Compares a return with the recorded decisions. The result is text from the models and nothing
 * more.
 */
export async function handleFleetCompare(
  input: unknown,
  dependencies: HostedDependencies,
): Promise<HostedResult<{ response: FleetComparison }>> {
  if (!isJsonObject(input)) return validationFailure("input must be an object");
  const missing = missingText(input, ["projectId", "returnBody", "canonText"]);
  if (missing) return validationFailure(missing);
  return askProviders(
    {
      name: "compare",
      prompt: boundedFor(
        String(input.returnBody),
        MAX_COMPARE_RETURN_BODY,
        "agent return truncated for comparison",
      ),
      persona: COMPARE_SYSTEM_PROMPT,
      providers: DEFAULT_PROVIDERS,
      attachment: {
        filename: "corvane-recorded-decisions.txt",
        text: boundedFor(
          String(input.canonText),
          MAX_CANON_ATTACHMENT,
          "recorded decisions truncated for comparison",
        ),
      },
      words: {
        signedOut:
          "Ostrand cloud is not signed in. The deterministic decision check still ran; sign in to run the automated comparison.",
        expired: REJECTED_IN_DESKTOP,
      },
      unreachable: "Network error calling drift comparison",
      read: (_answer, joined) => joined,
    },
    dependencies,
  );
}
