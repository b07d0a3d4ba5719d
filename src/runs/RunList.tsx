/*
 * Lists runs with their state, their duration and the end of their output. Each entry chooses its
 * buttons from the run's status, and `RunResult` below it adds how the run ended and a way to its
 * log. The time comes in as `nowMs`, so the entries keep no clock or other state of their own.
 */
import { isLiveStatus, type RunRecord, type RunStatus } from "../../common/runs/runs.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Log } from "../components/ui/Log.js";
import type { Tone } from "../components/ui/tone.js";
import { notify } from "../lib/notify.js";
import { retryRun, stopRun } from "./consoleActs.js";
import { isRunAlive } from "./normalizedRun.js";
import { showRunLog } from "./runActions.js";
import { runOutcome } from "./runOutcome.js";
import { neverStarted, runDurationText, runEndTone } from "./runStatus.js";
import { cleanRunTail } from "./runTail.js";

const STATUS_TONES: Readonly<Record<RunStatus, Tone>> = {
  queued: "pending",
  running: "live",
  stopping: "pending",
  exited: "verified",
  failed: "alarm",
  killed: "pending",
  "unknown-after-quit": "pending",
  "running-from-before": "live",
};

/**
 * The limit passed to `cleanRunTail` for the output shown under each entry.
 */
const SHOWN_LINES = 8;

export function RunList({ runs, nowMs }: { runs: readonly RunRecord[]; nowMs: number }) {
  return (
    <ul className="run-entries">
      {runs.map((run) => (
        <RunEntry key={run.runId} run={run} nowMs={nowMs} />
      ))}
    </ul>
  );
}

/**
 * Stop and Retry never appear together: `isRunAlive` needs a live status other than `queued`,
 * while Retry needs a status that isn't live.
 */
function RunEntry({ run, nowMs }: { run: RunRecord; nowMs: number }) {
  const { status, exitCode, workspace, returnLane } = run;
  // The comparison with null keeps an exit code of 0 visible: `exited` with 0 reads "exited (0)",
  // and `failed` with 1 reads "failed (1)".
  const code = exitCode !== null && status !== "running" ? ` (${exitCode})` : "";
  return (
    <li className="stack">
      <div className="line">
        <Chip tone={STATUS_TONES[status]}>
          {status}
          {code}
        </Chip>
        <span>
          <b>{run.taskId}</b> → {run.agent} · {runDurationText(run, nowMs)}
          {workspace && <span title={workspace}> · sandbox</span>}
          {returnLane && ` · return: ${returnLane}`}
        </span>
        {isRunAlive(run) && (
          <Button small className="end" onClick={() => stopRun(run)}>
            Stop
          </Button>
        )}
        {!isLiveStatus(status) && (
          <Button
            small
            className="end"
            title="Re-run this task with the same handoff — all the same gates apply, and a fresh run is minted."
            onClick={() => retryRun(run)}
          >
            Retry
          </Button>
        )}
      </div>
      <RunResult run={run} />
    </li>
  );
}

function RunResult({ run }: { run: RunRecord }) {
  const outcome = runOutcome(run);
  const output = cleanRunTail(run.tail, SHOWN_LINES);
  const log = output && <Log>{output}</Log>;
  // A run still going shows its output alone, without headline or log link. With no output, `log`
  // is an empty string and becomes null.
  if (outcome.kind === "running") return log || null;
  // Translates the end tone into a class name; an ordinary end gets undefined and so no class.
  const tone = { stopped: "pending", attention: "alarm", ended: undefined }[runEndTone(run)];
  return (
    <>
      <p className={tone}>{outcome.headline}</p>
      {log}
      {!neverStarted(run) && (
        <LinkButton title={run.logPath} onClick={() => showRunLog(run.logPath, notify)}>
          Show the full log
        </LinkButton>
      )}
    </>
  );
}
