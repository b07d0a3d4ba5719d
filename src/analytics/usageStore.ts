/*
 * Keeps no copy in memory: each read parses the stored text again, and each change writes a whole
 * list back. An event passes from track, which sanitizes it and adds the installation id, into a
 * queue and a list of recent events. Later flush hands the queue to a sender and takes out what
 * was accepted. Both lists are capped and lose their oldest entries first.
 */
import type { AnalyticsWireEvent } from "../../common/hosted/usageEvents.js";
import { isJsonObject, isText, parseJson } from "../../common/lib/json.js";
import { readStored, writeStored } from "../lib/storedValues.js";
import type { AnalyticsEvent } from "./analyticsEvents.js";
import {
  type AnalyticsProperties,
  type DroppedProperty,
  sanitizeAnalyticsProperties,
} from "./analyticsProperties.js";
import { storedTime } from "./installation.js";

/**
 * Stores the operator's choice about usage events, and the events until they are sent. Nothing is
 * recorded before he agrees, and everything is deleted when he withdraws.
 */

const KEYS = {
  optIn: "cv.analytics.optIn",
  asked: "cv.analytics.asked",
  optedInAt: "cv.analytics.optedInAt",
  installId: "cv.analytics.installId",
  recent: "cv.analytics.recent",
  queue: "cv.analytics.queue",
  answeredRuns: "cv.analytics.answeredRuns",
} as const;

/**
 * Any other stored text, or none, counts as no.
 */
const YES = "yes";
const MAX_QUEUED = 1000;
export const MAX_RECENT = 50;
const MAX_ANSWERED_RUNS = 500;

/**
 * The stored form of an event. isRecordedEvent checks it on reading, so a field added here and
 * there makes older stored entries disappear from the lists.
 */
interface RecordedEvent {
  event: string;
  properties: AnalyticsProperties;
  /** In milliseconds. */
  at: number;
  insertId: string;
  /**
   * Stays on this machine: analyticsWirePayload leaves it out.
   */
  dropped: readonly DroppedProperty[];
}

export function analyticsWirePayload({
  event,
  properties,
  at,
  insertId,
}: RecordedEvent): AnalyticsWireEvent {
  // The time and the insert id come last, so that a property of the same name can't replace them.
  return { event, properties: { ...properties, time: at, $insert_id: insertId } };
}

interface SendAnswer {
  ok: boolean;
  /**
   * Counts from the front of the batch: 2 of [a, b, c] means that a and b arrived.
   */
  sent: number;
  reason?: string;
}
export type SendEvents = (batch: readonly AnalyticsWireEvent[]) => Promise<SendAnswer>;

