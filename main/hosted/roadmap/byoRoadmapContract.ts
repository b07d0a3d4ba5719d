/**
 * The rules for a roadmap from the operator's own provider. They are the same as those of the
 * hosted service.
 */

import type { GenerateRequest } from "../../../common/hosted/roadmapRouting.js";
import { WORKFLOWS, type Workflow } from "../../../common/hosted/workflows.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  parseJson,
  trimmedText,
} from "../../../common/lib/json.js";

/** The service names the version that it expects. A run with another one is stopped. */
export const PROMPT_TEMPLATE_VERSION = "generate-prompt-v1";

const ROADMAP_AGENTS = ["claude", "codex", "cursor", "copilot"];
const MILESTONE_OWNERS = [...ROADMAP_AGENTS, "corvane"];
const MILESTONE_STATES = ["planned", "active", "done"];
const RISK_SEVERITIES = ["P0", "P1", "P2"];
/** Only the service may issue these. From a model they would be forged evidence. */
const SERVER_EVIDENCE_KEYS = ["routingReceipt", "routing_receipt", "contextProof", "context_proof"];

// The prompt

export interface PromptFields {
  idea: string;
  context: string | undefined;
  workflow: Workflow;
  agents: string[];
}

/** The validated fields, or a sentence about the first invalid one. */
export function normalizePromptFields(
  raw: Pick<GenerateRequest, "idea" | "context" | "workflow" | "agents">,
): PromptFields | string {
  const idea = raw.idea.trim();
  if (!idea) return "idea must be a non-empty string";
  const named = raw.workflow === undefined ? "build" : word(raw.workflow);
  const workflow = WORKFLOWS.find((known) => known === named);
  if (!workflow) return `workflow must be one of ${WORKFLOWS.join(", ")}`;
  const agents = [...new Set((raw.agents ?? []).map(word))];
  if (!agents.every((agent) => ROADMAP_AGENTS.includes(agent))) {
    return `agents must contain only ${ROADMAP_AGENTS.join(", ")}`;
  }
  return { idea, context: raw.context, workflow, agents };
}

export function buildGeneratePrompt({ idea, context, workflow, agents }: PromptFields): string {
  return [
    "Idea:",
    idea,
    "",
    `Workflow: ${workflow}`,
    `Preferred agents: ${agents.join(", ") || "no preference"}`,
    "",
    "Extra context / constraints:",
    context || "none",
    "",
    "Return exactly one roadmap by calling the emit_roadmap tool.",
  ].join("\n");
}

// What the model returned

export function containsServerEvidence(payload: JsonObject): boolean {
  return SERVER_EVIDENCE_KEYS.some((key) => Object.hasOwn(payload, key));
}

/**
 * Models sometimes return a list as text, or use other words for a state. Whatever is unambiguous
 * is converted.
 */
export function normalizeRoadmapToolInput(payload: JsonObject): JsonObject {
  const roadmap = { ...payload };
  for (const name of ["product", "mvp"]) replace(roadmap, name, objectIn);
  for (const name of ["clarifyingQuestions", "risks", "milestones", "suggestedAgents"]) {
    replace(roadmap, name, listIn);
  }
  replace(roadmap, "risks", (risks) =>
    eachObject(risks, (risk) => replace(risk, "severity", coerceWith(SEVERITY_WORDS, "P2"))),
  );
  replace(roadmap, "milestones", (milestones) =>
    eachObject(milestones, (milestone) => {
      replace(milestone, "state", coerceWith(STATE_WORDS, "planned"));
      replace(milestone, "owner", (owner) => knownOwner(owner, MILESTONE_OWNERS, "corvane"));
      replace(milestone, "dependsOn", listIn);
    }),
  );
  replace(roadmap, "suggestedAgents", (agents) => {
    if (!Array.isArray(agents)) return agents;
    const names = agents.filter((agent) => typeof agent === "string").map(word);
    return [...new Set(names)].filter((name) => ROADMAP_AGENTS.includes(name));
  });
  replace(roadmap, "mvp", (mvp) => {
    if (!isJsonObject(mvp)) return mvp;
    const copy = { ...mvp };
    replace(copy, "firstSlice", (value) => {
      const slice = objectIn(value);
      if (!isJsonObject(slice)) return slice;
      return { ...slice, owner: knownOwner(slice.owner, ROADMAP_AGENTS, "codex") };
    });
    return copy;
  });
  return roadmap;
}

