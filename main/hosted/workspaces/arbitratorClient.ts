/*
 * Turns an untyped request about nominations, artifacts, reviews and crowns into one call to the
 * workspace service. The action selects a builder from a table, which returns either a route or a
 * sentence that says what is wrong, so a string on the way means a refusal. Most bodies are built
 * from one table of fields that holds the name sent, the label and the limit. Nothing goes out
 * until the route and the account session are both accepted.
 */
import { ARBITRATOR_FLOWS_ENABLED } from "../../../common/featureSwitches.js";
import {
  ARBITRATOR_ACTIONS,
  type ArbitratorAction,
  nominationStatuses,
  type WorkspaceCallResult,
} from "../../../common/hosted/workspaces.js";
import { isJsonObject, isNonBlankText, type JsonObject } from "../../../common/lib/json.js";
import type { Account } from "../../account/accountState.js";
import {
  callWorkspaceService,
  isHash,
  isUuid,
  isWholeNumber,
  isWorkspacePathId,
  type RequestRoute,
  refusal,
  sessionGenerationOf,
  tenantHeader,
} from "./workspaceCall.js";

/** Sends one request about reviewed work in a shared workspace. */
export async function requestArbitrator(
  account: Account,
  request: unknown,
  isEnabled = ARBITRATOR_FLOWS_ENABLED,
): Promise<WorkspaceCallResult> {
  // Tested first, so a build without the feature doesn't look at the request at all.
  if (!isEnabled) return refusal(503, "Review and crowning are not enabled in this build.");
  const route = arbitratorRequestRoute(request);
  // Status 0 is used where the request itself was refused before sending, so there is no server
  // status to report.
  if (typeof route === "string") return refusal(0, route);
  // A route exists only for a JSON object, so the object test is there for the type checker. The
  // null that matters comes from `sessionGenerationOf`.
  const generation = isJsonObject(request) ? sessionGenerationOf(request) : null;
  if (generation === null) return refusal(0, "Invalid account session.");
  return callWorkspaceService(account, route, generation, {
    signedOut: "Sign in again. The account session is unavailable or changed.",
    unconfirmed:
      "The request could not be confirmed. Check the connection and refresh before retrying.",
    refused: (status) =>
      REFUSED[status] ??
      "The request was not completed. Refresh to check its state before retrying.",
  });
}

/**
 * For statuses that the server returned. One without an entry, such as 500, gets the general
 * sentence of the call above.
 */
const REFUSED: Readonly<Record<number, string>> = {
  503: "Review and crowning are not enabled on this server yet.",
  403: "Your role in this workspace does not allow that. Reviewers cannot review or crown their own work.",
  409: "That already exists or changed. Refresh the review queue before trying again.",
  404: "That item was not found in this workspace.",
  400: "The request was refused as invalid.",
};

/**
 * Builds the route without sending it. The workspace id is checked before it becomes part of
 * `base`, so the builders can append to that path as it is.
 */
export function arbitratorRequestRoute(request: unknown): RequestRoute | string {
  if (!isJsonObject(request)) return "Invalid arbitrator request.";
  // Yields the listed constant and not the caller's value, so the lookup in `ROUTES` can't meet a
  // key such as "constructor".
  const action = ARBITRATOR_ACTIONS.find((known) => known === request.action);
  if (!action) return "Unknown arbitrator action.";
  const { workspaceId, workspaceTenant } = request;
  if (!isWorkspacePathId(workspaceId)) return "Choose a workspace.";
  // The tenant is optional, but one that is present must be a UUID, since it goes into the
  // headers.
  if (workspaceTenant !== undefined && !isUuid(workspaceTenant)) return "Choose a workspace.";
  const route = ROUTES[action](request, `/v1/arbitrator/workspaces/${workspaceId}`);
  const headers = tenantHeader(workspaceTenant);
  return typeof route === "string" || !headers ? route : { ...route, headers };
}

/** `base` is the path of the workspace. */
const ROUTES: Record<
  ArbitratorAction,
  (request: JsonObject, base: string) => RequestRoute | string
