/**
 * Turns the operator's idea into a roadmap: a decision on the route, perhaps his approval, then one
 * execution. Token, keys and the one-time grant stay in this process, and nothing is kept between
 * two requests.
 */

import { BYO_PROVIDERS } from "../../../common/account.js";
import { type HostedFailure, NO_HOSTED_SERVICE_MESSAGE } from "../../../common/hosted.js";
import { filledText, isJsonObject, type JsonObject } from "../../../common/json.js";
import { isSet } from "../../../common/product.js";
import {
  buildTaskProfile,
  DATA_CLASSES,
  type GenerateAnswer,
  type GenerateRequest,
  isGrantFor,
  type RoutingDecision,
} from "../../../common/roadmapRouting.js";
import {
  parseRouteAuthorization,
  parseRoutingDecision,
  type RoutingAuthorization,
} from "../../../common/routingAnswers.js";
import { MODEL_TIMEOUT_MS, validationFailure } from "../callHosted.js";
import { executeByoRoute } from "./byoExecution.js";
import {
  backendFailure,
  type GenerateDependencies,
  mapHttpError,
  networkFailure,
  type RoadmapTask,
  routingFetch,
} from "./routing.js";

/**
 * Asks the service for a route and, if a grant comes with the answer, executes it in the same
 * call. There are three other endings: a malformed answer, a request for approval, and a refusal
 * with the decision's reasons. After approval_required the caller goes on with
 * handleFleetGenerateApproval and has to send the whole request again, together with the
 * approvalRequestId returned here.
 */
export async function handleFleetGenerate(
  input: unknown,
  dependencies: GenerateDependencies,
): Promise<GenerateAnswer> {
  const request = generateRequestOf(input);
  if (typeof request === "string") return validationFailure(request);
  const task = await openTask(request, dependencies);
  // Of openTask's two results just the failure has an `error` field, so this test tells them apart
  // and also narrows the type.
  if ("error" in task) return task;
  const { profile, token, keys } = task;
  const secrets = secretsOf(task);
  try {
    const isByo = request.apiMode === "byo";
    // The body names the providers that have a key, while the keys themselves stay out of it. In
    // metered mode `keys` is {}, so the list of providers is empty.
    const answer = await routingFetch(dependencies, {
      path: "/preflight",
      body: {
        taskProfile: { ...profile },
        credentialMode: isByo ? "byo" : "platform",
        availableProviders: BYO_PROVIDERS.filter((provider) => keys[provider]),
      },
      token,
      secrets,
    });
    if (!answer.ok) return mapHttpError(answer, secrets);
    const decision = parseRoutingDecision(answer.data?.decision);
    const grant = answer.data?.authorization ?? null;
    const authorization = parseRouteAuthorization(grant);
    const approvalRequestId = answer.data?.approvalRequestId ?? null;
    const isId = approvalRequestId === null || typeof approvalRequestId === "string";
    // No grant and no approval id are normal here, since the service may want a human or may
    // refuse. A grant that is present but can't be parsed is an error, and must not be taken for
    // "no grant", which would lead to the wrong message below.
    if (!decision || (grant && !authorization) || !isId) {
      return backendFailure("The routing preflight response was malformed. Nothing was executed.");
    }
    if (authorization) {
      // The `await` keeps a rejection inside this try. With a plain `return` of the promise, it
      // would pass the catch by and reach the caller unredacted.
      return await executeApprovedRoute(task, decision, authorization, dependencies);
    }
    // Both conditions are needed: a decision that requires a human but comes without an id can't
    // be approved later, so it falls through to the refusal below.
    if (approvalRequestId && decision.requiresHuman) {
      const message = approvalQuestion(decision);
      return { ok: false, error: "approval_required", message, approvalRequestId, decision };
    }
    const reasons = decision.reasons.join(", ") || "no reason returned";
    return backendFailure(`Ombrin did not authorize a route: ${reasons}.`);
  } catch (error) {
    return networkFailure("Network error calling routing preflight", error, secrets);
  }
}

/**
 * Second half of a route that needs a human. It validates the request again from the beginning,
 * opens a new task with a newly read token and keys, trades the approval id and the reason for a
 * grant, and executes at once. The answer never goes back to the caller as a bare grant.
 */