type Change = (value: JsonValue | undefined) => JsonValue | undefined;

/** Changes a member only if it exists, because a missing one must be reported. */
function replace(object: JsonObject, name: string, change: Change): void {
  if (Object.hasOwn(object, name)) object[name] = change(object[name]);
}

function eachObject(
  list: JsonValue | undefined,
  change: (copy: JsonObject) => void,
): JsonValue | undefined {
  if (!Array.isArray(list)) return list;
  return list.map((item) => {
    if (!isJsonObject(item)) return item;
    const copy = { ...item };
    change(copy);
    return copy;
  });
}

const objectIn: Change = (value) => {
  const parsed = containerIn(value);
  return isJsonObject(parsed) ? parsed : value;
};

const listIn: Change = (value) => {
  const parsed = containerIn(value);
  return Array.isArray(parsed) ? parsed : value;
};

function containerIn(value: JsonValue | undefined): JsonValue | undefined {
  return typeof value === "string" && /^\s*[[{]/.test(value) ? parseJson(value) : undefined;
}

function coerceWith(words: Readonly<Record<string, string>>, fallback: string): Change {
  const values = new Map(
    Object.entries(words).flatMap(([value, names]) =>
      names.split(" ").map((name) => [name, value] as const),
    ),
  );
  return (value) => (typeof value === "string" && values.get(word(value))) || fallback;
}

const SEVERITY_WORDS = {
  P0: "critical crit blocker sev0 p0",
  P1: "high hi major sev1 p1",
  P2: "medium med moderate normal p2 low minor trivial sev2 p3",
};

const STATE_WORDS = {
  planned: "planned pending todo not_started not-started backlog queued new",
  active: "active in_progress in-progress inprogress doing wip started ongoing",
  done: "done complete completed finished closed shipped",
};

function knownOwner(
  owner: JsonValue | undefined,
  known: readonly string[],
  fallback: string,
): JsonValue | undefined {
  return typeof owner === "string" && !known.includes(word(owner)) ? fallback : owner;
}

function word(text: string): string {
  return text.trim().toLowerCase();
}

// Whether it is a roadmap

type RoadmapVerdict = { ok: true; roadmap: JsonObject } | { ok: false; error: string };

/** The known fields, or the first problem. */
export function validateRoadmapPayload(payload: unknown): RoadmapVerdict {
  try {
    return { ok: true, roadmap: roadmapOf(payload) };
  } catch (error) {
    return { ok: false, error: errorMessageOf(error) };
  }
}

function roadmapOf(payload: unknown): JsonObject {
  if (!isJsonObject(payload)) throw new Error("roadmap is not an object");
  if (containsServerEvidence(payload)) {
    throw new Error("roadmap carries server-issued evidence fields");
  }
  const id = text(payload, "id");
  const ideaSummary = text(payload, "ideaSummary");
  const named = text(payload, "workflow");
  const workflow = WORKFLOWS.find((known) => known === word(named));
  if (!workflow) throw new Error("roadmap.workflow is not a known workflow");
  const nextAction = text(payload, "nextAction");
  const generatedAt = text(payload, "generatedAt");
  const product = object(payload, "product");
  const goal = text(product, "goal", "roadmap.product");
  const successCriteria = text(product, "successCriteria", "roadmap.product");
  const assumptions = texts(product.assumptions, "roadmap.product.assumptions must be string[]");
  const constraints = texts(product.constraints, "roadmap.product.constraints must be string[]");
  const questions = "roadmap.clarifyingQuestions must be string[]";
  const clarifyingQuestions = texts(payload.clarifyingQuestions, questions);
  const onlyKnown = "roadmap.suggestedAgents must contain only known agents";
  const suggestedAgents = texts(payload.suggestedAgents, onlyKnown);
  if (!suggestedAgents.every((agent) => ROADMAP_AGENTS.includes(agent))) throw new Error(onlyKnown);
  const risks = list(payload.risks, "roadmap.risks must be an array").map(riskOf);
  const noMilestones = "roadmap.milestones must be a non-empty array";
  const milestones = list(payload.milestones, noMilestones).map(milestoneOf);
  if (milestones.length === 0) throw new Error(noMilestones);
  return {
    id,
    ideaSummary,
    workflow,
    product: { goal, assumptions, constraints, successCriteria },
    clarifyingQuestions,
    risks,
    milestones,
    mvp: mvpOf(object(payload, "mvp")),
    suggestedAgents,
    nextAction,
    generatedAt,
  };
}

function riskOf(risk: JsonValue, index: number): JsonObject {
  const at = `roadmap.risks[${index}]`;
  if (!isJsonObject(risk)) throw new Error(`${at} is not an object`);
  const { id, title, mitigation, severity } = risk;
  if (![id, title, mitigation].every(trimmedText)) {
    throw new Error(`${at} missing id/title/mitigation`);
  }
  const known = oneOf(String(severity).trim().toUpperCase(), RISK_SEVERITIES, `${at}.severity`);
  return { id, severity: known, title, mitigation };
}

function milestoneOf(milestone: JsonValue, index: number): JsonObject {
  const at = `roadmap.milestones[${index}]`;
  if (!isJsonObject(milestone)) throw new Error(`${at} is not an object`);
  const { id, title, detail } = milestone;
  if (![id, title, detail].every(trimmedText)) throw new Error(`${at} missing id/title/detail`);
  const owner = oneOf(word(String(milestone.owner)), MILESTONE_OWNERS, `${at}.owner`);
  const state = oneOf(word(String(milestone.state)), MILESTONE_STATES, `${at}.state`);
  const dependsOn = texts(milestone.dependsOn, `${at}.dependsOn must be string[]`);
  return { id, title, detail, owner, state, dependsOn };
}

function mvpOf(mvp: JsonObject): JsonObject {
  const scope = text(mvp, "scope", "roadmap.mvp");
  const slice = object(mvp, "firstSlice", "roadmap.mvp");
  const at = "roadmap.mvp.firstSlice";
  const title = text(slice, "title", at);
  const noTasks = `${at}.tasks must be a non-empty string[]`;
  const tasks = texts(slice.tasks, noTasks);
  if (tasks.length === 0) throw new Error(noTasks);
  const owner = oneOf(word(String(slice.owner)), ROADMAP_AGENTS, `${at}.owner`);
  return { scope, firstSlice: { title, tasks, owner } };
}

function text(parent: JsonObject, name: string, at = "roadmap"): string {
  const value = parent[name];
  if (typeof value !== "string" || !value.trim()) throw new Error(`${at}.${name} missing`);
  return value;
}

function object(parent: JsonObject, name: string, at = "roadmap"): JsonObject {
  const value = parent[name];
  if (!isJsonObject(value)) throw new Error(`${at}.${name} missing`);
  return value;
}

/** An absent list counts as empty. */
function list(value: JsonValue | undefined, problem: string): JsonValue[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw new Error(problem);
  return value;
}

function texts(value: JsonValue | undefined, problem: string): string[] {
  const items = list(value, problem);
  const read = items.filter((item) => typeof item === "string");
  if (read.length < items.length) throw new Error(problem);
  return read;
}

function oneOf(value: string, known: readonly string[], what: string): string {
  if (!known.includes(value)) throw new Error(`${what} is invalid`);
  return value;
}

/**
 * The text over which a roadmap is hashed. The service creates the same text. Signatures use
 * another format.
 */
export function roadmapCanonicalJson(value: JsonValue | undefined): string {
  if (typeof value === "number" && !Number.isFinite(value)) {
    throw new Error("canonicalJson cannot encode a non-finite number");
  }
  if (Array.isArray(value)) return `[${value.map(roadmapCanonicalJson).join(",")}]`;
  if (!isJsonObject(value)) return JSON.stringify(value ?? null);
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${roadmapCanonicalJson(value[key])}`);
  return `{${members.join(",")}}`;
}
