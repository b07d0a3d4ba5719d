import type { WendrelBundle } from "./evidenceLinks.js";

export type DispatchMode = "execute" | "review" | "continue";

/** The page's request to hand a task to an agent. */
export interface DispatchRequest {
  boardFolderPath: string;
  /** The path of the packet. */
  filePath: string;
  taskId: string;
  /** The agent's display label, or its id. */
  agent: string;
  /** The agent's id in the agent list. */
  agentId?: string;
  /** Default: `execute`. */
  mode?: DispatchMode | null;
  /** One line for the record. */
  note?: string;
  /** What the operator wrote for this task, word for word and oldest first. */
  messages?: string[];
  /** The texts that he attached. */
  attached?: string;
  /** When these words were read. Making the agent's copy can take minutes, and he may go on. */
  wordsAt?: string;
  /**
   * The decisions that hold now: their words by id. Reminders of any others are left out of the
   * brief. Absent if the sender doesn't know them.
   */
  standingDecisions?: Record<string, string>;
  /**
   * SHA-256 of the packet's text as the caller last saw it. The dispatch is refused when the packet
   * has changed since.
   */
  expectedHash?: string;
  /** The repository from which the agent's copy is made. */
  sandboxRepoPath?: string;
  /** Where the agent is started when no repository is given. */
  workFolder?: string;
  /** Validated by the receiver; an invalid one is left out of the brief. */
  wendrelBundle?: WendrelBundle;
  /** Validated by the receiver; an invalid one is left out of the brief. */
  continuityCanon?: DispatchCanon;
  /** Set when the operator asks for changes to returned work. */
  revision?: DispatchRevision;
}

/** The operator's recorded decisions for the project, one line each, as the agent reads them. */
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
  /** Set when the dispatch is on the record but the packet couldn't be updated. */
  unfinished?: { step: "packet"; path: string; code: string }[];
  agent: string;
  mode: DispatchMode;
  /** The instruction file for this dispatch. */
  inboxPath: string;
  /** The agent's single hand-off file, which every dispatch to it rewrites. */
  handoffPath: string;
  eventPath: string;
  sandbox: { workspace: string; branch: string } | null;
  continuityCanonIncluded: boolean;
  warning?: string;
  /** Commands that the warning tells to run, for the operator's terminal. */
  remedy?: string;
}
