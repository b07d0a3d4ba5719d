/** The texts and questions for actions that a boundary rule covers. */
import {
  ACTION_LABELS,
  type ActionKind,
  type BoundaryRule,
  describeRuleScope,
} from "../../common/guard/boundaryRules.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { createQuestions } from "../lib/questions.js";

export type BoundaryDecision =
  | { allowed: true; consent?: BoundaryConsent; proceededUnreadable?: true }
  | { allowed: false; reason: "never" | "declined"; message: string; rule: BoundaryRule }
  | { allowed: false; reason: "held-unreadable"; message: string };

/** The operator's approval of one action. */
interface BoundaryConsent {
  rule: BoundaryRule;
  ruleText: string;
  approvedAt: string;
}

// Texts

export function boundaryNeverText(
  kind: ActionKind,
  agentLabel: string | null,
  rule: BoundaryRule,
): string {
  return `Held by your boundary: Ostrand did not dispatch ${actionText(kind, agentLabel)}. Rule: never — ${describeRuleScope(rule)}.`;
}

export function boundaryDeclinedText(kind: ActionKind, agentLabel: string | null): string {
  return `Not dispatched: you declined the ask-first boundary confirmation for ${actionText(kind, agentLabel)}.`;
}

export const boundaryUnreadableText =
  "Ostrand could not read your boundary rules, so it held this dispatch rather than guess. Proceed this once, or review your boundaries in the session panel.";

/** For an action that would begin by itself. */
export function boundaryAskFirstText(kind: ActionKind, rule: BoundaryRule): string {
  return `Held by your boundary: Ostrand doesn’t begin ${ACTION_LABELS[kind]} without asking you. Rule: ask-first — ${describeRuleScope(rule)}.`;
}

export function boundaryUnreadableHoldText(kind: ActionKind): string {
  return `Held: Ostrand could not read your boundary rules, so it doesn’t begin ${ACTION_LABELS[kind]} by itself.`;
}

function actionText(kind: ActionKind, agentLabel: string | null): string {
  return agentLabel ? `${ACTION_LABELS[kind]} to ${agentLabel}` : ACTION_LABELS[kind];
}

// The question to the operator

export type BoundaryConfirmRequest = {
  kind: ActionKind;
  laneLabel: string;
  agentLabel: string | null;
  /** The id and title of the task, if it is about one. */
  task?: string | undefined;
  /** Additional information from the caller. */
  advisory: string | null;
} & (
  | {
      variant: "ask-first";
      /** Null without a project, so that no rule of a project applied. */
      projectLabel: string | null;
      ruleText: string;
    }
  | {
      variant: "unreadable";
      /** Why the rules can't be read. */
      error: string;
    }
);

/** The answer is true when this one action is approved. */
const questions = createQuestions<BoundaryConfirmRequest, boolean>();

export const registerBoundaryConfirmHost = questions.register;

/** Whether the operator is being asked about such an action, so that it hasn't begun yet. */
export function useIsAskedFirst(wanted: ActionKind): boolean {
  return questions.useAsked().some(({ kind }) => kind === wanted);
}

/** If nobody can be asked, the action isn't approved. */
export async function askBoundaryConfirm(request: BoundaryConfirmRequest): Promise<boolean> {
  try {
    const answer = await questions.ask(request);
    if (answer !== undefined) return answer;
    console.warn("[boundary] no confirm host mounted — holding the dispatch");
  } catch (error) {
    const message = errorMessageOf(error);
    console.warn(`[boundary] confirm host threw — holding the dispatch: ${message}`);
  }
  return false;
}

export async function confirmUnreadableBoundary(
  kind: ActionKind,
  agentLabel: string | null,
  error: string,
  task?: string,
): Promise<BoundaryDecision> {
  const isApproved = await askBoundaryConfirm({
    variant: "unreadable",
    kind,
    laneLabel: ACTION_LABELS[kind],
    agentLabel,
    task,
    error,
    advisory: null,
  });
  return isApproved
    ? { allowed: true, proceededUnreadable: true }
    : { allowed: false, reason: "held-unreadable", message: boundaryUnreadableText };
}
