/*
 * Leads a task on one agent's lane through its two presses, first writing the handoff and then
 * running the agent. The phase comes from the act begun here or, failing that, from a run that can
 * be resumed. If that phase holds a run context, LaneRunView takes over, otherwise the form with
 * the start button is shown. Both report back through callbacks, and their refusals are written
 * into the same act, so a solved obstacle leads back to the step before it.
 */
import { laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import { useErrorShownEvent } from "../analytics/useErrorShownEvent.js";
import { Button } from "../components/ui/Button.js";
import type { StartRefusal } from "../dispatch/startRefusal.js";
import { useTaskRepository } from "../dispatch/useTaskRepository.js";
import { isWebShell } from "../lib/bridge.js";
import { RepositoryPicker } from "../settings/RepositoryPicker.js";
import { useLaneAct } from "./acts/laneActs.js";
import { type ResumableRun, resumedContext } from "./acts/resumeRun.js";
import { renewHandoff, runLane } from "./acts/runLane.js";
import {
  isStartBusy,
  type RunContext,
  type StartAgent,
  type StartPhase,
  type StartRequest,
  startErrorText,
  startTask,
} from "./acts/startLane.js";
import { LaneRunView } from "./LaneRunView.js";
import { StartRefusalNote } from "./StartRefusalNote.js";

interface Props {
  boardFolderPath: string | null;
  /** Null if the task has no file on the board. */
  packetPath: string | null;
  taskId: string;
  agent: StartAgent;
  disabled?: boolean | undefined;
  /** Another button is the next step. */
  isSecond?: boolean;
  onDispatched: () => void;
  /** Set if the task was started but no run is active. */
  resume?: ResumableRun | undefined;
}

/**
 * Starts a task and then its agent. These are two steps, because only the second one uses tokens.
 * `StartNotes` belong below it.
 */
export function LaneStartControl(props: Props) {
  const { boardFolderPath, packetPath, taskId, agent, resume, onDispatched } = props;
  const lane = laneControlId(taskId, agent.agentId);
  // The hook below can't be skipped when there is no board, so it gets an empty path. No press can
  // use that path, because the request further down is null in this case.
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane };
  const [begun, act] = useLaneAct("start", place);
  useErrorShownEvent("my_work", "run_refused", begun?.kind === "refused");
  // Has to stay below the hooks, which React needs in the same order on each render.
  if (isWebShell()) return null;

  // Dresses a task that was started earlier as one whose handoff was just sent, so that the same
  // view can offer its run. Undefined if there is nothing to resume.
  const resumed: StartPhase | undefined = resume && {
    agent,
    kind: "sent",
    run: resumedContext(resume),
  };
  // The operator has answered what the agent returned, which can go on now.
  const isAnswered =
    resume?.isUnfinished && begun?.kind === "run-ended" && begun.outcome.kind === "returned";
  // What was begun here normally wins over what the board offers. Once a run has ended as
  // "returned" and its unfinished work may go on, the begun phase would show no button, so the
  // resumed one replaces it.
  const phase = isAnswered ? resumed : (begun ?? resumed);
  // Null if either path is missing. Both onRun and onStart are then undefined, which disables
  // their buttons, and the hints at the end say what is lacking.
  const request =
    boardFolderPath && packetPath ? { boardFolderPath, packetPath, taskId, agent } : null;
  // The second press. The caller drops the promise, so the result is seen only through the act's
  // phase.
  const proceed = async (task: StartRequest, run: RunContext) => {
    // An agent that can be run ends here, without onDispatched, which belongs to the writing of a
    // handoff.
    if (run.canRun) return await runLane(act, task, run);
    // For an agent that the operator runs himself, only the instructions are renewed. The wait
    // matters: onDispatched would otherwise tell the parent of a handoff that is still being
    // written.
    await renewHandoff(act, task, run);
    onDispatched();
  };
  return (
    <div
      className="stack"
      data-testid="lane-start"
      data-agent={safeAgentSlug(agent.agentId)}
      data-phase={phase?.kind ?? "idle"}
    >
      {phase && "run" in phase ? (
        <LaneRunView
          phase={phase}
          boardFolderPath={boardFolderPath}
          request={request}
          isSecond={props.isSecond}
          onRun={request ? (run) => void proceed(request, run) : undefined}
          onRefusal={(run, refusal) =>
            act.set(
              refusal
                ? { agent, kind: "launch-error", run, refusal }
                : { agent, kind: "sent", run },
            )
          }
        />
      ) : (
        <StartForm
          phase={phase}
          agent={agent}
          isSecond={props.isSecond}
          onStart={
            request && !props.disabled
              ? () => void startTask(act, request, onDispatched)
              : undefined
          }
          taskId={taskId}
          boardFolderPath={boardFolderPath ?? ""}
          onRefusal={(refusal) =>
            act.set(refusal ? { agent, kind: "refused", refusal } : undefined)
          }
        />
      )}
      {!boardFolderPath && (
        <p className="hint">
          Connect a board first — Start writes the handoff to the board’s record.
        </p>
      )}
      {boardFolderPath && !packetPath && (
        <p className="hint">
          This task has no task file on the board yet, so it can’t be started from here.
        </p>
      )}
    </div>
  );
}

