/**
 * Planning a roadmap with a model. The hosted service chooses the model. Some routes need the
 * operator's approval, after which the same request is sent again with the approval.
 */
import { BYO_PROVIDERS, type ByoProvider } from "../account/account.js";
import type { JsonObject } from "../lib/json.js";
import type { HostedFailure, HostedResult } from "./hosted.js";

export const DATA_CLASSES = [
  "public",
  "internal",
  "customer_content",
  "pii",
  "financial",
  "health",
  "restricted",
] as const;
export type DataClass = (typeof DATA_CLASSES)[number];

export interface GenerateRequest {
  idea: string;
  context?: string;
  workflow?: string;
  agents?: readonly string[];
  /** How sensitive the texts are. Default: `internal`. */
  dataClasses?: readonly DataClass[];
  /** `byo` means that the operator's own API key is charged. */
  apiMode?: "metered" | "byo";
}

/** A request whose route needs approval, with the operator's reason for approving it. */
export interface GenerateApprovalRequest extends GenerateRequest {
  approvalRequestId: string;
  reason: string;
}

export interface RouteCandidate {
  provider: ByoProvider;
  model: string;
  catalogVersion: string;
  catalogHash: string;
  eligible: boolean;
  reasons: readonly string[];
  qualityValidated: boolean;
  qualityBand?: string | null;
  qualityEvidence?: string | null;
  estimatedCostUsd: number;
  adapterVersion: string;
}

export interface RoutingDecision {
  requestId: string;
  mode: "observe" | "advisory" | "enforce";
  credentialMode: "platform" | "byo";
  taskProfileHash: string;
  catalogHash: string;
  selected: RouteCandidate | null;
  candidates: readonly RouteCandidate[];
  requiresHuman: boolean;
  permitted: boolean;
  reasons: readonly string[];
  decidedAt: string;
}

/** `response` is the roadmap. The page checks its shape. */
export type GenerateAnswer =
  | HostedResult<{ response: JsonObject }, "byo_no_key">
  | (HostedFailure<"approval_required"> & {
      error: "approval_required";
      approvalRequestId: string;
      decision: RoutingDecision;
    });

/** The facts by which the service chooses a route. They don't include the texts themselves. */
export interface TaskProfile {
  taskFamily: "roadmap_generation";
  riskClass: "R1";
  dataClasses: DataClass[];
  structuredOutputRequired: true;
  estimatedInputTokens: number;
  maxOutputTokens: number;
  maxCostUsd: number;
}

const MAX_INPUT_TOKENS = 200_000;
/** An estimate of what the service adds to the operator's texts. */
const PROMPT_TOKENS = 1000;
const CHARACTERS_PER_TOKEN = 4;

export function buildTaskProfile({
  idea,
  context = "",
  dataClasses = ["internal"],
}: Pick<GenerateRequest, "idea" | "context" | "dataClasses">): TaskProfile {
  const tokens = Math.ceil((idea.length + context.length) / CHARACTERS_PER_TOKEN) + PROMPT_TOKENS;
  return {
    taskFamily: "roadmap_generation",
    riskClass: "R1",
    dataClasses: [...new Set(dataClasses)],
    structuredOutputRequired: true,
    estimatedInputTokens: Math.min(MAX_INPUT_TOKENS, tokens),
    maxOutputTokens: 3000,
    maxCostUsd: 1,
  };
}

/** The route that a one-time grant allows. */
export interface GrantedRoute {
  provider: ByoProvider;
  model: string;
  taskProfileHash: string;
  catalogHash: string;
}

/** Whether a grant covers exactly the route that was decided and shown to the operator. */
export function isGrantFor(
  { selected, ...decision }: RoutingDecision,
  grant: GrantedRoute,
): boolean {
  return (
    selected !== null &&
    selected.provider === grant.provider &&
    selected.model === grant.model &&
    decision.taskProfileHash === grant.taskProfileHash &&
    decision.catalogHash === grant.catalogHash
  );
}

export function byoProviderOf(value: unknown): ByoProvider | undefined {
  return BYO_PROVIDERS.find((known) => known === value);
}
