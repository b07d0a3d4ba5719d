import { boundedFetch, type FetchBounds } from "../../common/lib/boundedFetch.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, parseJson, textOrAbsent } from "../../common/lib/json.js";
import { EVIDENCE_SERVICE_ADDRESS, EVIDENCE_TENANT_ID, isSet } from "../../common/product.js";

/** The hosted service that signs what agents were told and what they answered, and checks texts. */
export interface EvidenceService {
  /** May end with a slash. */
  address: string;
  /** If empty, the service takes it from the token. */
  tenantId: string;
  fetch?: FetchBounds["fetch"];
}

export const EVIDENCE_SERVICE: EvidenceService = {
  address: EVIDENCE_SERVICE_ADDRESS,
  tenantId: EVIDENCE_TENANT_ID,
};

export interface ServiceOptions {
  /** The operator's token. It isn't built into the page, where anybody could read it. */
  jwt?: string | undefined;
}

export const jwtHeaderName = "X-JWT-Token";
const TIMEOUT_MS = 8000;
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

export function isServiceConfigured(service: EvidenceService): boolean {
  return service.address !== "" && isSet(service.address);
}

export function serviceUrl(service: EvidenceService, path: string): string {
  return `${service.address.replace(/\/$/, "")}${path}`;
}

const TIMEOUT_SUBJECTS = {
  Wendrel: "Wendrel request",
  Enforce: "enforce",
  Veldrum: "verify",
} as const;
type ServicePart = keyof typeof TIMEOUT_SUBJECTS;

/** The service refused a request. With status 0, the request was refused here and never sent. */
export class EvidenceServiceError extends Error {
  constructor(
    part: ServicePart,
    readonly status: number,
    readonly detail: string,
    message = `${part} ${status}: ${detail}`,
  ) {
    super(message);
  }
}

interface ServiceRequest extends ServiceOptions {
  part: ServicePart;
  path: string;
  body?: object;
  /** By default, POST with a body and GET without one. */
  method?: "POST";
  timeoutMs?: number;
}

export async function askService(
  service: EvidenceService,
  { part, path, body, method, timeoutMs = TIMEOUT_MS, jwt }: ServiceRequest,
): Promise<JsonObject> {
  const answer = await boundedFetch(
    serviceUrl(service, path),
    {
      method: method ?? (body ? "POST" : "GET"),
      headers: {
        Accept: "application/json",
        ...(body && { "Content-Type": "application/json" }),
        ...(jwt && { [jwtHeaderName]: jwt }),
      },
      body: body && JSON.stringify(body),
    },
    {
      timeoutMs,
      maxBytes: MAX_ANSWER_BYTES,
      secrets: jwt ? [jwt] : [],
      ...(service.fetch && { fetch: service.fetch }),
    },
  );
  if (!answer.answered) {
    if (answer.reason !== "timed_out") throw new Error(answer.message);
    throw new Error(`${TIMEOUT_SUBJECTS[part]} timed out after ${timeoutMs} ms`);
  }
  if (answer.tooLong) throw new Error("the answer is longer than 4 MiB");
  const content = parseJson(answer.text);
  if (!answer.ok) {
    const detail = isJsonObject(content) ? textOrAbsent(content.detail) : undefined;
    throw new EvidenceServiceError(
      part,
      answer.status,
      detail ?? (answer.statusText || "request failed"),
    );
  }
  if (!isJsonObject(content)) throw new Error("the answer can't be read");
  return content;
}

/** Returns null if the service fails, because the operator's work must not depend on it. */
export async function nullOnFailure<Answer>(
  prefix: string,
  name: string,
  ask: () => Promise<Answer>,
): Promise<Answer | null> {
  try {
    return await ask();
  } catch (error) {
    const failure =
      error instanceof EvidenceServiceError
        ? `${name} failed (HTTP ${error.status}): ${error.detail}`
        : `${name} failed: ${errorMessageOf(error)}`;
    console.warn(`${prefix} ${failure}`);
    return null;
  }
}
