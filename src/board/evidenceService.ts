import {
  EVIDENCE_TIMEOUT_MS,
  type EvidenceAnswer,
  type EvidenceRequest,
  evidenceUrl,
} from "../../common/hosted/evidence.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, textOrAbsent } from "../../common/lib/json.js";
import { EVIDENCE_SERVICE_ADDRESS, EVIDENCE_TENANT_ID, isSet } from "../../common/product.js";
import { getBridge } from "../lib/bridge.js";

/** The hosted service that signs what agents were told and what they answered, and checks texts. */
export interface EvidenceService {
  /** May end with a slash. */
  address: string;
  /** If empty, the service takes it from the operator's token. */
  tenantId: string;
  ask(request: EvidenceRequest): Promise<EvidenceAnswer>;
}

export const EVIDENCE_SERVICE: EvidenceService = {
  address: EVIDENCE_SERVICE_ADDRESS,
  tenantId: EVIDENCE_TENANT_ID,
  async ask(request) {
    const bridge = getBridge();
    if (!bridge) throw new Error("this page has no connection to the evidence service");
    return await bridge.askEvidenceService(request);
  },
};

export function isServiceConfigured(service: EvidenceService): boolean {
  return service.address !== "" && isSet(service.address);
}

export function serviceUrl(service: EvidenceService, path: string): string {
  return evidenceUrl(service.address, path);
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

/** What an `EvidenceServiceError` says when nothing was sent because nobody is signed in. */
const SIGNED_OUT = "no-jwt";

export async function askService(
  service: EvidenceService,
  { part, ...request }: EvidenceRequest & { part: ServicePart },
): Promise<JsonObject> {
  const answer = await service.ask(request);
  if (!answer.answered) {
    const { reason, message } = answer;
    if (reason === "signed_out") throw new EvidenceServiceError(part, 0, SIGNED_OUT, message);
    if (reason === "failed") throw new Error(message);
    const { timeoutMs = EVIDENCE_TIMEOUT_MS } = request;
    throw new Error(`${TIMEOUT_SUBJECTS[part]} timed out after ${timeoutMs} ms`);
  }
  const { ok, status, statusText, content } = answer;
  if (!ok) {
    const detail = isJsonObject(content) ? textOrAbsent(content.detail) : undefined;
    throw new EvidenceServiceError(part, status, detail ?? (statusText || "request failed"));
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
    if (error instanceof EvidenceServiceError && error.detail === SIGNED_OUT) return null;
    const failure =
      error instanceof EvidenceServiceError
        ? `${name} failed (HTTP ${error.status}): ${error.detail}`
        : `${name} failed: ${errorMessageOf(error)}`;
    console.warn(`${prefix} ${failure}`);
    return null;
  }
}
