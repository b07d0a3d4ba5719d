import { GUARD_FIXED } from "./guardRuleControls.js";
import type { GuardCheckVerdict } from "./guardStatus.js";

/** The answer when the guard itself has failed. Settings don't affect it. */
export function fixedAnswer(rule: "guard.error" | "guard.timeout", why: string): GuardStop {
  const title = GUARD_FIXED.find(({ id }) => id === rule)?.title ?? rule;
  return { decision: "ask", rule, title, why, also: [] };
}

/** A verdict that keeps the call from simply going on. */
export type GuardStop = Exclude<GuardCheckVerdict, { decision: "allowed" }> & {
  /** The rule asks for the operator's approval, but nobody could be asked. */
  unasked?: boolean;
};

/**
 * The answer in a supervised run. Claude Code refuses what nobody can be asked about, so the guard
 * says so itself.
 */
export function withoutAsking(stop: GuardStop): GuardStop {
  return stop.decision === "ask" ? { ...stop, unasked: true, decision: "deny" } : stop;
}

/** What the guard prints for Claude Code. `unrecorded` says why the board's record lacks it. */
export function hookAnswer(
  { decision, unasked, title, why, rule, also }: GuardStop,
  unrecorded?: string,
): string {
  const says = decision === "deny" ? "refuses this" : "asks first";
  const reason = unasked ? ", since nobody can be asked during a supervised run" : "";
  const permissionDecisionReason = [
    `Ostrand's guard ${says}${reason}: ${title} — ${why}`,
    `(${[rule, ...also].join(", ")}).`,
    ...(unrecorded ? [`This isn't on the board's record: ${unrecorded}`] : []),
  ].join(" ");
  return JSON.stringify({
    hookSpecificOutput: {
      hookEventName: "PreToolUse",
      permissionDecision: decision,
      permissionDecisionReason,
    },
  });
}
