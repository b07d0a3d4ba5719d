/** Validates the answers of the service that chooses a model. Unknown fields are dropped. */
import { isJsonObject, isTextList, isTextOrNull } from "../lib/json.js";
import {
  byoProviderOf,
  type GrantedRoute,
  type RouteCandidate,
  type RoutingDecision,
} from "./roadmapRouting.js";

/** A one-time permission to use one route. Its token must never appear on a screen or in a text. */
export interface RoutingAuthorization extends GrantedRoute {
  /**
   * `isGrantFor` compares the other four fields with the decision; the token plays no part in that
   * match.
   */
  token: string;
}

/**
 * Returns a decision only when each field checked here has the expected type. One bad field makes
 * the whole answer undefined, so callers never get a partly filled decision.
 */
export function parseRoutingDecision(value: unknown): RoutingDecision | undefined {
  if (!isJsonObject(value)) return undefined;
  const { requestId, mode, credentialMode, taskProfileHash, catalogHash, decidedAt } = value;
  const { requiresHuman, permitted, reasons } = value;
  // Null is a valid answer, meaning that no route was selected. A missing or malformed route gives
  // undefined instead, and that rejects the decision below.
  const selected = value.selected === null ? null : parseRouteCandidate(value.selected);
  const listed = Array.isArray(value.candidates)
    ? value.candidates.map(parseRouteCandidate)
    : undefined;
  // Filtering narrows the type, and the length comparison below then rejects the decision if
  // anything was dropped. With three candidates of which one is malformed, 2 differs from 3, so
  // the list is never silently shortened.
  const candidates = listed?.filter((candidate) => candidate !== undefined);
  if (
    (mode !== "observe" && mode !== "advisory" && mode !== "enforce") ||
    (credentialMode !== "platform" && credentialMode !== "byo") ||
    typeof requestId !== "string" ||
    typeof taskProfileHash !== "string" ||
    typeof catalogHash !== "string" ||
    typeof decidedAt !== "string" ||
    typeof requiresHuman !== "boolean" ||
    typeof permitted !== "boolean" ||
    !isTextList(reasons) ||
    selected === undefined ||
    candidates === undefined ||
    candidates.length !== listed?.length
  ) {
    return undefined;
  }
  return {
    requestId,
    mode,
    credentialMode,
    taskProfileHash,
    catalogHash,
    selected,
    candidates,
    requiresHuman,
    permitted,
    reasons,
    decidedAt,
  };
}

/**
 * A provider outside `BYO_PROVIDERS` makes the candidate undefined, and with it the decision that
 * contains it, whether it is the selected route or one of the list.
 */
function parseRouteCandidate(value: unknown): RouteCandidate | undefined {
  if (!isJsonObject(value)) return undefined;
  const provider = byoProviderOf(value.provider);
  const { model, catalogVersion, catalogHash, eligible, reasons, qualityValidated } = value;
  const { qualityBand, qualityEvidence, estimatedCostUsd, adapterVersion } = value;
  if (
    !provider ||
    typeof model !== "string" ||
    typeof catalogVersion !== "string" ||
    typeof catalogHash !== "string" ||
    typeof eligible !== "boolean" ||
    !isTextList(reasons) ||
    typeof qualityValidated !== "boolean" ||
    !isAmount(estimatedCostUsd) ||
    typeof adapterVersion !== "string"
  ) {
    return undefined;
  }
  // The two quality fields are optional: a value of the wrong type is left out here rather than
  // failing the candidate. Spreading `false` adds nothing.
  return {
    provider,
    model,
    catalogVersion,
    catalogHash,
    eligible,
    reasons,
    qualityValidated,
    ...(isTextOrNull(qualityBand) && { qualityBand }),
    ...(isTextOrNull(qualityEvidence) && { qualityEvidence }),
    estimatedCostUsd,
    adapterVersion,
  };
}

/**
 * Requires the id, cost limit and expiry to be present with the right types, though the result
 * leaves them out. A caller that needs one of them must extend both `RoutingAuthorization` and the
 * returned object.
 */
export function parseRouteAuthorization(value: unknown): RoutingAuthorization | undefined {
  if (!isJsonObject(value)) return undefined;
  const provider = byoProviderOf(value.provider);
  const { authorizationId, token, model, taskProfileHash, catalogHash, maxCostUsd, expiresAt } =
    value;
  if (
    !provider ||
    typeof authorizationId !== "string" ||
    typeof token !== "string" ||
    typeof model !== "string" ||
    typeof taskProfileHash !== "string" ||
    typeof catalogHash !== "string" ||
    typeof maxCostUsd !== "number" ||
    typeof expiresAt !== "string"
  ) {
    return undefined;
  }
  return { token, provider, model, taskProfileHash, catalogHash };
}

/** Whether the value is an amount of money, tokens or time. */
export function isAmount(value: unknown): value is number {
  // Zero is a valid amount. NaN and the infinities also have the type `number`, so the type check
  // alone would let them through.
  return typeof value === "number" && Number.isFinite(value) && value >= 0;
}
