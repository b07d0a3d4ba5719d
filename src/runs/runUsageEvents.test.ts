import { afterEach, expect, test } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { usageAnalyticsStore } from "../analytics/usageStore.js";
import { reportEndedRuns } from "./runUsageEvents.js";
import { runRecord } from "./testing/runRecord.js";

afterEach(() => localStorage.clear());

const now = Date.now();
const at = (minutes: number) => new Date(now + minutes * 60_000).toISOString();
const ended = (runId: string, changes: Partial<RunRecord> = {}) =>
  runRecord(runId, { startedAt: at(1), endedAt: at(1.75), ...changes });
const told = () => usageAnalyticsStore.recent().map(({ properties }) => properties);

test("reports each run that ended after the operator's consent once", () => {
  reportEndedRuns([ended("before")]);
  usageAnalyticsStore.setOptIn(true);
  const runs = [
    ended("a", { agent: "claude-2", status: "unknown-after-quit", exitCode: null }),
    ended("live", { status: "running", endedAt: null }),
    ended("old", { endedAt: at(-60) }),
    ended("future", { endedAt: at(90) }),
    ended("undated", { startedAt: "" }),
  ];
  reportEndedRuns(runs, now);
  reportEndedRuns(runs, now);
  localStorage.removeItem("cv.analytics.answeredRuns");
  reportEndedRuns(runs, now);
  expect(told()).toMatchObject([
    {
      agent_kind: "claude",
      status: "unknown_after_quit",
      exit_zero: false,
      duration_bucket: "30_60s",
    },
  ]);
  reportEndedRuns([ended("live")], now);
  expect(told()).toHaveLength(2);
});
