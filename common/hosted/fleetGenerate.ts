/**
 * Turns the operator's idea into a roadmap. The service first decides on a route, the operator may
 * have to approve it, and then it runs once. Nothing is kept between requests, and no answer
 * contains a token, key or grant.
 */

import { BYO_PROVIDERS, type ProviderKeys } from "../account/account.js";
import { isJsonObject, type JsonObject, trimmedText } from "../lib/json.js";
import { withoutSecrets } from "../lib/redaction.js";
import { isSet } from "../product.js";
import { MODEL_TIMEOUT_MS, type SignInWords, validationFailure } from "./callHosted.js";
import { isServiceFailure, wasPerhapsCharged, withChargeNote } from "./charges.js";
import { type HostedFailure, NO_HOSTED_SERVICE_MESSAGE } from "./hosted.js";
import {
  buildTaskProfile,
  DATA_CLASSES,
  type GenerateAnswer,
  type GenerateRequest,
  isGrantFor,
  type RoutingDecision,
  type TaskProfile,
} from "./roadmapRouting.js";
import {
  backendFailure,
  mapHttpError,
  networkFailure,
  type RoutingDependencies,
  routingFetch,
} from "./routing.js";
import {
  parseRouteAuthorization,
  parseRoutingDecision,
  type RoutingAuthorization,
} from "./routingAnswers.js";

/** The input of both operations. */
export interface RoadmapTask {
  request: GenerateRequest;
  profile: TaskProfile;
  token: string;
  /**
   * Empty for a metered request. For `byo`, `openTask` lets a task through only with at least one
   * entry.
   */
  keys: ProviderKeys;
}

export interface PlanningDependencies extends RoutingDependencies {
  /** Null where the operator's own provider keys aren't available. */
  ownKeys: {
    /**
     * A rejection counts as having no keys, see `openTask`.
     */
    read(): Promise<ProviderKeys>;
    /**
     * Called only after `isGrantFor` has accepted the authorization. Its answer goes back to the
     * caller unchanged.
     */
    execute(task: RoadmapTask, authorization: RoutingAuthorization): Promise<GenerateAnswer>;
  } | null;
}

/** The texts that differ between the desktop and the web workspace. */
export interface PlanningWords extends SignInWords {
  noOwnKey: string;
  /** Replaces the exact reason why an approval is invalid. */
  invalidApproval?: string;
}

const DESKTOP_WORDS: PlanningWords = {
  signedOut: "Corvane cloud is not signed in. Open Settings to continue.",
  expired: "Corvane cloud sign-in was rejected. Open Settings and sign in again.",
  noOwnKey:
    "Add at least one provider API key in Settings, or switch Work mode to Metered. Corvane will not silently use platform credits.",
};

/**
 * A well-formed preflight answer leads to one of three ends. An authorization is executed at once,
 * a route that needs a person goes back as `approval_required` with its id and decision, and
 * anything else is refused with the service's reasons. After `approval_required` the caller has to
 * send the same input again, with the id and a reason, to `handleFleetGenerateApproval`.
 */
export async function handleFleetGenerate(
  input: unknown,
  dependencies: PlanningDependencies,
  words = DESKTOP_WORDS,
): Promise<GenerateAnswer> {
  const request = generateRequestOf(input);
  if (typeof request === "string") return validationFailure(request);
  const task = await openTask(request, dependencies, words);
  if ("error" in task) return task;
  const { profile, token, keys } = task;
  const secrets = secretsOf(task);
  try {
    const isByo = request.apiMode === "byo";
    // The preflight learns which providers have a key, but not the keys. With keys for two
    // providers the list holds those two names, and for a metered request it is empty.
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
    if (!answer.ok) return mapHttpError(answer, secrets, words.expired);
    const decision = parseRoutingDecision(answer.data?.decision);
    // The raw value is kept beside the parsed one to tell two cases apart. No authorization is a
    // valid answer and goes on to the approval check, while one that is present but can't be
    // parsed is reported as malformed.
    const grant = answer.data?.authorization ?? null;
    const authorization = parseRouteAuthorization(grant);
    const approvalRequestId = answer.data?.approvalRequestId ?? null;
    const isId = approvalRequestId === null || typeof approvalRequestId === "string";
    if (!decision || (grant && !authorization) || !isId) {
      return backendFailure("The routing preflight response was malformed. Nothing was executed.");
    }
    if (authorization) {
      // The `await` matters: without it, a rejection from `ownKeys.execute` would bypass the
      // `catch` below and reject the handler's promise instead of becoming an answer.
      return await executeApprovedRoute(task, decision, authorization, dependencies, words);
    }
    // Both conditions are needed. An id without `requiresHuman`, or `requiresHuman` without an id,
    // ends in the refusal below.
    if (approvalRequestId && decision.requiresHuman) {
      const message = approvalQuestion(decision);
      return { ok: false, error: "approval_required", message, approvalRequestId, decision };
    }
    const reasons = decision.reasons.join(", ") || "no reason returned";
    return backendFailure(`Ombrin did not authorize a route: ${reasons}.`);
  } catch (error) {
    return networkFailure("Network error calling routing preflight", error);
  }
}

