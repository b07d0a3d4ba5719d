/** Sends the usage events of runs. */
import type { RunRecord, RunStatus } from "../../common/runs/runs.js";
import { agentKindOf } from "../agents/agentNames.js";
import { type AnalyticsEvent, analyticsEvents } from "../analytics/analyticsEvents.js";
import { firstRunMark } from "../analytics/installation.js";
import { recordUsageEvent, usageAnalyticsStore } from "../analytics/usageStore.js";

/** For a run that the operator started on this page. */
export function countStartedRun(agent: { id: string; kind?: string }, sandboxed: boolean): void {
  const agentKind = agentKindOf(agent);
  recordUsageEvent(analyticsEvents.runStarted({ agentKind, sandboxed, ...firstRunMark() }));
}

/** Null for a run that hasn't ended. */
const END_STATUSES = {
  queued: null,
  running: null,
  stopping: null,
  exited: "exited",
  failed: "failed",
  killed: "killed",
  "unknown-after-quit": "unknown_after_quit",
  "running-from-before": null,
} as const satisfies Record<RunStatus, string | null>;

function runEndStatus(status: RunStatus) {
  return END_STATUSES[status];
}

/** Null if the run hasn't ended or its times are invalid. */
function runEndedEvent(run: RunRecord): AnalyticsEvent | null {
  const status = runEndStatus(run.status);
  const seconds = (Date.parse(run.endedAt ?? "") - Date.parse(run.startedAt)) / 1000;
  if (!status || Number.isNaN(seconds)) return null;
  const agentKind = agentKindOf({ id: run.agent });
  return analyticsEvents.runEnded({ agentKind, status, exitZero: run.exitCode === 0, seconds });
}

const LOOKBACK_MS = 4.5 * 24 * 60 * 60_000;
const FUTURE_TOLERANCE_MS = 60 * 60_000;

/** Runs already reported from this page, in case that can't be stored. */
const answeredHere = new Set<string>();

/**
 * Once for each run that ended. Skips those that ended long ago or before the operator agreed to
 * usage statistics.
 */
export function reportEndedRuns(runs: readonly RunRecord[], now = Date.now()): void {
  const optedInAt = usageAnalyticsStore.optedInAt();
  if (optedInAt === null) return;
  const answered = usageAnalyticsStore.answeredRuns();
  const ended = runs.filter(
    ({ runId, status }) =>
      runEndStatus(status) !== null && !answered.has(runId) && !answeredHere.has(runId),
  );
  for (const run of ended) {
    answeredHere.add(run.runId);
    const endedAt = Date.parse(run.endedAt ?? "");
    const isTold =
      endedAt >= Math.max(optedInAt, now - LOOKBACK_MS) && endedAt <= now + FUTURE_TOLERANCE_MS;
    const event = isTold ? runEndedEvent(run) : null;
    if (event) recordUsageEvent(event, endedAt);
  }
  usageAnalyticsStore.recordAnsweredRuns(ended.map(({ runId }) => runId));
}
