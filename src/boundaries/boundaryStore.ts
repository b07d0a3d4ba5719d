/**
 * Stores the operator's boundary rules for this page. Rules that can't be read never count as "no
 * rules" and aren't overwritten.
 */
import {
  type BoundaryRule,
  type BoundaryStoreState,
  type BoundaryVerb,
  hasBoundaryRuleShape,
  parseBoundaryRules,
} from "../../common/guard/boundaryRules.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isValidAgentId } from "../agents/agentNames.js";
import {
  isStorageClosed,
  readStoredOrThrow,
  writeStored,
  writeStoredOrThrow,
} from "../lib/storedValues.js";

export const BOUNDARY_RULES_STORAGE_KEY = "corvane.autonomyBoundaries.v1";
/** Raised on the window after each change made in it. */
const BOUNDARY_RULES_CHANGED_EVENT = "corvane:boundary-rules-changed";

/** Calls the listener for changes in this and other windows. Returns a function that stops it. */
export function onBoundaryRulesChange(listener: () => void): () => void {
  const hear = ({ key }: StorageEvent) => {
    // A missing key means that the whole storage was cleared.
    if (key === null || key === BOUNDARY_RULES_STORAGE_KEY) listener();
  };
  window.addEventListener(BOUNDARY_RULES_CHANGED_EVENT, listener);
  window.addEventListener("storage", hear);
  return () => {
    window.removeEventListener(BOUNDARY_RULES_CHANGED_EVENT, listener);
    window.removeEventListener("storage", hear);
  };
}

function isBoundaryRule(value: unknown): value is BoundaryRule {
  return hasBoundaryRuleShape(value) && (value.agent === "*" || isValidAgentId(value.agent));
}

export function readBoundaryRules(): BoundaryStoreState {
  try {
    const text = readStoredOrThrow(BOUNDARY_RULES_STORAGE_KEY);
    return text === null ? { state: "absent" } : parseBoundaryRules(text, isBoundaryRule);
  } catch (error) {
    if (isStorageClosed(error)) return { state: "absent" };
    return { state: "unreadable", error: `storage read threw: ${errorMessageOf(error)}` };
  }
}

type BoundaryChange = { ok: true; rules: BoundaryRule[] } | { ok: false; error: string };

/** The caller must have validated the rule. */
export function addBoundaryRule(rule: Omit<BoundaryRule, "id" | "createdAt">): BoundaryChange {
  const now = new Date();
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, "0");
  const id = `abr-${now.getTime().toString(36)}-${random}`;
  return changeRules((rules) => [...rules, { ...rule, id, createdAt: now.toISOString() }]);
}

export function removeBoundaryRule(id: string): BoundaryChange {
  return changeRules((rules) => rules.filter((rule) => rule.id !== id));
}

export function setBoundaryRuleVerb(id: string, verb: BoundaryVerb): BoundaryChange {
  return changeRules((rules) => rules.map((rule) => (rule.id === id ? { ...rule, verb } : rule)));
}

/** Deletes all rules. This is the only change that also works when they can't be read. */
export function clearBoundaryRules(): { ok: true } | { ok: false; error: string } {
  const change = storeRules([]);
  return change.ok ? { ok: true } : change;
}

/**
 * Called when the rules were lost. It isn't known what they forbade, so the operator is asked every
 * time until he clears them.
 */
export function doubtBoundaryRules(): void {
  writeStored(BOUNDARY_RULES_STORAGE_KEY, "");
}

function changeRules(edit: (rules: readonly BoundaryRule[]) => BoundaryRule[]): BoundaryChange {
  const stored = readBoundaryRules();
  if (stored.state === "unreadable") {
    const error = `stored rules are unreadable (${stored.error}); clear them explicitly first`;
    return { ok: false, error };
  }
  return storeRules(edit(stored.state === "valid" ? stored.rules : []));
}

function storeRules(rules: BoundaryRule[]): BoundaryChange {
  try {
    const text = rules.length === 0 ? null : JSON.stringify({ version: 1, rules });
    writeStoredOrThrow(BOUNDARY_RULES_STORAGE_KEY, text);
  } catch (error) {
    return { ok: false, error: `storage write failed: ${errorMessageOf(error)}` };
  }
  window.dispatchEvent(new Event(BOUNDARY_RULES_CHANGED_EVENT));
  return { ok: true, rules };
}