> = {
  // The offset falls back to 0 only when it is undefined. The status is compared with a fixed list
  // before it enters the query.
  nominations({ offset = 0, status }, base) {
    if (!isWholeNumber(offset, 0)) return "Invalid page.";
    if (status === undefined) return read(`${base}/nominations?offset=${offset}`);
    return nominationStatuses.some((known) => known === status)
      ? read(`${base}/nominations?offset=${offset}&status=${status}`)
      : "Unknown nomination status.";
  },
  interaction: (request, base) =>
    post(`${base}/interactions`, request, ["taskId", "contractKey"], ["contextManifestHash"]),
  // Checked separately because the limit of 36 in `FIELDS` is just the length of a UUID and would
  // let other short text through.
  artifact: (request, base) =>
    isUuid(request.interactionRef)
      ? post(
          `${base}/artifacts`,
          request,
          ["artifactKey", "version", "contentCommitment", "interactionRef"],
          ["applicabilityHash", "sourceManifestHash"],
        )
      : "The interaction reference is invalid.",
  nominate: (request, base) => post(`${base}/nominations`, request, SLOT, ["idempotencyKey"]),
  review({ nominationId, decision, reason }, base) {
    if (!isUuid(nominationId)) return "Choose a nomination.";
    if (decision !== "accept" && decision !== "decline" && decision !== "revise") {
      return "Accept, decline or ask for a revision.";
    }
    // False for a missing reason too, so the next line refuses only one that is present and is no
    // text or has over 2000 characters. Blanks count towards that length.
    const isReason = typeof reason === "string" && reason.length <= 2000;
    if (reason !== undefined && !isReason) return "The reason is too long.";
    // A reason of nothing but blanks becomes undefined, the same as no reason.
    const body = { decision, reason: (isReason && reason.trim()) || undefined };
    return { method: "POST", path: `${base}/nominations/${nominationId}/review`, body };
  },
  crown(request, base) {
    // The fields are checked first, so a missing expiry is reported under its label. The date only
    // matters once they pass: "2030-01-01T00:00:00Z" is accepted, and "soon" parses to NaN and is
    // refused.
    const route = post(`${base}/crowns`, request, [...SLOT, "validUntil"], ["idempotencyKey"]);
    const isTime = !Number.isNaN(Date.parse(String(request.validUntil)));
    return typeof route === "string" || isTime ? route : "The expiry must be a date and time.";
  },
  proof: ({ crownId }, base) =>
    isUuid(crownId) ? read(`${base}/crowns/${crownId}/proof`) : "Choose a crown.",
};

/**
 * Nominations and crowns both require these four fields, and report a wrong one in this order.
 */
const SLOT = [
  "contractKey",
  "applicabilityHash",
  "candidateArtifactKey",
  "candidateVersion",
] as const;

const read = (path: string): RequestRoute => ({ method: "GET", path });

/** The fields of request bodies. A field without a limit is a hash. */
const FIELDS = {
  taskId: { key: "task_id", label: "The task id", limit: 255 },
  contractKey: { key: "contract_key", label: "The contract key", limit: 255 },
  contextManifestHash: { key: "context_manifest_hash", label: "The context manifest hash" },
  artifactKey: { key: "artifact_key", label: "The artifact key", limit: 255 },
  version: { key: "version", label: "The version", limit: 64 },
  contentCommitment: { key: "content_commitment", label: "The content commitment" },
  interactionRef: { key: "interaction_ref", label: "The interaction reference", limit: 36 },
  applicabilityHash: { key: "applicability_hash", label: "The applicability hash" },
  sourceManifestHash: { key: "source_manifest_hash", label: "The source manifest hash" },
  candidateArtifactKey: {
    key: "candidate_artifact_key",
    label: "The candidate artifact key",
    limit: 255,
  },
  candidateVersion: { key: "candidate_version", label: "The candidate version", limit: 64 },
  validUntil: { key: "valid_until", label: "The expiry", limit: 40 },
  idempotencyKey: { key: "idempotency_key", label: "The retry key", limit: 255 },
} satisfies Record<string, { key: string; label: string; limit?: number }>;

/**
 * Comes from the table's keys, so a builder that names a field without an entry doesn't compile.
 */
type Field = keyof typeof FIELDS;

/**
 * A POST with these fields. They are validated in this order, and the first invalid one is
 * reported.
 */
function post(
  path: string,
  request: JsonObject,
  required: readonly Field[],
  optional: readonly Field[] = [],
): RequestRoute | string {
  // Filled only from the listed fields, so anything else in the request is left out instead of
  // being passed on.
  const body: JsonObject = {};
  for (const field of [...required, ...optional]) {
    const value = request[field];
    // Only undefined counts as absent. An optional field that is present is checked as strictly as
    // a required one.
    if (value === undefined && optional.includes(field)) continue;
    // The wider type is needed because entries for hashes have no `limit` to read.
    const { key, label, limit }: { key: string; label: string; limit?: number } = FIELDS[field];
    // Hashes get their own sentence here. Other fields go on to the length check, where a contract
    // key of 300 characters gives "The contract key is missing or too long."
    if (limit === undefined && !isHash(value)) return `${label} must be a 64-character hash.`;
    if (!isNonBlankText(value) || value.length > (limit ?? 64)) {
      return `${label} is missing or too long.`;
    }
    body[key] = value;
  }
  return { method: "POST", path, body };
}
