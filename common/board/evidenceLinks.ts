/**
 * Links each dispatch to the evidence that was sent with it. Stored by task, beside the board's
 * record.
 */

/** The period that the selected records cover. */
export const BUNDLE_SCOPES = ["today", "week", "month", "archive", "custom"] as const;
export type BundleScope = (typeof BUNDLE_SCOPES)[number];

export interface WendrelBundleRecord {
  id: string;
  recordType: string;
  sourceRef: string | null;
  contentText: string;
  thisRecordHash: string;
}

/** Hashed records of a hosted service, which the agent receives word for word. */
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

/** Signed proof that a return answers a certain dispatch. */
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

/** The result of screening a dispatch's text. It is advice and never stops a dispatch. */
export interface DispatchVerdict {
  action: ScreeningAction;
  blocked: boolean;
  reason: string | null;
  trustScore: number;
  trustReasoning: string | null;
  modules: readonly { module: string; status: string; riskScore: number }[];
  requestId: string;
  checkedAt: string;
  /** The text was too long and was cut before screening. */
  truncated: boolean;
  /** Missing in a verdict that was read back from the board. */
  autonomyAdvisory?: AutonomyAdvisory | null;
}

export interface AutonomyAdvisory {
  advisory: true;
  mode: string;
  weakestDimensionName: string | null;
  weakestDimensionValue: number | null;
}

/** The file `<board>/.corvane/wendrel-links.json`. */
export interface WendrelLinksDocument {
  version: 2;
  injectionLinks: Readonly<Record<string, WendrelDispatchLink>>;
  signalLinks: Readonly<Record<string, WendrelSignalLink>>;
  dispatchVerdicts: Readonly<Record<string, DispatchVerdict>>;
}
