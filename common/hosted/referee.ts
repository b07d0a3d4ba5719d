/** Asking the hosted referee whether a return goes against recorded decisions. */

export interface DriftCompareRequest {
  /** The company whose models the agent runs on. */
  primaryVendor: string;
  /** Every further company that the referee must not come from. */
  avoidVendors?: readonly string[];
  decisions: readonly { summary: string }[];
  agentReturn: string;
  /** `auto`: nobody pressed for it. */
  origin?: "auto";
}

export interface Contradiction {
  claim: string;
  agent_side: string;
  referee_side: string;
}

/** Only a checked answer of an independent referee is one; an empty list then means no drift. */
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
