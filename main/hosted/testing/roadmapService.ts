/*
 * Adds roadmap generation to the played hosted service, and a model provider to the played outside
 * services. A run begins with a preflight, which gives a grant or asks for an approval that gives
 * one. The grant is spent either on the hosted generation or on a claim for the caller's own key,
 * and the claim's token is spent on one outcome report. Both handlers wrap those already installed
 * and pass other paths on, so the hosted player must come first. The returned state is live, and
 * changing it steers later answers.
 */
import { randomUUID } from "node:crypto";
import { isJsonObject, type JsonObject } from "../../../common/lib/json.js";
import type { ServiceAnswer } from "../../account/testing/accountService.js";
import type { HostedService } from "./hostedService.js";

/** A roadmap as a model writes it, with some words of its own. */
const MODEL_ROADMAP: JsonObject = {
  id: "own",
  ideaSummary: "A shop",
  workflow: "build",
  product: { goal: "Sell", successCriteria: "One sale" },
  risks: '[{"id":"r","title":"t","mitigation":"m","severity":"High"}]',
  milestones: [{ id: "m", title: "t", detail: "d", owner: "Human", state: "In-Progress" }],
  mvp: { scope: "s", firstSlice: { title: "t", tasks: ["one"], owner: "gemini" } },
  suggestedAgents: ["Claude", "gemini", "claude"],
  nextAction: "Begin",
  generatedAt: "now",
};

/** The same as the hosted service returns it, after correcting the model's words. */
const SERVICE_ROADMAP: JsonObject = {
  ...MODEL_ROADMAP,
  product: { goal: "Sell", successCriteria: "One sale", assumptions: [], constraints: [] },
  clarifyingQuestions: [],
  risks: [{ id: "r", title: "Nobody buys", mitigation: "Ask first", severity: "P1" }],
  milestones: [{ id: "m", title: "Open", detail: "One shelf", owner: "codex", state: "active" }],
  mvp: { scope: "s", firstSlice: { title: "A shelf", tasks: ["Build it"], owner: "codex" } },
};

/**
 * Decisions, grants and claims all take their provider and model from here, so they agree with
 * each other.
 */
const ROUTE = { provider: "anthropic", model: "model-1", catalogHash: "c", taskProfileHash: "p" };
/**
 * Given out by "/byo/spec" and expected back by "/byo/claim", which refuses any other hash.
 */
const SPEC_HASH = "5".repeat(64);

/**
 * What a test may change between requests, and what it can read afterwards. The handlers look at
 * it anew for each request.
 */
interface RoadmapService {
  /**
   * When true, the preflight returns no grant, and the caller has to get one through "/approve".
   */
  needsApproval: boolean;
  /** The usage that the provider reports. */
  outputTokens: number;
  /**
   * The tool input in the provider's answer. It starts as the uncorrected roadmap, so the receiver
   * has to cope with the model's own words.
   */
  payload: JsonObject;
  /**
   * Accepted reports in order of arrival. A report whose token is already spent isn't added.
   */
  outcomes: JsonObject[];
}

/**
 * The service that chooses a route, and the chosen provider. Grants, claims and approvals can be
 * used only once.
 */
