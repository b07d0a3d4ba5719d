import { isManagedRunAgent } from "../../common/agents/agentPrograms.js";
import {
  ACTION_LABELS,
  type ActionKind,
  agentIdFromLabel,
  type BoundaryRule,
  type BoundaryVerdict,
  describeRuleScope,
  evaluateBoundary,
  VERB_RANK,
} from "../../common/guard/boundaryRules.js";
import { agentDisplayName } from "../agents/agentNames.js";
import {
  askBoundaryConfirm,
  type BoundaryDecision,
  boundaryAskFirstText,
  boundaryDeclinedText,
  boundaryNeverText,
  boundaryUnreadableHoldText,
  boundaryUnreadableText,
  confirmUnreadableBoundary,
} from "./boundaryConfirm.js";
import { readBoundaryRules } from "./boundaryStore.js";

/** The action that is about to begin. */
interface BoundaryRequest {
  kind: ActionKind;
  /** The agent's id. */
  agent?: string | undefined;
  agentLabel?: string | undefined;
  /** The task's id and title. */
  task?: string | undefined;
  /** Without a project, only rules for all projects apply. */
  projectId?: string | null;
  projectLabel?: string | null;
  /** Further projects that the action concerns. The strictest rule decides. */
  otherProjectIds?: readonly string[];
}

/** Checks one action against the operator's rules, and asks him if they say so. Never rejects. */
export async function checkBoundary(request: BoundaryRequest): Promise<BoundaryDecision> {
  const { kind, task, projectLabel = null } = request;
  const agent = request.agent ?? agentIdFromLabel(request.agentLabel ?? "");
  const agentLabel = request.agentLabel ?? (agent === null ? null : agentDisplayName(agent));
  const stored = readBoundaryRules();
  if (stored.state === "absent") return { allowed: true };
  if (stored.state === "unreadable") {
    return await confirmUnreadableBoundary(kind, agentLabel, stored.error, task);
  }

  const { verb, matchedRule: rule } = strictestRule(stored.rules, request, agent);
  if (!rule || verb === "free") return { allowed: true };
  if (verb === "never") {
    const message = boundaryNeverText(kind, agentLabel, rule);
    return { allowed: false, reason: "never", rule, message };
  }
  const ruleText = `ask-first — ${describeRuleScope(rule)}`;
  const laneLabel = ACTION_LABELS[kind];
  const question = { kind, laneLabel, agentLabel, task, projectLabel, ruleText, advisory: null };
  if (await askBoundaryConfirm({ variant: "ask-first", ...question })) {
    return { allowed: true, consent: { rule, ruleText, approvedAt: new Date().toISOString() } };
  }
  const message = boundaryDeclinedText(kind, agentLabel);
  return { allowed: false, reason: "declined", rule, message };
}

/**
 * Why an action without an agent must not begin by itself, or null if it may. The operator is never
 * asked.
 */
export function automaticHold(request: Omit<BoundaryRequest, "agent" | "agentLabel">) {
  const stored = readBoundaryRules();
  if (stored.state === "absent") return null;
  const { kind } = request;
  if (stored.state === "unreadable") return boundaryUnreadableHoldText(kind);
  const { verb, matchedRule: rule } = strictestRule(stored.rules, request, null);
  if (!rule || verb === "free") return null;
  return verb === "never" ? boundaryNeverText(kind, null, rule) : boundaryAskFirstText(kind, rule);
}

function strictestRule(
  rules: readonly BoundaryRule[],
  { kind, projectId = null, otherProjectIds = [] }: BoundaryRequest,
  agent: string | null,
): BoundaryVerdict {
  const verdictFor = (id: string | null) => evaluateBoundary(rules, { agent, kind, projectId: id });
  return otherProjectIds
    .map(verdictFor)
    .reduce(
      (strictest, other) => (VERB_RANK[other.verb] > VERB_RANK[strictest.verb] ? other : strictest),
      verdictFor(projectId),
    );
}

export interface DispatchBoundaryResult {
  proceed: boolean;
  /** In the order in which they were requested. */
  allowedAgents: string[];
  /** Agents that get their instructions but no run. */
  supervisedRunHeld: string[];
  refusals: { agentId: string; message: string }[];
  consents: {
    agentId: string;
    kind: "local-dispatch" | "supervised-run";
    ruleText: string;
    approvedAt: string;
  }[];
  /** Why nothing was dispatched at all. */
  holdMessage: string | null;
  proceededUnreadable: boolean;
}

interface DispatchBoundaryRequest {
  projectId: string;
  projectTitle: string;
  agents: readonly string[];
  /** The agents for which a run will be started. Default: all that can have one. */
  managedRunAgents?: readonly string[];
}

/** Checks a dispatch to several agents one by one. Never rejects. */
export async function checkDispatchBoundaries({
  projectId,
  projectTitle: projectLabel,
  agents,
  managedRunAgents,
}: DispatchBoundaryRequest): Promise<DispatchBoundaryResult> {
  const result: DispatchBoundaryResult = {
    proceed: false,
    allowedAgents: [],
    supervisedRunHeld: [],
    refusals: [],
    consents: [],
    holdMessage: null,
    proceededUnreadable: false,
  };
  const allowAll = { ...result, proceed: agents.length > 0, allowedAgents: [...agents] };
  const stored = readBoundaryRules();
  if (stored.state === "absent") return allowAll;
  if (stored.state === "unreadable") {
    const answer = await confirmUnreadableBoundary("local-dispatch", null, stored.error);
    return answer.allowed
      ? { ...allowAll, proceededUnreadable: true }
      : { ...result, holdMessage: answer.message };
  }

  const hasRun = (agentId: string) =>
    managedRunAgents ? managedRunAgents.includes(agentId) : isManagedRunAgent(agentId);
  for (const agentId of agents) {
    const check = async (kind: "local-dispatch" | "supervised-run") => {
      const agentLabel = agentDisplayName(agentId);
      const scope = { projectId, projectLabel };
      const decision = await checkBoundary({ kind, agent: agentId, agentLabel, ...scope });
      if (decision.allowed && decision.consent) {
        const { ruleText, approvedAt } = decision.consent;
        result.consents.push({ agentId, kind, ruleText, approvedAt });
      }
      return decision;
    };
    const decision = await check("local-dispatch");
    if (decision.allowed) {
      result.allowedAgents.push(agentId);
      if (hasRun(agentId) && !(await check("supervised-run")).allowed) {
        result.supervisedRunHeld.push(agentId);
      }
    } else if (decision.reason === "held-unreadable") {
      const holdMessage = boundaryUnreadableText;
      return { ...result, allowedAgents: [], supervisedRunHeld: [], holdMessage };
    } else if (decision.reason === "never") {
      result.refusals.push({ agentId, message: decision.message });
    }
  }
  return { ...result, proceed: result.allowedAgents.length > 0 };
}
