import type { AccessProfile } from "../agents/access.js";
import type { AgentKind, AgentProfile } from "../agents/agents.js";
import type { JsonObject } from "../lib/json.js";
import type { CheckInputsStatus } from "../verify/checkInputs.js";
import type { EventChainCheck } from "./boardRecord.js";
import type { DispatchMode } from "./dispatch.js";
import type { GauntletRecord } from "./laneReviews.js";
import type {
  Delivery,
  FormerAssignee,
  HeldLane,
  LaneAssignment,
  LaneCommand,
  LaneRelease,
  ProjectionIntegrity,
  RefereeOutcome,
  SteerCommand,
} from "./lanes.js";
import type {
  AgentAttribution,
  FormerAssigneeReturn,
  ReportEvidenceRecord,
  ReportedSignal,
  SignalIngestReport,
  SignalSourceKind,
  WithheldFields,
} from "./packet/returns.js";

/**
 * A board as the page sees it: one answer, read from the board's folder and its record. What judges
 * work comes from validated records alone and covers the whole record; the recent lists cover its
 * last 200 lines, and there only an entry with a chain position is proven.
 */
export interface OpsSnapshot extends LaneFacts, OpenLaneFacts, ReviewFacts, AllTimeFacts {
  inboxRoot: string;
  eventPath: string;
  agentRegistryPath: string;
  accessRegistryPath: string;
  artifactsRoot: string;
  screenshotsPath: string;
  eventChain: EventChainStatus;
  /** How many records are validated. Both only on a verified, non-empty chain. */
  chainHeadPosition?: number;
  chainHeadHash?: string;
  /** Every recent list has its newest entry first. */
  recentDispatches: RecentDispatch[];
  recentVerifies: RecentVerify[];
  recentWakes: RecentWake[];
  recentSignals: RecentSignal[];
  recentReportEvidence: RecentReportEvidence[];
  recentAuthorityEvents: RecentAuthorityEvent[];
  recentGuards: GuardActivityRow[];
  runGuards: RunGuardSummary[];
  recentAcp: AcpActivity;
  agents: AgentProfile[];
  /** Why the list of agents can't be read. `agents` is empty then. */
  agentListProblem?: string;
  access: AccessProfile[];
  signalIngest: SignalIngestReport;
}

export type EventChainStatus =
  | { status: "verified" }
  | {
      status: "broken";
      check: EventChainCheck;
      /** The last line was cut off, as by a crash: offer the repair. */
      lastWriteUnfinished: boolean;
    }
  | { status: "unreadable"; reason: string };

/** Who holds each lane and what was said to it. All empty while the integrity isn't "verified". */
export interface LaneFacts {
  /** Whether lane verbs can be applied safely. An empty board's can. */
  laneControlIntegrity: ProjectionIntegrity;
  recentLaneControls: readonly (HeldLane | LaneRelease)[];
  heldLanes: readonly HeldLane[];
  recentLaneCommands: readonly LaneCommand[];
  laneAssignments: readonly LaneAssignment[];
  pendingSteering: readonly (SteerCommand & Delivery)[];
  formerAssignees: readonly FormerAssignee[];
  /** By task id: how often the task was ever handed out. */
  taskDispatchCounts: Record<string, number>;
}

/** The adversarial reviews. Each pair is empty while its own integrity isn't "verified". */
export interface ReviewFacts {
  gauntletIntegrity: ProjectionIntegrity;
  recentGauntletRecords: GauntletRecord[];
  gauntletLanes: GauntletLaneStanding[];
  gauntletArmingIntegrity: ProjectionIntegrity;
  gauntletArmedLanes: GauntletArmedStanding[];
}

/**
 * What returned work is judged and merged by, from the whole validated record. A lane is open from
 * its assignment until its work is merged. Every list has its newest entry first.
 */
export interface OpenLaneFacts {
  /** Each open lane's newest dispatch with a copy; its pin is without `checkInputs`. */
  openLaneDispatches: RecentDispatch[];
  /** The newest verification of each of these copies. */
  openLaneVerifies: RecentVerify[];
  /** The latest return of each open lane, and of each in `recentDispatches`. */
  latestLaneReturns: LatestLaneReturn[];
}

/** From the whole validated record; empty when it doesn't verify. */
export interface AllTimeFacts {
  /** Returns that wait for the operator's decision, newest first. */
  formerAssigneeReturns: FormerAssigneeReturn[];
  acceptedTasks: AcceptedTask[];
  /** Oldest first, like the lists below. */
  autoRegrounds: { agent: string; regroundedDecisionId: string; chainPosition: number }[];
  autoReferees: AutoRefereeVerdict[];
  acceptOverrides: { taskId: string; chainPosition: number; at: string }[];
  /** Lanes whose work was merged; `agent` is the registry id. */
  promotions: { taskId: string; agent: string; chainPosition: number; at: string }[];
  changeRequests: { taskId: string; chainPosition: number }[];
  /** By task id. */
  taskTimes: Record<string, TaskTimes>;
}

/** When something happened on a task last: many returns don't say when they were written. */
export interface TaskTimes {
  /** Whatever it was. */
  last: string;
  dispatched?: string;
  /** An agent's newest return in the task's packet. */
  returned?: string;
  accepted?: string;
}

/** A task whose work the operator has taken, and nothing was returned or sent back since. */
export interface AcceptedTask {
  taskId: string;
  /** The record that says so. */
  chainPosition: number;
  /** Whose work it was, where the record tells. */
  agent?: string;
  /**
   * It is a passing check from before accepts left a record. It bears out a packet that says
   * accepted, and says nothing of one that doesn't.
   */
  byChecks?: true;
}