/**
 * Continues after `approval_required`. The task is built anew from the repeated request, so the
 * token and keys are read again and may differ from those of the preflight.
 */
export async function handleFleetGenerateApproval(
  input: unknown,
  dependencies: PlanningDependencies,
  words = DESKTOP_WORDS,
): Promise<GenerateAnswer> {
  const request = generateRequestOf(input);
  if (typeof request === "string") return validationFailure(request);
  const { approvalRequestId, reason } = isJsonObject(input) ? input : {};
  const approved = trimmedText(approvalRequestId);
  const why = trimmedText(reason) ?? "";
  // A missing reason counts as an empty one. Seven characters are refused and eight are enough.
  // The check comes before `openTask`, so an invalid approval doesn't even read the token.
  if (!approved || why.length < 8) {
    // If both are wrong, the message is about the id.
    const problem = approved
      ? "reason must contain at least 8 characters"
      : "approvalRequestId must be a non-empty string";
    return validationFailure(words.invalidApproval ?? problem);
  }
  const task = await openTask(request, dependencies, words);
  if ("error" in task) return task;
  const secrets = secretsOf(task);
  try {
    const answer = await routingFetch(dependencies, {
      path: "/approve",
      body: { approvalRequestId: approved, reason: withoutSecrets(why) },
      token: task.token,
      secrets,
    });
    if (!answer.ok) return mapHttpError(answer, secrets, words.expired);
    // Without data all of these are undefined, so `isSigned` is false and nothing is executed.
    const { approvalId, approvedByUserId, approvedAt, ...route } = answer.data ?? {};
    const decision = parseRoutingDecision(route.decision);
    const authorization = parseRouteAuthorization(route.authorization);
    // These three show that the approval was recorded. They are only checked here and go into
    // neither the execution nor the answer.
    const isSigned = [approvalId, approvedByUserId, approvedAt].every(
      (value) => typeof value === "string",
    );
    if (!decision || !authorization || !isSigned) {
      return backendFailure("The approval response was malformed. Nothing was executed.");
    }
    return await executeApprovedRoute(task, decision, authorization, dependencies, words);
  } catch (error) {
    return networkFailure("Network error approving governed route", error);
  }
}

/** The validated fields of the request, or a sentence about the first invalid one. */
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
  // Both a list without blanks and an absent list give -1 and pass. For `["a", ""]` the index is
  // 1, and the message names `agents[1]`.
  const wrongAgent = agents?.findIndex((agent) => !trimmedText(agent)) ?? -1;
  if (wrongAgent >= 0) return `agents[${wrongAgent}] must be a non-empty string`;
  if (dataClasses !== undefined && !(Array.isArray(dataClasses) && dataClasses.length > 0)) {
    return "dataClasses must be a non-empty array if present";
  }
  // Looking each value up in `DATA_CLASSES` also gives it the narrow type. An unknown value
  // becomes undefined and is filtered out, so a shorter list reveals it: three values with one
  // unknown leave two, and 2 differs from 3. If the field is absent, both lengths are undefined
  // and therefore equal.
  const classes = dataClasses?.map((value) => DATA_CLASSES.find((known) => known === value));
  const known = classes?.filter((value) => value !== undefined);
  if (known?.length !== classes?.length) {
    return `dataClasses must contain only: ${DATA_CLASSES.join(", ")}`;
  }
  if (apiMode !== undefined && apiMode !== "metered" && apiMode !== "byo") {
    return "apiMode must be 'metered' or 'byo' if present";
  }
  // `idea` is returned untrimmed, and `buildTaskProfile` sees it that way. `executeOnPlatform`
  // trims it for sending.
  return { idea, context, workflow, agents: agents?.map(String), dataClasses: known, apiMode };
}

/**
 * Everything that must be settled before the first request. The callers recognize a failure by its
 * `error` key, so `RoadmapTask` must never get a field of that name.
 */
