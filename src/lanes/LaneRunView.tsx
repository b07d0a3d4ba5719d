/*
 * Shows one phase of a started task: waiting to be run, launching, running or ended. The phase and
 * its run come from the caller, and the only way back is onRun, which gets the same run again.
 * Running and ended phases return early, and everything else shares the last block.
 */
import { Button } from "../components/ui/Button.js";
import { Log } from "../components/ui/Log.js";
import { pathName } from "../lib/pathName.js";
import type { RunContext, StartPhase } from "./startLane.js";

/**
 * Keeps only the phases that carry a run, so one from before the start has landed can't be passed
 * in.
 */
type RunPhase = Extract<StartPhase, { run: RunContext }>;

interface Props {
  phase: RunPhase;
  /** Undefined while the board or the task's file is missing. */
  onRun: ((run: RunContext) => void) | undefined;
}

/** From a landed start to the outcome of its run. */
export function LaneRunView({ phase, onRun }: Props) {
  const { run, agent } = phase;
  // One button for both the first run and a repeat after a failure. While the launch is under way
  // its label gives way to "Launching…", and without onRun it is disabled.
  const runButton = (label: string, title: string) => (
    <Button
      busy={phase.kind === "launching"}
      disabled={!onRun}
      title={title}
      onClick={() => onRun?.(run)}
    >
      {phase.kind === "launching" ? "Launching…" : label}
    </Button>
  );

  if (phase.kind === "running") {
    return (
      <>
        <p role="status">
          Running — {agent.label} is working this task on your {agent.label} account (run{" "}
          {phase.runId}). The return lands here and on the record when it finishes.
        </p>
        {phase.warning && <p className="pending">{phase.warning}</p>}
      </>
    );
  }
  if (phase.kind === "run-ended") {
    // Only "returned" counts as success and needs no more than its headline. Any other kind shows
    // the end of the log, and offers another run if the task has a workspace.
    const { kind, headline, tail, logPath } = phase.outcome;
    if (kind === "returned") {
      return (
        <p className="verified" role="status">
          {headline}
        </p>
      );
    }
    return (
      <>
        <p className="alarm" role="alert">
          {headline}
        </p>
        {tail ? <Log>{tail}</Log> : <p>The run wrote nothing to its log.</p>}
        {logPath && (
          <p className="hint measured" title={logPath}>
            Full log: {logPath}
          </p>
        )}
        {run.workspace &&
          runButton(
            `Run ${agent.label} again — uses your ${agent.label} account`,
            `Runs ${agent.label} again on YOUR ${agent.label} account.`,
          )}
      </>
    );
  }
  // A failed launch ends up here too, so its message stands below the button that tries again.
  // Without a workspace a sentence takes the button's place.
  return (
    <>
      <p role="status">{receiptText(run)}</p>
      {run.warning && <p className="pending">{run.warning}</p>}
      {run.workspace ? (
        runButton(
          `Run ${agent.label} now — uses your ${agent.label} account`,
          `Runs ${agent.label} on YOUR ${agent.label} account (your keys or subscription — Ostrand has no tokens of its own).`,
        )
      ) : (
        <p>
          This task was started without an isolated workspace, so it cannot be run from here. Choose
          a repository, then start the task again.
        </p>
      )}
      {phase.kind === "launching" && phase.waits && <p className="muted">{phase.waits}</p>}
      {phase.kind === "launch-error" && (
        <p className="alarm" role="alert">
          The run did not start: {phase.message}
        </p>
      )}
    </>
  );
}

function receiptText({ isResumed, workspace, repo }: RunContext): string {
  // Comes first because a resumed task has its handoff behind it, and the words for a new start
  // would be wrong for it.
  if (isResumed) {
    return "This task was started and no run is going on it now. Run it again in its isolated copy.";
  }
  // Begins with a blank, as it is set right behind "record". Without a workspace it is empty and
  // the sentence ends there: "… the task is on the record."
  const copy = workspace ? ` in an isolated copy of ${pathName(repo ?? "")}` : "";
  return `Started — the handoff is written and the task is on the record${copy}. The agent hasn't run yet.`;
}
