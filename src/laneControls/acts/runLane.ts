/*
 * Starts an agent again on a task it already has, or writes new instructions for an agent that the
 * operator runs himself. Both ways first send what stands in the answer field, then ask for a
 * permit and act under it. A run is then followed through the shared run store, whose records move
 * the act's phase from launching to running to ended. Failures of either way end in the same
 * place, which turns them into a phase the operator can act on.
 */
import { laneControlId } from "../../../common/board/lanes.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { attemptStart, type StartFailure } from "../../dispatch/attemptStart.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { lacksNewerWords } from "../../dispatch/newerWords.js";
import { handoffOf, runAgent } from "../../dispatch/runAgent.js";
import { folderOf } from "../../dispatch/startPlace.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { queuedRunWait } from "../../runs/queuedRun.js";
import { lastRunText, runOutcome } from "../../runs/runOutcome.js";
import { countStartedRun } from "../../runs/runUsageEvents.js";
import { runStore } from "../../runs/useRuns.js";
import { answerAgent } from "./answerAgent.js";
import { laneAct } from "./laneActs.js";
import type { RunContext, StartAct, StartAgent, StartRequest } from "./startLane.js";

/**
 * Runs the agent in its copy, and follows the run until it has ended and its return is known. If the
 * operator said or changed something since the agent got the task, it gets new instructions first.
 */
export async function runLane(
  act: StartAct,
  request: StartRequest,
  run: RunContext,
): Promise<void> {
  const { boardFolderPath, taskId, agent } = request;
  const bridge = getTavrinBridge();
  if (!bridge || !(await begin(act, request, run))) return;

  const lane = { boardFolderPath, taskId, agent: agent.agentId };
  let runId: string | undefined;
  let seen: RunRecord | undefined;
  // Called on every change of the run store. Until the run has an id, it can only show what the
  // launch is waiting for. After that, it follows the record with that id.
  const look = () => {
    const { records } = runStore.getState();
    if (runId === undefined) {
      const waits = queuedRunWait(records, lane);
      if (waits) act.set({ agent, kind: "launching", run, waits });
      return;
    }
    const record = records.find((known) => known.runId === runId);
    // The store also reports changes to other runs. The same record object means that nothing
    // happened to this one.
    if (!record || record === seen) return;
    seen = record;
    // Following goes on after the end of the run, because its return may be recorded later. It
    // stops once the act shows another run.
    if (!tellEnd(act, record)) unfollow();
  };
  runStore.start();
  // Subscribed before the launch, so that waiting in the queue can be shown while the call is
  // still pending.
  const unfollow = runStore.subscribe(look);

  const question = { ...lane, copy: run.handoff.workspace };
  // Newer words need both steps under one permit: handing over, then running. Otherwise the agent
  // runs with the instructions it has.
  const outcome = (await lacksNewerWords(bridge, request))
    ? await attemptStart(bridge, { ...question, steps: ["handOver", "run"] }, async (permit) => {
        const dispatch = await dispatchTask(bridge, permit, newInstructions(request, run));
        // The run must use the handoff of this dispatch, as the one in `run` points to the earlier
        // instructions.
        const handoff = handoffOf(taskId, dispatch);
        const started = await runAgent(bridge, permit, handoff);
        return { started, handoff, warning: dispatch.warning };
      })
    : await attemptStart(bridge, { ...question, steps: ["run"] }, async (permit) => {
        const { handoff } = run;
        return { started: await runAgent(bridge, permit, handoff), handoff };
      });
  if (outcome.kind !== "done") {
    unfollow();
    tellFailure(act, agent, run, outcome);
    return;
  }
  const { started, handoff } = outcome.answer;
  // Set before the phase and before the last `look`, which could not find the record without it.
  runId = started.runId;
  const warning = [outcome.warning, outcome.permit.signInWarning].filter(Boolean).join(" ");
  act.set({ agent, kind: "running", run: { ...run, handoff }, runId, warning });
  // A run that is already killed or failed when the call returns isn't counted as started.
  if (started.status !== "killed" && started.status !== "failed") {
    countStartedRun({ id: agent.agentId }, handoff.workspace !== null);
  }
  // A short run may have ended before the call that started it returns.
  look();
}

/**
 * What stands in the field of the operator's answer isn't left out. False if it couldn't be sent, or
 * if a launch is under way already.
 */
async function begin(
  act: StartAct,
  { agent, ...task }: StartRequest,
  run: RunContext,
): Promise<boolean> {
  // Kept so that an answer that couldn't be sent leaves the act as it was. The phase is set to
  // launching before the first wait, which keeps a second click out.
  const before = act.phase();
  if (before?.kind === "launching") return false;
  act.set({ agent, kind: "launching", run, waits: null });
  const { boardFolderPath, taskId } = task;
  const { agentId } = agent;
  const place = { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) };
  const isSent = await answerAgent(laneAct("answer", place), { ...task, agentId });
  if (!isSent) act.set(before);
  return isSent;
}

/** Writes the instructions again, for an agent that gets them from the operator. */
export async function renewHandoff(
  act: StartAct,
  request: StartRequest,
  run: RunContext,
): Promise<void> {
  const { boardFolderPath, taskId, agent } = request;
  const bridge = getTavrinBridge();
  if (!bridge || !(await begin(act, request, run))) return;
  const lane = { boardFolderPath, taskId, agent: agent.agentId, copy: run.handoff.workspace };
  const outcome = await attemptStart(bridge, { ...lane, steps: ["handOver"] }, (permit) =>
    dispatchTask(bridge, permit, newInstructions(request, run)),
  );
  if (outcome.kind !== "done") return tellFailure(act, agent, run, outcome);
  const { answer, warning, permit } = outcome;
  const repo = folderOf(permit.place) ?? null;
  const { remedy } = answer;
  // `canRun` stays false, so the operator is still the one who passes the instructions on.
  const renewed = { handoff: handoffOf(taskId, answer), canRun: false, repo, warning, remedy };
  const text = `has new instructions for ${agent.label}. Give them to it.`;
  act.finish({ agent, kind: "sent", run: renewed }, text);
}

/**
 * A review stays a review. Any other mode, such as `execute`, becomes `continue`, because the
 * agent goes on in a copy that exists.
 */
const newInstructions = ({ taskId, packetPath }: StartRequest, { handoff }: RunContext) => ({
  taskId,
  filePath: packetPath,
  mode: handoff.mode === "review" ? ("review" as const) : ("continue" as const),
});

/**
 * A plain failure is wrapped as a refusal without remedies, so it ends as `launch-error`. A
 * refusal without details puts the act back to `sent`, with no message. If the remedy is to start
 * again, the phase drops the run context.
 */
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
  // The end is announced once per headline. If a later record changes the headline, it is
  // announced again; otherwise the phase is only updated quietly.
  const isKnown = phase.kind === "run-ended" && phase.outcome.headline === outcome.headline;
  if (isKnown) act.set(ended);
  else act.finish(ended, lastRunText(record, agent.label));
  return true;
}
