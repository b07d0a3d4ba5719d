/** What ties a dispatch to the evidence that went with it, by task; kept beside the board. */

export interface WendrelDispatchLink {
  injectionId: string;
  bundleHash: string;
  scope: string;
  recordCount: number;
  assembledAt: string;
}

/** The signed proof that a return answers a dispatch. */
export interface WendrelSignalLink {
  boundInjectionId: string;
  originalInjectionId: string;
  responseHash: string;
  keyId: string;
  boundAt: string;
  tenantId: string;
  projectId: string;
  bundleHash: string;
  agentName: string;
  injectedAt: string;
  responseRecordedAt: string;
  signature: string;
}

/** How the text of a dispatch was screened. Advisory: it never stops one. */
export interface DispatchVerdict {
  action: "allow" | "warn" | "block" | "escalate";
  blocked: boolean;
  reason: string | null;
  trustScore: number;
  trustReasoning: string | null;
  modules: readonly { module: string; status: string; riskScore: number }[];
  requestId: string;
  checkedAt: string;
  /** The text was cut before it was screened. */
  truncated: boolean;
  autonomyAdvisory: AutonomyAdvisory | null;
}

export interface AutonomyAdvisory {
  advisory: true;
  mode: string;
  weakestDimensionName: string | null;
  weakestDimensionValue: number | null;
}

/** `<board>/.corvane/wendrel-links.json`. */
export interface WendrelLinksDocument {
  version: 2;
  injectionLinks: Readonly<Record<string, WendrelDispatchLink>>;
  signalLinks: Readonly<Record<string, WendrelSignalLink>>;
  dispatchVerdicts: Readonly<Record<string, DispatchVerdict>>;
}