export async function handleFleetGenerateApproval(
  input: unknown,
  dependencies: GenerateDependencies,
): Promise<GenerateAnswer> {
  const request = generateRequestOf(input);
  if (typeof request === "string") return validationFailure(request);
  // generateRequestOf has already refused everything that isn't an object, so the {} branch is
  // there for the type checker.
  const { approvalRequestId, reason } = isJsonObject(input) ? input : {};
  const approved = filledText(approvalRequestId);
  const why = filledText(reason) ?? "";
  if (!approved) return validationFailure("approvalRequestId must be a non-empty string");
  // A missing reason has become "" above, so its length of 0 fails here too and needs no check of
  // its own.
  if (why.length < 8) return validationFailure("reason must contain at least 8 characters");
  const task = await openTask(request, dependencies);
  if ("error" in task) return task;
  const secrets = secretsOf(task);
  try {
    const answer = await routingFetch(dependencies, {
      path: "/approve",
      body: { approvalRequestId: approved, reason: why },
      token: task.token,
      secrets,
    });
    if (!answer.ok) return mapHttpError(answer, secrets);
    const { approvalId, approvedByUserId, approvedAt, ...route } = answer.data ?? {};
    const decision = parseRoutingDecision(route.decision);
    const authorization = parseRouteAuthorization(route.authorization);
    // The three fields aren't used any further. They are checked because an approval that doesn't
    // say who gave it, and when, counts as malformed. Unlike in the preflight, a missing grant is
    // an error as well.
    const isSigned = [approvalId, approvedByUserId, approvedAt].every(
      (value) => typeof value === "string",
    );
    if (!decision || !authorization || !isSigned) {
      return backendFailure("The approval response was malformed. Nothing was executed.");
    }
    return await executeApprovedRoute(task, decision, authorization, dependencies);
  } catch (error) {
    return networkFailure("Network error approving governed route", error, secrets);
  }
}

/** The request's own fields, or the first thing that is wrong with them. */
function generateRequestOf(input: unknown): GenerateRequest | string {
  if (!isJsonObject(input)) return "input must be an object";
  const { idea, context, workflow, agents, dataClasses, apiMode } = input;
  if (typeof idea !== "string" || !idea.trim()) return "idea must be a non-empty string";
  if (context !== undefined && typeof context !== "string") {
    return "context must be a string if present";
  }
  if (workflow !== undefined && typeof workflow !== "string") {
    return "workflow must be a string if present";
  }
  if (agents !== undefined && !Array.isArray(agents)) return "agents must be an array if present";
  // The index is -1 both when `agents` is absent and when every entry passes. If the second of
  // three entries is the first bad one, the result is 1 and the message names agents[1].
  const wrongAgent = agents?.findIndex((agent) => !filledText(agent)) ?? -1;
  if (wrongAgent >= 0) return `agents[${wrongAgent}] must be a non-empty string`;
  // Leaving the field out is allowed, but an empty array isn't: whoever sends the field has to
  // name at least one class.
  if (dataClasses !== undefined && !(Array.isArray(dataClasses) && dataClasses.length > 0)) {
    return "dataClasses must be a non-empty array if present";
  }
  // Each value is replaced by the equal member of DATA_CLASSES, or by undefined, which gives the
  // narrow type without a cast. Three values with one unknown leave two after the filter, and 2
  // !== 3 refuses the request. If the field is absent, both lengths are undefined and the
  // comparison lets it pass. Duplicates are kept.
  const classes = dataClasses?.map((value) => DATA_CLASSES.find((known) => known === value));
  const known = classes?.filter((value) => value !== undefined);
  if (known?.length !== classes?.length) {
    return `dataClasses must contain only: ${DATA_CLASSES.join(", ")}`;
  }
  if (apiMode !== undefined && apiMode !== "metered" && apiMode !== "byo") {
    return "apiMode must be 'metered' or 'byo' if present";
  }
  // `idea` is passed on as typed, with its outer spaces. executeOnPlatform trims it when it builds
  // the body.
  return { idea, context, workflow, agents: agents?.map(String), dataClasses: known, apiMode };
}