async function openTask(
  request: GenerateRequest,
  { apiBase, getToken, ownKeys }: PlanningDependencies,
  words: PlanningWords,
): Promise<RoadmapTask | HostedFailure<"byo_no_key">> {
  if (!isSet(apiBase)) {
    return { ok: false, error: "not_configured", message: NO_HOSTED_SERVICE_MESSAGE };
  }
  const isByo = request.apiMode === "byo";
  // Checked before the token, so where own keys aren't available, a `byo` request gets this answer
  // even if nobody is signed in.
  if (isByo && !ownKeys) return noOwnKey(words);
  // The handlers call this outside their `try`, so a rejected lookup is turned into a missing
  // token here, and below into missing keys.
  const token = await getToken().catch(() => null);
  if (!token) return { ok: false, error: "auth_missing", message: words.signedOut };
  // Stored keys aren't read for a metered request.
  const keys = isByo && ownKeys ? await ownKeys.read().catch(() => ({})) : {};
  if (isByo && Object.keys(keys).length === 0) return noOwnKey(words);
  return { request, profile: buildTaskProfile(request), token, keys };
}

function noOwnKey({ noOwnKey: message }: PlanningWords): HostedFailure<"byo_no_key"> {
  return { ok: false, error: "byo_no_key", message };
}

/**
 * Includes the provider keys although neither routing request carries them.
 */
function secretsOf({ token, keys }: RoadmapTask): string[] {
  return [token, ...Object.values(keys)];
}

/**
 * The service can ask for a person without having selected a model.
 */
function approvalQuestion({ selected }: RoutingDecision): string {
  return selected
    ? `Ombrin recommends ${selected.provider}/${selected.model}. Review the route and record why you approve it.`
    : "Ombrin requires operator review, but no eligible model was selected.";
}

/** The service's decision says whose key pays, whatever the request asked for. */
async function executeApprovedRoute(
  task: RoadmapTask,
  decision: RoutingDecision,
  authorization: RoutingAuthorization,
  dependencies: PlanningDependencies,
  words: PlanningWords,
): Promise<GenerateAnswer> {
  // Both handlers pass through this check, and it comes before either way of executing, so a grant
  // for another route runs nothing.
  if (!isGrantFor(decision, authorization)) {
    return backendFailure(
      "The governed route and one-time authorization did not match. Nothing was executed.",
    );
  }
  if (decision.credentialMode === "platform") {
    return await executeOnPlatform(task, authorization, dependencies, words);
  }
  // Checked again because a metered request passes `openTask` without `ownKeys`, while the
  // decision may still be for the operator's keys.
  return dependencies.ownKeys
    ? await dependencies.ownKeys.execute(task, authorization)
    : noOwnKey(words);
}

async function executeOnPlatform(
  { request, profile, token }: RoadmapTask,
  authorization: RoutingAuthorization,
  dependencies: PlanningDependencies,
  words: PlanningWords,
): Promise<GenerateAnswer> {
  // Differs from `secretsOf`: the provider keys play no part here, but the one-time token does.
  const secrets = [token, authorization.token];
  const { idea, context, workflow, agents } = request;
  // Only the free text goes through `withoutSecrets`. The authorization token stays outside it
  // because it has to arrive unaltered.
  const body: JsonObject = {
    ...withoutSecrets({ idea: idea.trim(), context }),
    workflow,
    agents: agents && [...agents],
    taskProfile: { ...profile },
    routingAuthorizationToken: authorization.token,
  };
  try {
    // This request waits for the model, so it sets the long timeout, which the preflight and the
    // approval don't.
    const call = { path: "", body, token, secrets, timeoutMs: MODEL_TIMEOUT_MS };
    const answer = await routingFetch(dependencies, call);
    if (!answer.ok) {
      const refusal = mapHttpError(answer, secrets, words.expired);
      // A 403 is a refusal and is returned as it is. After a 503 the work may have been done, so
      // the charge note is added.
      if (!isServiceFailure(answer.status)) return refusal;
      return { ...refusal, message: withChargeNote(refusal.message, dependencies.mayRepeat) };
    }
    if (answer.data) return { ok: true, response: answer.data };
    // The service reported success, so the work may be booked even though there is no roadmap to
    // show.
    const unreadable = "The generation response was unreadable. Completion was not confirmed.";
    return backendFailure(withChargeNote(unreadable, dependencies.mayRepeat));
  } catch (error) {
    const failure = networkFailure("Network error calling governed generate", error);
    // If the error doesn't say that the request was sent, the message stays without a charge note.
    if (!wasPerhapsCharged(error)) return failure;
    return { ...failure, message: withChargeNote(failure.message, dependencies.mayRepeat) };
  }
}
