import type { RunRecord } from "../../common/runs/runs.js";

/**
 * The one way by which pushed runs reach the page. An agent that prints without a pause causes
 * thousands of pushes a second, so the newest record of each run is kept, and all are handed on
 * together.
 */

const HAND_ON_EVERY_MS = 100;

type RunsListener = (runs: readonly RunRecord[]) => void;

const listeners = new Set<RunsListener>();
/** The newest record of each run that nobody has got yet. */
const waiting = new Map<string, RunRecord>();
/** By run: the number of its last push. Every push of the page has one. */
const lastPushes = new Map<string, number>();
let pushCount = 0;
let timer: ReturnType<typeof setTimeout> | undefined;
let endSubscription: (() => void) | undefined;

/** Calls the listener with the runs that changed, at most ten times a second. */
export function onRunPushes(listener: RunsListener): () => void {
  endSubscription ??= window.tavrin?.onRunEvent(keep);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    endSubscription?.();
    endSubscription = undefined;
    clearTimeout(timer);
    timer = undefined;
    waiting.clear();
  };
}

function keep(run: RunRecord): void {
  pushCount += 1;
  lastPushes.set(run.runId, pushCount);
  waiting.set(run.runId, run);
  if (timer !== undefined) return;
  // The first one after a pause doesn't wait.
  handOn();
  timer = setTimeout(function next() {
    timer = waiting.size > 0 ? setTimeout(next, HAND_ON_EVERY_MS) : undefined;
    handOn();
  }, HAND_ON_EVERY_MS);
}

function handOn(): void {
  if (waiting.size === 0) return;
  const runs = [...waiting.values()];
  waiting.clear();
  for (const listener of listeners) listener(runs);
}

export interface RunListRead {
  runs: RunRecord[];
  /** A run whose last push has this number or a higher one is newer than its copy in the list. */
  sequence: number;
  lastPushes: ReadonlyMap<string, number>;
}

/**
 * Reads the run list, of one board or of all. Whoever merges the answer at once already has every
 * push that came until then: otherwise an old record could beat a newer one.
 */
export async function readRunList(boardFolderPath?: string): Promise<RunListRead | undefined> {
  const bridge = window.tavrin;
  if (!bridge) return undefined;
  handOn();
  const sequence = pushCount + 1;
  const runs = await (boardFolderPath
    ? bridge.listAgentRuns(boardFolderPath)
    : bridge.listAgentRuns());
  handOn();
  return { runs, sequence, lastPushes };
}