/**
 * Collects what both operations need before their first routing request. The order decides which
 * message the operator sees: service not configured, then not signed in, then no provider key. A
 * getToken that throws is treated like a missing token.
 */
async function openTask(
  request: GenerateRequest,
  { apiBase, getToken, getProviderKeys }: GenerateDependencies,
): Promise<RoadmapTask | HostedFailure<"byo_no_key">> {
  if (!isSet(apiBase)) {
    return { ok: false, error: "not_configured", message: NO_HOSTED_SERVICE_MESSAGE };
  }
  const token = await getToken().catch(() => null);
  if (!token) {
    const message = "Corvane cloud is not signed in. Open Settings to continue.";
    return { ok: false, error: "auth_missing", message };
  }
  const isByo = request.apiMode === "byo";
  // Provider keys aren't read at all for a metered request. When reading them fails in byo mode,
  // the {} leads to byo_no_key just below, so the run ends there and doesn't move to platform
  // credits.
  const keys = isByo ? await getProviderKeys().catch(() => ({})) : {};
  if (isByo && Object.keys(keys).length === 0) {
    const message =
      "Add at least one provider API key in Settings, or switch Work mode to Metered. Corvane will not silently use platform credits.";
    return { ok: false, error: "byo_no_key", message };
  }
  return { request, profile: buildTaskProfile(request), token, keys };
}

/**
 * Everything in this list is blanked out of failure texts. The grant's token isn't known yet at
 * this point, so executeOnPlatform makes a longer list of its own.
 */
function secretsOf({ token, keys }: RoadmapTask): string[] {
  return [token, ...Object.values(keys)];
}

function approvalQuestion({ selected }: RoutingDecision): string {
  return selected
    ? `Ombrin recommends ${selected.provider}/${selected.model}. Review the route and record why you approve it.`
    : "Ombrin requires operator review, but no eligible model was selected.";
}

/** The decision says whose key pays, whatever was asked for. */
async function executeApprovedRoute(
  task: RoadmapTask,
  decision: RoutingDecision,
  authorization: RoutingAuthorization,
  dependencies: GenerateDependencies,
): Promise<GenerateAnswer> {
  // Both operations pass through here, so no grant is used on either route before it has been
  // compared with its decision.
  if (!isGrantFor(decision, authorization)) {
    return backendFailure(
      "The governed route and one-time authorization did not match. Nothing was executed.",
    );
  }
  return decision.credentialMode === "byo"
    ? await executeByoRoute(task, authorization, dependencies)
    : await executeOnPlatform(task, authorization, dependencies);
}

/**
 * Spends the grant on a run paid by the platform: the generate path itself, without a suffix, gets
 * the idea, the profile and the grant's token. It catches its own errors, so that a failed run
 * isn't reported by the caller's catch as a failed preflight or approval.
 */
async function executeOnPlatform(
  { request, profile, token }: RoadmapTask,
  authorization: RoutingAuthorization,
  dependencies: GenerateDependencies,
): Promise<GenerateAnswer> {
  const secrets = [token, authorization.token];
  const { idea, context, workflow, agents } = request;
  const body: JsonObject = {
    idea: idea.trim(),
    context,
    workflow,
    agents: agents && [...agents],
    taskProfile: { ...profile },
    routingAuthorizationToken: authorization.token,
  };
  try {
    // MODEL_TIMEOUT_MS takes the place of the 60 seconds that routingFetch allows by default for
    // routing calls.
    const call = { path: "", body, token, secrets, timeoutMs: MODEL_TIMEOUT_MS };
    const answer = await routingFetch(dependencies, call);
    if (!answer.ok) return mapHttpError(answer, secrets);
    // The service has reported success by now, so the run may have happened although its body is
    // missing. That is why this message, unlike the others, doesn't claim that nothing was
    // executed.
    return answer.data
      ? { ok: true, response: answer.data }
      : backendFailure("The generation response was unreadable. Completion was not confirmed.");
  } catch (error) {
    return networkFailure("Network error calling governed generate", error, secrets);
  }
}
