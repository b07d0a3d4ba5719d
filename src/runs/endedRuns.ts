/** Tells the usage events of runs that ended, each run once. */
import type { RunRecord, RunStatus } from "../../common/runs/runs.js";
import { agentKindOf } from "../agents/agentNames.js";
import { type AnalyticsEvent, analyticsEvents } from "../analytics/analyticsEvents.js";
import { recordUsageEvent, usageAnalyticsStore } from "../analytics/usageStore.js";

/** Null: it has not ended. */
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

export function runEndStatus(status: RunStatus) {
  return END_STATUSES[status];
}

/** Null while the run goes on, and when its times can't be read. */
export function runEndedEvent(run: RunRecord): AnalyticsEvent | null {
  const status = runEndStatus(run.status);
  const seconds = (Date.parse(run.endedAt ?? "") - Date.parse(run.startedAt)) / 1000;
  if (!status || Number.isNaN(seconds)) return null;
  const agentKind = agentKindOf({ id: run.agent });
  return analyticsEvents.runEnded({ agentKind, status, exitZero: run.exitCode === 0, seconds });
}

const LOOKBACK_MS = 4.5 * 24 * 60 * 60_000;
const FUTURE_TOLERANCE_MS = 60 * 60_000;

/** What this page has told, also when it can't be stored. */
const answeredHere = new Set<string>();

/** Runs that ended before the operator agreed, or long ago, are never told of. */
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
