/** Reviews and comparisons by several model providers of the hosted service. */

export interface FleetReviewRequest {
  missionId: string;
  prompt: string;
  workflow?: string;
  sourceKind?: string;
  sourceTarget?: string;
  sourceContext?: string;
  /** Lower-case ids; the service's usual pair when absent. */
  providers?: readonly string[];
}

/** A score that the service didn't give is absent: shown as 0 it would be a very low one. */
export interface FleetReview {
  synthesizedResponse: string;
  veldrumScore?: number;
  modelAgreement?: number;
  providersQueried: string[];
  providerResponses?: Record<string, ProviderResponse>;
  requestId: string;
}

export interface ProviderResponse {
  response: string;
  model: string;
  latencyMs?: number;
}

export interface FleetCompareRequest {
  projectId: string;
  /** The agent's return. */
  returnBody: string;
  /** The project's recorded decisions. */
  canonText: string;
}

/** Without any score: none may stand for drift. */
export type FleetComparison = Pick<FleetReview, "synthesizedResponse" | "requestId">;
