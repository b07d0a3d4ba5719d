/*
 * Puts a plan, its routing decision and planning errors into words for the operator, and turns a
 * plan into the fields of a task. The functions keep no state and work only on their arguments.
 * The receipt line serves twice: on its own, and as the last line of the task's objective. Money
 * is shown with four decimals throughout, since one plan can cost less than a cent.
 */
import { OBJECTIVE_MAX } from "../../../common/board/packet/newTask.js";
import type { RoutingDecision } from "../../../common/hosted/roadmapRouting.js";
import { truncateWithEllipsis } from "../../lib/shortTexts.js";
import type { PlannedRoadmap } from "./plannedRoadmap.js";

/** Texts about a plan from a model, and the task made from it. */

export function routingReceiptLine({ routingReceipt }: PlannedRoadmap): string {
  // One check covers both a missing receipt and a receipt without an outcome, so
  // `routingReceipt.decision` can be read below.
  const outcome = routingReceipt?.outcome;
  if (!outcome) return "Planned by a model; no routing receipt was recorded";
  // Being reported by the client weakens two parts of the line: what is said of the model and who
  // observed the usage. Any other value, or none, reads as observed by Ostrand. A model whose
  // identity is not verified is marked so in either case.
  const isReported = outcome.attestation === "client_reported";
  const trust = isReported ? "model matches the report" : "model verified";
  return [
    `Planned with ${outcome.actualProvider}/${outcome.actualModel} on ${funding(routingReceipt.decision, "your provider key", "Ostrand credits")}`,
    `$${outcome.actualCostUsd.toFixed(4)}`,
    outcome.modelIdentityVerified ? trust : "model NOT verified",
    isReported ? "usage reported by this app" : "observed by Ostrand",
  ].join(" · ");
}

/**
 * Without a selected model there is nothing to approve, so the text asks for a change instead. An
 * estimate of 0.1 is shown as $0.1000.
 */
export function approvalNeededText(decision: RoutingDecision): string {
  const { selected } = decision;
  if (!selected) {
    return "No approved model can take this task. Cancel and change the objective or its data setting.";
  }
  const { provider, model, estimatedCostUsd } = selected;
  return `Approval needed: ${provider}/${model}, about $${estimatedCostUsd.toFixed(4)} for this plan, ${funding(decision, "on your provider key", "on Ostrand credits")}.`;
}

/**
 * The callers pass both phrases because one sentence already has the word "on" and the other does
 * not. Any mode except "byo" counts as credits.
 */
function funding({ credentialMode }: RoutingDecision, own: string, credits: string): string {
  return credentialMode === "byo" ? own : credits;
}

const SIGN_IN = "Sign in under Settings to plan with a model.";
const PLANNING_ERRORS: Readonly<Record<string, string>> = {
  auth_missing: SIGN_IN,
  auth_expired: SIGN_IN,
  byo_no_key: "Add a provider key under Settings → Work mode, or switch Work mode to credits.",
  bridge_missing: "This build cannot plan with a model. Update Ostrand.",
};

/**
 * A text from the table wins over the message that came with the error. An unlisted code such as
 * "network" shows its message, and an empty message falls through to the general sentence. Missing
 * credits are handled apart because that advice depends on `web`.
 */
export function planningErrorText(code: string, message: string, web: boolean): string {
  if (code === "insufficient_credits") {
    return `Not enough prepaid balance to plan this. ${byoKeyHint(web)}`;
  }
  return PLANNING_ERRORS[code] || message || "Planning did not finish. Nothing was created.";
}

function byoKeyHint(web: boolean): string {
  return web
    ? "Your own provider key works in the installed app (Settings → Work mode)."
    : "Switch Work mode to your own provider key under Settings.";
}

/**
 * Limits only a title taken from the idea summary. A title that the operator typed is trimmed but
 * not shortened.
 */
const TITLE_CHARS = 180;
const ACCEPTANCE_CHARS = 300;

/** Turns the plan into the fields of a new task. The operator's own request stays at the top. */
export function roadmapTaskDraft(
  roadmap: PlannedRoadmap,
  form: { title: string; objective: string },
): { title: string; objective: string; acceptance: string } {
  const { ideaSummary, product, mvp, milestones, risks, clarifyingQuestions } = roadmap;
  const asked = form.objective.trim();
  // Empty strings become blank lines between the parts. Order matters, because a text that is too
  // long loses its end: the receipt and the open questions go before the operator's request does.
  const lines = [
    ...(asked ? [`Asked: ${asked}`, ""] : []),
    ideaSummary,
    "",
    `Goal: ${product.goal}`,
    ...(product.constraints.length > 0 ? [`Constraints: ${product.constraints.join("; ")}`] : []),
    "",
    `First slice: ${mvp.firstSlice.title}`,
    ...mvp.firstSlice.tasks.map((task) => `- ${task}`),
    ...section(
      "Milestones:",
      milestones.map(({ title, detail }, index) => `${index + 1}. ${title} — ${detail}`),
    ),
    ...section(
      "Risks:",
      risks.map(({ severity, title, mitigation }) => `- [${severity}] ${title} — ${mitigation}`),
    ),
    ...section(
      "Open questions:",
      clarifyingQuestions.map((question) => `- ${question}`),
    ),
    "",
    routingReceiptLine(roadmap),
  ];
  return {
    title: form.title.trim() || trimAndClip(ideaSummary, TITLE_CHARS),
    objective: trimAndClip(lines.join("\n"), OBJECTIVE_MAX),
    acceptance: trimAndClip(
      product.successCriteria
        .split(/[\r\n]+/)
        .map((line) => line.trim())
        .join(" "),
      ACCEPTANCE_CHARS,
    ),
  };
}

/**
 * An empty list adds nothing at all, so no heading is left without entries.
 */
function section(heading: string, lines: readonly string[]): string[] {
  return lines.length > 0 ? ["", heading, ...lines] : [];
}

/**
 * Trims first, so that outer spaces do not use up the limit.
 */
function trimAndClip(text: string, limit: number): string {
  return truncateWithEllipsis(text.trim(), limit);
}
