/**
 * Reports a run that is paid for with the operator's own API key to the hosted service: its
 * specification, start and result.
 */
import type { ByoProvider } from "../../../common/account/account.js";
import { byoProviderOf } from "../../../common/hosted/roadmapRouting.js";
import {
  mapHttpError,
  type RoutingDependencies,
  routingFetch,
} from "../../../common/hosted/routing.js";
import { isAmount } from "../../../common/hosted/routingAnswers.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject, isNonEmptyText, type JsonObject } from "../../../common/lib/json.js";

export interface ByoDependencies extends RoutingDependencies {
  /** Renews a refused token, even when one is stored. */
  refreshAuth(): Promise<boolean>;
  /** Replaces the model providers in a development build. */
  outsideBase: string | null;
}

export interface ByoExecutionSpec {
  promptTemplateVersion: string;
  systemPrompt: string;
  roadmapJsonSchema: JsonObject;
  specHash: string;
}

export interface ByoClaim {
  executionId: string;
  /** Allows reporting the result once. */
  outcomeToken: string;
  provider: ByoProvider;
  model: string;
  maxOutputTokens: number;
  maxCostUsd: number;
  /** Per million tokens. */
  inputPerMtokUsd: number;
  outputPerMtokUsd: number;
}

export interface ByoOutcomeReport {
  status:
    | "completed"
    /** The claim was for another route, so the provider wasn't called. */
    | "cancelled"
    | "cost_limit_exceeded"
    | "invalid_server_evidence_claim"
    | "invalid_output"
    | "model_identity_mismatch"
    | "provider_failed";
  actualModel: string;
  inputTokens: number;
  outputTokens: number;
  latencyMs: number;
  promptHash: string;
  contextHash: string;
  /** Present only for a valid roadmap. */
  outputHash?: string;
}

type ReportedOutcome =
  | { ok: true; outcome: { recordedStatus: string; receipt: JsonObject } }
  | { ok: false; message: string };

export function parseByoSpec(value: unknown): ByoExecutionSpec | undefined {
  if (!isJsonObject(value)) return undefined;
  const { promptTemplateVersion, systemPrompt, roadmapJsonSchema, specHash } = value;
  const isWhole =
    typeof promptTemplateVersion === "string" &&
    isNonEmptyText(systemPrompt) &&
    isJsonObject(roadmapJsonSchema) &&
    typeof specHash === "string" &&
    /^[0-9a-f]{64}$/.test(specHash);
  return isWhole ? { promptTemplateVersion, systemPrompt, roadmapJsonSchema, specHash } : undefined;
}

export function parseByoClaim(value: unknown): ByoClaim | undefined {
  if (!isJsonObject(value)) return undefined;
  const { executionId, outcomeToken, model, maxOutputTokens, maxCostUsd } = value;
  const { inputPerMtokUsd, outputPerMtokUsd } = value;
  const provider = byoProviderOf(value.provider);
  const isWhole =
    provider !== undefined &&
    isNonEmptyText(executionId) &&
    isNonEmptyText(outcomeToken) &&
    isNonEmptyText(model) &&
    isAmount(maxOutputTokens) &&
    isAmount(maxCostUsd) &&
    isAmount(inputPerMtokUsd) &&
    isAmount(outputPerMtokUsd);
  if (!isWhole) return undefined;
  return {
    executionId,
    outcomeToken,
    provider,
    model,
    maxOutputTokens,
    maxCostUsd,
    inputPerMtokUsd,
    outputPerMtokUsd,
  };
}

const MAX_REPORTED_MODEL_CHARS = 128;

function boundedModelId(model: string): string {
  return model.length > MAX_REPORTED_MODEL_CHARS
    ? `${model.slice(0, MAX_REPORTED_MODEL_CHARS - 1)}…`
    : model;
}

/**
 * Reports the result of a run. It tries twice at most, because the token may have expired while the
 * model was working.
 */
export async function reportByoOutcome(
  dependencies: ByoDependencies,
  firstToken: string,
  claim: ByoClaim,
  report: ByoOutcomeReport,
  secrets: readonly string[],
): Promise<ReportedOutcome> {
  const { executionId, outcomeToken, provider } = claim;
  const { status, actualModel, ...rest } = report;
  const body: JsonObject = {
    executionId,
    outcomeToken,
    status,
    actualProvider: provider,
    actualModel: boundedModelId(actualModel),
    ...rest,
  };
  const first = await attempt(dependencies, body, firstToken, [...secrets, outcomeToken]);
  if (first.ok || first.isFinal) return first;
  if (first.isRefusedToken) await dependencies.refreshAuth().catch(() => false);
  const token = await dependencies.getToken().catch(() => null);
  return token ? attempt(dependencies, body, token, [...secrets, outcomeToken, token]) : first;
}

type Attempt =
  | Extract<ReportedOutcome, { ok: true }>
  | { ok: false; message: string; isFinal: boolean; isRefusedToken?: boolean };

async function attempt(
  dependencies: ByoDependencies,
  body: JsonObject,
  token: string,
  secrets: readonly string[],
): Promise<Attempt> {
  try {
    const answer = await routingFetch(dependencies, { path: "/byo/outcome", body, token, secrets });
    const { status } = answer;
    if (!answer.ok) {
      const { message } = mapHttpError(answer, secrets);
      const isRefusedToken = status === 401;
      return { ok: false, message, isFinal: !isRefusedToken && status < 500, isRefusedToken };
    }
    const { recordedStatus, receipt } = answer.data ?? {};
    return typeof recordedStatus === "string" && isJsonObject(receipt)
      ? { ok: true, outcome: { recordedStatus, receipt } }
      : { ok: false, message: "the outcome response was malformed", isFinal: true };
  } catch (error) {
    return { ok: false, message: errorMessageOf(error), isFinal: !dependencies.isSessionCurrent() };
  }
}
