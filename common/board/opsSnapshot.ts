import type { AccessProfile } from "../agents/access.js";
import type { AgentKind, AgentProfile } from "../agents/agents.js";
import type { JsonObject } from "../lib/json.js";
import type { CheckInputsStatus } from "../verify/checkInputs.js";
import type { EventChainCheck } from "./boardRecord.js";
import type { DispatchMode } from "./dispatch.js";
import type { GauntletRecord } from "./laneReviews.js";
import type {
  AutoReground,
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
  UnfilledReturn,
  WithheldFields,
} from "./packet/returns.js";
import type { StateRead } from "./packet/states.js";

/**
 * Everything that the page shows of a board, read from its folder and its record. Members that are
 * used to judge work come from validated records only and cover the whole record. The `recent…`
 * lists cover its last 200 lines; there, only an entry with a chain position is proven.
 */
export interface OpsSnapshot extends AssignmentFacts, OpenLaneFacts, ReviewFacts, AllTimeFacts {
  inboxRoot: string;
  eventPath: string;
  agentRegistryPath: string;
  accessRegistryPath: string;
  artifactsRoot: string;
  screenshotsPath: string;
  eventChain: EventChainStatus;
  /**
   * The number of validated records. This and the next member are present only on a verified,
   * non-empty chain.
   */
  chainHeadPosition?: number;
  chainHeadHash?: string;
  /** Present until the operator has said whether a board is his that this profile doesn't know. */
  unknownBoard?: UnknownBoard;
  /**
   * Copies of these lie on the record, but this profile doesn't know them, so they aren't looked at.
   */
  unknownRepositories?: UnknownRepository[];
  /** Absent if there are none. No agent gets them as the operator's. */
  othersOrders?: OthersOrder[];
  /** Git is still being asked what became of accepted work, so a read soon after tells more. */
  looksForMerges?: true;
  /** Every `recent…` list is sorted newest first. */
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
  /** Why the agent list can't be read. `agents` is empty in that case. */
  agentListProblem?: string;
  access: AccessProfile[];
  /** The lanes whose agents tried to return, and left a placeholder in their block. */
  unfilledReturns: UnfilledReturn[];
  signalIngest: SignalIngestReport;
  /** Added by the page: the hashes of late returns that the operator has opened. */
  openedReturns?: readonly string[];
}

export interface UnknownRepository {
  folder: string;
  /** Whose records name it. */
  taskIds: string[];
}

export interface UnknownBoard {
  /** The hash of its first record, by which it is known again wherever it lies, or else its place. */
  id: string;
  /** The hashes of all orders to agents on its record. */
  orders: string[];
}

/** What the operator says is his. */
export interface OwnParts {
  /** The board about which he was asked. */
  board?: string;
  orders?: readonly string[];
  repositories?: readonly string[];
}

export type EventChainStatus =
  | { status: "verified"; lacksStartedTasks?: true }
  | {
      status: "broken";
      check: EventChainCheck;
      /**
       * The last line of the log is incomplete, as after a crash. The page then offers a repair.
       */
      lastWriteUnfinished: boolean;
    }
  | { status: "unreadable"; reason: string };

/**
 * Who works on each lane, and which commands it has received. All lists are empty unless the
 * integrity is "verified".
 */
export interface AssignmentFacts {
  /** Whether lane commands can be applied safely. On an empty board they can. */
  laneControlIntegrity: ProjectionIntegrity;
  recentLaneControls: readonly (HeldLane | LaneRelease)[];
  heldLanes: readonly HeldLane[];
  recentLaneCommands: readonly LaneCommand[];
  laneAssignments: readonly LaneAssignment[];
  /** Without those of others, which no agent gets. */
  pendingSteering: readonly (SteerCommand & Delivery)[];
  pendingRegrounds: readonly (AutoReground & Delivery)[];
  formerAssignees: readonly FormerAssignee[];
  /** How often each task was dispatched, by task id. */
  taskDispatchCounts: Record<string, number>;
}

/**
 * The adversarial reviews. Each integrity member covers the lists after it, which are empty unless
 * it is "verified".
 */
export interface ReviewFacts {
  gauntletIntegrity: ProjectionIntegrity;
  recentGauntletRecords: readonly GauntletRecord[];
  gauntletLanes: readonly GauntletLaneStanding[];
  gauntletArmingIntegrity: ProjectionIntegrity;
  gauntletArmedLanes: GauntletArmedStanding[];
}

/**
 * The facts by which returned work is judged and merged, from the whole validated record. A lane is
 * open from its assignment until its work is merged. Every list is sorted newest first.
 */
