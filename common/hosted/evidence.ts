import { boundedFetch } from "../lib/boundedFetch.js";
import { isJsonObject, isText, type JsonValue, parseJson } from "../lib/json.js";
import { withoutSecrets } from "../lib/redaction.js";

/**
 * Requests to the service that signs what agents were told and what they answered, and that checks
 * texts. Whoever sends them adds the operator's token, which the page never sees on the desktop.
 */
export interface EvidenceRequest {
  /** With its query. */
  path: string;
  /** By default, POST with a body and GET without one. */
  method?: "POST";
  body?: object;
  timeoutMs?: number;
  /** `none` for what is public. With `needed`, nothing is sent unless the operator is signed in. */
  token?: "none" | "needed";
}

export type EvidenceAnswer =
  | {
      answered: true;
      ok: boolean;
      status: number;
      statusText: string;
      /** Absent if the answer isn't JSON. */
      content?: JsonValue;
    }
  | { answered: false; reason: "failed" | "signed_out" | "timed_out"; message: string };

interface EvidenceDependencies {
  /** May end with a slash. */
  address: string;
  fetch: typeof globalThis.fetch;
  getToken(): Promise<string | null>;
}

export const EVIDENCE_TIMEOUT_MS = 8000;
const TIMEOUT_MAX_MS = 60_000;
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;
/** The parts of the service that the page uses. The token must not reach any other. */
const PATH = /^\/v1\/(?:enforce$|(?:public\/)?wendrel\/|veldrum\/)/;

export function evidenceUrl(address: string, path: string): string {
  return `${address.replace(/\/$/, "")}${path}`;
}

export async function handleEvidenceRequest(
  input: unknown,
  { address, fetch, getToken }: EvidenceDependencies,
): Promise<EvidenceAnswer> {
  const { path, method, body, timeoutMs, token: need } = isJsonObject(input) ? input : {};
  if (!isText(path) || !isOfService(path)) {
    return failed("The evidence service has no such address.");
  }
  const token = need === "none" ? null : await getToken();
  if (need === "needed" && !token) {
    return { answered: false, reason: "signed_out", message: "The operator isn't signed in." };
  }
  const answer = await boundedFetch(
    evidenceUrl(address, path),
    {
      method: method === "POST" || body ? "POST" : "GET",
      headers: {
        Accept: "application/json",
        ...(body && { "Content-Type": "application/json" }),
        ...(token && { "X-JWT-Token": token }),
      },
      body: body ? JSON.stringify(withoutSecrets(body)) : undefined,
    },
    {
      timeoutMs: Math.min(Number(timeoutMs) || EVIDENCE_TIMEOUT_MS, TIMEOUT_MAX_MS),
      maxBytes: MAX_ANSWER_BYTES,
      secrets: token ? [token] : [],
      fetch,
    },
  );
  if (!answer.answered) {
    return answer.reason === "timed_out"
      ? { answered: false, reason: "timed_out", message: answer.message }
      : failed(answer.message);
  }
  if (answer.tooLong) return failed("the answer is longer than 4 MiB");
  const { ok, status, statusText } = answer;
  const content = parseJson(answer.text);
  return { answered: true, ok, status, statusText, ...(content !== undefined && { content }) };
}

function isOfService(path: string): boolean {
  const place = path.replace(/\?.*/s, "");
  // An address that climbs with `..`, or its coded form, is shortened.
  return PATH.test(place) && new URL(place, "https://any.test").pathname === place;
}

function failed(message: string): EvidenceAnswer {
  return { answered: false, reason: "failed", message };
}
