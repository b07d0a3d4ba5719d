import os from "node:os";
import type {
  CapacityPlan,
  GovernorDescription,
  HostSnapshot,
} from "../../../common/runs/capacity.js";
import { afterTimeAwake } from "../../platform/deadlines.js";
import {
  type AdmissionDecision,
  deriveCapacityPlan,
  evaluateAdmission,
  freeMemorySemantics,
} from "./capacityPlan.js";
import { freeMemoryBytes } from "./freeMemory.js";

const DEFAULT_MAX_WAIT_MS = 120_000;
/** Memory can become free without any run ending, so waiting runs are also checked regularly. */
const REEVALUATE_INTERVAL_MS = 500;

type HostReader = () => Promise<HostSnapshot>;

/** Reported to a waiting caller whenever it changes. */
interface GovernorWaitState {
  /** How many requests are ahead of this one. */
  ahead: number;
  reason: "memory" | "concurrency";
  message: string;
  detail: string;
  cap: number;
  activeCount: number;
  freeMemBytes: number;
  floorBytes: number;
  waitedMs: number;
}

export interface RunSlotTicket {
  waited: boolean;
  waitedMs: number;
  plan: CapacityPlan;
  /** Gives the slot back. Further calls do nothing. */
  release(): void;
}

interface SlotOptions {
  signal?: AbortSignal;
  readSnapshot?: HostReader;
  maxWaitMs?: number;
  onWait?: (state: GovernorWaitState) => void;
}

/** One queue and one count for the whole application, across boards and windows. */
const queue: Waiter[] = [];
let activeSlots = 0;

/**
 * Reserves a slot for one run, in the order of the requests. Rejects when the signal aborts. If the
 * machine doesn't become free in time, it rejects with the numbers that prevented the start.
 */
export async function acquireRunSlot(options: SlotOptions = {}): Promise<RunSlotTicket> {
  const { signal, readSnapshot = readHostSnapshot, maxWaitMs = DEFAULT_MAX_WAIT_MS } = options;
  const startedAt = performance.now();
  const waitedMs = () => Math.round(performance.now() - startedAt);
  refuseWhenCancelled(signal);

  const first = evaluateAdmission(await readSnapshot(), activeSlots);
  refuseWhenCancelled(signal);
  if (first.admit && queue.length === 0) return grant(first.plan, false, 0);

  const waiter = new Waiter();
  queue.push(waiter);
  let isOverdue = false;
  const cancelLimit = afterTimeAwake(maxWaitMs, () => {
    isOverdue = true;
  });
  const report = createReporter(waiter, waitedMs, options.onWait);
  try {
    report(first.admit ? behindEarlierRequests(first, queue.length - 1) : first);
    for (;;) {
      refuseWhenCancelled(signal);
      await waiter.nextLook(signal);
      refuseWhenCancelled(signal);
      // The number of active runs is read after the machine's state, so that it can't change before
      // the slot is granted.
      const decision = evaluateAdmission(await readSnapshot(), activeSlots);
      refuseWhenCancelled(signal);
      const ahead = queue.indexOf(waiter);
      if (decision.admit && ahead === 0) return grant(decision.plan, true, waitedMs());
      if (!decision.admit) report(decision);
      if (isOverdue) {
        const blocked = decision.admit
          ? `still behind ${ahead} earlier request(s)`
          : decision.detail;
        throw new Error(
          `resource governor refused the run after waiting ${Math.round(waitedMs() / 1000)}s — ${blocked}. The host did not free up; nothing was started. Stop a running lane or free memory, then retry.`,
        );
      }
    }
  } finally {
    cancelLimit();
    queue.splice(queue.indexOf(waiter), 1);
    queue[0]?.wake();
  }
}

export function activeSlotCount(): number {
  return activeSlots;
}

export function queuedCount(): number {
  return queue.length;
}

export async function describeGovernor(
  readSnapshot: HostReader = readHostSnapshot,
): Promise<GovernorDescription> {
  const snapshot = await readSnapshot();
  return {
    snapshot,
    plan: deriveCapacityPlan(snapshot),
    activeCount: activeSlots,
    queuedCount: queue.length,
    freeMemorySemantics: freeMemorySemantics(snapshot.platform),
  };
}

export async function readHostSnapshot(): Promise<HostSnapshot> {
  const totalMemBytes = os.totalmem();
  const freeMemBytes = await freeMemoryBytes();
  return {
    parallelism: Math.max(1, os.availableParallelism()),
    totalMemBytes,
    freeMemBytes,
    freeMemRatio: totalMemBytes === 0 ? 0 : freeMemBytes / totalMemBytes,
    platform: process.platform,
    at: new Date().toISOString(),
  };
}

/** One place in the queue. Only the first one is woken, so nobody gets ahead of it. */
class Waiter {
  #woken = false;
  #look: () => void = () => {};

  wake(): void {
    this.#woken = true;
    this.#look();
  }

  /** Resolves when this request is woken, half a second has passed, or the signal aborts. */
  async nextLook(signal: AbortSignal | undefined): Promise<void> {
    if (!this.#woken) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(look, REEVALUATE_INTERVAL_MS);
        timer.unref();
        signal?.addEventListener("abort", look);
        this.#look = look;
        function look() {
          clearTimeout(timer);
          signal?.removeEventListener("abort", look);
          resolve();
        }
      });
    }
    this.#woken = false;
  }
}

function grant(plan: CapacityPlan, waited: boolean, waitedMs: number): RunSlotTicket {
  activeSlots += 1;
  let held = true;
  return {
    waited,
    waitedMs,
    plan,
    release() {
      if (!held) return;
      held = false;
      activeSlots -= 1;
      queue[0]?.wake();
    },
  };
}

function refuseWhenCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error("Run cancelled before start; nothing was spawned.");
}

type Blocked = Extract<AdmissionDecision, { admit: false }>;

function behindEarlierRequests(decision: AdmissionDecision, ahead: number): Blocked {
  return {
    admit: false,
    reason: "concurrency",
    detail: `the host has room, but ${ahead} earlier request(s) are queued ahead`,
    plan: decision.plan,
    snapshot: decision.snapshot,
  };
}

function createReporter(
  waiter: Waiter,
  waitedMs: () => number,
  onWait: SlotOptions["onWait"],
): (blocked: Blocked) => void {
  let last = "";
  return ({ reason, detail, plan, snapshot }) => {
    const ahead = queue.indexOf(waiter);
    const message = `waiting for ${reason === "memory" ? "memory" : "capacity"}, ${ahead} ahead`;
    const text = `${message}\n${detail}`;
    if (text === last) return;
    last = text;
    try {
      onWait?.({
        ahead,
        reason,
        message,
        detail,
        cap: plan.cap,
        activeCount: activeSlots,
        freeMemBytes: snapshot.freeMemBytes,
        floorBytes: plan.floorBytes,
        waitedMs: waitedMs(),
      });
    } catch {
      // An error in the listener must not cost the place in the queue.
    }
  };
}
