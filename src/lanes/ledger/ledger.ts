/*
 * Turns the packets of a board into ledger rows and sorts them into groups by who has to act next.
 * For each packet, `factsOf` first gathers what the inputs say about it, and `makeRow` then
 * derives the whole row from those facts. The last row is remembered per packet object and
 * returned again while its facts stay the same. Whatever can change a row must therefore be among
 * its facts, or the ledger would go on showing the old one.
 */
import { nextLane } from "../../../common/board/nextActs.js";
import { acceptedStates } from "../../../common/board/packet/states.js";
import {
  type ReturnStep,
  type Stage,
  type TaskFacts as StandingFacts,
  type TaskStanding,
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
  WhoseMove,
} from "./ledgerRow.js";
import { attentionPill, ledgerState } from "./ledgerState.js";
import { proofOfPacket } from "./proof.js";
import { agentReportFreshness } from "./quietAgent.js";
import { isOverruled, type TaskFacts } from "./taskFacts.js";
import { runForTask, truthGapOf, whoseMoveGroups, whoseMoveOf } from "./whoseMove.js";

/** Creates one row per task, grouped by who has to act next, the newest first. */
export function groupLedgerRows(inputs: LedgerInputs): Ledger {
  // The clock is read once, so that the ages of all reports in one ledger refer to the same
  // moment.
  const { packets, nowMs = Date.now() } = inputs;
  const rows = packets.map((packet) => ledgerRow(packet, { ...inputs, nowMs }));
  const rowsOf = new Map<WhoseMove, LedgerRow[]>(
    whoseMoveGroups.map(({ key }) => [key, rows.filter(({ whoseMove }) => whoseMove === key)]),
  );
  const count = (key: WhoseMove) => rowsOf.get(key)?.length ?? 0;
  // A group without rows is dropped, but its count stays as 0. Unknown token use adds nothing to
  // the total and sets `burnHasUnknown`: rows with 500 and null give 500 and true, so the total is
  // then a lower bound.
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
  // The arguments are swapped to put the newest first.
  return rows.toSorted((a, b) => byTime(b.chainTruth.at, a.chainTruth.at));
}

/** All that a row is made of. */
type RowFacts = TaskFacts &
  Pick<LedgerRow, "lastRun" | "owner" | "ownerName" | "burn" | "acceptedWithOverride">;

/**
 * The last row of each packet. It is reused until one of its facts changes, which avoids rendering it
 * again.
 */
const madeRows = new WeakMap<PacketRecord, { facts: RowFacts; row: LedgerRow }>();

/**
 * The rows are kept by the identity of the packet, so a copied packet gets a new row even if its
 * content is equal.
 */
function ledgerRow(packet: PacketRecord, inputs: LedgerInputs & { nowMs: number }): LedgerRow {
  const made = madeRows.get(packet);
  const found = factsOf(packet, inputs);
  // `keepUnchanged` hands back the former facts if the new ones are equal, which lets the next
  // line compare by identity. For a packet without a row, `made?.facts` is undefined and the row
  // is made.
  const facts = made ? keepUnchanged(made.facts, found) : found;
  if (made?.facts === facts) return made.row;
  const row = makeRow(facts);
  madeRows.set(packet, { facts, row });
  return row;
}

/** The stages in which a former agent's return changes nothing for the operator. */
const GOES_ON: ReadonlySet<Stage> = new Set<Stage>(["working", "merged"]);

/** The stages in which the agent hasn't run yet. */
const BEFORE_RUN: ReadonlySet<Stage> = new Set<Stage>(["new", "given"]);

/**
 * Used for a task without recorded facts. It has no lanes, so the packet's State and the runs have
 * to tell how the task stands.
 */
const NOTHING_RECORDED: StandingFacts = { isVerified: true, accepted: undefined, lanes: [] };

/** The same list for all rows, so that it is never compared. */
const NONE: readonly never[] = [];

/**
 * The standing is worked out up to twice. The first result, `seen`, leaves out the agent's reports
 * and tells whether they are needed. Only if a report then shows that the agent works is the
 * standing worked out again with that agent.
 */
