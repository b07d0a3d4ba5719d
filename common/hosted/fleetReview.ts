/*
 * Checks a review request and hands it to `askProviders` with a fixed persona, the chosen
 * providers and, if there is one, the source text as an attachment. `reviewOf` returns either the
 * cleaned fields or a sentence about a problem, and such a sentence goes back as a validation
 * failure before anything is sent. For a successful answer `read` adds the review's own fields to
 * the joined ones. Values of the wrong type are dropped there without failing the review.
 */
import { isJsonObject, type JsonValue, textsIn, trimmedText } from "../lib/json.js";
import { askProviders, boundedFor, DEFAULT_PROVIDERS, missingText } from "./askProviders.js";
import {
  type HostedDependencies,
  REJECTED_IN_DESKTOP,
  type SignInWords,
  validationFailure,
} from "./callHosted.js";
import type { HostedResult } from "./hosted.js";
import type { FleetReview, ProviderResponse } from "./hostedReviews.js";

const MAX_SOURCE_CONTEXT = 180_000;

const PERSONA =
  "You are Ostrand hosted review. Review the mission like an agentic engineering regulator: identify blockers, evidence gaps, implementation risks, and the next concrete action. Be specific, cite source filenames or quoted snippets when provided, and do not claim that local Codex/Claude/Cursor agents ran.";

const DESKTOP_WORDS: SignInWords = {
  signedOut:
    "Ostrand cloud is not signed in. Sign in to run hosted reviews without local agent accounts.",
  expired: REJECTED_IN_DESKTOP,
};

/** Has several model providers review a project, for an operator without agents or API keys. */
export async function handleFleetReview(
  input: unknown,
  dependencies: HostedDependencies,
  words = DESKTOP_WORDS,
): Promise<HostedResult<{ response: FleetReview }>> {
  const request = reviewOf(input);
  if (typeof request === "string") return validationFailure(request);
  const { prompt, providers, sourceContext } = request;
  return askProviders(
    {
      name: "review",
      prompt,
      persona: PERSONA,
      providers,
      attachment: sourceContext
        ? { filename: "corvane-source-context.txt", text: sourceContext }
        : undefined,
      words,
      unreachable: "Network error calling hosted review",
      // Tests the type and not the truth of the numbers, so a score of 0 is kept. A missing number
      // leaves its key out altogether.
      read(answer, joined) {
        const { veldrum_score: score, model_agreement: agreement } = answer;
        const responses = providerResponsesOf(answer.provider_responses);
        return {
          ...joined,
          ...(typeof score === "number" && { veldrumScore: score }),
          ...(typeof agreement === "number" && { modelAgreement: agreement }),
          providersQueried: textsIn(answer.providers_queried),
          ...(responses && { providerResponses: responses }),
        };
      },
    },
    dependencies,
  );
}

const OPTIONAL_TEXTS = ["workflow", "sourceKind", "sourceTarget", "sourceContext"];

function reviewOf(input: unknown) {
  if (!isJsonObject(input)) return "input must be an object";
  const missing = missingText(input, ["missionId", "prompt"]);
  if (missing) return missing;
  // A null is refused too, since only undefined counts as absent.
  const wrong = OPTIONAL_TEXTS.find(
    (field) => input[field] !== undefined && typeof input[field] !== "string",
  );
  if (wrong) return `${wrong} must be a string if present`;
  const { prompt, providers, sourceContext } = input;
  if (providers !== undefined && !Array.isArray(providers)) {
    return "providers must be an array if present";
  }
  // -1 stands for "no blank entry" and also for an absent list.
  const blank = providers?.findIndex((provider) => !trimmedText(provider)) ?? -1;
  if (blank >= 0) return `providers[${blank}] must be a non-empty string`;
  // An absent source context becomes an empty string before it is bounded, and the handler
  // attaches nothing for an empty text.
  return {
    prompt: String(prompt).trim(),
    providers: providerList(textsIn(providers)),
    sourceContext: boundedFor(
      String(sourceContext ?? ""),
      MAX_SOURCE_CONTEXT,
      "source context truncated for hosted review",
    ),
  };
}

/**
 * `["Alpha", " alpha "]` becomes `["alpha"]`, so no provider is asked twice because of its
 * spelling. An empty list means the default providers.
 */
function providerList(providers: readonly string[]): string[] {
  const ids = new Set(providers.map((provider) => provider.trim().toLowerCase()));
  return ids.size > 0 ? [...ids] : DEFAULT_PROVIDERS;
}

/**
 * An entry that isn't an object or has no response text is skipped, so one provider's failure
 * doesn't hide the others. The provider's key stands in for a missing model name.
 */
function providerResponsesOf(
  answers: JsonValue | undefined,
): Record<string, ProviderResponse> | undefined {
  if (!isJsonObject(answers)) return undefined;
  const read: [provider: string, response: ProviderResponse][] = [];
  for (const [provider, answer] of Object.entries(answers)) {
    if (!isJsonObject(answer)) continue;
    const { response, model, latency_ms: latencyMs } = answer;
    if (typeof response !== "string" || !response) continue;
    read.push([
      provider,
      {
        response,
        model: typeof model === "string" ? model : provider,
        ...(typeof latencyMs === "number" && { latencyMs }),
      },
    ]);
  }
  // Undefined instead of an empty object lets `read` leave the field out.
  return read.length > 0 ? Object.fromEntries(read) : undefined;
}
