import type { RunRecord } from "../../common/runs.js";
import { runListTexts } from "./runListTexts.js";
import type { RunEndTone } from "./runStatus.js";

/** The runs of a board in one line. */
export interface RunSummary {
  line: string;
  liveCount: number;
  tone: "live" | RunEndTone;
  failureReason: string | null;
  /** The newest run that is running. */
  runningPrimary: RunRecord | null;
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

export function runIconBadge(summary: RunSummary): RunIcon {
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
