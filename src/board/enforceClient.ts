/*
 * Sends a text to the service and turns the loosely typed answer into a `DispatchVerdict`.
 * `screenDispatchContent` makes the request, and `parseEnforceVerdict` reads the answer field by
 * field, with a fallback where one is missing. Null means that there is no verdict, which is not
 * the same as a good one.
 */
import {
  type AutonomyAdvisory,
  type DispatchVerdict,
  SCREENING_ACTIONS,
} from "../../common/board/evidenceLinks.js";
import {
  isJsonObject,
  type JsonObject,
  membersOf,
  textOrAbsent,
  textOrEmpty,
} from "../../common/lib/json.js";
import {
  askService,
  EVIDENCE_SERVICE,
  isServiceConfigured,
  nullOnFailure,
} from "./evidenceService.js";

/**
 * Has the evidence service score a text before an agent gets it. The result is advice and never
 * stops anything.
 */

const CONTENT_MAX = 20_000;

export async function screenDispatchContent(
  { content, sessionId }: { content: string; sessionId?: string },
  service = EVIDENCE_SERVICE,
): Promise<DispatchVerdict | null> {
  // The limit applies to the trimmed text: 20,000 characters with spaces around them are sent
  // whole, and 20,001 are cut and marked as `truncated`.
  const text = content.trim();
  if (!isServiceConfigured(service) || text === "") return null;
  return await nullOnFailure("[enforce]", "screenDispatchContent", async () => {
    const body = {
      content: text.slice(0, CONTENT_MAX),
      ...(sessionId && { session_id: sessionId }),
    };
    const answer = await askService(service, {
      part: "Enforce",
      path: "/v1/enforce",
      body,
      // All calls without one would share one reputation.
      token: "needed",
    });
    return parseEnforceVerdict(answer, text.length > CONTENT_MAX);
  });
}

export function parseEnforceVerdict(
  answer: JsonObject,
  truncated: boolean,
): DispatchVerdict | null {
  // An action that isn't in the list makes the whole answer unusable, because the rest can't be
  // shown without it.
  const action = SCREENING_ACTIONS.find((known) => known === answer.action);
  if (!action) {
    const given = textOrEmpty(answer.action);
    console.warn(`[enforce] unrecognized action '${given}' — dropping verdict`);
    return null;
  }
  // Entries that aren't objects are skipped. `pii: { status: "flagged" }` has no name or score of
  // its own, so it becomes module "pii" with a risk score of 0.
  const modules = Object.entries(membersOf(answer.module_results)).flatMap(([key, result]) =>
    isJsonObject(result)
      ? {
          module: textOrAbsent(result.module) || key,
          status: textOrAbsent(result.status) ?? "unknown",
          riskScore: numberOr0(result.risk_score),
        }
      : [],
  );
  return {
    action,
    blocked: Boolean(answer.blocked),
    reason: textOrAbsent(answer.reason) ?? null,
    trustScore: numberOr0(answer.trust_score),
    trustReasoning: textOrAbsent(answer.trust_reasoning) || null,
    modules,
    requestId: textOrEmpty(answer.request_id),
    checkedAt: textOrAbsent(answer.timestamp) || new Date().toISOString(),
    truncated,
    autonomyAdvisory: parseAutonomyAdvisory(answer),
  };
}

function parseAutonomyAdvisory(answer: JsonObject): AutonomyAdvisory | null {
  const { advisory, mode, weakest_dimension } = membersOf(
    membersOf(answer.core_enforcement).autonomy_governance,
  );
  // Requires exactly `true` and a mode that isn't empty. Otherwise there is no advisory, rather
  // than a partly filled one.
  if (advisory !== true || typeof mode !== "string" || mode === "") return null;
  const { name, value } = membersOf(weakest_dimension);
  return {
    advisory,
    mode,
    weakestDimensionName: textOrAbsent(name) || null,
    weakestDimensionValue: typeof value === "number" ? value : null,
  };
}

/**
 * A missing score and a real 0 look the same afterwards.
 */
function numberOr0(value: unknown): number {
  return typeof value === "number" ? value : 0;
}
