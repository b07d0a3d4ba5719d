import type { WendrelBundle } from "./evidenceLinks.js";

export type DispatchMode = "execute" | "review" | "continue";

/** What the page sends to hand a task to an agent. */
export interface DispatchRequest {
  boardFolderPath: string;
  /** The packet. */
  filePath: string;
  taskId: string;
  /** The agent's display label, or its id. */
  agent: string;
  /** The registry id. */
  agentId?: string;
  /** Default: `execute`. */
  mode?: DispatchMode | null;
  note?: string;
  /** SHA-256 of the packet's text as the caller last saw it. */
  expectedHash?: string;
  /** The repository to make the agent's own copy from. */
  sandboxRepoPath?: string;
  /** Where the agent will be started when no repository is named. */
  workFolder?: string;
  /** Checked at the border; a bad one is left out of the brief. */
  wendrelBundle?: WendrelBundle;
  /** Checked at the border; a bad one is left out of the brief. */
  continuityCanon?: DispatchCanon;
  /** A change-request round. */
  revision?: DispatchRevision;
}

/** The operator's recorded decisions for the project, as the agent reads them. */
export interface DispatchCanon {
  projectId: string;
  lines: string[];
  decisionCount: number;
  snapshotRecordId?: string;
  snapshotVerifyUrl?: string;
}

export interface DispatchRevision {
  reason: string;
  requestedAt: string;
}

export interface DispatchResult {
  filePath: string;
  filename: string;
  /** SHA-256 of the packet's text after the dispatch. */
  hash: string;
  /** Only when the dispatch is recorded but the packet couldn't be updated. */
  unfinished?: { step: "packet"; path: string; code: string }[];
  agent: string;
  mode: DispatchMode;
  /** The instruction file of this dispatch alone. */
  inboxPath: string;
  /** The agent's one hand-off file, rewritten by every dispatch. */
  handoffPath: string;
  eventPath: string;
  sandbox: { workspace: string; branch: string } | null;
  continuityCanonIncluded: boolean;
  warning?: string;
}
