import {
  acceptedStates,
  arrivalPacketState,
  normalizeStateForRead,
} from "../../../common/board/packet/states.js";
import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import { isConsoleSignal } from "../../board/agentReturn.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { isAtWork } from "../../runs/runStates.js";
import { agentReportFreshness } from "./agentReport.js";
import type { LaneAttention, LaneObservation, StateConflict } from "./ledgerRow.js";
import { newestStateSignal } from "./signals.js";
import { isOverruled, REVIEW_WAITING_STATES, type TaskFacts } from "./taskFacts.js";

/**
 * Compares the packet's State with its signals, the run on this computer and the agent's own
 * reports.
 */
export function laneAttention(facts: TaskFacts): LaneObservation {
  const { packet, run, nowMs, assignments } = facts;
  const withoutRun = packet.state === "IN_PROGRESS" && run === null;
  const agentReport = withoutRun ? agentReportFreshness(packet, nowMs, assignments) : null;
  const recordConflict = conflictWithRecord(packet);
  const agentReportDecides = agentReport !== null && !recordConflict && !isOverruled(facts);
  const unobserved = withoutRun && !agentReportDecides;

  const conflict = recordConflict ?? conflictWithRun(packet, run, unobserved);
  const attention = (): LaneAttention | null => {
    if (run && diedSilently(run)) return "died-silently";
    if (unobserved) return "never-ignited";
    if (packet.state === "IN_PROGRESS" && run?.status === "unknown-after-quit")
      return "run-unknown";
    if (conflict) return "state-conflict";
    if (agentReportDecides && agentReport?.status === "quiet") return "agent-quiet";
    return REVIEW_WAITING_STATES.has(packet.state) ? "awaiting-review" : null;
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

function conflictWithRecord(packet: PacketRecord): StateConflict | null {
  const { unprovenAccept } = packet;
  if (!unprovenAccept) return conflictWithSignals(packet);
  const { packetSays, isRefuted } = unprovenAccept;
  return isRefuted ? { packetSays, recordSays: "no accept is recorded" } : null;
}

function conflictWithSignals(packet: PacketRecord): StateConflict | null {
  // Other agents can still return after the accept, which doesn't change the State.
  const signals = acceptedStates.has(packet.state)
    ? packet.signals.filter(isConsoleSignal)
    : packet.signals;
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
  packet: PacketRecord,
  run: RunRecord | null | undefined,
  unobserved: boolean,
): StateConflict | null {
  const packetSays = displayState(packet);
  if (unobserved) {
    return { packetSays, recordSays: "no supervised run is observed in this app session" };
  }
  if (packet.state !== "IN_PROGRESS" || !run || isAtWork(run)) return null;
  // Ostrand was closed while this run was live, so nobody knows how it ended.
  if (run.status === "unknown-after-quit") return null;
  if (run.status === "queued") {
    const recordSays = run.waitMessage || "supervised run is queued and has not started";
    return { packetSays, recordSays };
  }
  const exit = run.exitCode === null ? "" : ` with exit code ${run.exitCode}`;
  return { packetSays, recordSays: `supervised run ${run.status}${exit}` };
}

function displayState({ rawState, state }: PacketRecord): string {
  return rawState?.trim() || state;
}
