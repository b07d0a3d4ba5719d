import type { JsonObject } from "../../../common/lib/json.js";
import {
  askService,
  EVIDENCE_SERVICE,
  EvidenceServiceError,
  isServiceConfigured,
} from "../../board/evidenceService.js";
import type { Tone } from "../../components/ui/tone.js";
import type { Artifact } from "../../project/artifact.js";

/**
 * Lets a hosted service check the claims in an agent's text against sources. Without such a
 * service, nothing is sent and the page doesn't mention it.
 */

const RESPONSE_MAX_CHARS = 2500;
const PROMPT_MAX_CHARS = 500;
/** The text is sent as part of the address, whose length is limited. */
const QUERY_MAX_CHARS = 6000;
const TIMEOUT_MS = 60_000;

function isVerifyAvailable(service = EVIDENCE_SERVICE): boolean {
  return isServiceConfigured(service);
}

interface CheckedResponse {
  /** The service's answer. */
  overlay: JsonObject;
  /** Only the beginning of the text was checked. */
  truncated: boolean;
}

/** Throws an `EvidenceServiceError` if the service refuses. */
async function verifyResponse(
  text: string,
  { prompt }: { prompt?: string } = {},
  service = EVIDENCE_SERVICE,
): Promise<CheckedResponse> {
  if (!isVerifyAvailable(service)) {
    const message = "Veldrum verify client is not configured";
    throw new EvidenceServiceError("Veldrum", 0, "unconfigured", message);
  }
  const { query, truncated } = queryWithin(text, prompt);
  const overlay = await askService(service, {
    part: "Veldrum",
    path: `/v1/veldrum/verify?${query}`,
    method: "POST",
    timeoutMs: TIMEOUT_MS,
  });
  return { overlay, truncated };
}

/**
 * In an address, a character outside of ASCII can take up to nine characters, so even a short text
 * may have to be cut.
 */
function queryWithin(text: string, prompt?: string): { query: string; truncated: boolean } {
  const queryFor = (response: string) =>
    new URLSearchParams({
      response,
      ...(prompt && { prompt: prompt.slice(0, PROMPT_MAX_CHARS) }),
    }).toString();
  let sent = text.slice(0, RESPONSE_MAX_CHARS);
  let query = queryFor(sent);
  while (query.length > QUERY_MAX_CHARS && sent !== "") {
    const fitting = Math.floor((sent.length * QUERY_MAX_CHARS) / query.length) - 16;
    sent = sent.slice(0, Math.min(sent.length - 1, Math.max(0, fitting)));
    query = queryFor(sent);
  }
  return { query, truncated: sent.length < text.length };
}

export const hostedVerifyClient = { isVerifyAvailable, verifyResponse };

/** The text of an artifact that can contain claims. Undefined for pictures, code and data. */
export function checkableArtifactText(artifact: Artifact): string | undefined {
  return claimsOf(artifact)?.trim() || undefined;
}

function claimsOf({ kind, payload }: Artifact): string | undefined {
  if (kind === "prose") return payload.text;
  if (kind === "document") return payload.markdown;
  if (kind !== "report") return undefined;
  const titles = payload.findings.map(({ title }) => title);
  return [payload.markdown, ...titles].filter(Boolean).join("\n");
}

export type VerificationStatus = "clean" | "flagged" | "refuted" | "opinion" | "error";

export const verificationStatusTones: Readonly<Record<VerificationStatus, Tone>> = {
  clean: "verified",
  flagged: "pending",
  refuted: "tampered",
  opinion: "neutral",
  error: "neutral",
};

/** The counts for a check that didn't finish. */
export const EMPTY_CLAIM_COUNTS = {
  verified: 0,
  contradicted: 0,
  unverifiable: 0,
  total: 0,
} as const;
