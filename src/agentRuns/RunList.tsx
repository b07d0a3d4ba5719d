/*
 * Renders runs as entries, each with a line of facts and buttons and the result below it. The
 * caller chooses the runs, their order and the current time that durations are measured against.
 * The entries keep no state: stopping, starting again and opening the log go to shared actions,
 * and a changed record brings the new look.
 */
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Log } from "../components/ui/Log.js";
import { toneClass } from "../components/ui/tone.js";
import { RunAgain } from "../laneControls/RunAgain.js";
import { notify } from "../lib/notify.js";
import { showRunLog, stopRun } from "../runs/runActions.js";
import { runOutcome } from "../runs/runOutcome.js";
import { runStates } from "../runs/runStates.js";
import { cleanRunTail } from "../runs/runTail.js";
import { canStop, neverStarted, runDurationText, stopLabel } from "../runs/runTexts.js";
import { RunStateChip } from "./RunStateChip.js";

/**
 * Keeps an entry short while the list shows many runs; the button for the full log leads to the
 * rest.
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

function RunEntry({ run, nowMs }: { run: RunRecord; nowMs: number }) {
  // An exit code is compared with null and not tested for truth, since 0 is a real code and must
  // be shown.
  const { status, exitCode, workspace, returnLane } = run;
  const agent = useAgentNames()(run.agent);
  // Stop and run again have separate conditions, so an ended run for which canStop still holds
  // gets both buttons.
  return (
    <li className="stack">
      <div className="line">
        <RunStateChip run={run} />
        <span>
          <b>{run.taskId}</b> → {agent} · {runDurationText(run, nowMs)}
          {exitCode !== null && ` · exit ${exitCode}`}
          {workspace && <span title={workspace}> · sandbox</span>}
          {returnLane && ` · return: ${returnLane}`}
        </span>
        {canStop(run) && (
          <Button small className="end" onClick={() => stopRun(run)}>
            {stopLabel(run)}
          </Button>
        )}
        {!isLiveStatus(status) && <RunAgain run={run} small className="end" />}
      </div>
      <RunResult run={run} agent={agent} />
    </li>
  );
}

function RunResult({ run, agent }: { run: RunRecord; agent: string }) {
  const outcome = runOutcome(run, agent);
  const output = cleanRunTail(run.tail, SHOWN_LINES);
  const log = output && <Log>{output}</Log>;
  // A running entry has no headline and no log button yet, just its output. Without output, the
  // empty string becomes null.
  if (outcome.kind === "running") return log || null;
  // The tone colours the headline only if the state needs attention. A run that never started gets
  // its headline but no log button.
  const { needsAttention, tone } = runStates[run.status];
  return (
    <>
      <p className={needsAttention ? toneClass(tone) : undefined}>{outcome.headline}</p>
      {log}
      {!neverStarted(run) && (
        <LinkButton title={run.logPath} onClick={() => showRunLog(run.logPath, notify)}>
          Show the full log
        </LinkButton>
      )}
    </>
  );
}
