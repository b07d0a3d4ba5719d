/*
 * Supplies the choices and display names for making and listing rules, where `*` stands for any
 * agent or lane.
 */
import { ACTION_KINDS, type BoundaryRule } from "../../common/guard/boundaryRules.js";
import { agentDisplayName, builtInAgentIds } from "../agents/agentNames.js";
import { hasHostedService } from "../lib/bridge.js";

/** The options for a new rule. */

export const boundaryVerbChoices = ["free", "ask-first", "never"] as const;

export const boundaryRuleAgents = ["*", ...builtInAgentIds] as const;

export const boundaryLaneLabels: Readonly<Record<BoundaryRule["kind"], string>> = {
  "*": "any lane",
  "local-dispatch": "local handoff",
  "supervised-run": "supervised run",
  "hosted-review": "hosted review",
  "fleet-call": "fleet call",
  "drift-compare": "decision comparison",
};

/**
 * Without the hosted service only local lanes are offered. `boundaryLaneLabels` still covers the
 * other kinds, so a rule stored for one of them can be named.
 */
export function boundaryLaneChoices(): readonly BoundaryRule["kind"][] {
  return hasHostedService() ? ["*", ...ACTION_KINDS] : ["*", "local-dispatch", "supervised-run"];
}

export function boundaryAgentLabel(agent: string): string {
  return agent === "*" ? "any agent" : agentDisplayName(agent);
}