export const usageAnalyticsStore = {
  isOptedIn: () => readStored(KEYS.optIn) === YES,
  hasBeenAsked: () => readStored(KEYS.asked) === YES,
  markAsked: () => writeStored(KEYS.asked, YES),
  installId: () => readStored(KEYS.installId),
  /** Null while the operator hasn't agreed. */
  optedInAt: () => (usageAnalyticsStore.isOptedIn() ? (storedTime(KEYS.optedInAt) ?? null) : null),

  /** Returns whether the choice was saved. */
  setOptIn(on: boolean): boolean {
    if (!on) {
      // Waiting events contain the installation id, so both are deleted.
      const { asked: _kept, ...rest } = KEYS;
      // The choice is the first of the keys, so consent ends before the rest is deleted. That the
      // question was asked stays known.
      return Object.values(rest).every((key) => writeStored(key, null));
    }
    // Agreeing again must not move the date of the first agreement.
    if (usageAnalyticsStore.isOptedIn()) return true;
    // The choice is written last. If the id or the date can't be saved, the chain stops and
    // consent stays off.
    return (
      (usageAnalyticsStore.installId() !== null || usageAnalyticsStore.resetInstallId()) &&
      writeStored(KEYS.optedInAt, String(Date.now())) &&
      writeStored(KEYS.optIn, YES)
    );
  },
  // Events that are already waiting keep the id they were recorded with.
  resetInstallId: () => writeStored(KEYS.installId, crypto.randomUUID()),

  track({ event, properties }: AnalyticsEvent, occurredAt = Date.now()): void {
    const installId = usageAnalyticsStore.installId();
    if (!usageAnalyticsStore.isOptedIn() || !installId) return;
    const { safe, dropped } = sanitizeAnalyticsProperties(properties);
    // The installation id follows the sanitized properties and so wins over one of the same name.
    // Both lists get the same insert id.
    const recorded: RecordedEvent = {
      event,
      properties: { ...safe, distinct_id: installId },
      at: occurredAt,
      insertId: crypto.randomUUID(),
      dropped,
    };
    writeEvents(KEYS.queue, [...readEvents(KEYS.queue), recorded].slice(-MAX_QUEUED));
    writeEvents(KEYS.recent, [...readEvents(KEYS.recent), recorded].slice(-MAX_RECENT));
  },
  /** Oldest first. */
  recent: () => readEvents(KEYS.recent),

  /** Runs whose end was already reported. */
  answeredRuns: (): ReadonlySet<string> => new Set(readList(KEYS.answeredRuns, isText)),
  recordAnsweredRuns(runIds: readonly string[]): boolean {
    if (runIds.length === 0) return true;
    // A set keeps the first place of a repeated id, so reporting a run again doesn't protect it
    // from being cut off as one of the oldest.
    const runs = new Set([...usageAnalyticsStore.answeredRuns(), ...runIds]);
    return writeStored(KEYS.answeredRuns, JSON.stringify([...runs].slice(-MAX_ANSWERED_RUNS)));
  },

  /** Sends the waiting events and removes them from the queue, which may have grown meanwhile. */
  async flush(send: SendEvents): Promise<{ reason?: string }> {
    const queue = readEvents(KEYS.queue);
    if (queue.length === 0) return { reason: "empty" };
    // The queue stays stored while this waits, so a failed send loses nothing.
    const { ok, sent, reason } = await send(queue.map(analyticsWirePayload));
    if (!ok) return { reason };
    const gone = new Set(queue.slice(0, sent).map(({ insertId }) => insertId));
    // Read again, because track can have added events during the send. Comparing ids instead of
    // positions stays right even if the cap has cut entries off the front meanwhile.
    const left = readEvents(KEYS.queue).filter(({ insertId }) => !gone.has(insertId));
    // The events arrived but still stand in the queue, so the caller has to know that another
    // flush would send them twice.
    return writeEvents(KEYS.queue, left) ? {} : { reason: "sent_not_trimmed" };
  },
};

export type UsageStore = typeof usageAnalyticsStore;

/** Records an event if the operator has agreed to that. */
export function recordUsageEvent(event: AnalyticsEvent, occurredAt?: number): void {
  usageAnalyticsStore.track(event, occurredAt);
}

function writeEvents(key: string, events: readonly RecordedEvent[]): boolean {
  return writeStored(key, JSON.stringify(events));
}

function readEvents(key: string): RecordedEvent[] {
  return readList(key, isRecordedEvent);
}

/**
 * A missing key or a stored value that is no list gives an empty list. Entries are checked one by
 * one, so a malformed one is left out without losing the others.
 */
function readList<Entry>(key: string, isEntry: (value: unknown) => value is Entry): Entry[] {
  const stored: unknown = parseJson(readStored(key) ?? "");
  return Array.isArray(stored) ? stored.filter(isEntry) : [];
}

function isRecordedEvent(value: unknown): value is RecordedEvent {
  return (
    isJsonObject(value) &&
    typeof value.event === "string" &&
    isJsonObject(value.properties) &&
    typeof value.at === "number" &&
    typeof value.insertId === "string" &&
    Array.isArray(value.dropped)
  );
}
