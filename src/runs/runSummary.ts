import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import type { MarkState } from "../components/ui/Mark.js";
import { countNoun } from "../lib/shortTexts.js";
import { runListTexts } from "./runListTexts.js";
import { runFailureReason } from "./runOutcome.js";
import { isAtWork, runStates } from "./runStates.js";
import { neverStarted, runDurationText } from "./runStatus.js";

const LISTED_MAX = 12;

/** The runs that the rail tells of: those of this session on all boards, and whatever lives. */
export function consoleRuns(runs: readonly RunRecord[]): RunRecord[] {
  return runs
    .filter(({ historical, status }) => !historical || isLiveStatus(status))
    .sort((a, b) => (a.startedAt < b.startedAt ? 1 : a.startedAt > b.startedAt ? -1 : 0))
    .slice(0, LISTED_MAX);
}

/** The application's runs in one line. */
export interface RunConsoleSummary {
  line: string;
  liveCount: number;
  /** The run of which the line speaks: the newest whose agent may be at work, if there is one. */
  primary: RunRecord;
  /** What the board calls its agent. */
  agent: string;
  mark: MarkState;
  /** Its state, when it isn't plainly running, and why it ended. */
  note: string | null;
  /** It failed. */
  attention: boolean;
  canStop: boolean;
}

/** `runs`: newest first. */
export function runConsoleSummary(
  runs: readonly RunRecord[],
  nowMs: number,
  nameOf: (agent: string) => string,
): RunConsoleSummary | null {
  const live = runs.filter(({ status }) => isLiveStatus(status));
  const primary = live.find(isAtWork) ?? live[0] ?? runs[0];
  if (!primary) return null;
  const { label, mark, tone } = runStates[primary.status];
  const agent = nameOf(primary.agent) || "The agent";
  const facts = {
    agent,
    liveCount: live.length,
    primary,
    mark,
    attention: tone === "alarm",
    canStop: isAtWork(primary),
  };
  if (live.length === 0) {
    return { ...facts, line: agent, note: endedNote(primary) };
  }
  return {
    ...facts,
    line: `${countNoun(live.length, "run")} · ${agent} · ${runDurationText(primary, nowMs)}`,
    note: primary.status === "running" ? null : label,
  };
}

function endedNote(run: RunRecord): string {
  const reason = runFailureReason(run);
  const state = `${run.taskId} · ${neverStarted(run) ? "Never started" : stateOfEnd(run)}`;
  return reason ? `${state} — ${reason}` : state;
}

function stateOfEnd({ status, returnLane }: RunRecord): string {
  if (status !== "exited") return runStates[status].label;
  return returnLane ? "Returned" : "No return recorded";
}

/** The same, where there is room for an icon alone. */
interface RunIcon {
  badge: string;
  /** Its accessible name, and what shows when the pointer rests on it. */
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
    label: note ? `${line} — ${note}` : line,
  };
}

/** `icon`: what is known from before the list failed. */
export function runIconUnreadable(icon: RunIcon | null): RunIcon {
  const problem = `${runConsoleTexts.headline}. ${runConsoleTexts.iconHint}`;
  return {
    badge: icon?.badge || "!",
    label: icon ? `${icon.label} — ${problem}` : problem,
  };
}
