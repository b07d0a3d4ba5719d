import { countNoun, trimTrailingDots } from "../../lib/shortTexts.js";
import type { ProjectPlan } from "../../project/projectRecord.js";

/** The message for an operator who returns to a project. Null if there is nothing to say. */
export function resumeSummary(resumed: {
  title: string;
  decisionCount: number;
  openThreadCount: number;
  plan?: Pick<ProjectPlan, "headline" | "nextMove"> | undefined;
  /** How many agents have returned since the last check. */
  syncedReturns: number;
  /** Whether any agent has ever returned work on the task. */
  hadPriorReturns: boolean;
}): string | null {
  const { title, decisionCount, openThreadCount, plan, syncedReturns, hadPriorReturns } = resumed;
  const canon =
    decisionCount + openThreadCount > 0
      ? `: ${countNoun(decisionCount, "recorded decision")}, ${countNoun(openThreadCount, "open thread")}`
      : "";
  const news = [
    ...(plan ? [`Plan: ${plan.headline} — next: ${trimTrailingDots(plan.nextMove)}.`] : []),
    ...(syncedReturns > 0 ? [`Synced ${countNoun(syncedReturns, "new agent return")}.`] : []),
  ];
  if (canon === "" && news.length === 0 && !hadPriorReturns) return null;
  const text = [`Resumed ${title}${canon}.`, ...news].join(" ");
  return hadPriorReturns ? `${text}\n${DRIFT_NOT_RETAINED_TEXT}` : text;
}

const DRIFT_NOT_RETAINED_TEXT =
  "Drift flags are not retained across sessions; paste or review a return to check it fresh.";
