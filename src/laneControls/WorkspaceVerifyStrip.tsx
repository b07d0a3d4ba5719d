import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Log } from "../components/ui/Log.js";
import { useCheckOutputs } from "../lanes/checkOutputs.js";
import { normalizePathKey } from "../lanes/laneRecords.js";
import { isVerifyAttempted, type VerifyState } from "../lanes/verifyState.js";
import { isWebShell } from "../lib/bridge.js";
import { classNames } from "../lib/classNames.js";
import { useLaneAct } from "./acts/laneActs.js";
import { runLaneChecks } from "./acts/verifyLane.js";
import { CopyLink } from "./GitCommands.js";
import { useRunningCheck } from "./useRunningCheck.js";
import { verifyStateBanner } from "./verifyBanner.js";

interface Props {
  state: VerifyState;
  boardFolderPath: string | null;
  packetPath: string | null;
  taskId: string;
  /** The agent's isolated copy. */
  workspacePath: string | null;
  /** This is the next step for the work. */
  isNext?: boolean | undefined;
  disabled?: boolean | undefined;
  /** Reads the board again. The checks count as running until it has ended. */
  onVerified: () => Promise<unknown>;
}

/** Shows the result of the lane's checks, with a button to run them. */
export function WorkspaceVerifyStrip(props: Props) {
  const { boardFolderPath, packetPath, taskId, workspacePath, onVerified } = props;
  const [phase, act] = useLaneAct("checks", {
    boardFolderPath: boardFolderPath ?? "",
    taskId,
    lane: normalizePathKey(workspacePath ?? ""),
  });
  const isRunning = phase?.kind === "running";
  const state: VerifyState = isRunning ? { kind: "running" } : props.state;
  // If the result couldn't be recorded, it is known only from this run.
  const judged = phase?.kind === "noted" ? phase : state;
  const running = useRunningCheck(isRunning ? workspacePath : null);
  const outputs = useCheckOutputs(workspacePath, "summary" in judged ? judged.summary : undefined);
  if (isWebShell()) return null;

  const { tone, label, detail, canRun } = verifyStateBanner(state);
  // Nobody blames the agent before he has read what its copy lacks.
  const hinted = outputs.find(({ hint }) => hint);
  const advised = state.kind === "infra_blocked" ? outputs[0] : hinted;
  const isKept = props.isNext || hinted || phase?.kind === "noted";
  const hasNews = state.kind === "running" || isVerifyAttempted(state);
  const request =
    boardFolderPath && packetPath && workspacePath
      ? { boardFolderPath, filePath: packetPath, taskId, workspacePath }
      : null;
  return (
    <div
      className={classNames("stack verify-strip", isKept && "in-sight")}
      data-testid="verify-strip"
      data-state={state.kind}
    >
      <Banner
        tone={tone}
        // Before they have run, it would sound like an order.
        title={<span role={hasNews ? "status" : undefined}>{label}</span>}
        action={
          <Button
            small
            kind={props.isNext ? "primary" : "plain"}
            busy={isRunning}
            disabled={!canRun || props.disabled || !request}
            onClick={() => request && runLaneChecks(act, request, onVerified)}
          >
            {isRunning ? "Running…" : "Run checks"}
          </Button>
        }
      >
        <div className="stack">
          <p>{running ?? detail}</p>
          {advised && (
            <p>
              {/* The output begins with why a check couldn't run, and what helps. */}
              {advised.hint ?? advised.output.split("\n")[0]}{" "}
              {advised.remedy && <CopyLink text={advised.remedy}>copy command</CopyLink>}
            </p>
          )}
        </div>
      </Banner>
      {phase?.kind === "failed" && (
        <p className="alarm" role="alert">
          {phase.message}
        </p>
      )}
      {phase?.kind === "noted" && phase.note && (
        <p className="pending" role="status">
          {phase.note}
        </p>
      )}
      {outputs.map(
        ({ name, output }) =>
          output && (
            <Disclosure key={name} summary={`What ${name} printed last`}>
              <Log>{output}</Log>
            </Disclosure>
          ),
      )}
    </div>
  );
}
