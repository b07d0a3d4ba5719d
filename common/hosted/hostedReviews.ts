/** Reviews and comparisons that several model providers make for the hosted service. */

export interface FleetReviewRequest {
  missionId: string;
  prompt: string;
  workflow?: string;
  sourceKind?: string;
  sourceTarget?: string;
  sourceContext?: string;
  /** Lower-case ids. When absent, the service uses its default pair. */
  providers?: readonly string[];
}

/** A score that the service didn't give is absent, since 0 would read as a very low one. */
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
  /** The text of the agent's return. */
  returnBody: string;
  /** The project's recorded decisions. */
  canonText: string;
}

/** Has no score, so that none can be mistaken for a measure of drift. */
export type FleetComparison = Pick<FleetReview, "synthesizedResponse" | "requestId">;
