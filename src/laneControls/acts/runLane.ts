import type { RunRecord } from "../../../common/runs/runs.js";
import { checkRunSignIn } from "../../agents/agentSignIn.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sendAct } from "../../lib/sendAct.js";
import { queuedRunWait } from "../../runs/queuedRun.js";
import { lastRunText, runOutcome } from "../../runs/runOutcome.js";
import { countStartedRun } from "../../runs/startedRuns.js";
import { runStore } from "../../runs/useRuns.js";
import type { RunContext, StartAct, StartRequest } from "./startLane.js";

/** Runs the agent in its copy, and follows the run until it has ended and its return is known. */
export async function runLane(
  act: StartAct,
  { boardFolderPath, packetPath, taskId, agent }: StartRequest,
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

  const folder = run.workspace ?? run.repo ?? undefined;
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
    unfollow();
    const { message, code, detail } = outcome;
    const refusal = code && { code, ...(detail !== undefined && { detail }) };
    act.finish(
      { agent, kind: "launch-error", run, message, ...(refusal && { refusal }) },
      `The run did not start: ${message}`,
    );
    return;
  }
  const { answer } = outcome;
  runId = answer.runId;
  act.set({ agent, kind: "running", run, runId, warning });
  if (answer.status !== "killed" && answer.status !== "failed") {
    countStartedRun({ id: agent.agentId }, run.workspace !== null);
  }
  // A short run may have ended before the call that started it returns.
  look();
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