export interface OpenLaneFacts {
  /**
   * The current dispatch of each open lane and, if that has no copy, also the newest one with a copy.
   * The pins lack `checkInputs`.
   */
  openLaneDispatches: RecentDispatch[];
  /** The newest verification of each of these copies. */
  openLaneVerifies: RecentVerify[];
  /** The latest return of each open lane, and of each lane in `recentDispatches`. */
  latestLaneReturns: LatestLaneReturn[];
}

/** Facts from the whole validated record. All are empty when it doesn't verify. */
export interface AllTimeFacts {
  /** Returns that wait for the operator's decision, newest first. */
  formerAssigneeReturns: FormerAssigneeReturn[];
  acceptedTasks: AcceptedTask[];
  /** Work that the operator accepted, and on which its agent has worked since. */
  outdatedAccepts: AcceptedTask[];
  /** Oldest first, as are the lists below. */
  autoRegrounds: {
    taskId: string;
    agent: string;
    regroundedDecisionId: string;
    chainPosition: number;
  }[];
  autoReferees: AutoRefereeVerdict[];
  acceptOverrides: { taskId: string; chainPosition: number; at: string; cause?: OverrideCause }[];
  /** The lanes whose work was merged. `agent` is the id in the agent list. */
  promotions: { taskId: string; agent: string; chainPosition: number; at: string }[];
  changeRequests: ChangeRequest[];
  pausedTasks: PausedTask[];
  /** By task id. */
  taskTimes: Record<string, TaskTimes>;
  /** The newest return in each task's packet, by task id. */
  observedReturns: Record<string, ObservedReturn>;
}

/** A task that the operator has parked or blocked, if that act noted what lay there. */
export interface PausedTask {
  taskId: string;
  /** The State in which the task would have gone on. */
  resumes: StateRead;
}

interface ChangeRequest {
  taskId: string;
  agent?: string;
  chainPosition: number;
  /** Somebody else has recorded it. */
  isOthers?: true;
  /** What the operator wants changed. */
  reason?: string;
  at?: string;
}

/** A steer or a request for changes that another profile has recorded, perhaps another person's. */
export interface OthersOrder {
  /** The hash of its record, which covers its words. */
  id: string;
  taskId: string;
  text: string;
  at: string;
}

/** What the console itself knows of a return. What the packet says of it comes from the agent. */
export interface ObservedReturn {
  /** The time and the beginning of the verdict, by which its block is recognised. */
  at?: string;
  verdict?: string;
  /** The copy that the lane's dispatch names. */
  workspace?: string;
  /** What git saw change there when the return came in. */
  scopeNote?: string;
}

/**
 * The times of a task's latest events. Many returns don't say when they were written, so these come
 * from the record.
 */
export interface TaskTimes {
  /** The latest event of any kind. */
  last: string;
  dispatched?: string;
  /** The agent of that dispatch. */
  dispatchedTo?: string;
  accepted?: string;
}

/** A task whose work the operator accepted, with nothing returned or sent back since. */
export interface AcceptedTask {
  taskId: string;
  /** The record that shows the acceptance. */
  chainPosition: number;
  /** The agent that did the work, if the record names it. */
  agent?: string;
  /** The commit that the operator accepted, if the record names it. */
  commit?: string;
  /** Whether that commit held all of the work, if it is known. */
  isCommitted?: boolean;
  /** All that wasn't committed is the agent's report, which the operator left out of his branch. */
  leavesReport?: true;
  /**
   * The only evidence is a passing check from before acceptances were recorded. It confirms a
   * packet that says accepted, and proves nothing otherwise.
   */
  byChecks?: true;
  /** The operator merged the work without accepting it. */
  byMerge?: true;
  /** The branch of the operator's for which it was checked or accepted, if the record names it. */
  into?: string;
  /** The last commit of that branch at the time. */
  onto?: string;
  /** That branch had all that the accepted commit holds. */
  bringsNothing?: true;
  /**
   * The agent had changed nothing, so the operator accepted only what it said, such as a review. The
   * work of others still waits for his verdict.
   */
  choosesNothing?: true;
  /** The accept of what was merged last on the task. What others had returned until then was passed over. */
  mergedAt?: number | undefined;
  /** The accepts on the task that chose nothing, and that nothing has ended. Those returns are judged. */
  heardAt?: readonly Pick<AcceptedTask, "agent" | "chainPosition">[] | undefined;
  /** When Ostrand found that the operator had merged it by hand, if that was noted. */
  foundAt?: string | undefined;
  /** The accept of an earlier version. Only the last check tells what it was about. */
  isEarlier?: true;
  /** If the accept has ended: the record of its agent's newer work. */
  endedAt?: number;
  fate: AcceptedFate;
}

