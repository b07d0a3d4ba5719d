/** Asks the hosted referee whether a return contradicts recorded decisions. */

export interface DriftCompareRequest {
  /** The company whose models the agent runs on. */
  primaryVendor: string;
  /** Further companies that the referee must not be from. */
  avoidVendors?: readonly string[];
  decisions: readonly { summary: string }[];
  agentReturn: string;
  /** `auto` means that the check began without the operator's click. */
  origin?: "auto";
}

export interface Contradiction {
  claim: string;
  agent_side: string;
  referee_side: string;
}

/**
 * `ok` means that an independent referee gave a valid answer. Only then does an empty list mean
 * that there is no drift.
 */
export type DriftCompareResult =
  | {
      ok: true;
      contradictions: readonly Contradiction[];
      refereeVendor: string;
      refereeModel: string;
      seals: number | null;
    }
  | DriftCompareFailure;

export interface DriftCompareFailure {
  ok: false;
  error: "no_licence" | "expired" | "network" | "invalid_request" | "could_not_check";
  message: string;
  code?: "referee_not_independent" | "vendor_not_supported";
}
