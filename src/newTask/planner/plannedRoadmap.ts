/*
 * Turns an untrusted model answer into a typed plan or a message that says what is wrong with it.
 * `validateGeneratedRoadmap` runs one parser per section, and these throw through `check` at the
 * first bad value, so a plan is never half accepted. The receipt and the context proof are treated
 * differently: their parsers return undefined, and the plan is kept without them. The result is
 * put together from named fields, so unknown properties of the plan's objects don't get through.
 */
import { BYO_PROVIDERS } from "../../../common/account/account.js";
import type { RoutingDecision } from "../../../common/hosted/roadmapRouting.js";
import { isAmount, parseRoutingDecision } from "../../../common/hosted/routingAnswers.js";
import {
  isJsonObject,
  isNonEmptyText,
  isTextList,
  isTextOrNull,
  type JsonObject,
  type JsonValue,
} from "../../../common/lib/json.js";
import type { GeneratedRoadmap } from "../../project/projectRecord.js";

/** A plan from a model. An incomplete one is rejected. */
export interface PlannedRoadmap extends GeneratedRoadmap {
  risks: readonly PlannedRisk[];
  milestones: readonly Milestone[];
  routingReceipt?: RoutingReceipt;
  contextProof?: ContextProof;
}

interface PlannedRisk {
  id: string;
  severity: (typeof RISK_SEVERITIES)[number];
  title: string;
  mitigation: string;
}

interface Milestone {
  id: string;
  title: string;
  detail: string;
  owner: string;
  state: (typeof MILESTONE_STATES)[number];
  /**
   * Left out if the answer has none; an empty list is kept as it is.
   */
  dependsOn?: readonly string[];
}

/** Which model made the plan, who allowed it and what it cost. */
interface RoutingReceipt {
  decision: RoutingDecision;
  /**
   * Null if the receipt carries no outcome. An outcome that is present but malformed discards the
   * whole receipt instead.
   */
  outcome: RoutingOutcome | null;
  contextBound: boolean;
}

interface RoutingOutcome {
  /**
   * Absent and null are both allowed and are kept apart when the outcome is parsed.
   */
  authorizationId?: string | null;
  status: string;
  actualProvider: (typeof BYO_PROVIDERS)[number];
  actualModel: string;
  inputTokens: number;
  outputTokens: number;
  actualCostUsd: number;
  latencyMs: number;
  modelIdentityVerified: boolean;
  completedAt: string;
  attestation?: "server_observed" | "client_reported";
}

interface ContextProof {
  bundleHash: string;
  injectionId: string;
  verifyUrl: string;
  recordCount: number;
}

/**
 * These lists supply both the types above and the values accepted at run time, so a new entry here
 * extends both.
 */
const RISK_SEVERITIES = ["P0", "P1", "P2"] as const;
const MILESTONE_STATES = ["planned", "active", "done"] as const;

type Verdict = { ok: true; roadmap: PlannedRoadmap } | { ok: false; error: string };

/**
 * Turns the internal exception into a result, so callers don't need a try block for a badly shaped
 * answer. Other exceptions are thrown on, because they don't describe the answer.
 */
export function validateGeneratedRoadmap(answer: unknown): Verdict {
  try {
    return { ok: true, roadmap: roadmapOf(answer) };
  } catch (error) {
    if (error instanceof WrongShape) return { ok: false, error: error.message };
    throw error;
  }
}

/**
 * A class of its own lets the catch above tell a rejected answer from a programming error.
 */
class WrongShape extends Error {}

/**
 * The assertion signature narrows the checked value for the code that follows, which is why the
 * parsers can use fields without casts after a call. The first failed check ends the whole parse.
 */
function check(holds: unknown, problem: string): asserts holds {
  if (!holds) throw new WrongShape(problem);
}

/**
 * The first problem in this order is the one reported: an empty object fails with “roadmap.id
 * missing”, although everything else is missing too.
 */
