/*
 * Checks a stored roadmap and turns it into the plan that a project displays. The check covers the
 * fixed fields, while the entries of the two open lists, milestones and risks, are examined one by
 * one during conversion, where unusable ones are left out. Texts are trimmed first, and fallback
 * sentences fill the headline, summary and next move if nothing usable remains.
 */
import { isJsonObject, isText, isTextList, trimmedText } from "../../common/lib/json.js";
import { agentDisplayName } from "../agents/agentNames.js";
import type {
  GeneratedRoadmap,
  PlanStep,
  ProjectPlan,
  ProjectRecord,
  ProofGate,
} from "./projectRecord.js";
import { laneProofGates } from "./proofGates.js";

/**
 * Returns a stored roadmap if it is complete. Its risks and milestones are validated where they are
 * used.
 */
export function readStoredRoadmap(stored: unknown): GeneratedRoadmap | undefined {
  return isGeneratedRoadmap(stored) ? stored : undefined;
}

/**
 * One missing or mistyped field rejects the whole roadmap, so planFromRoadmap can read nested
 * fields such as mvp.firstSlice.title without checks of its own.
 */
function isGeneratedRoadmap(value: unknown): value is GeneratedRoadmap {
  if (!isJsonObject(value)) return false;
  const { id, ideaSummary, workflow, nextAction, generatedAt, product, mvp } = value;
  // Read before mvp itself is checked, hence the condition. If mvp isn't an object, firstSlice is
  // undefined and the checks below fail instead of throwing.
  const firstSlice = isJsonObject(mvp) ? mvp.firstSlice : undefined;
  return (
    [id, ideaSummary, workflow, nextAction, generatedAt].every(isText) &&
    isTextList(value.clarifyingQuestions) &&
    isTextList(value.suggestedAgents) &&
    Array.isArray(value.risks) &&
    Array.isArray(value.milestones) &&
    isJsonObject(product) &&
    isText(product.goal) &&
    isText(product.successCriteria) &&
    isTextList(product.assumptions) &&
    isTextList(product.constraints) &&
    isJsonObject(mvp) &&
    isText(mvp.scope) &&
    isJsonObject(firstSlice) &&
    isText(firstSlice.title) &&
    isTextList(firstSlice.tasks) &&
    isText(firstSlice.owner)
  );
}

/**
 * The plan that was made at the operator's request. Undefined if the project only has a template.
 */
export function ownPlan({
  plan,
  generatedRoadmap,
}: Pick<ProjectRecord, "plan" | "generatedRoadmap">): ProjectPlan | undefined {
  // The plan alone doesn't show where it came from, since a template fills the same field. The
  // stored roadmap is what tells them apart.
  return generatedRoadmap && plan;
}

export function planFromRoadmap(roadmap: GeneratedRoadmap): ProjectPlan {
  const { ideaSummary, product, mvp, nextAction } = roadmap;
  const idea = trimmedText(ideaSummary);
  const scope = trimmedText(mvp.scope);
  const criterion = trimmedText(product.successCriteria);
  const firstSlice = trimmedText(mvp.firstSlice.title);
  const tasks = mvp.firstSlice.tasks.join("; ");
  // The fallbacks after sentences use || because it returns an empty string, not undefined, when
  // no part is left. A slice "Login" with the tasks "Form" and "API" gives "First slice — Login:
  // Form; API.", and without tasks "First slice — Login."
  return {
    headline: trimmedText(product.goal) ?? idea ?? "Review the generated project roadmap",
    summary:
      sentences(
        idea,
        scope && `MVP scope: ${scope}.`,
        criterion && `Success criterion: ${criterion}.`,
      ) || "The generated roadmap did not include a non-empty display summary.",
    roadmap: roadmap.milestones.map(planStepOf).filter((step) => step !== undefined),
    proofGates: [
      ...laneProofGates(),
      ...roadmap.risks.map(riskProofGate).filter((gate) => gate !== undefined),
    ],
    nextMove:
      sentences(
        firstSlice && `First slice — ${firstSlice}${tasks && `: ${tasks}`}.`,
        trimmedText(nextAction),
      ) || "Review the generated roadmap before dispatching work.",
    clarifyingQuestions: roadmap.clarifyingQuestions
      .map(trimmedText)
      .filter((text) => text !== undefined),
  };
}

/**
 * Translates milestone states into plan states: "active" becomes "working" and "planned" becomes
 * "ready". The key type is unknown so that a missing state can be looked up too.
 */
const STEP_STATES: ReadonlyMap<unknown, PlanStep["state"]> = new Map([
  ["done", "done"],
  ["active", "working"],
  ["planned", "ready"],
]);

function planStepOf(milestone: unknown): PlanStep | undefined {
  if (!isJsonObject(milestone)) return undefined;
  // The names on the left rely on the order of the values in the array, so both have to change
  // together.
  const [id, title, detail, owner] = [
    milestone.id,
    milestone.title,
    milestone.detail,
    milestone.owner,
  ].map(trimmedText);
  const state = STEP_STATES.get(trimmedText(milestone.state));
  // An unlisted state drops the milestone just as a missing title does. A missing owner doesn't,
  // because ownerName has a text for it.
  if (!id || !title || !detail || !state) return undefined;
  return { id, title, detail, owner: ownerName(owner), state };
}

function ownerName(owner: string | undefined): string {
  if (!owner) return "Unassigned";
  // Compared in lower case, so the capitals in the roadmap don't matter. Other owners go through
  // agentDisplayName.
  return owner.toLowerCase() === "corvane" ? "Ostrand" : agentDisplayName(owner);
}

/** A planned measure doesn't prove anything, so this condition starts as open. */
function riskProofGate(risk: unknown): ProofGate | undefined {
  if (!isJsonObject(risk)) return undefined;
  const [id, title, mitigation, severity] = [
    risk.id,
    risk.title,
    risk.mitigation,
    risk.severity,
  ].map(trimmedText);
  // All four texts appear in the gate, so a risk that lacks one is left out. A risk "r1" with the
  // severity "High" and the title "Data loss" becomes "roadmap-risk-r1", titled "High risk: Data
  // loss".
  if (!id || !title || !mitigation || !severity) return undefined;
  return {
    id: `roadmap-risk-${id}`,
    basis: "roadmap-risk",
    title: `${severity} risk: ${title}`,
    detail: `Planned mitigation: ${mitigation}. No chain evidence is linked to this risk yet.`,
    state: "pending",
  };
}

/**
 * Skips undefined and empty parts, so no double spaces arise. The parts must bring their own full
 * stops.
 */
function sentences(...parts: (string | undefined)[]): string {
  return parts.filter(Boolean).join(" ");
}
