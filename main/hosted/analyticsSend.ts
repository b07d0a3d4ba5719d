/**
 * Sends usage events; nothing else does. The page decides from the result which events to keep.
 * Errors are results too, and nothing is retried here.
 */

import type { AnalyticsSendAnswer } from "../../common/hosted/usageEvents.js";
import { boundedFetch } from "../../common/lib/boundedFetch.js";
import { isJsonObject, membersOf, parseJson, textOfJson } from "../../common/lib/json.js";
import { ANALYTICS_TRACK_URL, BUILT_IN_ANALYTICS_TOKEN, isSet } from "../../common/product.js";
import { outsideAddress } from "./outsideServices.js";

interface AnalyticsTransport {
  address: string;
  /** Identifies the project that receives the events. */
  token: string;
  fetch?: typeof globalThis.fetch;
  timeoutMs?: number;
}

type AnalyticsSendVerdict = AnalyticsSendAnswer & { detail?: string };

const SEND_TIMEOUT_MS = 10_000;
const MAX_BATCH = 50;
const MAX_ANSWER_BYTES = 64 * 1024;
const MAX_DETAIL_LENGTH = 200;

/** Null when the build has no address or project to which to send events. */
export function analyticsTransport(
  outsideBase: string | null,
  environment: NodeJS.ProcessEnv = process.env,
): AnalyticsTransport | null {
  const token = environment.OSTRAND_MIXPANEL_TOKEN?.trim() || BUILT_IN_ANALYTICS_TOKEN.trim();
  const address = outsideAddress(ANALYTICS_TRACK_URL, "analytics", outsideBase);
  return token && isSet(address) ? { address, token } : null;
}

export async function sendAnalytics(
  batch: unknown,
  transport: AnalyticsTransport | null,
): Promise<AnalyticsSendVerdict> {
  if (!transport) return { ok: false, sent: 0, reason: "no_token" };
  const events = Array.isArray(batch) ? batch.slice(0, MAX_BATCH).map(membersOf) : [];
  if (events.length === 0) return { ok: false, sent: 0, reason: "empty" };
  const { address, token, fetch, timeoutMs = SEND_TIMEOUT_MS } = transport;
  const body = events.map(({ event, properties }) => ({
    event,
    // `ip: 0` keeps the service from looking up the operator's location, to which he hasn't agreed.
    properties: { ...membersOf(properties), token, ip: 0 },
  }));
  const answer = await boundedFetch(
    address,
    {
      method: "POST",
      headers: { "Content-Type": "application/json", Accept: "text/plain" },
      body: JSON.stringify(body),
    },
    { timeoutMs, maxBytes: MAX_ANSWER_BYTES, secrets: [token], fetch },
  );
  if (!answer.answered) {
    return failed("network", `${answer.reason}: ${answer.message}`);
  }
  if (!answer.ok) return failed("rejected", `HTTP ${answer.status}`);
  const refusal = refusalIn(answer.text.trim());
  return refusal === undefined ? { ok: true, sent: events.length } : failed("rejected", refusal);
}

/** The service answers with status 200 even when it refuses the events. */
function refusalIn(text: string): string | undefined {
  if (text === "0") return text;
  if (!text.startsWith("{")) return undefined;
  const answer = parseJson(text);
  if (!isJsonObject(answer)) return text;
  if (answer.status === 1) return undefined;
  return textOfJson(answer.error ?? text);
}

function failed(reason: "rejected" | "network", detail: string): AnalyticsSendVerdict {
  return { ok: false, sent: 0, reason, detail: detail.slice(0, MAX_DETAIL_LENGTH) };
}
