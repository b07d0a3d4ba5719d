import { nextLane } from "../../../common/board/nextActs.js";
import { acceptedStates } from "../../../common/board/packet/states.js";
import {
  type ReturnStep,
  type Stage,
  type TaskFacts as StandingFacts,
  taskStanding,
} from "../../../common/board/standing.js";
import { nameOnBoard } from "../../agents/agentNames.js";
import { latestAgentSignal } from "../../board/agentReturn.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { taskOwner } from "../../board/taskOwner.js";
import { keepUnchanged } from "../../lib/keepUnchanged.js";
import { byTime } from "../../lib/times.js";
import { agentLivery } from "./agentLivery.js";
import { nextActionForPacket } from "./boardAdvice.js";
import { laneAttention } from "./laneAttention.js";
import type {
  LaneObservation,
  LaneView,
  Ledger,
  LedgerInputs,
  LedgerRow,
  ObservedRun,
  WhoseMove,
} from "./ledgerRow.js";
import { attentionPill, ledgerState } from "./ledgerState.js";
import { proofOfPacket } from "./proof.js";
import { agentReportFreshness } from "./quietAgent.js";
import { isOverruled, type TaskFacts } from "./taskFacts.js";
import { runForTask, truthGapOf, whoseMoveGroups, whoseMoveOf } from "./whoseMove.js";

/** Creates one row per task, grouped by who has to act next, the newest first. */
export function groupLedgerRows(inputs: LedgerInputs): Ledger {
  const { packets, nowMs = Date.now() } = inputs;
  const rows = packets.map((packet) => ledgerRow(packet, { ...inputs, nowMs }));
  const rowsOf = new Map<WhoseMove, LedgerRow[]>(
    whoseMoveGroups.map(({ key }) => [key, rows.filter(({ whoseMove }) => whoseMove === key)]),
  );
  const count = (key: WhoseMove) => rowsOf.get(key)?.length ?? 0;
  return {
    groups: whoseMoveGroups
      .map(({ key, label }) => ({ key, label, cards: byNewest(rowsOf.get(key) ?? []) }))
      .filter(({ cards }) => cards.length > 0),
    counts: {
      your: count("your"),
      model: count("model"),
      gate: count("gate"),
      parked: count("parked"),
    },
    burnTotalTokens: rows.reduce((total, { burn }) => total + (burn.tokens ?? 0), 0),
    burnHasUnknown: rows.some(({ burn }) => burn.tokens === null),
    empty: packets.length === 0,
  };
}

function byNewest(rows: readonly LedgerRow[]): LedgerRow[] {
  return rows.toSorted((a, b) => byTime(b.chainTruth.at, a.chainTruth.at));
}

const NO_LANES: TaskFacts["heldLanes"] = [];

interface MadeRow {
  facts: TaskFacts;
  row: LedgerRow;
}

/**
 * The last row of each packet. It is reused until something about it changes, which avoids
 * rendering it again.
 */
const madeRows = new WeakMap<PacketRecord, MadeRow>();

function ledgerRow(packet: PacketRecord, inputs: LedgerInputs & { nowMs: number }): LedgerRow {
  const { id } = packet;
  const made = madeRows.get(packet);
  const lastRun = runForTask(id, inputs.runsByTask, inputs.runSnapshotComplete ?? false);
  const facts = factsOf(packet, lastRun, inputs);
  facts.standing = keepUnchanged(made?.facts.standing ?? facts.standing, facts.standing);
  facts.agentReport = keepUnchanged(made?.facts.agentReport ?? null, facts.agentReport);
  facts.lostReturns = keepUnchanged(made?.facts.lostReturns ?? NO_RETURNS, facts.lostReturns);
  const acceptedWithOverride =
    acceptedStates.has(packet.state) && inputs.overrideAcceptedTaskIds.has(id);
  const tokens = inputs.burnByTask?.get(id) ?? null;
  const { standing } = facts;
  const next = nextLane(standing);
  // While an agent works, the row names that one, unless another waits for an answer.
  const isNamed = next && (standing.stage !== "working" || next.asksOperator);
  const owner =
    (isNamed ? next : standing.lanes[0])?.agent ||
    lastRun?.agent ||
    taskOwner(packet, inputs.agents) ||
    "unassigned";
  const ownerName = nameOnBoard(owner, inputs.agents);

  if (
    made &&
    made.row.acceptedWithOverride === acceptedWithOverride &&
    made.row.burn.tokens === tokens &&
    made.row.ownerName === ownerName &&
    made.row.lastRun === lastRun &&
    areSameFacts(made.facts, facts)
  ) {
    return made.row;
  }
  const row = {
    ...makeRow(facts),
    lastRun,
    owner,
    ownerName,
    burn: { tokens },
    acceptedWithOverride,
  };
  madeRows.set(packet, { facts, row });
  return row;
}

