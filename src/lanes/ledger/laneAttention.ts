import {
  acceptedStates,
  arrivalPacketState,
  isParkedState,
  normalizeStateForRead,
} from "../../../common/board/packet/states.js";
import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import { isConsoleSignal } from "../../board/agentReturn.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { isAtWork } from "../../runs/runStates.js";
import type { LaneAttention, LaneObservation, StateConflict } from "./ledgerRow.js";
import { newestStateSignal } from "./signals.js";
import { isOverruled, type TaskFacts } from "./taskFacts.js";

/**
 * Compares the packet's State with its signals, the run on this computer and the agent's own
 * reports.
 */
export function laneAttention(facts: TaskFacts): LaneObservation {
  const { packet, run, agentReport, standing } = facts;
  const { stage } = standing;
  // An open question explains the State, whatever another agent has said since.
  const isAsked = standing.lanes.some(({ asksOperator }) => asksOperator);
  const recordConflict = conflictWithRecord(packet, isAsked);
  const agentReportDecides = agentReport !== null && !recordConflict && !isOverruled(facts);
  const unobserved = stage === "given" && run === null && !agentReportDecides;

  const conflict = recordConflict ?? conflictWithRun(facts, unobserved);
  const attention = (): LaneAttention | null => {
    if (stage === "ended" && run && diedSilently(run)) return "died-silently";
    if (unobserved) return "never-ignited";
    if (stage === "ended" && run?.status === "unknown-after-quit") return "run-unknown";
    if (conflict) return "state-conflict";
    if (agentReportDecides && agentReport?.status === "quiet") return "agent-quiet";
    return stage === "returned" ? "awaiting-review" : null;
  };
  return {
    run,
    alive: isAtWork(run),
    attention: attention(),
    conflict,
    agentReport,
    agentReportDecides,
  };
}

/** The program ended with an error and had printed nothing. */
function diedSilently({ status, childBytes, exitCode }: RunRecord): boolean {
  return !isLiveStatus(status) && childBytes === 0 && Boolean(exitCode);
}

function conflictWithRecord(packet: PacketRecord, isExplained: boolean): StateConflict | null {
  const { unprovenAccept, isCorrected } = packet;
  if (!unprovenAccept) return isCorrected || isExplained ? null : conflictWithSignals(packet);
  const { packetSays, isRefuted } = unprovenAccept;
  return isRefuted ? { packetSays, recordSays: "no accept is recorded" } : null;
}

function conflictWithSignals(packet: PacketRecord): StateConflict | null {
  // Agents can still return after the operator accepted or parked it, which doesn't change the State.
  const isDecided = acceptedStates.has(packet.state) || isParkedState(packet.state);
  const signals = isDecided ? packet.signals.filter(isConsoleSignal) : packet.signals;
  const signal = newestStateSignal({ signals });
  const claimed = signal?.state?.trim();
  if (!signal || !claimed) return null;
  const state = normalizeStateForRead(claimed);
  if (state === packet.state) return null;
  // A return can change the State without writing a block. The newest block is then one of
  // Ostrand's own, and doesn't contradict the packet.
  const movedByReturn =
    isConsoleSignal(signal) &&
    arrivalPacketState(state, packet.state, { operatorPaste: true }) === packet.state;
  return movedByReturn ? null : { packetSays: displayState(packet), recordSays: claimed };
}

function conflictWithRun(
  { packet, run, standing }: TaskFacts,
  unobserved: boolean,
): StateConflict | null {
  const packetSays = displayState(packet);
  if (unobserved) {
    return { packetSays, recordSays: "no supervised run is observed in this app session" };
  }
  // The agent said itself that it can't go on.
  if (standing.stage !== "ended" || standing.lanes[0]?.returned) return null;
  // Ostrand was closed while such a run was live, so nobody knows how it ended.
  if (!run || run.status === "unknown-after-quit") return null;
  const exit = run.exitCode === null ? "" : ` with exit code ${run.exitCode}`;
  return { packetSays, recordSays: `supervised run ${run.status}${exit}` };
}

function displayState({ rawState, state }: PacketRecord): string {
  return rawState?.trim() || state;
}
