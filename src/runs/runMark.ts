import type { RunRecord } from "../../common/runs/runs.js";
import type { MarkState } from "../components/ui/Mark.js";
import type { Tone } from "../components/ui/tone.js";
import { runEndTone, runNeedsAttention, runStatusLabel } from "./runStatus.js";

export interface RunMark {
  mark: MarkState;
  tone: Tone;
}

/** How a run's state is drawn. What may have changed since has no colour of its own. */
export function runMark(run: RunRecord, fresh: boolean): RunMark {
  if (!fresh) return { mark: "waiting", tone: "neutral" };
  if (run.status === "running" || run.status === "running-from-before") {
    return { mark: "working", tone: "live" };
  }
  if (run.status === "stopping") return { mark: "working", tone: "pending" };
  if (run.status === "queued") {
    return { mark: "waiting", tone: runNeedsAttention(run) ? "pending" : "neutral" };
  }
  if (run.status === "killed" || run.status === "unknown-after-quit") {
    return { mark: "caution", tone: "pending" };
  }
  return runEndTone(run) === "ended"
    ? { mark: "done", tone: "neutral" }
    : { mark: "failed", tone: "alarm" };
}

/** A list that wasn't read for a while says when it speaks of the past. */
export function seenStatusLabel(run: RunRecord, fresh: boolean): string {
  return fresh ? runStatusLabel(run) : `Last seen: ${runStatusLabel(run)}`;
}
