import { agentPrograms, programOfSlug } from "../agents/agentPrograms.js";
import { errorMessageOf } from "../lib/errorMessage.js";
import { isJsonObject, parseJsonOrThrow } from "../lib/json.js";

/** The kinds of action that a boundary rule can cover. */
export const ACTION_KINDS = [
  "local-dispatch",
  "supervised-run",
  "hosted-review",
  "fleet-call",
  "drift-compare",
] as const;
export type ActionKind = (typeof ACTION_KINDS)[number];

/** The names used in refusals and questions. */
export const ACTION_LABELS: Record<ActionKind, string> = {
  "local-dispatch": "a local agent handoff",
  "supervised-run": "a supervised run start",
  "hosted-review": "a hosted review",
  "fleet-call": "a fleet call",
  "drift-compare": "a decision comparison",
};

export type BoundaryVerb = "free" | "ask-first" | "never";

/** If several rules match, the one with the highest rank wins. */
export const VERB_RANK: Record<BoundaryVerb, number> = { never: 3, "ask-first": 2, free: 1 };

/** The operator's rule on what agents may start without asking. `*` matches everything. */
export interface BoundaryRule {
  id: string;
  /** An agent id, compared exactly. */
  agent: string;
  kind: ActionKind | "*";
  projectId: string;
  verb: BoundaryVerb;
  note?: string;
  createdAt: string;
}

/** The action to judge. Null matches only `*`. */
export interface BoundaryInput {
  kind: ActionKind;
  agent: string | null;
  projectId: string | null;
}

export interface BoundaryVerdict {
  verb: BoundaryVerb;
  /** Null when no rule matched. */
  matchedRule: BoundaryRule | null;
}

/** The strictest matching rule decides; among equals, the first. */
export function evaluateBoundary(
  rules: readonly BoundaryRule[],
  input: BoundaryInput,
): BoundaryVerdict {
  let winner: BoundaryRule | null = null;
  for (const rule of rules) {
    const matches =
      (rule.kind === "*" || rule.kind === input.kind) &&
      (rule.agent === "*" || rule.agent === input.agent) &&
      (rule.projectId === "*" || rule.projectId === input.projectId);
    if (matches && (!winner || VERB_RANK[rule.verb] > VERB_RANK[winner.verb])) winner = rule;
  }
  return { verb: winner?.verb ?? "free", matchedRule: winner };
}

export function describeRuleScope(
  rule: Pick<BoundaryRule, "agent" | "kind" | "projectId" | "note">,
): string {
  return [
    `agent: ${rule.agent === "*" ? "any agent" : rule.agent}`,
    `lane: ${rule.kind === "*" ? "any lane" : rule.kind}`,
    `project: ${rule.projectId === "*" ? "all projects" : rule.projectId}`,
    ...(rule.note ? [`note: ${rule.note}`] : []),
  ].join(", ");
}

/** The agent id for a display label, or null when no built-in agent has that label. */
export function agentIdFromLabel(label: string): string | null {
  const name = label.trim().toLowerCase();
  const program = programOfSlug(name.replaceAll(" ", "-"));
  if (program && agentPrograms[program].builtIn) return program;
  return OTHER_LABELS.get(name) ?? null;
}

const OTHER_LABELS: ReadonlyMap<string, string> = new Map([
  ["cursor agent", "cursor"],
  ["copilot", "copilot"],
  ["github copilot", "copilot"],
]);

/**
 * If any rule is invalid, the whole store counts as unreadable, because the invalid one may be a
 * `never`.
 */
export type BoundaryStoreState =
  | { state: "absent" }
  | { state: "unreadable"; error: string }
  | { state: "valid"; rules: BoundaryRule[] };

/** Parses the stored rules. The page and the main process each pass their own check for a rule. */
export function parseBoundaryRules(
  text: string,
  isRule: (value: unknown) => value is BoundaryRule,
): Exclude<BoundaryStoreState, { state: "absent" }> {
  const unreadable = (error: string) => ({ state: "unreadable", error }) as const;
  let value: unknown;
  try {
    value = parseJsonOrThrow(text);
  } catch (error) {
    return unreadable(`corrupt JSON: ${errorMessageOf(error)}`);
  }
  if (!isJsonObject(value)) return unreadable("stored value is not an object");
  if (value.version !== 1 || !Array.isArray(value.rules)) {
    return unreadable("unsupported version or missing rules array");
  }
  const stored: unknown[] = value.rules;
  const rules = stored.filter(isRule);
  return rules.length === stored.length
    ? { state: "valid", rules }
    : unreadable("a stored rule failed shape validation");
}

/** Checks only the shape of a rule. Any text is accepted as the agent's name. */
export function hasBoundaryRuleShape(value: unknown): value is BoundaryRule {
  if (!isJsonObject(value)) return false;
  const { id, agent, kind, projectId, verb, note, createdAt } = value;
  return (
    [id, agent, projectId].every((field) => typeof field === "string" && field !== "") &&
    (kind === "*" || ACTION_KINDS.some((known) => known === kind)) &&
    typeof verb === "string" &&
    Object.hasOwn(VERB_RANK, verb) &&
    (note === undefined || typeof note === "string") &&
    typeof createdAt === "string"
  );
}

export type BoundarySyncResult = { ok: true; count: number } | { ok: false; error: string };
