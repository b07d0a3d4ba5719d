/**
 * Notifies the operator's own programs about automatic audits. Texts of agents are never sent, and
 * a signature proves the origin and time of each delivery.
 */
import { createHmac, randomInt } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import type {
  AutomationEventType,
  DeliveryRecord,
  ListedWebhook,
} from "../../../common/hosted/audits.js";
import { boundedFetch } from "../../../common/lib/boundedFetch.js";
import type { JsonObject, JsonValue } from "../../../common/lib/json.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";
import { mapWithConcurrency } from "../../platform/mapWithConcurrency.js";
import { sha256 } from "../../platform/sha256.js";

export interface WebhookConfig extends ListedWebhook {
  signingSecret: string;
}

/** The content of a delivery. Members stand in this order. */
export interface AutomationEvent {
  id: string;
  type: AutomationEventType;
  tenantId: "quellan";
  occurredAt: string;
  project: JsonObject;
  mission: { id: string; transmissionId: string };
  data: JsonObject;
}

export interface DeliveryOptions {
  /** The time with which all deliveries of one audit are signed. */
  at: string;
  fetch?: typeof globalThis.fetch;
  /** How long to wait before the second attempt, the third and so on. */
  retryDelaysMs?: readonly number[];
}

const WEBHOOK_FANOUT_CONCURRENCY = 6;
const WEBHOOK_ATTEMPT_TIMEOUT_MS = 30_000;
const DEFAULT_RETRY_DELAYS_MS = [1000, 5000, 30_000];
const MAX_ANSWER_BYTES = 64 * 1024;
const MAX_STORED_ERROR_LENGTH = 200;

/** Sends every event to every receiver, one event after the other. */
export function fireEventsToWebhooks(
  webhooks: readonly WebhookConfig[],
  events: readonly AutomationEvent[],
  options: DeliveryOptions,
): Promise<DeliveryRecord[]> {
  const pairs = events.flatMap((event) => webhooks.map((webhook) => ({ event, webhook })));
  return mapWithConcurrency(pairs, WEBHOOK_FANOUT_CONCURRENCY, ({ event, webhook }) =>
    deliverWebhook(webhook, event, options),
  );
}

async function deliverWebhook(
  webhook: WebhookConfig,
  event: AutomationEvent,
  options: DeliveryOptions,
): Promise<DeliveryRecord> {
  const { at, retryDelaysMs = DEFAULT_RETRY_DELAYS_MS } = options;
  const delivery = {
    id: timedId("del"),
    webhookId: webhook.id,
    webhookUrl: webhook.url,
    eventId: event.id,
    eventType: event.type,
  };
  const times = { firstAttemptAt: at, lastAttemptAt: at };
  const skipped = skipReason(webhook, event.type);
  if (skipped) return { ...delivery, status: skipped, attempts: 0, ...times };

  const body = JSON.stringify(withoutSecrets(sanitizeEventPayload(event)));
  const signature = createHmac("sha256", webhook.signingSecret).update(`${at}.${body}`);
  const headers = {
    "Content-Type": "application/json",
    "X-Ostrand-Delivery-Id": delivery.id,
    "X-Ostrand-Timestamp": at,
    "X-Ostrand-Event-Type": event.type,
    "X-Ostrand-Signature": `v1=${signature.digest("hex")}`,
  };
  let lastStatus: number | undefined;
  let lastError = "";
  const ended = (status: DeliveryRecord["status"], attempts: number): DeliveryRecord => ({
    ...delivery,
    status,
    attempts,
    ...times,
    ...(lastStatus !== undefined && { lastStatus }),
    ...(status !== "success" && { lastError }),
  });
  for (const [index, delay] of [0, ...retryDelaysMs].entries()) {
    // Quitting the application doesn't wait for a receiver.
    if (delay > 0) await sleep(delay, undefined, { ref: false });
    const answer = await boundedFetch(
      webhook.url,
      { method: "POST", headers, body },
      {
        timeoutMs: WEBHOOK_ATTEMPT_TIMEOUT_MS,
        maxBytes: MAX_ANSWER_BYTES,
        secrets: [webhook.signingSecret],
        fetch: options.fetch,
        statusOnly: true,
      },
    );
    if (!answer.answered) {
      lastError = truncateError(answer.message);
      continue;
    }
    lastStatus = answer.status;
    if (answer.ok) return ended("success", index + 1);
    lastError = truncateError(`HTTP ${answer.status}: ${answer.text}`);
    if (answer.status >= 400 && answer.status < 500) return ended("failed", index + 1);
  }
  return ended("retry_exhausted", retryDelaysMs.length + 1);
}

function skipReason({ enabled, events }: WebhookConfig, type: AutomationEventType) {
  if (!enabled) return "skipped_disabled";
  return events.length > 0 && !events.includes(type) ? "skipped_unsubscribed" : undefined;
}

/** The prefix, eight random characters and the time. */
export function timedId(prefix: string): string {
  const random = randomInt(36 ** 8)
    .toString(36)
    .padStart(8, "0");
  return `${prefix}-${random}-${Date.now().toString(36)}`;
}

const STRIPPABLE_FIELDS = [
  "body",
  "targetResponse",
  "rawResponse",
  "prompt",
  "responseBody",
  "fullResponse",
];

/** Replaces whole texts by their hash and length. */
function sanitizeEventPayload(event: AutomationEvent): AutomationEvent {
  const data = Object.entries(event.data).flatMap(
    ([name, value]): [string, JsonValue | undefined][] => {
      if (!STRIPPABLE_FIELDS.includes(name)) return [[name, value]];
      if (typeof value !== "string") return [];
      return [
        [`${name}Sha256`, sha256(value)],
        [`${name}Length`, value.length],
      ];
    },
  );
  return { ...event, data: Object.fromEntries(data) };
}

function truncateError(text: string): string {
  return text.length <= MAX_STORED_ERROR_LENGTH
    ? text
    : `${text.slice(0, MAX_STORED_ERROR_LENGTH - 3)}...`;
}
