/**
 * Runs one approved route with the operator's own API key. The hosted service never gets the
 * prompt, the key or the model's text. It gets only salted hashes, the length of the prompt and the
 * result.
 */

import { randomBytes, randomUUID } from "node:crypto";
import { validationFailure } from "../../../common/hosted/callHosted.js";
import type { RoadmapTask } from "../../../common/hosted/fleetGenerate.js";
import type { GenerateAnswer } from "../../../common/hosted/roadmapRouting.js";
import {
  backendFailure,
  mapHttpError,
  networkFailure,
  routingFetch,
} from "../../../common/hosted/routing.js";
import type { RoutingAuthorization } from "../../../common/hosted/routingAnswers.js";
import type { JsonObject } from "../../../common/lib/json.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";
import { sha256 } from "../../platform/sha256.js";
import type { ByoDependencies } from "./byoAccounts.js";
import {
  type ByoClaim,
  type ByoExecutionSpec,
  type ByoOutcomeReport,
  parseByoClaim,
  parseByoSpec,
  reportByoOutcome,
} from "./byoAccounts.js";
import {
  CONTENT_SCANNER,
  CONTENT_SCANNER_VERSION,
  type OutboundScanResult,
  scanOutboundContent,
} from "./byoContentScan.js";
import { callStructuredRoadmap, ProviderAdapterError } from "./byoProviderAdapters.js";
import {
  buildGeneratePrompt,
  containsServerEvidence,
  normalizePromptFields,
  normalizeRoadmapToolInput,
  PROMPT_TEMPLATE_VERSION,
  type PromptFields,
  roadmapCanonicalJson,
  validateRoadmapPayload,
} from "./byoRoadmapContract.js";

/** `route` is the grant, which was already checked against the decided route. */
export async function executeByoRoute(
  task: RoadmapTask,
  route: RoutingAuthorization,
  dependencies: ByoDependencies,
): Promise<GenerateAnswer> {
  const { request, profile, token, keys } = task;
  const apiKey = keys[route.provider];
  if (!apiKey) {
    const message = `The approved route selected ${route.provider}, but that provider key is no longer configured. Nothing was executed.`;
    return { ok: false, error: "byo_no_key", message };
  }
  const fields = normalizePromptFields(request);
  if (typeof fields === "string") return validationFailure(`${fields}. ${NOTHING_SENT}`);
  const { idea, context, workflow, agents } = fields;
  const scan = scanOutboundContent([idea, context, workflow, agents.join(", ")]);
  const objection = objectionTo(scan, profile.dataClasses);
  if (objection) return validationFailure(`${objection} ${NOTHING_SENT}`);

  const secrets = [token, apiKey, route.token];
  const spec = await loadSpec(token, secrets, dependencies);
  if ("error" in spec) return spec;
  const prompt = hashedPrompt(spec, withoutSecrets(fields));
  const claim = await claimRoute(
    {
      routingAuthorizationToken: route.token,
      taskProfile: { ...profile },
      promptHash: prompt.promptHash,
      contextHash: prompt.contextHash,
      promptChars: prompt.userPrompt.length,
      contentScan: {
        scanner: CONTENT_SCANNER,
        scannerVersion: CONTENT_SCANNER_VERSION,
        detectedDataClasses: scan.detectedDataClasses,
      },
      specHash: spec.specHash,
    },
    token,
    secrets,
    dependencies,
  );
  if ("error" in claim) return claim;

  // The grant is used up from here on, so every outcome is reported.
  const report = (outcome: Omit<ByoOutcomeReport, "promptHash" | "contextHash">) => {
    const { promptHash, contextHash } = prompt;
    const whole = { ...outcome, promptHash, contextHash };
    return reportByoOutcome(dependencies, token, claim, whole, secrets);
  };
  if (claim.provider !== route.provider || claim.model !== route.model) {
    await report({ status: "cancelled", actualModel: route.model, ...NO_USAGE, latencyMs: 0 });
    return backendFailure(`The claimed route did not match the approved route. ${NOTHING_SENT}`);
  }
  const started = performance.now();
  const run = await runProvider(claim, spec, prompt, apiKey, dependencies);
  const { status, problem, roadmap, actualModel, inputTokens, outputTokens } = run;
  const recorded = await report({
    status,
    actualModel,
    inputTokens,
    outputTokens,
    latencyMs: Math.round(performance.now() - started),
    ...(roadmap && { outputHash: saltedHash(prompt.salt, roadmapCanonicalJson(roadmap)) }),
  });
  if (!roadmap) {
    const lost = recorded.ok ? "" : ` The outcome could not be recorded (${recorded.message}).`;
    return backendFailure(problem + lost);
  }
  if (!dependencies.isSessionCurrent()) {
    return backendFailure(
      "The account changed while the roadmap was generating, so it was not shown.",
    );
  }
  // The provider has already made and charged the roadmap, so it is returned without a receipt.
  if (!recorded.ok) return { ok: true, response: roadmap };
  const { recordedStatus, receipt } = recorded.outcome;
  if (recordedStatus !== "completed") {
    return backendFailure(
      `Ostrand recorded this execution as ${recordedStatus}, so the roadmap was withheld.`,
    );
  }
  return { ok: true, response: { ...roadmap, routingReceipt: receipt } };
}

const NOTHING_SENT = "Nothing was sent to a provider.";
const NO_USAGE = { inputTokens: 0, outputTokens: 0 };

