import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { countNoun } from "../lib/shortTexts.js";
import { isRunAlive } from "./normalizedRun.js";
import { runListTexts } from "./runListTexts.js";
import { runFailureReason } from "./runOutcome.js";
import { neverStarted, type RunEndTone, runDurationText, runEndTone } from "./runStatus.js";

/** The application's runs in one line. */
export interface RunConsoleSummary {
  line: string;
  liveCount: number;
  tone: "live" | RunEndTone;
  failureReason: string | null;
  /** The run of which the line speaks. */
  primary: RunRecord;
  /** The newest run that can be stopped. */
  runningPrimary: RunRecord | null;
}

export function runConsoleSummary(
  runs: readonly RunRecord[],
  nowMs: number,
): RunConsoleSummary | null {
  const newestFirst = runs.toSorted((a, b) => compareText(b.startedAt, a.startedAt));
  const live = newestFirst.filter(({ status }) => isLiveStatus(status));
  const [primary = newestFirst[0]] = live;
  if (!primary) return null;
  if (live.length > 0) {
    return {
      line: `${countNoun(live.length, "run")} · ${primary.agent} · ${runDurationText(primary, nowMs)}`,
      liveCount: live.length,
      tone: "live",
      failureReason: null,
      primary,
      runningPrimary: live.find(isRunAlive) ?? null,
    };
  }
  const tone = runEndTone(primary);
  return {
    line: tone === "ended" ? endedLine(primary, runs.length) : runStatusLine(primary),
    liveCount: 0,
    tone,
    failureReason: runFailureReason(primary),
    primary,
    runningPrimary: null,
  };
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

function endedLine({ agent, returnLane, status }: RunRecord, count: number): string {
  return returnLane
    ? `${count} finished · ${agent} · ${status}`
    : `No return recorded · ${agent || "The agent"}`;
}

export function runStatusLine(run: RunRecord): string {
  const { status, exitCode } = run;
  const agent = run.agent || "The agent";
  if (neverStarted(run)) return `${agent} never started`;
  switch (status) {
    case "failed":
      return `Run failed · ${agent}`;
    case "killed":
      return `Run stopped · ${agent}`;
    case "unknown-after-quit":
      return `Run outcome not observed · ${agent}`;
    case "exited":
      return exitCode === null
        ? `Run ended with no exit code · ${agent}`
        : `Run exited ${exitCode} · ${agent}`;
    default:
      return `Run ${status} · ${agent}`;
  }
}

/** The same, where there is room for an icon alone. */
export interface RunIcon {
  badge: string;
  /** Its accessible name, and what shows when the pointer rests on it. */
  label: string;
  stop: { runId: string; label: string } | null;
  attention: boolean;
}

export const runConsoleTexts = {
  ...runListTexts,
  action: "Try again",
  iconHint: "Open Agent runs to check.",
} as const;

export function runIconBadge(summary: Omit<RunConsoleSummary, "primary">): RunIcon {
  const { line, liveCount, tone, failureReason, runningPrimary: run } = summary;
  const attention = tone === "attention";
  return {
    badge: liveCount > 0 ? String(liveCount) : attention ? "!" : "",
    label: failureReason ? `${line} — ${failureReason}` : line,
    stop: run && {
      runId: run.runId,
      label: `Stop the live run: ${run.taskId} → ${run.agent}`,
    },
    attention,
  };
}

/** `icon`: what is known from before the list failed. */
export function runIconUnreadable(icon: RunIcon | null): RunIcon {
  const problem = `${runConsoleTexts.headline}. ${runConsoleTexts.iconHint}`;
  return {
    badge: icon?.badge || "!",
    label: icon ? `${icon.label} — ${problem}` : problem,
    stop: icon?.stop ?? null,
    attention: true,
  };
}
