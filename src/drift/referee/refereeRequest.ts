/** The referee check on the Drift check page: its request and the texts for its answer. */
import type { AgentProfile } from "../../../common/agents/agents.js";
import { modelVendorList, profileForAgent } from "../../../common/agents/agentVendors.js";
import type { Contradiction, DriftCompareResult } from "../../../common/hosted/referee.js";
import { hasHostedService } from "../../lib/bridge.js";
import {
  companyLabel,
  pickRefereeVendor,
  refereeChoice,
  serviceRefereeFor,
} from "./refereeChoice.js";

interface CheckInputs {
  hasReturn: boolean;
  hasDecisions: boolean;
}

/**
 * Tells three cases apart: only the decisions are missing, only the return is missing, or both
 * are.
 */
export function missingInputMessage({ hasReturn, hasDecisions }: CheckInputs): string | null {
  if (hasReturn && hasDecisions) return null;
  if (hasReturn) {
    return "Add at least one decision to check against — pick a task, load recorded decisions, or type one per line.";
  }
  return hasDecisions
    ? "The agent's return is missing — pick a task with a return, or paste it."
    : "Pick a task with a return, or paste the agent's return and at least one decision, then run the check.";
}

/** Why the referee can't be asked, or null if it can. */
export function refereeRunBlock({
  primaryVendor,
  avoidVendors = [],
  ...inputs
}: CheckInputs & { primaryVendor: string; avoidVendors?: readonly string[] }): string | null {
  const missing = missingInputMessage(inputs);
  if (missing !== null) return missing;
  // Undefined has two meanings here: the agent's companies are unknown, or no name leads to an
  // independent referee. `isKnown` separates them, since only the second rules out a check
  // whatever the operator picks.
  const workable = pickRefereeVendor(avoidVendors);
  const isKnown = avoidVendors.length > 0;
  if (isKnown && workable === undefined) {
    return `This agent runs on ${modelVendorList(avoidVendors)}, and every referee the service would pick today is one of them. A check wouldn’t be independent, so it isn’t run.`;
  }
  const primary = primaryVendor.trim();
  if (primary === "") {
    return "Pick the company whose model your agent uses, so the referee comes from a different one. We don't assume one.";
  }
  // Judges the company that would answer, not the one picked. For an agent on google with openai
  // picked, google would answer, so the check is blocked and google is suggested, because then
  // openai answers. If the agent's companies are unknown, there is nothing to compare and the
  // operator's pick is accepted.
  const referee = serviceRefereeFor(primary);
  if (workable !== undefined && avoidVendors.includes(referee)) {
    return `This agent runs on ${modelVendorList(avoidVendors)}. With ${companyLabel(primary)} picked, the referee would come from ${companyLabel(referee)}, so it wouldn’t be independent. Pick ${companyLabel(workable)} instead.`;
  }
  return null;
}

interface RefereeVendorPick {
  /** Empty if no company can be named. */
  vendor: string;
  /** The companies whose models the agent uses. */
  avoidVendors: readonly string[];
  /** What the operator has to know before he asks a referee, if there is a service for that. */
  note: string | null;
}

/**
 * Suggests the company to name for an agent. The result fits `refereeRunBlock`: an empty `vendor`
 * makes it ask for a pick, or explain that no independent referee exists if `avoidVendors` is
 * filled.
 */
export function refereeVendorForReturn(
  agent: string | null,
  profiles: readonly AgentProfile[] | undefined,
): RefereeVendorPick {
  const name = profileForAgent(agent, profiles)?.name ?? (agent?.trim() || "this agent");
  // No set of refused companies is passed, so "vendor_not_supported" can't come back, and the last
  // return below deals only with "no_independent_referee".
  const choice = refereeChoice(agent ?? "", profiles);
  if (choice.ok) {
    return { vendor: choice.primaryVendor, avoidVendors: choice.avoidVendors, note: null };
  }
  if (choice.reason === "unknown_vendor") {
    const note = `We couldn't tell which company's model ${name} uses. Before you run the referee, pick its vendor below, so the referee comes from a different company.`;
    return { vendor: "", avoidVendors: [], note: hasHostedService() ? note : null };
  }
  const { avoidVendors } = choice;
  const note = `${name} runs on ${modelVendorList(avoidVendors)}, and every referee the service would pick today is one of them. A check from here wouldn’t be independent, so its answer would not be used.`;
  // The companies are still returned, so that `refereeRunBlock` refuses the check even if the
  // operator picks one by hand.
  return { vendor: "", avoidVendors, note: hasHostedService() ? note : null };
}

export type RefereePanelState =
  | { kind: "ready" | "checking" }
  | {
      kind: "contradictions";
      items: readonly Contradiction[];
      refereeVendor: string;
      passagesRemoved: number;
    }
  | { kind: "clean"; refereeVendor: string; passagesRemoved: number }
  | {
      kind: "could_not_check";
      message: string;
      outcome?: "answer_not_used" | "company_not_taken" | "held" | "answer_lost";
    };

export function refereePanelState(
  isAwaited: boolean,
  result: DriftCompareResult | null,
): RefereePanelState {
  // Comes before the result, so an earlier answer isn't shown while a new one is awaited.
  if (isAwaited) return { kind: "checking" };
  if (!result) return { kind: "ready" };
  if (result.ok) {
    const { contradictions: items, ...read } = result;
    return items.length > 0
      ? { kind: "contradictions", items, ...read }
      : { kind: "clean", ...read };
  }
  const { message, code } = result;
  // Undefined if the failure has no code. The spread below then leaves `outcome` out altogether.
  const outcome = code && OUTCOMES[code];
  return { kind: "could_not_check", message, ...(outcome && { outcome }) };
}

/**
 * Translates failure codes into outcomes of the panel. A new code needs an entry here, and its
 * value must also be listed under `outcome` in `RefereePanelState`.
 */
const OUTCOMES = {
  referee_not_independent: "answer_not_used",
  vendor_not_supported: "company_not_taken",
  held_by_boundary: "held",
  answer_lost: "answer_lost",
} as const;
