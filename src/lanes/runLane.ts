/*
 * Starts an agent run over the bridge and takes the act from launching to running or launch-error,
 * and from running to run-ended. The answer to the start and the pushed run records both go
 * through `follow`, which drops a record whose run id isn't that of the current phase. Pushes are
 * listened to before the start is sent, so that a run that ends at once isn't missed.
 */
import type { RunRecord } from "../../common/runs/runs.js";
import { checkRunSignIn } from "../agents/agentSignIn.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sendAct } from "../lib/sendAct.js";
import { queuedRunWait } from "../runs/queuedRun.js";
import { runOutcome } from "../runs/runOutcome.js";
import { onRunPushes } from "../runs/runPushes.js";
import { countStartedRun } from "../runs/startedRuns.js";
import type { RunContext, StartAct, StartRequest } from "./startLane.js";

/** Runs the agent in its copy, and follows the run until it has ended and its return is known. */
export async function runLane(
  act: StartAct,
  { boardFolderPath, packetPath, taskId, agent }: StartRequest,
  run: RunContext,
): Promise<void> {
  const bridge = getTavrinBridge();
  // A second call during a launch ends here, before it listens or sends anything.
  if (!bridge || act.phase()?.kind === "launching") return;
  act.set({ agent, kind: "launching", run, waits: null });

  const lane = { boardFolderPath, taskId, agent: agent.agentId };
  /** A short run can have ended before its start is answered. */
  const early = new Map<string, RunRecord>();
  let runId: string | undefined;
  const endPushes = onRunPushes((runs) => {
    if (runId === undefined) {
      for (const pushed of runs) early.set(pushed.runId, pushed);
      const waits = queuedRunWait(runs, lane);
      if (waits) act.set({ agent, kind: "launching", run, waits });
      return;
    }
    // A run-ended phase keeps its run id, so later pushes still reach `follow`. Once the act shows
    // another run or none, the listener ends itself.
    const phase = act.phase();
    if (!phase || !("runId" in phase) || phase.runId !== runId) endPushes();
    else for (const pushed of runs) follow(act, pushed);
  });

  const folder = run.workspace ?? run.repo ?? undefined;
  // A failed probe doesn't hold up the start; it only leaves the warning null.
  const probes = await bridge.probeAgentAuth(folder).catch(() => null);
  const gate = probes ? checkRunSignIn(agent.agentId, probes) : null;
  const warning = (gate?.allow && gate.warning) || null;
  const outcome = await sendAct(() =>
    bridge.startAgentRun({
      ...lane,
      packetPath,
      mode: run.mode,
      handoffPath: run.handoffPath,
      workspace: run.workspace,
    }),
  );
  if (outcome.kind !== "done") {
    endPushes();
    const { message } = outcome;
    act.finish({ agent, kind: "launch-error", run, message }, `The run did not start: ${message}`);
    return;
  }
  const { answer } = outcome;
  runId = answer.runId;
  act.set({ agent, kind: "running", run, runId, warning });
  if (answer.status !== "killed" && answer.status !== "failed") {
    countStartedRun({ id: agent.agentId }, run.workspace !== null);
  }
  // The running phase must be set first, since `follow` ignores records until the phase has this
  // run id. The early record comes second, as it may already tell of the end.
  follow(act, answer);
  const pushed = early.get(runId);
  if (pushed) follow(act, pushed);
}

/** An ended run is told of again when its return is recorded. */
function follow(act: StartAct, record: RunRecord): void {
  const phase = act.phase();
  if (!phase || !("runId" in phase) || phase.runId !== record.runId) return;
  const outcome = runOutcome(record);
  if (outcome.kind === "running") return;
  const { agent, run, runId } = phase;
  const ended = { agent, kind: "run-ended", run, runId, outcome } as const;
  const isKnown = phase.kind === "run-ended" && phase.outcome.headline === outcome.headline;
  // A repeated headline only renews the phase; a new one is passed to `finish`.
  if (isKnown) act.set(ended);
  else act.finish(ended, outcome.headline ?? "");
}
