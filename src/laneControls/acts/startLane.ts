import type { RunRecord } from "../../../common/runs/runs.js";
import { analyticsEvents } from "../../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../../analytics/usageStore.js";
import { attemptStart } from "../../dispatch/attemptStart.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { type Handoff, handoffOf } from "../../dispatch/runAgent.js";
import { screenAndRecordDispatchVerdict } from "../../dispatch/screenedDispatch.js";
import { folderOf } from "../../dispatch/startPlace.js";
import type { StartRefusal } from "../../dispatch/startRefusal.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import type { RunOutcome } from "../../runs/runOutcome.js";
import { runsLackChecks } from "../checksFile.js";
import type { LaneAct } from "./actProgress.js";

export interface StartAgent {
  /** The agent's name for the operator. */
  label: string;
  agentId: string;
  isDefault?: boolean;
}

/** A started task, on which its agent can work. */
export interface RunContext {
  handoff: Handoff;
  /** Otherwise the operator gives the agent its instructions himself. */
  canRun: boolean;
  /** The repository of which the agent got a copy, if this control started the task. */
  repo: string | null;
  /** Says what went wrong after the start was saved. */
  warning?: string | undefined;
  /** The command that the warning tells to run. */
  remedy?: string | undefined;
  /** Set if the task had been started before this control appeared. */
  resumed?: { last: RunRecord | undefined; isUnfinished: boolean };
}

/** Undefined if nothing was started here. */
export type StartPhase = { agent: StartAgent } & (
  | { kind: "checking" | "dispatching" }
  /** Nothing was written. */
  | { kind: "refused"; refusal: StartRefusal }
  | { kind: "error"; message: string }
  | { kind: "sent"; run: RunContext }
  /** `waits` explains why starting takes a while. */
  | { kind: "launching"; run: RunContext; waits: string | null }
  | { kind: "launch-error"; run: RunContext; refusal: StartRefusal }
  | { kind: "running"; run: RunContext; runId: string; warning: string | undefined }
  | { kind: "run-ended"; run: RunContext; runId: string; outcome: RunOutcome }
);

export type StartAct = LaneAct<StartPhase>;

export interface StartRequest {
  boardFolderPath: string;
  packetPath: string;
  taskId: string;
  agent: StartAgent;
}

export const isStartBusy = (phase: StartPhase | undefined) =>
  phase?.kind === "checking" || phase?.kind === "dispatching";

/**
 * Sends the task to its agent, and creates an isolated copy of the repository for it. The agent
 * isn't run yet.
 */
export async function startTask(
  act: StartAct,
  { boardFolderPath, packetPath, taskId, agent }: StartRequest,
  onDispatched: () => void,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || isStartBusy(act.phase())) return;
  act.set({ agent, kind: "checking" });
  const question = {
    ...{ boardFolderPath, taskId, agent: agent.agentId, steps: ["handOver"] as const },
    // The copy that is made now would lack the checks that the form offers to set up.
    showsFirst: runsLackChecks,
  };
  const outcome = await attemptStart(bridge, question, (permit) => {
    act.set({ agent, kind: "dispatching" });
    return dispatchTask(bridge, permit, { taskId, filePath: packetPath, mode: "execute" });
  });
  if (outcome.kind === "done") {
    const { answer, warning, permit } = outcome;
    const repo = folderOf(permit.place) ?? null;
    const { remedy } = answer;
    const handoff = handoffOf(taskId, answer);
    const run = { handoff, canRun: permit.canRun, repo, warning, remedy };
    act.finish({ agent, kind: "sent", run }, `started for ${agent.label}. It hasn't run yet.`);
    onDispatched();
    void screenAndRecordDispatchVerdict(taskId);
  } else if (outcome.kind === "uncertain") {
    const { message } = outcome;
    recordUsageEvent(analyticsEvents.errorShown({ surface: "my_work", kind: "dispatch_failed" }));
    act.finish({ agent, kind: "error", message }, startErrorText(message));
  } else if (outcome.refusal) {
    const { refusal } = outcome;
    act.finish({ agent, kind: "refused", refusal }, refusal.message);
  } else {
    recordUsageEvent(analyticsEvents.runRefused("no_sandbox"));
    act.set(undefined);
  }
}

export function startErrorText(message: string): string {
  return `Start did not complete: ${message} Check the chain before retrying — if the dispatch failed partway, a record may already exist (this control can't prove nothing was written).`;
}
