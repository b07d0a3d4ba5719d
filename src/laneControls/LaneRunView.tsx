/*
 * Draws a run from the written handoff up to its outcome, and offers the press that starts it or
 * starts it again. The run context first decides between two views: an agent that can't be run
 * from here gets its instructions to hand over, any other gets a status line, a button and the
 * last output. What happened is taken from the phase, or from the last known run if the phase has
 * no outcome. Nothing is started or stored here: presses and changed refusals go back to the
 * parent, which then passes a new phase.
 */
import { Button } from "../components/ui/Button.js";
import { Log } from "../components/ui/Log.js";
import { useLacksNewerWords } from "../dispatch/newerWords.js";
import type { StartRefusal } from "../dispatch/startRefusal.js";
import { pathName } from "../lib/pathName.js";
import type { RunOutcome } from "../runs/runOutcome.js";
import { lastRunText, readingReturnText, runOutcome } from "../runs/runOutcome.js";
import { runStates } from "../runs/runStates.js";
import { useRuns } from "../runs/useRuns.js";
import type { RunContext, StartAgent, StartPhase, StartRequest } from "./acts/startLane.js";
import { SavedWarning } from "./GitCommands.js";
import { HandoffInstructions } from "./HandoffInstructions.js";
import { runAgainLabel, runAgainTitle } from "./RunAgain.js";
import { StartRefusalNote } from "./StartRefusalNote.js";

/**
 * The phases that carry a run context. Those without one belong to the form that starts the task.
 */
type RunPhase = Extract<StartPhase, { run: RunContext }>;

interface Props {
  phase: RunPhase;
  boardFolderPath: string | null;
  /** Null if the board or the task's file is missing. */
  request: StartRequest | null;
  /** Another button is the next step. */
  isSecond?: boolean | undefined;
  onRun: ((run: RunContext) => void) | undefined;
  /** Shows another refusal instead, or none once the obstacle is gone. */
  onRefusal: (run: RunContext, refusal: StartRefusal | null) => void;
}

/**
 * The keys matter as much as the texts: a phase listed here also makes the button busy. The rest
 * fall back to the label for a first or a repeated run.
 */
const BUSY_LABELS: Partial<Record<RunPhase["kind"], string>> = {
  launching: "Launching…",
  running: "Running…",
};

/**
 * Spread onto the paragraph with the outcome. Screen readers wait for a pause before they read a
 * "status", but interrupt for an "alert", which is kept for a run that brought nothing back.
 */
const RETURNED = { className: "verified", role: "status" };
const ENDED = { className: "alarm", role: "alert" };

/**
 * Shows a run from its start to its result. The pressed button stays where it is while the agent
 * works, so that no other one comes under the mouse, or gets the focus.
 */
export function LaneRunView({ phase, boardFolderPath, request, ...props }: Props) {
  const { isSecond, onRun, onRefusal } = props;
  const { run, agent } = phase;
  const getsNewWords = useLacksNewerWords(request);
  const isRunning = phase.kind === "running";
  // Only a run that ended in this phase brings its own outcome. While the next one is launching or
  // was refused, the outcome of the last known run stays on screen.
  const outcome = phase.kind === "run-ended" ? phase.outcome : outcomeOfLast(run, agent);
  // An unfinished return counts as a repeat even if no last run is known.
  const isAgain = phase.kind === "run-ended" || run.resumed?.last || run.resumed?.isUnfinished;
  const hasReturned = outcome?.kind === "returned";
  // A repeat goes on in the agent's copy, so it needs a workspace, while a first run doesn't. A
  // failed run whose workspace is null thus shows its outcome but no button, and a returned one
  // never shows the button.
  const canRun = !hasReturned && (!isAgain || run.handoff.workspace !== null);
  // Built before the views part, since both of them show it. The run goes back with each change,
  // because the parent needs it for the phase that it sets next.
  const refusal = phase.kind === "launch-error" && (
    <StartRefusalNote
      refusal={phase.refusal}
      boardFolderPath={boardFolderPath ?? ""}
      agentId={agent.agentId}
      onChange={(changed) => onRefusal(run, changed)}
      onRetry={onRun && (() => onRun(run))}
    />
  );
  // This is the context's own flag, whether the agent can be run at all, and not the canRun above.
  // The return has to stay below the hook, which React must reach on each render.
  if (!run.canRun) {
    return (
      <>
        <HandOver {...{ phase, isSecond, onRun, getsNewWords }} />
        {refusal}
      </>
    );
  }
  // A running phase has its own warning, and after the end there is none. In the other phases the
  // warning from the handoff still counts.
  const warning = isRunning ? phase.warning : phase.kind === "run-ended" ? undefined : run.warning;
  return (
    <>
      {isRunning ? (
        <RunningNote runId={phase.runId} agent={agent} />
      ) : outcome ? (
        <p {...(hasReturned ? RETURNED : ENDED)}>{outcome.headline}</p>
      ) : (
        <p role="status">{receiptText(run, agent)}</p>
      )}
      <SavedWarning warning={warning} remedy={isRunning ? undefined : run.remedy} />
      {canRun && (
        <Button
          kind={isSecond || isRunning ? "plain" : "primary"}
          busy={phase.kind in BUSY_LABELS}
          disabled={!onRun}
          title={isAgain ? runAgainTitle(agent.label, getsNewWords) : firstRunTitle(agent.label)}
          onClick={() => onRun?.(run)}
        >
          {BUSY_LABELS[phase.kind] ??
            (isAgain ? runAgainLabel : `Run ${agent.label} now — uses your account or API key`)}
        </Button>
      )}
      {canRun && !isRunning && outcome && (
        <p className="hint">
          {agent.label} goes on from what lies in its copy, and still has all that you wrote to it.
        </p>
      )}
      {phase.kind === "launching" && phase.waits && <p className="muted">{phase.waits}</p>}
      {refusal}
      {/* Below the button, which would move if the next press removed the log above it. */}
      {!isRunning && outcome && !hasReturned && <LastOutput outcome={outcome} />}
    </>
  );
}

