import { byNewestRun, isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import type { MarkState } from "../components/ui/Mark.js";
import { countNoun } from "../lib/shortTexts.js";
import { runFailureReason } from "./runOutcome.js";
import { isAtWork, runStates } from "./runStates.js";
import { neverStarted, runDurationText, shownRunState } from "./runTexts.js";
import { runListTexts } from "./unreadableRuns.js";

const LISTED_MAX = 12;

/**
 * The runs shown in the navigation rail: those of this session on all boards, and every live one.
 */
export function consoleRuns(runs: readonly RunRecord[]): RunRecord[] {
  return runs
    .filter(({ historical, status }) => !historical || isLiveStatus(status))
    .sort(byNewestRun)
    .slice(0, LISTED_MAX);
}

/** All current runs, summarized on one line. */
export interface RunConsoleSummary {
  line: string;
  /** The line's beginning, which ends with the agent's name. */
  who: string;
  /** The line's end, if the run is live. */
  duration?: string;
  liveCount: number;
  /**
   * The run that the line describes: the newest one whose agent may be working, if there is one.
   */
  primary: RunRecord;
  /** The agent's name on the board. */
  agent: string;
  mark: MarkState;
  /** The run's task, its state if it isn't simply running, and why it ended. */
  note: string;
  /** The run failed. */
  attention: boolean;
  canStop: boolean;
}

/** `runs` must be sorted newest first. */
export function runConsoleSummary(
  runs: readonly RunRecord[],
  nowMs: number,
  nameOf: (agent: string) => string,
): RunConsoleSummary | null {
  const live = runs.filter(({ status }) => isLiveStatus(status));
  const primary = live.find(isAtWork) ?? live[0] ?? runs[0];
  if (!primary) return null;
  const { label, tone } = runStates[primary.status];
  const agent = nameOf(primary.agent) || "The agent";
  const facts = {
    agent,
    liveCount: live.length,
    primary,
    mark: shownRunState(primary).mark,
    attention: tone === "alarm",
    canStop: isAtWork(primary),
  };
  if (live.length === 0) {
    return { ...facts, line: agent, who: agent, note: endedNote(primary) };
  }
  const who = `${countNoun(live.length, "run")} · ${agent}`;
  const duration = runDurationText(primary, nowMs);
  return {
    ...facts,
    line: `${who} · ${duration}`,
    who,
    duration,
    note: primary.status === "running" ? primary.taskId : `${primary.taskId} · ${label}`,
  };
}

function endedNote(run: RunRecord): string {
  const reason = runFailureReason(run);
  const state = `${run.taskId} · ${neverStarted(run) ? "Never started" : stateOfEnd(run)}`;
  return reason ? `${state} — ${reason}` : state;
}

function stateOfEnd({ status, returnLane }: RunRecord): string {
  if (status !== "exited") return runStates[status].label;
  return returnLane ? "Last run returned" : "No return recorded";
}

/** The summary for places that only have room for an icon. */
interface RunIcon {
  badge: string;
  /** The icon's accessible name and tooltip. */
  label: string;
}

export const runConsoleTexts = {
  ...runListTexts,
  action: "Try again",
  iconHint: "Open Agent runs to check.",
} as const;

export function runIcon({
  line,
  liveCount,
  note,
  attention,
}: Pick<RunConsoleSummary, "line" | "liveCount" | "note" | "attention">): RunIcon {
  return {
    badge: liveCount > 0 ? String(liveCount) : attention ? "!" : "",
    label: `${line} — ${note}`,
  };
}

/** Adds to the icon that the list couldn't be read. `icon` is what was known before. */
export function runIconUnreadable(icon: RunIcon | null): RunIcon {
  const problem = `${runConsoleTexts.headline}. ${runConsoleTexts.iconHint}`;
  return {
    badge: icon?.badge || "!",
    label: icon ? `${icon.label} — ${problem}` : problem,
  };
}