function factsOf(packet: PacketRecord, inputs: LedgerInputs & { nowMs: number }): RowFacts {
  const { id, state } = packet;
  const { laneControlIntegrity: integrity, returnStepOf } = inputs;
  const recorded = inputs.factsOf?.(id) ?? NOTHING_RECORDED;
  const runs = inputs.runsByTask?.get(id) ?? [];
  // An incomplete snapshot must not pass for a task without runs: `undefined` means not known yet,
  // and null means none.
  const lastRun = runForTask(id, inputs.runsByTask, inputs.runSnapshotComplete ?? false);
  const returnStep: ReturnStep | undefined =
    returnStepOf && ((...lane) => returnStepOf(id, ...lane));
  const seen = taskStanding(state, recorded, { runs, returnStep });
  const heldLanes = inputs.heldByTask.get(id) ?? NONE;
  // A former agent's return calls for the operator only while nothing else carries the task on.
  const needsOperator = inputs.needsOperatorTaskIds.has(id) && !GOES_ON.has(seen.stage);

  // Without a run, only the agent's own reports can tell that it works.
  const agentReport =
    seen.stage === "given" && lastRun !== undefined
      ? agentReportFreshness(packet, inputs.nowMs, inputs.agentReportChains?.get(id))
      : null;
  // A report can't make a task count as being worked on if the lane controls, a hold or a call for
  // the operator overrule it.
  const isAtWork =
    agentReport?.status === "working" && !isOverruled({ integrity, heldLanes, needsOperator });
  const reporting = agentReport?.agent ?? seen.lanes[0]?.agent ?? "";
  const standing = isAtWork ? taskStanding(state, recorded, { runs, returnStep, reporting }) : seen;

  // The sources go from the most to the least certain: the lanes, the newest run, then the packet
  // itself.
  const owner =
    ownerOf(standing) || lastRun?.agent || taskOwner(packet, inputs.agents) || "unassigned";
  // The current time isn't among the facts and reaches them only through the agent report, so a
  // row without one survives a mere tick of the clock. `run` is judged by `seen`, as a report may
  // already have moved `standing` on to "working", which would bring back a run from before the
  // instructions.
  return {
    packet,
    standing,
    integrity,
    heldLanes,
    needsOperator,
    lostReturns: inputs.lostReturnsOf?.(id, seen) ?? NONE,
    // A run from before the newest instructions, or of a former agent, says nothing about this one.
    run: lastRun && BEFORE_RUN.has(seen.stage) ? null : lastRun,
    lastRun,
    agentReport,
    lastEventAt: inputs.taskTimes?.[id]?.last,
    owner,
    ownerName: nameOnBoard(owner, inputs.agents),
    burn: { tokens: inputs.burnByTask?.get(id) ?? null },
    acceptedWithOverride: acceptedStates.has(state) && inputs.overrideAcceptedTaskIds.has(id),
  };
}

/** While an agent works, the row names that one, unless another waits for an answer. */
function ownerOf(standing: TaskStanding): string | undefined {
  const next = nextLane(standing);
  // If claude works while codex has returned, the row names the first lane. If codex asks a
  // question, it names codex.
  const isNamed = next && (standing.stage !== "working" || next.asksOperator);
  return (isNamed ? next : standing.lanes[0])?.agent;
}

/**
 * Reads nothing but the facts, which is what makes it right to reuse the row. The observation
 * comes first, because the ledger state and the lane view both build on it.
 */
function makeRow(facts: RowFacts): LedgerRow {
  const { packet, run, lastRun, owner, ownerName, burn, acceptedWithOverride } = facts;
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
    ...{ lastRun, owner, ownerName, burn, acceptedWithOverride },
  };
}

function laneView(facts: TaskFacts, observation: LaneObservation): LaneView {
  const { packet, run } = facts;
  const proof = proofOfPacket(facts);
  // Holds count only from a verified record. If there are several, the first one gives the reason.
  const [hold] = facts.integrity === "verified" ? facts.heldLanes : [];
  // The time comes from the task's last event, or else from the agent's newest signal, or else
  // from the packet's creation. A hold's reason goes before the agent's own claim, which is shown
  // only while the packet is `BLOCKED`.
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