interface HandOverProps extends Pick<Props, "phase" | "isSecond" | "onRun"> {
  getsNewWords: boolean;
}

/** For an agent that Ostrand can't run. The operator gives it its instructions. */
function HandOver({ phase, isSecond, onRun, getsNewWords }: HandOverProps) {
  const { run, agent } = phase;
  // For such an agent, launching means that its instructions are being written anew. No run
  // follows.
  const isWriting = phase.kind === "launching";
  return (
    <>
      {!run.resumed && <p role="status">{receiptText(run, agent)}</p>}
      <SavedWarning warning={run.warning} remedy={run.remedy} />
      {getsNewWords ? (
        <>
          <p>Its instructions lack what you said or changed since they were written.</p>
          <Button
            kind={isSecond ? "plain" : "primary"}
            busy={isWriting}
            disabled={!onRun}
            onClick={() => onRun?.(run)}
          >
            {isWriting ? "Writing…" : "Write new instructions"}
          </Button>
        </>
      ) : (
        <HandoffInstructions {...run.handoff} />
      )}
    </>
  );
}

function firstRunTitle(agent: string): string {
  return `Runs ${agent} with your own account or API key. Ostrand has no tokens of its own.`;
}

/**
 * Shows the run's current status, because it may be stopping, or may have been started elsewhere.
 */
function RunningNote({ runId, agent }: { runId: string; agent: StartAgent }) {
  // Undefined as long as the records don't hold this run. The general sentence about running is
  // shown until then.
  const run = useRuns(({ records }) => records.find((known) => known.runId === runId));
  const status = run?.status;
  // Checked before the status, since a run whose return is being read would otherwise still be
  // described by that status.
  if (run?.returnLane) return <p role="status">{readingReturnText}</p>;
  return (
    <p role="status">
      {status && status !== "running"
        ? runStates[status].sentence(agent.label)
        : `Running — ${agent.label} is working this task with your account or API key. The return lands here and on the record when it finishes.`}
    </p>
  );
}

/**
 * An empty tail counts as no output. The path is shown whenever it is known, also when there is no
 * tail.
 */
function LastOutput({ outcome: { tail, logPath } }: { outcome: RunOutcome }) {
  return (
    <>
      {tail ? <Log>{tail}</Log> : <p>The run wrote nothing to its log.</p>}
      {logPath && (
        <p className="hint measured" title={logPath}>
          Full log: {logPath}
        </p>
      )}
    </>
  );
}

/** A run that brought nothing back is shown as it was right after its end. */
function outcomeOfLast({ resumed }: RunContext, agent: StartAgent): RunOutcome | null {
  // An unfinished return gets its own sentence from receiptText, so the last run's outcome would
  // only hide it.
  if (!resumed?.last || resumed.isUnfinished) return null;
  const outcome = runOutcome(resumed.last, agent.label);
  // If "returned" were passed on, LaneRunView would take the button away, although this lane is
  // here to be run again. With null it shows the receipt text and keeps the button.
  return outcome.kind === "running" || outcome.kind === "returned" ? null : outcome;
}

/**
 * The order of the cases counts: unfinished work may also have a last run, and must be told first.
 * Then come a known last run, a resumed task without one, and finally a task that was started just
 * now.
 */
function receiptText({ resumed, handoff, repo }: RunContext, agent: StartAgent): string {
  if (resumed?.isUnfinished) {
    return `${agent.label} returned its work unfinished. Run it again in its isolated copy.`;
  }
  if (resumed?.last)
    return `${lastRunText(resumed.last, agent.label)} Run it again in its isolated copy.`;
  if (resumed)
    return `${agent.label} has its instructions, and no run since then is known here. Run it in its isolated copy.`;
  // The copy is mentioned only if the handoff has a workspace. Otherwise the sentence ends after
  // "on the record".
  const copy = handoff.workspace ? ` in an isolated copy of ${pathName(repo ?? "")}` : "";
  return `Started — the handoff is written and the task is on the record${copy}. The agent hasn't run yet.`;
}
