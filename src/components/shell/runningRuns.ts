/*
 * Keeps a map of agent runs up to date for the error screen and reports each change. Lists
 * requested from the bridge and events pushed by it both pass through `runEntryOf`, which rejects
 * what can't be read. A shared counter numbers requests and events, so that `withAnswer` can tell
 * which of the two is newer. If the bridge offers no subscription, a timer requests the list
 * instead. The caller must call `stop` to end the timer or the subscription.
 */
import type { TavrinBridge } from "../../../common/bridge.js";
import { isJsonObject } from "../../../common/lib/json.js";
import { RUN_STATUSES, type RunStatus } from "../../../common/runs/runs.js";
import { errorDetailText } from "../../lib/userMessage.js";
import { errorScreenCopy as copy } from "./errorScreenCopy.js";

export interface RunEntry {
  runId: string;
  taskId: string;
  agent: string;
  status: RunStatus;
}

/**
 * `runs` can hold entries while `state` is "checking" or unreadable, and can include runs that
 * have ended, such as "exited" ones.
 */
export interface RunningRuns {
  runs: ReadonlyMap<string, RunEntry>;
  state: "checking" | "listed" | { unreadable: string };
}

/** The parts of the bridge that a failed page uses. All answers are validated. */
export interface RunsBridge {
  listAgentRuns(): Promise<unknown>;
  onRunEvent?(callback: (event: unknown) => void): () => void;
  stopAgentRun?: TavrinBridge["stopAgentRun"];
}

const POLL_INTERVAL_MS = 3000;

/**
 * Tracks the active runs for a failed page, through messages of the main process or by asking
 * regularly. A message that arrives after a list was requested counts more than the list.
 */
export function followRunningRuns(
  bridge: RunsBridge,
  report: (runs: RunningRuns) => void,
): { refresh(): void; stop(): void } {
  let current: RunningRuns = { runs: new Map(), state: "checking" };
  // For each run, the counter's value at its last event. A count orders events that a clock could
  // give the same time.
  const pushedAt = new Map<string, number>();
  let counter = 0;
  let polling = false;
  let pollAgain = false;
  let stopped = false;

  function change(next: RunningRuns): void {
    current = next;
    if (!stopped) report(next);
  }

  function hearPush(payload: unknown): void {
    const run = runEntryOf(payload);
    if (!run) return;
    counter += 1;
    pushedAt.set(run.runId, counter);
    change({ ...current, runs: new Map(current.runs).set(run.runId, run) });
  }

  async function poll(): Promise<void> {
    // Only one request is open at a time, so answers can't overtake each other. A timer tick in
    // the meantime is dropped.
    if (polling) return;
    polling = true;
    counter += 1;
    const begun = counter;
    try {
      const answer: unknown = await bridge.listAgentRuns();
      const isNewer = (runId: string) => (pushedAt.get(runId) ?? 0) > begun;
      change(withAnswer(current.runs, answer, isNewer));
    } catch (error) {
      // A failed request changes only the state. The last known runs stay, so they can still be
      // shown.
      change({ ...current, state: { unreadable: errorDetailText(error) ?? String(error) } });
    }
    polling = false;
    // Several refreshes during one request lead to a single further one. `polling` is false by
    // now, so `refresh` also clears `pollAgain`.
    if (pollAgain && !stopped) refresh();
  }

  function refresh(): void {
    // Must come before `poll`, which sets `polling` at once. In the other order, each request
    // would ask for another without end.
    pollAgain = polling;
    void poll();
  }

  const unsubscribe = subscribe(bridge, hearPush);
  const timer = unsubscribe ? undefined : setInterval(() => void poll(), POLL_INTERVAL_MS);
  void poll();
  return {
    refresh,
    stop() {
      stopped = true;
      clearInterval(timer);
      unsubscribe?.();
    },
  };
}

/** Merges an answer. Records that can't be read keep their previous values. */
function withAnswer(
  held: RunningRuns["runs"],
  answer: unknown,
  isNewer: (runId: string) => boolean,
): RunningRuns {
  if (!Array.isArray(answer)) {
    return { runs: held, state: { unreadable: copy.runsNotAList(answer) } };
  }
  const entries = answer.map(runEntryOf).filter((run) => run !== undefined);
  const unreadable = answer.length - entries.length;
  // A complete list starts from nothing, so runs missing from it disappear. If a record is
  // unreadable, it could be any of the held runs, so all of them stay.
  const runs = new Map(unreadable === 0 ? [] : held);
  for (const run of entries) runs.set(run.runId, run);
  // Comes last to overwrite older data from the list, and to restore a run that started after the
  // request.
  for (const run of held.values()) if (isNewer(run.runId)) runs.set(run.runId, run);
  return {
    runs,
    state:
      unreadable === 0
        ? "listed"
        : { unreadable: copy.runsRecordsUnreadable(unreadable, answer.length) },
  };
}

/**
 * Gives undefined if the bridge has no events, throws, or doesn't return a function. The caller
 * then polls.
 */
function subscribe(bridge: RunsBridge, hear: (payload: unknown) => void): (() => void) | undefined {
  try {
    const unsubscribe: unknown = bridge.onRunEvent?.(hear);
    return typeof unsubscribe === "function" ? () => void unsubscribe() : undefined;
  } catch {
    return undefined;
  }
}

/**
 * A run needs an id, which is its key in the map, and a known status. A missing task or agent name
 * is only replaced by general words, so that the run stays listed.
 */
function runEntryOf(value: unknown): RunEntry | undefined {
  if (!isJsonObject(value)) return undefined;
  const { runId, taskId, agent } = value;
  const status = RUN_STATUSES.find((known) => known === value.status);
  if (typeof runId !== "string" || runId === "" || !status) return undefined;
  return {
    runId,
    taskId: typeof taskId === "string" && taskId ? taskId : copy.unnamedTask,
    agent: typeof agent === "string" && agent ? agent : copy.unnamedAgent,
    status,
  };
}
