/**
 * Chooses the referee for an agent's return. The service itself picks the first company in its list
 * that isn't the one named in the request. So the name in the request decides who answers.
 */
import type { AgentProfile } from "../../../common/agents/agents.js";
import {
  agentModelVendors,
  modelVendorIdsIn,
  modelVendorLabel,
  REFEREE_NOT_INDEPENDENT_MESSAGE,
  REFEREE_NOT_NAMED_MESSAGE,
} from "../../../common/agents/agentVendors.js";
import type { DriftCompareFailure, DriftCompareResult } from "../../../common/hosted/referee.js";

const REFEREE_SERVICE_ORDER = ["google", "openai", "anthropic", "perplexity"] as const;

export type RefereeChoice =
  | { ok: true; primaryVendor: string; avoidVendors: string[] }
  | { ok: false; reason: "unknown_vendor" }
  | { ok: false; reason: "vendor_not_supported"; avoidVendors: string[]; vendor: string }
  | { ok: false; reason: "no_independent_referee"; avoidVendors: string[] };

/** `unsupported` holds companies that the service has refused before. */
export function refereeChoice(
  agent: string,
  profiles: readonly AgentProfile[] | null | undefined,
  unsupported: ReadonlySet<string> = new Set(),
): RefereeChoice {
  const avoidVendors = agentModelVendors(agent, profiles);
  if (avoidVendors.length === 0) return { ok: false, reason: "unknown_vendor" };
  const vendor = pickRefereeVendor(avoidVendors);
  if (vendor === undefined) return { ok: false, reason: "no_independent_referee", avoidVendors };
  if (unsupported.has(vendor)) {
    return { ok: false, reason: "vendor_not_supported", avoidVendors, vendor };
  }
  return { ok: true, primaryVendor: vendor, avoidVendors };
}

export function serviceRefereeFor(primary: string): string {
  return REFEREE_SERVICE_ORDER.find((company) => company !== primary) ?? REFEREE_SERVICE_ORDER[0];
}

/** Returns the company to name in the request so that none of the avoided ones answers. */
export function pickRefereeVendor(
  avoid: readonly string[],
  candidates: readonly string[] = avoid,
): string | undefined {
  const referees = candidates.filter((id) => REFEREE_SERVICE_ORDER.some((known) => known === id));
  if (referees.length === 0) return candidates[0];
  return referees.find((id) => !avoid.includes(serviceRefereeFor(id)));
}

/** Turns an answer from a company that had to be avoided into a failure. */
export function enforceRefereeIndependence(
  result: DriftCompareResult,
  avoid: readonly string[],
): DriftCompareResult {
  if (!result.ok) return result;
  const referee = modelVendorIdsIn(result.refereeVendor)[0];
  const isIndependent = referee !== undefined && !avoid.flatMap(modelVendorIdsIn).includes(referee);
  if (isIndependent) return result;
  return {
    ok: false,
    error: "could_not_check",
    code: "referee_not_independent",
    message: referee === undefined ? REFEREE_NOT_NAMED_MESSAGE : REFEREE_NOT_INDEPENDENT_MESSAGE,
  };
}

export function isVendorNotSupported(result: DriftCompareResult): result is DriftCompareFailure {
  return !result.ok && result.code === "vendor_not_supported";
}

export function companyLabel(id: string | null | undefined): string {
  return id ? modelVendorLabel(id) : "a different vendor";
}