const NO_RETURNS: TaskFacts["lostReturns"] = [];

/** The stages in which a former agent's return changes nothing for the operator. */
const GOES_ON: ReadonlySet<Stage> = new Set<Stage>(["working", "merged"]);

/** The stages in which the agent hasn't run yet. */
const BEFORE_RUN: ReadonlySet<Stage> = new Set<Stage>(["new", "given"]);

const NOTHING_RECORDED: StandingFacts = { isVerified: true, accepted: undefined, lanes: [] };

function factsOf(
  packet: PacketRecord,
  lastRun: ObservedRun,
  inputs: LedgerInputs & { nowMs: number },
): TaskFacts {
  const { id, state } = packet;
  const recorded = inputs.factsOf?.(id) ?? NOTHING_RECORDED;
  const runs = inputs.runsByTask?.get(id) ?? [];
  const { returnStepOf } = inputs;
  const returnStep: ReturnStep | undefined =
    returnStepOf && ((...lane) => returnStepOf(id, ...lane));
  const standing = taskStanding(state, recorded, { runs, returnStep });
  const facts: TaskFacts = {
    packet,
    standing,
    integrity: inputs.laneControlIntegrity,
    heldLanes: inputs.heldByTask.get(id) ?? NO_LANES,
    needsOperator: inputs.needsOperatorTaskIds.has(id) && !GOES_ON.has(standing.stage),
    lostReturns: inputs.lostReturnsOf?.(id, standing) ?? NO_RETURNS,
    // A run from before the newest instructions, or of a former agent, says nothing about this one.
    run: lastRun && BEFORE_RUN.has(standing.stage) ? null : lastRun,
    agentReport: null,
    lastEventAt: inputs.taskTimes?.[id]?.last,
  };
  if (standing.stage !== "given" || facts.run === undefined) return facts;
  const assignments = inputs.agentReportChains?.get(id);
  const agentReport = agentReportFreshness(packet, inputs.nowMs, assignments);
  const isAtWork = agentReport?.status === "working" && !isOverruled(facts);
  const reporting = agentReport?.agent ?? standing.lanes[0]?.agent ?? "";
  return {
    ...facts,
    agentReport,
    standing: isAtWork ? taskStanding(state, recorded, { runs, returnStep, reporting }) : standing,
  };
}

function areSameFacts(before: TaskFacts, now: TaskFacts): boolean {
  return (
    before.integrity === now.integrity &&
    before.heldLanes === now.heldLanes &&
    before.needsOperator === now.needsOperator &&
    before.run === now.run &&
    before.lastEventAt === now.lastEventAt &&
    before.standing === now.standing &&
    before.agentReport === now.agentReport &&
    before.lostReturns === now.lostReturns
  );
}

type JudgedRow = Omit<
  LedgerRow,
  "lastRun" | "owner" | "ownerName" | "burn" | "acceptedWithOverride"
>;

function makeRow(facts: TaskFacts): JudgedRow {
  const { packet, run } = facts;
  const observation = laneAttention(facts);
  const state = ledgerState(facts, observation);
  const lane = laneView(facts, observation);
  return {
    taskId: packet.id,
    title: packet.title || null,
    state: packet.state,
    packetPath: packet.filePath,
    standing: facts.standing,
    whoseMove: whoseMoveOf(state),
    awaitingDispatch: state === "dispatch",
    chainTruth: { state: lane.packetState, at: lane.recordAt },
    run,
    truthGap: truthGapOf(observation),
    nextAction: nextActionForPacket(packet, facts.standing),
    lane,
    agentReport: observation.agentReport,
    lostReturns: facts.lostReturns,
  };
}

function laneView(facts: TaskFacts, observation: LaneObservation): LaneView {
  const { packet, run } = facts;
  const proof = proofOfPacket(facts);
  const [hold] = facts.integrity === "verified" ? facts.heldLanes : [];
  return {
    taskId: packet.id,
    title: packet.title || null,
    recordAt:
      facts.lastEventAt || latestAgentSignal(packet)?.at?.trim() || packet.created?.trim() || null,
    packetState: packet.rawState || packet.state,
    attention: attentionPill(facts, observation),
    attentionReason: observation.attention,
    conflict: observation.conflict,
    proof,
    livery: agentLivery(run?.agent || packet.owner || ""),
    held: hold !== undefined,
    blockedReason: hold?.reason ?? (packet.state === "BLOCKED" ? (proof.claim ?? null) : null),
  };
}