function roadmapOf(answer: unknown): PlannedRoadmap {
  check(isJsonObject(answer), "roadmap response is not an object");
  const texts = filledTexts(answer, [
    "id",
    "ideaSummary",
    "workflow",
    "nextAction",
    "generatedAt",
  ] as const);
  const { product, clarifyingQuestions, suggestedAgents, risks, milestones, mvp } = answer;
  // Both can be undefined, in which case their property is left out of the result rather than set
  // to undefined.
  const [routingReceipt, contextProof] = [
    checkRoutingReceipt(answer.routingReceipt),
    parseContextProof(answer.contextProof),
  ];
  return {
    ...texts,
    product: productOf(product),
    clarifyingQuestions: textList(clarifyingQuestions, "roadmap.clarifyingQuestions"),
    suggestedAgents: textList(suggestedAgents, "roadmap.suggestedAgents"),
    risks: risksOf(risks),
    milestones: milestonesOf(milestones),
    mvp: mvpOf(mvp),
    ...(routingReceipt && { routingReceipt }),
    ...(contextProof && { contextProof }),
  };
}

function productOf(product: JsonValue | undefined): PlannedRoadmap["product"] {
  check(isJsonObject(product), "roadmap.product missing");
  return {
    ...filledTexts(product, ["goal", "successCriteria"] as const, "roadmap.product"),
    assumptions: textList(product.assumptions, "roadmap.product.assumptions"),
    constraints: textList(product.constraints, "roadmap.product.constraints"),
  };
}

/**
 * An empty list is accepted, unlike for milestones.
 */
function risksOf(risks: JsonValue | undefined): PlannedRisk[] {
  check(Array.isArray(risks), "roadmap.risks must be an array");
  return risks.map((risk, index) => {
    // The index is part of each message. If the second risk has the severity “P3”, the error reads
    // “roadmap.risks[1].severity must be one of P0/P1/P2”.
    const at = `roadmap.risks[${index}]`;
    check(isJsonObject(risk), `${at} is not an object`);
    const { id, title, mitigation } = risk;
    check(
      isNonEmptyText(id) && isNonEmptyText(title) && isNonEmptyText(mitigation),
      `${at} missing id/title/mitigation`,
    );
    return {
      id,
      severity: oneOf(RISK_SEVERITIES, risk.severity, `${at}.severity`),
      title,
      mitigation,
    };
  });
}

function milestonesOf(milestones: JsonValue | undefined): Milestone[] {
  // A plan needs at least one milestone. The array test comes first, so `length` is read only from
  // an array.
  check(
    Array.isArray(milestones) && milestones.length > 0,
    "roadmap.milestones must be a non-empty array",
  );
  return milestones.map((milestone, index) => {
    const at = `roadmap.milestones[${index}]`;
    check(isJsonObject(milestone), `${at} is not an object`);
    const { id, title, detail, owner, dependsOn } = milestone;
    check(
      isNonEmptyText(id) &&
        isNonEmptyText(title) &&
        isNonEmptyText(detail) &&
        isNonEmptyText(owner),
      `${at} missing id/title/detail/owner`,
    );
    const state = oneOf(MILESTONE_STATES, milestone.state, `${at}.state`);
    // A missing `dependsOn` is fine, but one of the wrong type rejects the whole plan instead of
    // being dropped.
    check(
      dependsOn === undefined || isTextList(dependsOn),
      `${at}.dependsOn must be string[] if present`,
    );
    return { id, title, detail, owner, state, ...(dependsOn && { dependsOn }) };
  });
}

/**
 * Checks from the outside in, so that a missing parent is reported instead of its fields. At least
 * one task is required in the first slice.
 */
function mvpOf(mvp: JsonValue | undefined): PlannedRoadmap["mvp"] {
  check(isJsonObject(mvp), "roadmap.mvp missing");
  const { scope, firstSlice } = mvp;
  check(isNonEmptyText(scope), "roadmap.mvp.scope missing");
  check(isJsonObject(firstSlice), "roadmap.mvp.firstSlice missing");
  const { title, tasks, owner } = firstSlice;
  check(
    isNonEmptyText(title) && isNonEmptyText(owner),
    "roadmap.mvp.firstSlice missing title/owner",
  );
  check(
    isTextList(tasks) && tasks.length > 0,
    "roadmap.mvp.firstSlice.tasks must be a non-empty string[]",
  );
  return { scope, firstSlice: { title, tasks, owner } };
}