export function playRoadmaps({ account: service, paid }: HostedService): RoadmapService {
  // Tokens are spent with `Set.delete`, which also tells whether the token was there. Checking and
  // spending are thus one step, and a missing token fails like a used one.
  const grants = new Set<unknown>();
  const claims = new Set<unknown>();
  const state: RoadmapService = {
    needsApproval: false,
    outputTokens: 10,
    payload: MODEL_ROADMAP,
    outcomes: [],
  };
  // Kept from the latest preflight, so the decision that comes with an approval shows the same
  // mode.
  let credentialMode: JsonObject[string] = "platform";

  // A function and not a constant, because the mode and the need for approval change between
  // requests.
  const decision = () => ({
    requestId: "r",
    mode: "enforce",
    credentialMode,
    taskProfileHash: ROUTE.taskProfileHash,
    catalogHash: ROUTE.catalogHash,
    selected: {
      ...ROUTE,
      catalogVersion: "1",
      eligible: true,
      reasons: [],
      qualityValidated: true,
      qualityBand: 7,
      estimatedCostUsd: 0.1,
      adapterVersion: "1",
    },
    candidates: [],
    requiresHuman: state.needsApproval,
    permitted: true,
    reasons: [],
    decidedAt: "",
    internal: "not for the page",
  });
  const grant = () => {
    const token = `grant-${randomUUID()}`;
    grants.add(token);
    return { ...ROUTE, authorizationId: "a", token, maxCostUsd: 1, expiresAt: "" };
  };

  // Keyed by what follows "/v1/tavrin/generate" in the path; the empty key is that path itself.
  // Undefined means refused.
  const answers: Record<string, (body: JsonObject) => JsonObject | undefined> = {
    "/preflight"(body) {
      credentialMode = body.credentialMode;
      return state.needsApproval
        ? { decision: decision(), approvalRequestId: "ask-1" }
        : { decision: decision(), authorization: grant() };
    },
    "/approve": ({ approvalRequestId }) =>
      approvalRequestId === "ask-1"
        ? {
            approvalId: "1",
            decision: decision(),
            authorization: grant(),
            approvedByUserId: "u",
            approvedAt: "",
          }
        : undefined,
    ""({ routingAuthorizationToken: token }) {
      if (!grants.delete(token)) return undefined;
      paid.push("platform");
      return SERVICE_ROADMAP;
    },
    "/byo/spec": () => ({
      promptTemplateVersion: "generate-prompt-v1",
      systemPrompt: "Plan.",
      roadmapJsonSchema: { type: "object" },
      specHash: SPEC_HASH,
    }),
    "/byo/claim"({ routingAuthorizationToken: token, specHash }) {
      // The grant is deleted before the hash is compared, so a claim with a wrong hash uses it up
      // too.
      if (!grants.delete(token) || specHash !== SPEC_HASH) return undefined;
      const outcomeToken = `outcome-${randomUUID()}`;
      claims.add(outcomeToken);
      const { provider, model } = ROUTE;
      const prices = { inputPerMtokUsd: 1, outputPerMtokUsd: 10 };
      const limits = { maxOutputTokens: 3000, maxCostUsd: 1 };
      return { executionId: "e", outcomeToken, provider, model, ...limits, ...prices };
    },
    "/byo/outcome"(body) {
      if (!claims.delete(body.outcomeToken)) return undefined;
      state.outcomes.push(body);
      return { recordedStatus: body.status, receipt: { id: "receipt" } };
    },
  };

  // Taken before the handler is replaced. Read later, it would be the new handler, which would
  // then call itself for other paths.
  const others = service.hosted;
  service.hosted = (request): ServiceAnswer | undefined => {
    const [, step] = /^\/v1\/tavrin\/generate(.*)$/.exec(request.path) ?? [];
    // Compared with undefined because the bare path gives an empty step, which is valid.
    // "/v1/tavrin/generate/byo/claim" gives "/byo/claim".
    if (step === undefined) return others(request);
    const answer = answers[step]?.(request.body);
    return answer ? { status: 200, body: answer } : { status: 409, body: { detail: "Spent." } };
  };
  const vendors = service.outside;
  service.outside = (request) => {
    const { path, headers, body } = request;
    if (path !== "/anthropic/v1/messages" || !headers["x-api-key"]) return vendors(request);
    // Noted before the request is checked, so a call that is answered with 400 counts as well.
    paid.push("provider");
    // 3000 is the `maxOutputTokens` handed out by "/byo/claim", so a caller that ignores its
    // claimed limit gets a 400. The two numbers must change together.
    const isAsked = isJsonObject(body.tool_choice) && body.max_tokens === 3000;
    return {
      status: isAsked ? 200 : 400,
      body: {
        model: body.model,
        content: [{ type: "tool_use", name: "emit_roadmap", input: state.payload }],
        usage: { input_tokens: 100, output_tokens: state.outputTokens },
      },
    };
  };
  return state;
}
