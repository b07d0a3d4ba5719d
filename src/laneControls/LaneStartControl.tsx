import { useState } from "react";
import { laneControlId } from "../../common/board/lanes.js";
import { MAKE_REPOSITORY_ACTION } from "../../common/repository/repositoryProblemCopy.js";
import { useErrorShownEvent } from "../analytics/useErrorShownEvent.js";
import { Button } from "../components/ui/Button.js";
import { isWebShell } from "../lib/bridge.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";
import { chooseDefaultRepository, readDefaultRepoPath } from "../lib/workSettings.js";
import { RepositoryPicker } from "../settings/RepositoryPicker.js";
import { useLaneAct } from "./acts/laneActs.js";
import { type ResumableRun, resumedContext } from "./acts/resumeRun.js";
import { runLane } from "./acts/runLane.js";
import {
  isStartBusy,
  makeRepositoryForStart,
  type RunContext,
  type StartAgent,
  type StartPhase,
  startErrorText,
  startTask,
  workspaceErrorText,
} from "./acts/startLane.js";
import { ChecksSetup } from "./ChecksSetup.js";
import { LaneRunView } from "./LaneRunView.js";

interface Props {
  boardFolderPath: string | null;
  /** Null if the task has no file on the board. */
  packetPath: string | null;
  taskId: string;
  agent: StartAgent;
  disabled?: boolean | undefined;
  onDispatched: () => void;
  /** Set if the task was started but no run is active. */
  resume?: ResumableRun | undefined;
}

/**
 * Starts a task and then its agent. These are two steps, because only the second one uses tokens.
 */
export function LaneStartControl(props: Props) {
  const { boardFolderPath, packetPath, taskId, agent, resume, onDispatched } = props;
  const lane = laneControlId(taskId, agent.agentId);
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane };
  const [begun, act] = useLaneAct("start", place);
  useErrorShownEvent("my_work", "run_refused", begun?.kind === "refused");
  if (isWebShell()) return null;

  const resumed: StartPhase | undefined = resume && {
    agent,
    kind: "sent",
    run: resumedContext(resume),
  };
  const phase = begun ?? resumed;
  const request =
    boardFolderPath && packetPath ? { boardFolderPath, packetPath, taskId, agent } : null;
  return (
    <div className="stack" data-testid="lane-start" data-phase={phase?.kind ?? "idle"}>
      {phase && "run" in phase ? (
        <LaneRunView
          phase={phase}
          boardFolderPath={boardFolderPath}
          onRun={request ? (run) => void runLane(act, request, run) : undefined}
          onFreed={(run) => act.set({ agent, kind: "sent", run })}
        />
      ) : (
        <StartForm
          phase={phase}
          agent={agent}
          onStart={
            request && !props.disabled
              ? () => void startTask(act, request, onDispatched)
              : undefined
          }
          onMake={(make) => void makeRepositoryForStart(act, agent, make)}
          onRepoChange={() => act.set(undefined)}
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
  phase: Exclude<StartPhase, { run: RunContext }> | undefined;
  agent: StartAgent;
  onStart: (() => void) | undefined;
  onMake: (offer: { repo: string; hint?: string | undefined }) => void;
  onRepoChange: () => void;
}

function StartForm({ phase, agent, onStart, onMake, onRepoChange }: FormProps) {
  const [repo, setRepo] = useState(readDefaultRepoPath);
  const isBusy = isStartBusy(phase);
  // Starting may have asked for a default repository, so it is read again.
  useEffectOnTurn(phase?.kind === "checking", () => setRepo(readDefaultRepoPath()));
  const change = (chosen: string) => {
    setRepo(chosen);
    onRepoChange();
  };
  const offer = phase && "make" in phase ? phase.make : undefined;
  const isMaking = phase?.kind === "making-repo";
  return (
    <>
      <RepositoryPicker repo={repo} onChange={change} />
      {repo && <ChecksSetup key={repo} repo={repo} />}
      <Button
        kind="primary"
        busy={isBusy && phase?.kind !== "making-repo"}
        disabled={isBusy || !onStart}
        title={`Write the handoff for ${agent.label} and put this task on the record. This does NOT run the agent (no tokens) — you launch it separately.`}
        onClick={onStart}
      >
        {startLabel(phase, agent)}
      </Button>
      <p className="hint">
        This writes the instructions for {agent.label}. Nothing runs until your next press.
      </p>
      <StartNote phase={phase} />
      {offer && (
        <Button
          small
          busy={isMaking}
          title={
            offer.hint ??
            "Saves this folder’s files as a first commit, setting up git there first if it isn’t yet. Your files aren’t changed or moved."
          }
          onClick={() => onMake(offer)}
        >
          {isMaking ? "Making the repository…" : offer.again ? "Try again" : MAKE_REPOSITORY_ACTION}
        </Button>
      )}
      {(phase?.kind === "refused" || phase?.kind === "workspace-error") && (
        <Button
          small
          onClick={async () => {
            const chosen = await chooseDefaultRepository().catch(() => null);
            if (chosen) change(chosen);
          }}
        >
          Choose a repository
        </Button>
      )}
    </>
  );
}

function startLabel(phase: StartPhase | undefined, { label, isDefault }: StartAgent): string {
  if (phase?.kind === "checking") return "Checking the repository…";
  if (phase?.kind === "dispatching") return "Starting…";
  return `Start this task → ${label}${isDefault ? " (default)" : ""}`;
}

function StartNote({ phase }: Pick<FormProps, "phase">) {
  switch (phase?.kind) {
    case "refused":
      return <Failure text={phase.message} />;
    case "workspace-error":
      return <Failure text={workspaceErrorText(phase)} />;
    case "error":
      return <Failure text={startErrorText(phase.message)} />;
    case "repo-made":
      return <p role="status">{phase.note}</p>;
    default:
      return null;
  }
}

function Failure({ text }: { text: string }) {
  return (
    <p className="alarm" role="alert">
      {text}
    </p>
  );
}
