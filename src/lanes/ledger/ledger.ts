import type { TaskTimes } from "../../../common/board/opsSnapshot.js";
import { acceptedStates } from "../../../common/board/packet/states.js";
import { isLiveStatus } from "../../../common/runs/runs.js";
import { nameOnBoard } from "../../agents/agentNames.js";
import { latestAgentSignal } from "../../board/agentReturn.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { agentLivery } from "./agentLivery.js";
import { attentionPill, ledgerState } from "./attentionPill.js";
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
import { nextActionForPacket } from "./nextAction.js";
import { proofOfPacket } from "./proof.js";
import { REVIEW_WAITING_STATES, type TaskFacts } from "./taskFacts.js";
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
      .map(({ key, label }) => ({ key, label, cards: inOrder(rowsOf.get(key) ?? []) }))
      .filter(({ cards }) => cards.length > 0),
    counts: {
      your: count("your"),
      model: count("model"),
      parked: count("parked"),
    },
    burnTotalTokens: rows.reduce((total, { burn }) => total + (burn.tokens ?? 0), 0),
    burnHasUnknown: rows.some(({ burn }) => burn.tokens === null),
    empty: packets.length === 0,
  };
}

/** Returned work comes first, and within each kind the newest. */
function inOrder(rows: readonly LedgerRow[]): LedgerRow[] {
  const isReturned = ({ state }: LedgerRow) => Number(REVIEW_WAITING_STATES.has(state));
  const timeOf = ({ chainTruth }: LedgerRow) => chainTruth.at ?? "";
  return rows.toSorted(
    (a, b) =>
      isReturned(b) - isReturned(a) || (timeOf(a) < timeOf(b) ? 1 : timeOf(a) > timeOf(b) ? -1 : 0),
  );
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

export function ledgerRow(
  packet: PacketRecord,
  inputs: LedgerInputs & { nowMs: number },
): LedgerRow {
  const { id } = packet;
  const lastRun = runForTask(id, inputs.runsByTask, inputs.runSnapshotComplete ?? false);
  const facts: TaskFacts = {
    packet,
    integrity: inputs.laneControlIntegrity,
    heldLanes: inputs.heldByTask.get(id) ?? NO_LANES,
    needsOperator: inputs.needsOperatorTaskIds.has(id),
    run: isPastRun(packet, lastRun, inputs.taskTimes?.[id]) ? null : lastRun,
    nowMs: inputs.nowMs,
    assignments: inputs.agentReportChains?.get(id),
    isMerged: isMerged(packet, inputs.taskTimes?.[id]),
    lastEventAt: inputs.taskTimes?.[id]?.last,
  };
  const acceptedWithOverride =
    acceptedStates.has(packet.state) && inputs.overrideAcceptedTaskIds.has(id);
  const tokens = inputs.burnByTask?.get(id) ?? null;
  const given = inputs.reassignments?.get(id);
  const isNews = given && given.assignedAt > (lastRun?.startedAt ?? "");
  const owner = (isNews && given.agent) || lastRun?.agent || packet.owner || "unassigned";
  const ownerName = nameOnBoard(owner, inputs.agents);

  const made = madeRows.get(packet);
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

/** True if the run ended before the task's newest instructions, and so says nothing about them. */
function isPastRun(
  { state }: PacketRecord,
  run: ObservedRun,
  { dispatched = "", sentBack = "" }: Partial<TaskTimes> = {},
): boolean {
  if (!run || state !== "IN_PROGRESS" || isLiveStatus(run.status)) return false;
  return [dispatched, sentBack].some((at) => Date.parse(at) > Date.parse(run.startedAt));
}

/** A merge leaves the State as it is. */
function isMerged(
  { state }: PacketRecord,
  { accepted = "", merged = "" }: Partial<TaskTimes> = {},
): boolean {
  return (state === "AUDITED" || state === "AUDITED_MERGEABLE") && merged > accepted;
}

function areSameFacts(before: TaskFacts, now: TaskFacts): boolean {
  // Only then is the agent's own report used. It gets older with time and depends on the
  // assignment.
  const readsReport = now.packet.state === "IN_PROGRESS" && now.run === null;
  return (
    before.integrity === now.integrity &&
    before.heldLanes === now.heldLanes &&
    before.needsOperator === now.needsOperator &&
    before.run === now.run &&
    before.lastEventAt === now.lastEventAt &&
    before.isMerged === now.isMerged &&
    (!readsReport || (before.nowMs === now.nowMs && before.assignments === now.assignments))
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
    whoseMove: whoseMoveOf(state),
    awaitingDispatch: state === "dispatch",
    chainTruth: { state: lane.packetState, at: lane.recordAt },
    run,
    truthGap: truthGapOf(observation),
    nextAction: nextActionForPacket(packet, facts.isMerged),
    lane,
    agentReport: observation.agentReport,
  };
}

export function laneView(facts: TaskFacts, observation: LaneObservation): LaneView {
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