/**
 * Reads several required texts from one object and reports the first one that is missing or empty.
 * The generic parameter keeps the names, so the result has exactly those keys in its type.
 */
function filledTexts<Name extends string>(
  parent: JsonObject,
  names: readonly Name[],
  at = "roadmap",
): Record<Name, string> {
  const texts = names.map((name) => {
    const text = parent[name];
    check(isNonEmptyText(text), `${at}.${name} missing`);
    return [name, text] as const;
  });
  // `Object.fromEntries` loses the names in its type. The cast restores them, and it holds because
  // each name has passed the check above.
  return Object.fromEntries(texts) as Record<Name, string>;
}

function textList(value: JsonValue | undefined, at: string): string[] {
  check(isTextList(value), `${at} must be string[]`);
  return value;
}

function oneOf<Known extends string>(
  known: readonly Known[],
  value: JsonValue | undefined,
  at: string,
): Known {
  // Returns the entry of the list rather than the input, which gives the result its narrow type
  // without a cast. No match leaves undefined, which the check rejects.
  const found = known.find((entry) => entry === value);
  check(found, `${at} must be one of ${known.join("/")}`);
  return found;
}

/** Undefined if the receipt is incomplete. The plan can be used without it. */
function checkRoutingReceipt(value: unknown): RoutingReceipt | undefined {
  if (!isJsonObject(value) || typeof value.contextBound !== "boolean") return undefined;
  const decision = parseRoutingDecision(value.decision);
  // Three results have to be told apart: null for no outcome, an object for a valid one, and
  // undefined for a malformed one. That is why the next line compares with undefined and doesn't
  // test for a falsy value.
  const outcome = value.outcome == null ? null : parseRoutingOutcome(value.outcome);
  if (!decision || outcome === undefined) return undefined;
  return { decision, outcome, contextBound: value.contextBound };
}

function parseRoutingOutcome(value: unknown): RoutingOutcome | undefined {
  if (!isJsonObject(value)) return undefined;
  const { authorizationId, status, actualModel, modelIdentityVerified, completedAt } = value;
  const { inputTokens, outputTokens, actualCostUsd, latencyMs, attestation } = value;
  // Matches against the known providers, so a name outside that list makes the outcome invalid.
  const actualProvider = BYO_PROVIDERS.find((known) => known === value.actualProvider);
  if (
    !actualProvider ||
    !(authorizationId === undefined || isTextOrNull(authorizationId)) ||
    typeof status !== "string" ||
    typeof actualModel !== "string" ||
    !isAmount(inputTokens) ||
    !isAmount(outputTokens) ||
    !isAmount(actualCostUsd) ||
    !isAmount(latencyMs) ||
    typeof modelIdentityVerified !== "boolean" ||
    typeof completedAt !== "string"
  ) {
    return undefined;
  }
  // An unknown attestation is dropped and the outcome is kept. The other fields are stricter: a
  // wrong value in one of them discards the outcome, and with it the receipt.
  const isKnown = attestation === "server_observed" || attestation === "client_reported";
  return {
    ...(authorizationId !== undefined && { authorizationId }),
    status,
    actualProvider,
    actualModel,
    inputTokens,
    outputTokens,
    actualCostUsd,
    latencyMs,
    modelIdentityVerified,
    completedAt,
    ...(isKnown && { attestation }),
  };
}

function parseContextProof(value: unknown): ContextProof | undefined {
  if (!isJsonObject(value)) return undefined;
  const { bundleHash, injectionId, verifyUrl, recordCount } = value;
  // All four values or none: a proof with one part missing is left out of the plan. A record count
  // of 0 is valid, because only its type is tested.
  const isWhole =
    isNonEmptyText(bundleHash) &&
    isNonEmptyText(injectionId) &&
    isNonEmptyText(verifyUrl) &&
    typeof recordCount === "number";
  return isWhole ? { bundleHash, injectionId, verifyUrl, recordCount } : undefined;
}
