import type { KnownAgent } from "../../../common/agents/agentPrograms.js";
import type { AgentProfile } from "../../../common/agents/agents.js";
import type { HeldLane, ProjectionIntegrity } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type {
  ReturnAct,
  ReturnStep,
  TaskFacts as StandingFacts,
  TaskStanding,
} from "../../../common/board/standing.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import type { LostReturn, lostReturns } from "../lostReturns.js";

/** The types of the ledger, which has one row per task and says who has to act next. */

/** `gate` is what the checks and the operator's verdict decide. */
export type WhoseMove = "your" | "model" | "gate" | "parked";

export type LedgerState =
  | "integrity"
  | "needs"
  | "held"
  | "blocked"
  | "review"
  | "merge"
  | "dispatch"
  | "parked"
  | "running"
  | "unobserved";

/** Whether the record agrees with what Ostrand saw of the run. */
export type TruthGap = "aligned" | "unobserved" | "drifted" | "died_silently";

export type LaneAttention =
  | "died-silently"
  | "never-ignited"
  /** Ostrand was closed while the run was live. */
  | "run-unknown"
  | "state-conflict"
  | "agent-quiet"
  | "awaiting-review";

/**
 * The newest run of a task. `undefined` if the runs weren't read yet, `null` if the task has none.
 */
export type ObservedRun = RunRecord | null | undefined;

export interface LedgerInputs {
  packets: readonly PacketRecord[];
  /** By task id. Empty unless the record of lane controls was verified. */
  heldByTask: ReadonlyMap<string, readonly HeldLane[]>;
  laneControlIntegrity?: ProjectionIntegrity;
  needsOperatorTaskIds: ReadonlySet<string>;
  lostReturnsOf?: ReturnType<typeof lostReturns>;
  /** What the record says about each task. */
  factsOf?: (taskId: string) => StandingFacts;
  /** The next step with an agent's return. */
  returnStepOf?: (taskId: string, ...lane: Parameters<ReturnStep>) => ReturnAct;
  /**
   * The runs of each task on this board, a live one or else the newest first. Absent until they were
   * read.
   */
  runsByTask?: ReadonlyMap<string, readonly RunRecord[]>;
  runSnapshotComplete?: boolean;
  overrideAcceptedTaskIds: ReadonlySet<string>;
  taskTimes?: OpsSnapshot["taskTimes"] | undefined;
  /** The current time, updated every 30 seconds. */
  nowMs?: number;
  agentReportChains?: ReadonlyMap<string, TaskAssignmentSummary>;
  /** Tokens used, by task. */
  burnByTask?: ReadonlyMap<string, number>;
  /** The agents of the board, to look up their names. */
  agents?: readonly Pick<AgentProfile, "id" | "name" | "kind">[] | undefined;
}

/** What the verified record says about a task's assignments. */
export interface TaskAssignmentSummary {
  /** True if the task was ever reassigned. */
  reassigned: boolean;
  currentDispatches: readonly { id: string; agent: string | null }[];
  dispatchCount?: number;
}

/** What the agent's own signals say about whether it is working. */
export interface AgentReport {
  status: "working" | "quiet";
  at: string;
  ageSec: number;
  /** Null if the report doesn't name it. */
  agent: string | null;
}

export interface StateConflict {
  packetSays: string;
  recordSays: string;
}

export interface LaneObservation {
  run: ObservedRun;
  /** The agent may be working. */
  alive: boolean;
  attention: LaneAttention | null;
  conflict: StateConflict | null;
  agentReport: AgentReport | null;
  agentReportDecides: boolean;
}

export interface AttentionPill {
  bucket: "needs" | "blocked" | "sealed" | "running" | "integrity";
  label: string;
  pillClass: "gate" | "hold" | "blk" | "seal" | "run" | "integrity" | "";
}

export interface ProofState {
  kind: "unverifiable" | "held" | "blocked" | "sealed" | "plain" | "claimed";
  compact: string;
  sentence: string;
  /** The agent's verdict, word for word. */
  claim?: string;
}

export interface LaneView {
  taskId: string;
  title: string | null;
  recordAt: string | null;
  packetState: string;
  attention: AttentionPill;
  attentionReason: LaneAttention | null;
  conflict: StateConflict | null;
  proof: ProofState;
  livery: AgentLivery;
  held: boolean;
  /** Why the lane is held, or otherwise why the agent can't continue. */
  blockedReason: string | null;
}

export interface AgentLivery {
  key: KnownAgent | "sol" | "none";
  name: string;
}

export interface NextAction {
  verb: string;
  text: string;
  actor: "governor" | "owner" | "corvane" | "reviewer" | "nobody";
  tone: "info" | "attention" | "success" | "urgent" | "pending" | "idle";
  reason: string;
}

export interface LedgerRow {
  taskId: string;
  title: string | null;
  state: StateRead;
  packetPath: string;
  /**
   * The agent that asks the operator something, or else the one that he assigned or that ran the
   * task last. Without any, the one that the packet names.
   */
  owner: string;
  /** The owner's name on the board. */
  ownerName: string;
  /** How the task stands, and what the operator can do. */
  standing: TaskStanding;
  whoseMove: WhoseMove;
  awaitingDispatch: boolean;
  /** The State according to the packet and the record, and the time of the last event. */
  chainTruth: { state: string; at: string | null };
  /**
   * The run that Ostrand saw on this computer. Null while the agent hasn't run since its newest
   * instructions. `runStates` explains its states.
   */
  run: ObservedRun;
  /** The task's newest run, whatever its instructions were. */
  lastRun: ObservedRun;
  truthGap: TruthGap;
  burn: { tokens: number | null };
  nextAction: NextAction;
  lane: LaneView;
  acceptedWithOverride: boolean;
  agentReport: AgentReport | null;
  lostReturns: readonly LostReturn[];
}

interface LedgerGroup {
  key: WhoseMove;
  label: string;
  cards: readonly LedgerRow[];
}

export interface Ledger {
  groups: readonly LedgerGroup[];
  counts: Readonly<Record<WhoseMove, number>>;
  burnTotalTokens: number;
  burnHasUnknown: boolean;
  empty: boolean;
}
