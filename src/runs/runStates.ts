import type { RunRecord, RunStatus } from "../../common/runs/runs.js";
import type { MarkState } from "../components/ui/Mark.js";
import type { Tone } from "../components/ui/tone.js";

/** What a run's status means. All parts of the app use this table. */
export interface RunState {
  /** The name of the state, the same everywhere. */
  label: string;
  mark: MarkState;
  tone: Tone;
  /** Whether the agent may be changing files now. */
  isAtWork: boolean;
  needsAttention: boolean;
  /** The state as a sentence about the agent. */
  sentence: (agent: string) => string;
}

export const runStates: Readonly<Record<RunStatus, RunState>> = {
  queued: {
    label: "Queued",
    mark: "waiting",
    tone: "neutral",
    isAtWork: false,
    needsAttention: false,
    sentence: (agent) => `${agent} waits for its run to start.`,
  },
  running: {
    label: "Running",
    mark: "working",
    tone: "live",
    isAtWork: true,
    needsAttention: false,
    sentence: (agent) => `${agent} is working.`,
  },
  stopping: {
    label: "Stopping",
    mark: "working",
    tone: "pending",
    isAtWork: true,
    needsAttention: false,
    sentence: (agent) => `${agent} was asked to stop and may still be working.`,
  },
  exited: {
    label: "Process exited",
    mark: "done",
    tone: "neutral",
    isAtWork: false,
    needsAttention: false,
    sentence: (agent) => `${agent} finished its run.`,
  },
  failed: {
    label: "Failed",
    mark: "failed",
    tone: "alarm",
    isAtWork: false,
    needsAttention: true,
    sentence: (agent) => `The run of ${agent} failed.`,
  },
  killed: {
    label: "Stopped",
    mark: "caution",
    tone: "pending",
    isAtWork: false,
    needsAttention: true,
    sentence: (agent) => `The run of ${agent} was stopped.`,
  },
  "unknown-after-quit": {
    label: "Unknown after quit",
    mark: "caution",
    tone: "pending",
    isAtWork: false,
    needsAttention: true,
    sentence: (agent) =>
      `Ostrand closed while ${agent} was working. How its run ended isn't known.`,
  },
  "running-from-before": {
    label: "Still running from before",
    mark: "working",
    tone: "live",
    isAtWork: true,
    needsAttention: false,
    sentence: (agent) => `${agent} is still working, in a run from before Ostrand was closed.`,
  },
};

/** Whether the run's agent may be changing files now. */
export function isAtWork(run: Pick<RunRecord, "status"> | null | undefined): boolean {
  return run ? runStates[run.status].isAtWork : false;
}
