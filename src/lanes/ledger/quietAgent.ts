import { safeAgentSlug } from "../../../common/board/lanes.js";
import { isTransitionVerb } from "../../../common/board/packet/states.js";
import type { PacketRecord, SignalRecord } from "../../board/packetRecord.js";
import type { AgentReport, TaskAssignmentSummary } from "./ledgerRow.js";
import { actionOf } from "./signals.js";
import { parseStrictIsoTime } from "./strictIsoTime.js";

const REPORT_STAYS_FRESH_MS = 30 * 60_000;
/** Clocks differ a little. A time further in the future than this is ignored. */
const REPORT_MAX_AHEAD_MS = 5 * 60_000;

/**
 * Reads from the agent's own signals whether it is still working on a task. Only signals of the
 * current assignment count, because a former assignee may continue to write.
 */
export function agentReportFreshness(
  packet: PacketRecord,
  nowMs: number,
  summary?: TaskAssignmentSummary,
): AgentReport | null {
  if (packet.state !== "IN_PROGRESS") return null;
  const assignment = assignmentIn(packet.signals, summary);
  if (!assignment) return null;
  const report = packet.signals
    .slice(assignment.workStart)
    .findLast((signal) => isReport(signal) && assignment.owns(signal));
  const at = report?.at?.trim() ?? "";
  const reportedMs = parseStrictIsoTime(at);
  if (reportedMs === null || reportedMs > nowMs + REPORT_MAX_AHEAD_MS) return null;
  const ageMs = Math.max(0, nowMs - reportedMs);
  const status = ageMs <= REPORT_STAYS_FRESH_MS ? "working" : "quiet";
  return { status, at, ageSec: ageMs / 1000, agent: report?.extras.agent?.trim() || null };
}

interface PacketAssignment {
  /** The index of the first signal that belongs to the current work. */
  workStart: number;
  owns(signal: SignalRecord): boolean;
}

function assignmentIn(
  signals: readonly SignalRecord[],
  summary: TaskAssignmentSummary | undefined,
): PacketAssignment | undefined {
  const actions = signals.map(actionOf);
  // Ostrand started this agent itself, so its run shows whether it is working.
  if (actions.includes("ignition")) return undefined;
  const workStart =
    actions.findLastIndex((action) => action === "dispatch" || action === "request_changes") + 1;
  if (workStart === 0) return undefined;

  const reassigned = summary?.reassigned === true || actions.includes("operator_reassign");
  const current = currentDispatches(signals, actions, summary);
  const lastDispatchId = dispatchIdOf(signals[actions.lastIndexOf("dispatch")]);
  const stale = summary && current && lastDispatchId && !current.has(lastDispatchId);
  const untaggedCount =
    !reassigned &&
    !stale &&
    actions.filter((action) => action === "dispatch").length <= 1 &&
    (!summary || summary.dispatchCount === 1);

  return {
    workStart,
    owns(signal) {
      const dispatchId = dispatchIdOf(signal);
      if (!dispatchId || !current) return untaggedCount;
      const assigned = current.get(dispatchId);
      if (assigned === undefined) return false;
      const reporting = signal.extras.agent?.trim();
      if (!reporting || !assigned) return !reassigned;
      return safeAgentSlug(reporting) === safeAgentSlug(assigned);
    },
  };
}

/**
 * The agents of the current dispatches, by dispatch id. Undefined if it isn't known which are
 * current.
 */
function currentDispatches(
  signals: readonly SignalRecord[],
  actions: readonly string[],
  summary: TaskAssignmentSummary | undefined,
): ReadonlyMap<string, string | null> | undefined {
  if (summary) {
    return new Map(
      summary.currentDispatches.flatMap(({ id, agent }) =>
        id.trim() ? [[id.trim(), agent?.trim() || null]] : [],
      ),
    );
  }
  const last = actions.findLastIndex(
    (action) => action === "dispatch" || action === "operator_reassign",
  );
  if (actions[last] === "operator_reassign") return new Map();
  const dispatchId = dispatchIdOf(signals[last]);
  return dispatchId
    ? new Map([[dispatchId, signals[last]?.extras.agent?.trim() || null]])
    : undefined;
}

function dispatchIdOf(signal: SignalRecord | undefined): string | undefined {
  return signal?.extras.dispatch_id?.trim() || undefined;
}

/** Signals about an action rather than about an agent's work. */
const NO_REPORT =
  /^(?:create_packet|dispatch|accept|close|request_changes|verify|ignition|repair_crash_leftovers|clear_stale_event_lock|(?:operator|auto|gauntlet)_.*)$/s;

function isReport(signal: SignalRecord): boolean {
  const action = actionOf(signal);
  // The operator's own changes of the State, such as taking a parked task up again.
  const isOperators = isTransitionVerb(action) && !signal.extras.agent?.trim();
  if (isOperators || NO_REPORT.test(action)) return false;
  return Boolean(signal.verdict?.trim() || signal.report?.trim());
}

export function agentReportLine({ status, ageSec }: AgentReport): string {
  return status === "working"
    ? `Agent reports working · last report ${reportAge(ageSec)}`
    : `No word since the agent’s report ${reportAge(ageSec)}`;
}

export function reportAge(seconds: number): string {
  if (seconds < 60) return `${Math.round(seconds)}s ago`;
  const minutes = seconds / 60;
  if (minutes < 60) return `${Math.round(minutes)}m ago`;
  const hours = minutes / 60;
  return hours < 48 ? `${Math.round(hours)}h ago` : `${(hours / 24).toFixed(1)}d ago`;
}
