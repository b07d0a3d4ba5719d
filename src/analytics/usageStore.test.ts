/*
 * Exercises the analytics modules together: property sanitizing, the ranges, the store with its
 * consent, queue and flush, the timer that flushes, and the mark of the first run. The store is
 * one shared object whose state lies in localStorage, so what one test writes would be seen by the
 * next. Times are passed in or driven by fake timers where a result depends on them.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { analyticsEvents, navDestination } from "./analyticsEvents.js";
import { sanitizeAnalyticsProperties } from "./analyticsProperties.js";
import { countBucket, daysBucket, durationBucket, minutesBucket } from "./buckets.js";
import { startAnalyticsFlusher } from "./flusher.js";
import { ensureInstalledAt, firstRunMark } from "./installation.js";
import { type SendEvents, usageAnalyticsStore as store } from "./usageStore.js";

// Clearing the storage is enough to reset the store, because it reads its keys again on each call.
// Real timers are put back for the tests that follow one with fake timers.
beforeEach(() => {
  localStorage.clear();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const shortcut = analyticsEvents.shortcutUsed("ctrl_k");
const storedText = () => JSON.stringify({ ...localStorage });

// The two long reasons mark the limit: 35 letters plus "-long" make 40 characters and pass, one
// more is refused as free text. A capital letter is enough to refuse "Claude".
test.each([
  [{ agent_kind: "claude", has_repo: true }, undefined],
  [{ reason: `${"a".repeat(35)}-long` }, undefined],
  [{ reason: `${"a".repeat(35)}-longe` }, "free_text"],
  [{ count: 3 }, "unknown_property"],
  [{ reason: 5 }, "bad_type"],
  [{ source: "C:\\work" }, "looks_like_path"],
  [{ source: "docs/plan" }, "looks_like_path"],
  [{ source: "0123456789ab" }, "looks_like_hash"],
  [{ source: "ann@example.org" }, "looks_like_email"],
  [{ source: "https://example.org" }, "looks_like_url"],
  [{ source: "Claude" }, "free_text"],
])("%j: %s", (properties, reason) => {
  const { safe, dropped } = sanitizeAnalyticsProperties(properties);
  expect(dropped.map((one) => one.reason)).toEqual(reason ? [reason] : []);
  expect(safe).toEqual(reason ? {} : properties);
});

test("reports ranges instead of exact numbers", () => {
  // Negative numbers and NaN must land in the lowest range instead of producing a label of their
  // own.
  expect([0, 1, 5, 6, 100, 101, -1, Number.NaN].map(countBucket)).toEqual([
    "n_0",
    "n_1",
    "n_2_5",
    "n_6_20",
    "n_21_100",
    "n_100_plus",
    "n_0",
    "n_0",
  ]);
  expect([29.9, 30, 179, 600].map(durationBucket)).toEqual([
    "lt_30s",
    "30_60s",
    "1_3m",
    "10m_plus",
  ]);
  // The upper bound belongs to the range: 7 days are still days_1_7, while 7.5 already count as
  // days_8_30.
  expect([0.5, 1, 7, 7.5, 91].map(daysBucket)).toEqual([
    "day_0",
    "days_1_7",
    "days_1_7",
    "days_8_30",
    "days_90_plus",
  ]);
  expect([4.9, 60].map(minutesBucket)).toEqual(["lt_5m", "60m_plus"]);
  // Every plain object inherits a "constructor", so this path would find something in a careless
  // lookup by name.
  expect(["/ledger#x", "/project/p-1", "/constructor"].map(navDestination)).toEqual([
    "my_work",
    null,
    null,
  ]);
});

test("records nothing without consent, and deletes everything when it is withdrawn", () => {
  store.track(shortcut);
  expect(localStorage).toHaveLength(0);
  expect(store.setOptIn(true)).toBe(true);
  const id = store.installId() ?? "";
  // The times run from 1 to 1001, so the 50 most recent events start at 952. Of the 600 runs the
  // last 500 stay, which are run-100 to run-599.
  for (let count = 0; count < 1001; count += 1) store.track(shortcut, count + 1);
  store.recordAnsweredRuns(Array.from({ length: 600 }, (_, index) => `run-${index}`));
  expect([store.recent().length, store.recent()[0]?.at]).toEqual([50, 952]);
  expect([store.answeredRuns().size, store.answeredRuns().has("run-99")]).toEqual([500, false]);
  expect(storedText()).toContain(id);
  store.setOptIn(false);
  expect(storedText()).not.toContain(id);
  expect([store.optedInAt(), store.recent(), store.answeredRuns().size]).toEqual([null, [], 0]);
});

test("removes sent events from the queue and keeps newer ones", async () => {
  store.setOptIn(true);
  for (let count = 1; count <= 3; count += 1) store.track(shortcut, count);
  const batches: unknown[][] = [];
  // Tracks a new event during each send, as a click would, and fails the second time. The first
  // send takes two of [1, 2, 3], which leaves 3 and 11; the failed one removes nothing, so the
  // third batch is [3, 11, 12].
  const send: SendEvents = async (batch) => {
    batches.push(batch.map(({ properties }) => properties.time));
    store.track(shortcut, 10 + batches.length);
    return { ok: batches.length !== 2, sent: 2 };
  };
  for (let count = 0; count < 3; count += 1) await store.flush(send);
  expect(batches).toEqual([
    [1, 2, 3],
    [3, 11],
    [3, 11, 12],
  ]);
});

test("sends every minute while there is consent, but never the same events twice", async () => {
  vi.useFakeTimers();
  let optedIn = false;
  const reasons = [undefined, "network", "sent_not_trimmed"];
  const flush = vi.fn(async () => ({ reason: reasons.shift() }));
  const options = { store: { isOptedIn: () => optedIn, flush }, sender: vi.fn() };
  startAnalyticsFlusher({ ...options, transportReady: async () => false });
  optedIn = true;
  await vi.advanceTimersByTimeAsync(120_000);
  expect(flush).not.toHaveBeenCalled();

  optedIn = false;
  startAnalyticsFlusher({ ...options, transportReady: async () => true });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(flush).not.toHaveBeenCalled();
  optedIn = true;
  // Ten minutes leave room for more than three flushes. A network failure is tried again, but
  // after "sent_not_trimmed" the timer must stop, since the queue still holds what was sent.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(flush).toHaveBeenCalledTimes(3);
});

test("reports the first run once, with the time since the installation", () => {
  // A stored text that is no number counts as missing, so the first call replaces it with 1000 and
  // the second call reads that back.
  localStorage.setItem("cv.installedAt", "abc");
  expect([ensureInstalledAt(1000), ensureInstalledAt(2000)]).toEqual([1000, 1000]);
  expect(firstRunMark(1000 + 10 * 60_000)).toEqual({
    isFirstRun: true,
    minutesSinceInstall: "5_15m",
  });
  expect(firstRunMark()).toEqual({ isFirstRun: false });
});
