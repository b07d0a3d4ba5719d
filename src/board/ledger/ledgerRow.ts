import type { KnownAgent } from "../../../common/agents/agentPrograms.js";
import type { AgentProfile } from "../../../common/agents/agents.js";
import type { HeldLane, LaneAssignment, ProjectionIntegrity } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import type { PacketRecord } from "../packetRecord.js";

/** The shapes of the ledger: one row per task, and whose move it is. */

export type WhoseMove = "your" | "model" | "parked";

export type LedgerState =
  | "integrity"
  | "needs"
  | "held"
  | "blocked"
  | "review"
  | "dispatch"
  | "parked"
  | "running"
  | "unobserved";

/** Whether the record and what was seen of the run agree. */
export type TruthGap = "aligned" | "unobserved" | "drifted" | "died_silently";

export type LaneAttention =
  | "died-silently"
  | "never-ignited"
  /** Ostrand closed while the run was live. */
  | "run-unknown"
  | "state-conflict"
  | "agent-quiet"
  | "awaiting-review";

/**
 * The newest run of a task. `undefined`: nothing is known yet; `null`: the list was read, and the
 * task has none.
 */
export type ObservedRun = RunRecord | null | undefined;

export interface LedgerInputs {
  packets: readonly PacketRecord[];
  /** By task id. Filled only while the lane control is verified. */
  heldByTask: ReadonlyMap<string, readonly HeldLane[]>;
  laneControlIntegrity?: ProjectionIntegrity;
  needsOperatorTaskIds: ReadonlySet<string>;
  /** The newest run of each task on this board; absent until the runs were read. */
  runsByTask?: ReadonlyMap<string, RunRecord>;
  runSnapshotComplete?: boolean;
  overrideAcceptedTaskIds: ReadonlySet<string>;
  taskTimes?: OpsSnapshot["taskTimes"] | undefined;
  /** A clock that ticks every 30 s. */
  nowMs?: number;
  /** By task id. */
  reassignments?: ReadonlyMap<string, Pick<LaneAssignment, "agent" | "assignedAt">>;
  agentReportChains?: ReadonlyMap<string, TaskAssignmentSummary>;
  /** Measured tokens by task. */
  burnByTask?: ReadonlyMap<string, number>;
  /** The board's list, for their names. */
  agents?: readonly Pick<AgentProfile, "id" | "name">[] | undefined;
}

/** What the validated record says of a task's assignments. */
export interface TaskAssignmentSummary {
  /** Ever. */
  reassigned: boolean;
  currentDispatches: readonly { id: string; agent: string | null }[];
  dispatchCount?: number;
}

/** An agent's own word that it still works. */
export interface AgentReport {
  status: "working" | "quiet";
  at: string;
  ageSec: number;
}

export interface StateConflict {
  packetSays: string;
  recordSays: string;
}

export interface LaneObservation {
  run: ObservedRun;
  /** Its agent may be at work. */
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
  /** Why it is held, or else why its agent can't go on. */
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
  /** Who got it from the operator or ran it last, else whom the packet names. */
  owner: string;
  /** What the board calls the owner. */
  ownerName: string;
  whoseMove: WhoseMove;
  awaitingDispatch: boolean;
  /** What packet and record say, and when something happened on the task last. */
  chainTruth: { state: string; at: string | null };
  /** What the application saw on this computer. `runStates` says what its state means. */
  run: ObservedRun;
  truthGap: TruthGap;
  burn: { tokens: number | null };
  nextAction: NextAction;
  lane: LaneView;
  acceptedWithOverride: boolean;
  agentReport: AgentReport | null;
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
