import type { RunRecord } from "../../../common/runs/runs.js";
import { attemptStart, type StartFailure } from "../../dispatch/attemptStart.js";
import { runAgent } from "../../dispatch/runAgent.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { queuedRunWait } from "../../runs/queuedRun.js";
import { lastRunText, runOutcome } from "../../runs/runOutcome.js";
import { countStartedRun } from "../../runs/startedRuns.js";
import { runStore } from "../../runs/useRuns.js";
import type { RunContext, StartAct, StartAgent, StartRequest } from "./startLane.js";

/** Runs the agent in its copy, and follows the run until it has ended and its return is known. */
export async function runLane(
  act: StartAct,
  { boardFolderPath, taskId, agent }: Omit<StartRequest, "packetPath">,
  run: RunContext,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "launching") return;
  act.set({ agent, kind: "launching", run, waits: null });

  const lane = { boardFolderPath, taskId, agent: agent.agentId };
  let runId: string | undefined;
  let seen: RunRecord | undefined;
  const look = () => {
    const { records } = runStore.getState();
    if (runId === undefined) {
      const waits = queuedRunWait(records, lane);
      if (waits) act.set({ agent, kind: "launching", run, waits });
      return;
    }
    const record = records.find((known) => known.runId === runId);
    if (!record || record === seen) return;
    seen = record;
    if (!tellEnd(act, record)) unfollow();
  };
  runStore.start();
  const unfollow = runStore.subscribe(look);

  const { handoff } = run;
  const outcome = await attemptStart(
    bridge,
    { ...lane, steps: ["run"], copy: handoff.workspace },
    (permit) => runAgent(bridge, permit, handoff),
  );
  if (outcome.kind !== "done") {
    unfollow();
    tellFailure(act, agent, run, outcome);
    return;
  }
  const { answer, permit } = outcome;
  runId = answer.runId;
  act.set({ agent, kind: "running", run, runId, warning: permit.signInWarning });
  if (answer.status !== "killed" && answer.status !== "failed") {
    countStartedRun({ id: agent.agentId }, handoff.workspace !== null);
  }
  // A short run may have ended before the call that started it returns.
  look();
}

function tellFailure(
  act: StartAct,
  agent: StartAgent,
  run: RunContext,
  failure: StartFailure,
): void {
  const refusal =
    failure.kind === "refused"
      ? failure.refusal
      : { message: `The run did not start: ${failure.message}`, remedies: [] };
  if (!refusal) act.set({ agent, kind: "sent", run });
  else if (refusal.remedies.some(({ kind }) => kind === "startAgain")) {
    act.finish({ agent, kind: "refused", refusal }, refusal.message);
  } else act.finish({ agent, kind: "launch-error", run, refusal }, refusal.message);
}

/**
 * Shows the end of a run, and updates it when the return is recorded. Returns false if the action
 * now belongs to another run.
 */
function tellEnd(act: StartAct, record: RunRecord): boolean {
  const phase = act.phase();
  if (!phase || !("runId" in phase) || phase.runId !== record.runId) return false;
  const outcome = runOutcome(record, phase.agent.label);
  if (outcome.kind === "running") return true;
  const { agent, run, runId } = phase;
  const ended = { agent, kind: "run-ended", run, runId, outcome } as const;
  const isKnown = phase.kind === "run-ended" && phase.outcome.headline === outcome.headline;
  if (isKnown) act.set(ended);
  else act.finish(ended, lastRunText(record, agent.label));
  return true;
}
