import type { ComponentProps } from "react";
import { laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import { Button } from "../components/ui/Button.js";
import { Log } from "../components/ui/Log.js";
import { useLacksNewerWords } from "../dispatch/newerWords.js";
import type { StartRefusal } from "../dispatch/startRefusal.js";
import { pathName } from "../lib/pathName.js";
import type { RunOutcome } from "../runs/runOutcome.js";
import { lastRunText, readingReturnText, runOutcome } from "../runs/runOutcome.js";
import { runStates } from "../runs/runStates.js";
import { useRuns } from "../runs/useRuns.js";
import { AnswerAgent } from "./AnswerAgent.js";
import type { RunContext, StartAgent, StartPhase, StartRequest } from "./acts/startLane.js";
import { HandoffInstructions } from "./HandoffInstructions.js";
import { runAgainLabel, runAgainTitle } from "./RunAgain.js";
import { StartRefusalNote } from "./StartRefusalNote.js";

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

/** Shows a run from its start to its result. */
export function LaneRunView({ phase, boardFolderPath, request, ...props }: Props) {
  const { isSecond, onRun, onRefusal } = props;
  const { run, agent } = phase;
  const getsNewWords = useLacksNewerWords(request);
  if (phase.kind === "running") {
    return (
      <>
        <RunningNote runId={phase.runId} agent={agent} />
        {phase.warning && <p className="pending">{phase.warning}</p>}
      </>
    );
  }
  const runButton = (isAgain: boolean, sendWritten?: () => Promise<boolean>) => (
    <Button
      kind={isSecond ? "plain" : "primary"}
      busy={phase.kind === "launching"}
      single
      disabled={!onRun}
      title={isAgain ? runAgainTitle(agent.label, getsNewWords) : firstRunTitle(agent.label)}
      onClick={async () => {
        if (!sendWritten || (await sendWritten())) onRun?.(run);
      }}
    >
      {phase.kind === "launching"
        ? "Launching…"
        : isAgain
          ? runAgainLabel
          : `Run ${agent.label} now — uses your account or API key`}
    </Button>
  );
  // The key keeps the field in which the operator is writing, when the result of the run disappears.
  const runAgain = (mayHaveAsked: boolean) =>
    mayHaveAsked && request ? (
      <Answer key="answer" agent={agent} request={request}>
        {(sendWritten) => runButton(true, sendWritten)}
      </Answer>
    ) : (
      runButton(true)
    );
  if (phase.kind === "run-ended") {
    const { kind } = phase.outcome;
    return (
      <>
        <Outcome outcome={phase.outcome} />
        {kind !== "returned" && run.handoff.workspace && runAgain(kind === "no-return")}
      </>
    );
  }
  const refusal = phase.kind === "launch-error" && (
    <StartRefusalNote
      refusal={phase.refusal}
      boardFolderPath={boardFolderPath ?? ""}
      agentId={agent.agentId}
      onChange={(changed) => onRefusal(run, changed)}
      onRetry={onRun && (() => onRun(run))}
    />
  );
  if (!run.canRun) {
    return (
      <>
        <HandOver {...{ phase, request, isSecond, onRun, getsNewWords }} />
        {refusal}
      </>
    );
  }
  const lastOutcome = outcomeOfLast(run, agent);
  return (
    <>
      {lastOutcome ? (
        <Outcome outcome={lastOutcome} />
      ) : (
        <p role="status">{receiptText(run, agent)}</p>
      )}
      {run.warning && <p className="pending">{run.warning}</p>}
      {run.resumed?.last || run.resumed?.isUnfinished
        ? runAgain(lastOutcome?.kind === "no-return" || run.resumed.isUnfinished)
        : runButton(false)}
      {phase.kind === "launching" && phase.waits && <p className="muted">{phase.waits}</p>}
      {refusal}
    </>
  );
}

interface HandOverProps extends Pick<Props, "phase" | "request" | "isSecond" | "onRun"> {
  getsNewWords: boolean;
}

/** For an agent that Ostrand can't run. The operator gives it its instructions. */
function HandOver({ phase, request, isSecond, onRun, getsNewWords }: HandOverProps) {
  const { run, agent } = phase;
  const isWriting = phase.kind === "launching";
  return (
    <>
      {!run.resumed && <p role="status">{receiptText(run, agent)}</p>}
      {run.warning && <p className="pending">{run.warning}</p>}
      {run.resumed?.isUnfinished && request && (
        <Answer agent={agent} request={request}>
          {() => null}
        </Answer>
      )}
      {getsNewWords ? (
        <>
          <p>Its instructions lack what you said or changed since they were written.</p>
          <Button
            kind={isSecond ? "plain" : "primary"}
            busy={isWriting}
            single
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

interface AnswerProps extends Pick<ComponentProps<typeof AnswerAgent>, "children"> {
  agent: StartAgent;
  request: StartRequest;
}

function Answer({ agent, request, children }: AnswerProps) {
  const { boardFolderPath, taskId, packetPath } = request;
  const agentId = safeAgentSlug(agent.agentId);
  const laneId = laneControlId(taskId, agent.agentId);
  return (
    <AnswerAgent
      boardFolderPath={boardFolderPath}
      target={{ taskId, packetPath, agentId, laneId }}
      agent={agent.label}
    >
      {children}
    </AnswerAgent>
  );
}

function firstRunTitle(agent: string): string {
  return `Runs ${agent} with your own account or API key. Ostrand has no tokens of its own.`;
}

/**
 * Shows the run's current status, because it may be stopping, or may have been started elsewhere.
 */
function RunningNote({ runId, agent }: { runId: string; agent: StartAgent }) {
  const run = useRuns(({ records }) => records.find((known) => known.runId === runId));
  const status = run?.status;
  if (run?.returnLane) return <p role="status">{readingReturnText}</p>;
  return (
    <p role="status">
      {status && status !== "running"
        ? runStates[status].sentence(agent.label)
        : `Running — ${agent.label} is working this task with your account or API key. The return lands here and on the record when it finishes.`}
    </p>
  );
}

function Outcome({ outcome }: { outcome: RunOutcome }) {
  const { kind, headline, tail, logPath } = outcome;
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
    </>
  );
}

/** A run that brought nothing back is shown as it was right after its end. */
function outcomeOfLast({ resumed }: RunContext, agent: StartAgent): RunOutcome | null {
  if (!resumed?.last || resumed.isUnfinished) return null;
  const outcome = runOutcome(resumed.last, agent.label);
  return outcome.kind === "running" || outcome.kind === "returned" ? null : outcome;
}

function receiptText({ resumed, handoff, repo }: RunContext, agent: StartAgent): string {
  if (resumed?.isUnfinished) {
    return `${agent.label} returned its work unfinished. Run it again in its isolated copy.`;
  }
  if (resumed?.last)
    return `${lastRunText(resumed.last, agent.label)} Run it again in its isolated copy.`;
  if (resumed)
    return `${agent.label} has its instructions, and no run since then is known here. Run it in its isolated copy.`;
  const copy = handoff.workspace ? ` in an isolated copy of ${pathName(repo ?? "")}` : "";
  return `Started — the handoff is written and the task is on the record${copy}. The agent hasn't run yet.`;
}
