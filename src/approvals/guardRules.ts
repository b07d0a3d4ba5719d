import type { GuardActivityRow } from "../../common/board/opsSnapshot.js";
import {
  GUARD_FIXED,
  GUARD_RULES,
  type GuardChoice,
  type GuardRule,
  type GuardRuleGroupId,
  guardRuleSpec,
  isFixedGuardAnswer,
  offMeansFor,
} from "../../common/guard/guardRuleControls.js";
import type {
  GuardRuleChange,
  GuardRulesRead,
  GuardSettingsProblem,
} from "../../common/guard/guardSettings.js";

/**
 * A successful read of a board's guard settings. The settings file itself may still be missing or
 * invalid.
 */
export type GuardSettingsRead = Extract<GuardRulesRead, { ok: true }>;

export const guardChoiceLabels: Readonly<Record<GuardChoice, string>> = {
  deny: "Refuse",
  ask: "Ask me",
  off: "Off",
};

const guardSavedVerbs: Readonly<Record<GuardChoice, string>> = {
  deny: "is refused",
  ask: "asks you first",
  off: "is off",
};

export function guardRulesInGroup(group: GuardRuleGroupId): GuardRule[] {
  return GUARD_RULES.filter((rule) => rule.group === group);
}

const EVERY_CHOICE: readonly GuardChoice[] = ["deny", "ask", "off"];

/** Built-in rules may limit the choices; a board's own rules allow all of them. */
export function guardRuleChoices(id: string): readonly GuardChoice[] {
  return guardRuleSpec(id)?.choices ?? EVERY_CHOICE;
}

export function guardRuleTitle(id: string, read: GuardSettingsRead | null): string {
  const known = [
    guardRuleSpec(id),
    customRule(id, read),
    GUARD_FIXED.find((each) => each.id === id),
  ];
  return known.find((rule) => rule !== undefined)?.title ?? id;
}

function customRule(id: string, read: GuardSettingsRead | null) {
  return read?.custom.find((rule) => rule.id === id);
}

/** What the guard does at present. Undefined if the board has no such rule. */
export function guardRuleChoice(
  id: string,
  read: GuardSettingsRead | null,
): GuardChoice | undefined {
  // The id comes from the record or the settings file, so it could be a name like `constructor`.
  return read && Object.hasOwn(read.settings, id)
    ? read.settings[id]
    : customRule(id, read)?.choice;
}

/** What is lost if all these rules are switched off at once. Each sentence appears once. */
export function offMeansForSet(ids: readonly string[], read: GuardSettingsRead | null): string[] {
  const choiceOf = (id: string) => (ids.includes(id) ? "off" : guardRuleChoice(id, read));
  return [...new Set(ids.map((id) => offMeansFor(id, choiceOf)))];
}

const UNCHANGEABLE: readonly GuardSettingsProblem[] = [
  "disabled_not_a_list",
  "decisions_not_an_object",
  "inexact_numbers",
];

/** Whether the file can be rewritten without losing something that was written into it by hand. */
export function guardRulesEditable(read: GuardSettingsRead | null): read is GuardSettingsRead {
  return (
    read !== null &&
    read.state !== "unreadable" &&
    !read.problems.some((problem) => UNCHANGEABLE.includes(problem))
  );
}

export function guardRulesSummary(read: GuardSettingsRead): string {
  const changed =
    GUARD_RULES.filter((rule) => guardRuleChoice(rule.id, read) !== rule.default).length +
    read.custom.filter((rule) => rule.choice !== rule.default).length;
  const total = GUARD_RULES.length + read.custom.length;
  return `Every rule (${total}): ${changed === 0 ? "all as shipped" : `${changed} not as shipped`}`;
}

export function guardSavedHeadline(
  changes: readonly GuardRuleChange[],
  read: GuardSettingsRead | null,
): string {
  const parts = changes.map(
    ({ rule, choice }) => `${guardRuleTitle(rule, read)} ${guardSavedVerbs[choice]}`,
  );
  return `Saved: ${parts.join("; ")}.`;
}

/** These rules once couldn't be switched off in `guard.json`. Now every rule can. */
const formerFloorRules = [
  "record.rewrite",
  "path.unresolvable",
  "exec.too_long",
  "custom.invalid",
  "acp.board_record_write",
];

/** Returns those that are off although the record shows no change by the operator. */
export function formerFloorState(read: GuardSettingsRead | null): {
  ids: string[];
  recordChecked: boolean;
} {
  if (read?.state !== "ok") return { ids: [], recordChecked: true };
  const { recordedRules } = read;
  return {
    ids: formerFloorRules.filter(
      (id) => guardRuleChoice(id, read) === "off" && !recordedRules?.includes(id),
    ),
    recordChecked: recordedRules !== null,
  };
}

// What the operator can do about one recorded decision

export function guardRowRuleIds({ rule, also }: Pick<GuardActivityRow, "rule" | "also">): string[] {
  return [...new Set([rule, ...also])];
}

interface GuardRowActions {
  /** The changes that would let such a command run. */
  allow?: GuardRuleChange[];
  /** The changes that would make the guard ask instead of refusing. */
  askInstead?: GuardRuleChange[];
}

export function guardRowActions(
  row: Pick<GuardActivityRow, "rule" | "also" | "decision">,
  read: GuardSettingsRead | null,
): GuardRowActions {
  if (!guardRulesEditable(read)) return {};
  const rules = guardRowRuleIds(row).map((id) => ({ id, choice: guardRuleChoice(id, read) }));
  if (rules.some(({ id, choice }) => choice === undefined || isFixedGuardAnswer(id))) return {};

  const refusing = rules.filter(({ choice }) => choice === "deny");
  const offer = (affected: typeof rules, choice: GuardChoice) =>
    affected.length > 0 && affected.every(({ id }) => guardRuleChoices(id).includes(choice))
      ? affected.map(({ id }) => ({ rule: id, choice }))
      : undefined;
  const allow = rules.some(({ choice }) => choice !== "off") && offer(rules, "off");
  const askInstead = row.decision === "deny" && offer(refusing, "ask");
  return { ...(allow && { allow }), ...(askInstead && { askInstead }) };
}
