/*
 * Sends the waiting usage events through the desktop bridge at intervals. Starting first asks
 * whether the transport is ready and sets the timers only then; each tick hands the sender to the
 * store, which owns the queue. Failures are turned into results or swallowed, so that no tick ends
 * in an unhandled rejection.
 */
import { isJsonObject } from "../../common/lib/json.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { type SendEvents, type UsageStore, usageAnalyticsStore } from "./usageStore.js";

const FIRST_FLUSH_MS = 5000;
const FLUSH_EVERY_MS = 60_000;

/** Null without the desktop, because a browser never sends events. */
function analyticsSender(): SendEvents | null {
  const bridge = getTavrinBridge();
  if (!bridge) return null;
  return async (batch) => {
    try {
      const answer: unknown = await bridge.analyticsSend(batch);
      const { ok, sent, reason } = isJsonObject(answer) ? answer : {};
      // The answer is untyped, so only a literal true counts as success, and a count that is
      // missing or not a number becomes 0.
      return {
        ok: ok === true,
        sent: Number(sent) || 0,
        ...(typeof reason === "string" && { reason }),
      };
    } catch {
      return { ok: false, sent: 0, reason: "ipc_failed" };
    }
  };
}

export async function isAnalyticsTransportReady(): Promise<boolean> {
  try {
    // Without a bridge the call yields undefined, which the comparison turns into false.
    return (await getTavrinBridge()?.analyticsReady()) === true;
  } catch {
    return false;
  }
}

interface FlusherOptions {
  store?: Pick<UsageStore, "isOptedIn" | "flush">;
  sender?: SendEvents | null;
  transportReady?: () => Promise<boolean>;
}

/** Sends waiting events every minute. Returns a function that stops it. */
export function startAnalyticsFlusher({
  store = usageAnalyticsStore,
  sender = analyticsSender(),
  transportReady = isAnalyticsTransportReady,
}: FlusherOptions = {}): () => void {
  let stopped = false;
  let running = false;
  const timers: ReturnType<typeof setTimeout>[] = [];
  // Prevents further ticks but doesn't interrupt a flush that is already under way.
  const stop = () => {
    stopped = true;
    for (const timer of timers) clearTimeout(timer);
  };
  const flush = async () => {
    // The consent is checked at each tick, so turning it off pauses sending and turning it on
    // resumes it without a restart. The running flag keeps a slow flush from overlapping the next
    // one.
    if (stopped || running || !sender || !store.isOptedIn()) return;
    running = true;
    try {
      const { reason } = await store.flush(sender);
      // Stops, because the same events would be sent again.
      if (reason === "sent_not_trimmed") stop();
    } catch {
      // The events stay in the queue.
    } finally {
      running = false;
    }
  };
  void transportReady().then(
    (ready) => {
      // It may have been stopped while the readiness check was pending, when there were no timers
      // to clear yet.
      if (!ready || stopped || !sender) return;
      // Both timers start now, so flushes are due after 5 seconds, then after 60 and 120, not
      // after 65.
      timers.push(setTimeout(flush, FIRST_FLUSH_MS), setInterval(flush, FLUSH_EVERY_MS));
    },
    () => {},
  );
  return stop;
}