interface FormProps {
  /**
   * The counterpart to the phases that LaneRunView takes. Undefined means that nothing was begun
   * yet.
   */
  phase: Exclude<StartPhase, { run: RunContext }> | undefined;
  agent: StartAgent;
  isSecond: boolean | undefined;
  taskId: string;
  boardFolderPath: string;
  /**
   * Undefined if there is no request or the control is disabled. The button and the retry of a
   * refusal share it.
   */
  onStart: (() => void) | undefined;
  /**
   * Null clears the phase, so that the form is back at its beginning.
   */
  onRefusal: (refusal: StartRefusal | null) => void;
}

/**
 * Picking another repository also clears the phase, because a refusal or an error may have been
 * about the former one.
 */
function StartForm({ phase, agent, taskId, boardFolderPath, onStart, ...props }: FormProps) {
  const { isSecond, onRefusal } = props;
  const own = useTaskRepository(taskId, agent.agentId);
  // Used to disable the button as well, so that a second press can't begin another start while the
  // first is on its way.
  const isBusy = isStartBusy(phase);
  return (
    <>
      <RepositoryPicker taskId={taskId} own={own} onChange={() => onRefusal(null)} />
      <Button
        kind={isSecond ? "plain" : "primary"}
        busy={isBusy}
        disabled={isBusy || !onStart}
        title={`Write the handoff for ${agent.label} and put this task on the record. This does NOT run the agent (no tokens) — you launch it separately.`}
        onClick={onStart}
      >
        {startLabel(phase, agent)}
      </Button>
      <p className="hint">
        This writes the instructions for {agent.label}. Nothing runs until your next press.
      </p>
      {phase?.kind === "error" && (
        <p className="alarm" role="alert">
          {startErrorText(phase.message)}
        </p>
      )}
      {phase?.kind === "refused" && (
        <StartRefusalNote
          refusal={phase.refusal}
          boardFolderPath={boardFolderPath}
          agentId={agent.agentId}
          onChange={onRefusal}
          onRetry={onStart}
        />
      )}
    </>
  );
}

/**
 * Only the two busy phases have their own text. After an error or a refusal the offer is shown
 * again, so for a default agent labelled "A" it reads "Start this task → A (default)".
 */
function startLabel(phase: StartPhase | undefined, { label, isDefault }: StartAgent): string {
  if (phase?.kind === "checking") return "Checking the repository…";
  if (phase?.kind === "dispatching") return "Starting…";
  return `Start this task → ${label}${isDefault ? " (default)" : ""}`;
}