/** Both only when the entry is a validated record. */
export interface TrustedPlace {
  chainPosition?: number;
  chainHash?: string;
}

export interface RecentDispatch extends TrustedPlace {
  id: string;
  type: "dispatch";
  taskId: string;
  title: string;
  state: string;
  agentId?: string;
  agent: string;
  mode: DispatchMode;
  inboxPath: string;
  handoffPath: string;
  packetPath: string;
  note?: string;
  /** Why the operator sent the task back. */
  revisionReason?: string;
  steeringRecordIds?: string[];
  regroundRecordIds?: string[];
  at: string;
  /** Only of a validated record, as it was recorded. */
  pin?: Readonly<JsonObject>;
}

export const PIN_STATUSES = ["intact", "drift", "workspace_mismatch", "unpinned"] as const;
export type PinStatus = (typeof PIN_STATUSES)[number] | "pin_unverifiable";

export interface RecentVerify extends TrustedPlace {
  id: string;
  type: "verify";
  taskId: string;
  workspace: string;
  allPassed: boolean;
  summary: string;
  policyPresent: boolean;
  policyAllowed: boolean;
  policyError?: string;
  pinStatus: PinStatus;
  pinDetails: string[];
  /** A missing count means that the record predates counting, never zero. */
  checkCount?: number;
  failCount?: number;
  infraCount?: number;
  checkInputs?: Pick<CheckInputsStatus, "status" | "caveats">;
  at: string;
}

export interface RecentWake {
  id: string;
  type: "agent_wake";
  agentId: string;
  agent: string;
  kind: AgentKind;
  cwd: string;
  taskId?: string;
  inboxPath?: string;
  handoffPath?: string;
  at: string;
}

/**
 * A block that was taken in, also one of the console's own (`isConsoleAct`). A return that wasn't
 * accepted says why; only such a one has a `dispatchId`.
 */
export interface RecentSignal extends TrustedPlace, ReportedSignal, Partial<WithheldFields> {
  type: "agent_signal";
  state: string;
  agent: string;
  sourceKind: SignalSourceKind;
  dispatchId?: string;
  agentAttribution?: AgentAttribution;
  declaredAgent?: string;
}

export interface RecentReportEvidence extends ReportEvidenceRecord {
  chainPosition?: number;
}

/** Shown as recorded. */
export type RecentAuthorityEvent =
  | {
      type: "dispute_filed";
      id: string;
      disputeId: string;
      taskId: string;
      question: string;
      filedBy: string;
      at: string;
    }
  | {
      type: "resolution_recorded";
      id: string;
      disputeId: string;
      resolutionId: string;
      taskId: string;
      cascadeStop: string;
      verdictKind: string;
      hash: string;
      prevHash: string | null;
      at: string;
    }
  | {
      type: "operator_override_filed";
      id: string;
      overrideId: string;
      questionHash: string;
      filedBy: string;
      at: string;
    };

export interface GauntletLaneStanding {
  taskId: string;
  laneId: string;
  agent: string;
  packetPath: string;
  roundCount: number;
  /** The last round, while it has no verdict. */
  openRound?: { round: number; adversary: string; reviewedHead: string; recordId: string };
  lastVerdict?: {
    round: number;
    verdict: "SAFE" | "UNSAFE";
    findingsCount: number;
    adversary: string;
    reviewedHead: string;
    operatorVerified: boolean;
    recordId: string;
    chainPosition: number;
  };
}

export interface GauntletArmedStanding {
  taskId: string;
  laneId: string;
  agent: string;
  adversary: string;
  armedDispatchId: string;
}

export interface LatestLaneReturn {
  taskId: string;
  /** As a slug. */
  agent: string;
  eventId: string;
  chainPosition: number;
  chainHash: string;
  at?: string;
  /** As recorded: `NEEDS_OPERATOR` while it is withheld. */
  state?: string;
  /** The newest one that isn't withheld. Only such a return makes an earlier check out of date. */
  boundPosition?: number;
  /** This and `next`: the first 4,000 characters. */
  verdict?: string;
  next?: string;
  report?: string;
}

export interface AutoRefereeVerdict {
  agent: string;
  taskId: string;
  signalId: string;
  outcome: RefereeOutcome;
  contradictionCount: number;
  decisionIds: string[];
  refereeVendor: string | null;
  at: string;
}

/** The command guard refused an agent's operation, or stopped to ask the operator. */
export interface GuardActivityRow {
  chainHash: string;
  chainPosition: number;
  at: string;
  rule: string;
  title: string;
  decision: "ask" | "deny";
  toolName: string;
  /** The board's own rule behind the decision. */
  canonRuleId?: string;
  /** Further rules that the operation met. */
  also: string[];
}

interface GuardCounts {
  asks: number;
  denies: number;
}

/** The guard's decisions inside one run's copy while it ran. */
export interface RunGuardSummary extends GuardCounts {
  dispatchId: string;
  dispatchPosition: number;
  returnPosition?: number;
  afterReturn: GuardCounts;
  /** Decisions meanwhile that name no usable folder. */
  unplaced: number;
  /** Decisions meanwhile from a folder that belongs to no run. */
  outside: number;
  /** At most three, newest first. */
  latest: GuardActivityRow[];
}

/** What editors did with agents that the relay governs, newest first. */
export interface AcpActivity {
  sessions: {
    chainHash: string;
    chainPosition: number;
    at: string;
    downstreamName: string;
    mcpServers: string[];
  }[];
  turns: {
    chainHash: string;
    chainPosition: number;
    at: string;
    stopReason: string | null;
    failed: boolean;
    canonAdded: boolean;
    permissionRequests: number;
    refusedByGuard: number;
    forwardedToEditor: number;
  }[];
}