/** What became of accepted work, as far as the record and git tell. */
export type AcceptedFate =
  /** The operator can merge it, if git doesn't refuse. */
  | { kind: "waits" }
  /** His branch has it, or there is nothing to merge. */
  | { kind: "merged" }
  /** Git hasn't told yet whether it is merged. Only just after the start. */
  | { kind: "lookedFor" }
  /** Nobody can tell whether it was merged, and git has nothing of it that could be. */
  | { kind: "nothingLeft" }
  /** Its branch has changed since its checks ran, so they don't cover what a merge would take. */
  | { kind: "newCommits" }
  /** It was never committed, so a merge can't bring it. */
  | { kind: "uncommitted" }
  /**
   * It isn't on the lane's branch, which a merge takes. `way` puts it there: git's arguments, and the
   * folder for them.
   */
  | { kind: "offBranch"; way?: { folder: string; commands: string[] } | undefined }
  /** Its repository isn't at its place now. */
  | { kind: "repositoryAway" };

/** Why an accept needed a reason, if not because checks hadn't passed. */
export type OverrideCause = "noChecks" | "scope";

/** Both members are present only when the entry is a validated record. */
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
  /** The board was moved or copied since, so the instructions name files of another folder. */
  namesFormerPlace?: true;
  /** Somebody else gave the agent its instructions. */
  isOthers?: true;
  note?: string;
  /** Why the operator sent the task back. */
  revisionReason?: string;
  steeringRecordIds?: string[];
  regroundRecordIds?: string[];
  /** What the operator said until then is in the instructions. Missing in older records. */
  wordsAt?: string;
  at: string;
  /** Present only when the record was validated; unchanged. */
  pin?: Readonly<JsonObject>;
  /** For open lanes that began without checks: whether their copy has some by now. */
  hasChecksNow?: boolean;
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
  /** Missing in records from before checks were counted. It never means zero. */
  checkCount?: number;
  failCount?: number;
  infraCount?: number;
  /** The commit that the copy had, and whether it held nothing else. */
  workspaceHead?: string;
  workspaceClean?: boolean;
  /** That commit wasn't the last one of the lane's branch. */
  isOffBranch?: true;
  /** The copy only lacked a push, of a submodule's commit. */
  isUnpushed?: true;
  /** The lane's branch has moved on since these checks ran. Only open lanes tell this. */
  hasNewCommits?: true;
  /** The copy had no checks when the task was started, and has none now. */
  startedWithoutChecks?: true;
  checkInputs?: Pick<CheckInputsStatus, "status" | "caveats">;
  at: string;
}

export interface RecentWake extends TrustedPlace {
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

/** What a withheld return says of itself. */
export type WithheldClaim = Pick<WithheldFields, "assignmentStatus" | "originalState"> & {
  dispatchId: string;
};

/**
 * What an agent reported. A return that was withheld says why, and only such a return has a
 * `dispatchId`.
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

/** Unchanged, as recorded. */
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
  /** The latest round, while it has no verdict. */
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

export interface LatestLaneReturn extends Partial<WithheldClaim> {
  taskId: string;
  /** The agent's slug. */
  agent: string;
  eventId: string;
  /** The ids of the same return in other files. Agents often write it into two. */
  copies?: string[];
  chainPosition: number;
  chainHash: string;
  at?: string;
  /** As recorded, but `reportedState` of a pasted one. A withheld return has `NEEDS_OPERATOR`. */
  state?: string;
  /** The newest return that hands over work. Progress notes and other agents' claims don't. */
  work?: { chainPosition: number; chainHash: string; state: string };
  /** The first 4,000 characters, as in `next`. */
  verdict?: string;
  next?: string;
  report?: string;
  /** What git saw change in the lane's copy when the return came in. */
  scopeNote?: string;
}

export interface AutoRefereeVerdict {
  agent: string;
  taskId: string;
  signalId: string;
  outcome: RefereeOutcome;
  contradictionCount: number;
  passagesRemoved?: number;
  decisionIds: string[];
  refereeVendor: string | null;
  at: string;
}

/** An operation of an agent that the command guard refused or asked the operator about. */
export interface GuardActivityRow {
  chainHash: string;
  chainPosition: number;
  at: string;
  rule: string;
  title: string;
  decision: "ask" | "deny";
  /** Denied only because nobody could be asked. */
  unasked?: boolean;
  toolName: string;
  /** The board's own rule that led to the decision. */
  canonRuleId?: string;
  /** Further rules that the operation matched. */
  also: string[];
}

interface GuardCounts {
  asks: number;
  denies: number;
}

/** The guard's decisions on commands in one run's copy, while that run was active. */
export interface RunGuardSummary extends GuardCounts {
  dispatchId: string;
  dispatchPosition: number;
  returnPosition?: number;
  afterReturn: GuardCounts;
  /** Decisions in the same period that name no usable folder. */
  unplaced: number;
  /** Decisions in the same period from a folder that belongs to no run. */
  outside: number;
  /** The newest three at most, newest first. */
  latest: GuardActivityRow[];
}

/** The activity of editors with agents that the relay governs, newest first. */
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
