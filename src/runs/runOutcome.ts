import { closingSignal } from "../../common/board/packet/signalPayloads.js";
import { endSentence } from "../../common/lib/endSentence.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { runStates } from "./runStates.js";
import { cleanRunTail } from "./runTail.js";
import { neverStarted } from "./runTexts.js";

const TAIL_LINES = 12;

/** Describes in one sentence how a run ended, with the end of its output where that helps. */
export interface RunOutcome {
  kind: "running" | "returned" | "no-return" | "failed" | "stopped" | "unobserved";
  /** Absent while the run is active. */
  headline?: string;
  tail?: string;
  logPath?: string;
}

/** `agent` is the agent's name on the board. */
export function runOutcome(run: RunRecord, agent: string): RunOutcome {
  const { status, logPath, returnLane } = run;
  const reason = runFailureReason(run);
  const because = reason === null ? null : ` — ${reason}`;
  const started = !neverStarted(run);
  const tail = started ? cleanRunTail(run.tail, TAIL_LINES) : "";
  const exit = run.exitCode === null ? "" : ` (exit ${run.exitCode})`;
  switch (status) {
    case "exited":
      return returnLane
        ? {
            kind: "returned",
            headline: `Returned — ${agent}'s return is on the record. Review it on this card.`,
            logPath,
          }
        : {
            kind: "no-return",
            headline:
              missingReturnReason(run) ??
              "The run finished, but no return has been recorded. The last lines of its log are below.",
            tail,
            logPath,
          };
    case "failed": {
      const headline = started
        ? `The run failed${exit}${because ?? ". The last lines of its log are below."}`
        : `${agent} was never started${because ?? ", and no reason was recorded. Nothing ran and nothing was changed."}`;
      return { kind: "failed", headline, tail, logPath };
    }
    case "killed": {
      const headline = started
        ? `The run was stopped before it finished${because ?? "."}`
        : `${agent} never started${because ?? ". Nothing was spawned and nothing was changed."}`;
      return { kind: "stopped", headline, tail, logPath };
    }
    case "unknown-after-quit":
      return {
        kind: "unobserved",
        headline: "Ostrand closed while this run was live, so its outcome wasn't observed.",
        tail,
        logPath,
      };
    case "queued":
    case "running":
    case "stopping":
    case "running-from-before":
      return { kind: "running" };
  }
}

/** Between the end of a run and the next reading of the board. */
export const readingReturnText = "Its agent has returned. Reading its return…";

/** A shorter text, for a run that ended some time ago. */
export function lastRunText(run: RunRecord, agent: string): string {
  if (run.returnLane) return `${agent} has returned, and waits for you.`;
  const sentence = neverStarted(run)
    ? `${agent} was never started.`
    : runStates[run.status].sentence(agent);
  const more =
    run.status === "exited"
      ? (missingReturnReason(run) ?? "No return was recorded.")
      : runFailureReason(run);
  return more ? `${sentence} ${endSentence(more)}` : sentence;
}

export const sandboxForbiddenText =
  "This computer forbids Codex’s sandbox, so none of its commands could run. “Good to know” says how to allow it.";

/** Why a run that ended by itself has no return on the record, if that is known. */
export function missingReturnReason(run: RunRecord): string | null {
  const { returnProblem, returnLane, status, words = "", sandboxForbidden } = run;
  if (returnProblem !== undefined) {
    return `The agent’s return can’t be written into the task: ${returnProblem}. Ostrand tries again until it can.`;
  }
  if (status !== "exited" || returnLane) return null;
  if (sandboxForbidden) return sandboxForbiddenText;
  return closingSignal(words) === undefined
    ? null
    : "The agent ended with a return that Ostrand can’t read, because of its form. It stands at the end of its output.";
}

/** The reason may contain output of the agent, so credentials are removed. */
export function runFailureReason({
  failureReason,
}: Pick<RunRecord, "failureReason">): string | null {
  return withoutSecrets(failureReason ?? "").trim() || null;
}