function objectionTo(
  { credentialKinds, detectedDataClasses }: OutboundScanResult,
  declared: readonly string[],
): string | undefined {
  if (credentialKinds.length > 0) {
    return `The request contains what looks like a credential (${credentialKinds.join(", ")}). Remove it before generating.`;
  }
  const undeclared = detectedDataClasses.filter((found) => !declared.includes(found));
  return undeclared.length > 0
    ? `The request appears to contain ${undeclared.join(" and ")} data that this task does not declare.`
    : undefined;
}

async function loadSpec(
  token: string,
  secrets: readonly string[],
  dependencies: ByoDependencies,
): Promise<ByoExecutionSpec | Extract<GenerateAnswer, { ok: false }>> {
  try {
    const answer = await routingFetch(dependencies, { path: "/byo/spec", token, secrets });
    if (!answer.ok) return mapHttpError(answer, secrets);
    const spec = parseByoSpec(answer.data);
    if (!spec) return backendFailure(`The BYO execution spec was malformed. ${NOTHING_SENT}`);
    if (spec.promptTemplateVersion === PROMPT_TEMPLATE_VERSION) return spec;
    return backendFailure(
      `The server expects a different prompt template than this Ostrand build. Update Ostrand. ${NOTHING_SENT}`,
    );
  } catch (error) {
    return networkFailure("Network error loading the BYO execution spec", error);
  }
}

interface HashedPrompt {
  userPrompt: string;
  salt: string;
  promptHash: string;
  contextHash: string;
}

/** Without a salt, anybody who guesses a short prompt could confirm the guess. */
function hashedPrompt(spec: ByoExecutionSpec, fields: PromptFields): HashedPrompt {
  const userPrompt = buildGeneratePrompt(fields);
  const salt = randomBytes(16).toString("hex");
  return {
    userPrompt,
    salt,
    promptHash: saltedHash(salt, `${spec.systemPrompt}\n\n${userPrompt}`),
    contextHash: saltedHash(salt, fields.context ?? ""),
  };
}

function saltedHash(salt: string, text: string): string {
  return sha256(`${salt}\n${text}`);
}

async function claimRoute(
  body: JsonObject,
  token: string,
  secrets: readonly string[],
  dependencies: ByoDependencies,
): Promise<ByoClaim | Extract<GenerateAnswer, { ok: false }>> {
  try {
    const answer = await routingFetch(dependencies, { path: "/byo/claim", body, token, secrets });
    if (!answer.ok) return mapHttpError(answer, secrets);
    return (
      parseByoClaim(answer.data) ??
      backendFailure(
        "The claim response was malformed. The authorization may already be spent; nothing was sent to a provider.",
      )
    );
  } catch (error) {
    return networkFailure("Network error claiming the approved route", error);
  }
}

interface ProviderRun {
  status: ByoOutcomeReport["status"];
  /** A text for the operator; empty when there is a roadmap. */
  problem: string;
  roadmap?: JsonObject;
  actualModel: string;
  inputTokens: number;
  outputTokens: number;
}

async function runProvider(
  claim: ByoClaim,
  { systemPrompt, roadmapJsonSchema }: ByoExecutionSpec,
  { userPrompt }: HashedPrompt,
  apiKey: string,
  { fetch, outsideBase }: ByoDependencies,
): Promise<ProviderRun> {
  const { provider, model, maxOutputTokens } = claim;
  try {
    const { payload, ...usage } = await callStructuredRoadmap({
      provider,
      model,
      apiKey,
      systemPrompt,
      userPrompt,
      jsonSchema: roadmapJsonSchema,
      maxOutputTokens,
      fetch,
      outsideBase,
    });
    const cost =
      (usage.inputTokens / 1e6) * claim.inputPerMtokUsd +
      (usage.outputTokens / 1e6) * claim.outputPerMtokUsd;
    if (cost > claim.maxCostUsd) {
      const problem =
        "The provider reported usage above the authorized cost limit, so the roadmap was withheld.";
      return { status: "cost_limit_exceeded", problem, ...usage };
    }
    if (containsServerEvidence(payload)) {
      const problem =
        "The model tried to supply server-issued evidence, so the roadmap was withheld.";
      return { status: "invalid_server_evidence_claim", problem, ...usage };
    }
    const id = `rm_${randomUUID().replaceAll("-", "")}`;
    const own = { ...payload, id, generatedAt: new Date().toISOString() };
    const verdict = validateRoadmapPayload(normalizeRoadmapToolInput(own));
    if (verdict.ok) return { status: "completed", problem: "", roadmap: verdict.roadmap, ...usage };
    const problem = `The model returned an invalid roadmap (${verdict.error}).`;
    return { status: "invalid_output", problem, ...usage };
  } catch (error) {
    const failure = error instanceof ProviderAdapterError ? error : undefined;
    if (failure?.reportedModel !== undefined) {
      return {
        status: "model_identity_mismatch",
        problem:
          "The provider reported a different model than the one approved, so the result was discarded.",
        actualModel: failure.reportedModel || "unreported",
        ...NO_USAGE,
      };
    }
    const code = failure?.code ?? "provider_transport_error";
    const problem = `The ${provider} call failed (${code}). Nothing was retried on another model.`;
    return { status: "provider_failed", problem, actualModel: model, ...NO_USAGE };
  }
}
