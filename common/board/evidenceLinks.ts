/** What ties a dispatch to the evidence that went with it, by task; kept beside the board. */

/** The time window of the records that went along. */
export const BUNDLE_SCOPES = ["today", "week", "month", "archive", "custom"] as const;
export type BundleScope = (typeof BUNDLE_SCOPES)[number];

export interface WendrelBundleRecord {
  id: string;
  recordType: string;
  sourceRef: string | null;
  contentText: string;
  thisRecordHash: string;
}

/** Hashed records of a hosted service that the agent is given word for word. */
export interface WendrelBundle {
  bundleHash: string;
  scope: string;
  assembledAt: string;
  records: WendrelBundleRecord[];
  truncated: boolean;
  note: string | null;
}

export interface WendrelDispatchLink {
  injectionId: string;
  bundleHash: string;
  scope: BundleScope;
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

export const SCREENING_ACTIONS = ["allow", "warn", "block", "escalate"] as const;
type ScreeningAction = (typeof SCREENING_ACTIONS)[number];

/** How the text of a dispatch was screened. Advisory: it never stops one. */
export interface DispatchVerdict {
  action: ScreeningAction;
  blocked: boolean;
  reason: string | null;
  trustScore: number;
  trustReasoning: string | null;
  modules: readonly { module: string; status: string; riskScore: number }[];
  requestId: string;
  checkedAt: string;
  /** The text was cut before it was screened. */
  truncated: boolean;
  /** Lost once the verdict was read back from the board. */
  autonomyAdvisory?: AutonomyAdvisory | null;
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
