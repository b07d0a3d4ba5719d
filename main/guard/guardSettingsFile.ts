import {
  GUARD_RULES,
  type GuardChoice,
  guardRuleSpec,
  isFixedGuardAnswer,
} from "../../common/guard/guardRuleControls.js";
import type {
  CustomGuardRule,
  GuardChangeRefusal,
  GuardRuleChange,
  GuardSettingsProblem,
  GuardSettingsView,
} from "../../common/guard/guardSettings.js";
import {
  type OrderedJson,
  type OrderedObject,
  readOrderedJson,
  writeOrderedJson,
} from "./orderedJson.js";

/**
 * Reads and changes `guard.json` in the same way as the guard program, and leaves everything else
 * in the file unchanged. If it isn't certain that both would read or write a file identically,
 * changes are refused.
 */

/** Also switches off the rule about bypass modes, if it is exactly true. */
const ALLOW_BYPASS_KEY = "acpAllowBypassModes";
const BYPASS_RULE = "acp.bypass_mode";
/** This rule was once part of another one. If that one is set to deny, so is this. */
const SPLIT_RULE = "git.worktree_force_remove";
const SPLIT_FROM = "git.history_rewrite";

// Reading

/** Undefined when the file doesn't exist. */
export function readGuardSettings(bytes: Uint8Array | undefined): GuardSettingsView {
  const file = decode(bytes);
  const document: OrderedObject = file.state === "ok" ? file.document : new Map();
  const { settings, custom } = settingsOf(document);
  return {
    state: file.state,
    problems: file.state === "ok" ? problemsOf(file) : [],
    settings: Object.fromEntries(settings),
    custom: custom.map(({ patterns: _, ...rule }) => rule),
  };
}

/** One of the board's own rules, with its patterns as the guard applies them. */
interface OwnGuardRule extends CustomGuardRule {
  patterns: string[];
}

/**
 * `broken` means that an entry isn't a valid rule, so the guard can't do what the file asks for.
 */
export function readOwnGuardRules(bytes: Uint8Array | undefined): {
  rules: OwnGuardRule[];
  broken: boolean;
} {
  const file = decode(bytes);
  if (file.state !== "ok") return { rules: [], broken: file.state === "unreadable" };
  const problems = problemsOf(file);
  const broken = problems.includes("rules_not_a_list") || problems.includes("rule_broken");
  return { rules: settingsOf(file.document).custom, broken };
}

type DecodedFile =
  { state: "absent" | "unreadable" } | { state: "ok"; document: OrderedObject; exact: boolean };

function decode(bytes: Uint8Array | undefined): DecodedFile {
  if (bytes === undefined) return { state: "absent" };
  try {
    // The guard program also refuses a byte-order mark.
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    const read = readOrderedJson(text);
    return read?.value instanceof Map
      ? { state: "ok", document: read.value, exact: read.exact }
      : { state: "unreadable" };
  } catch {
    return { state: "unreadable" };
  }
}

function problemsOf(file: { document: OrderedObject; exact: boolean }): GuardSettingsProblem[] {
  const present = (member: string) => file.document.get(member);
  const { document } = file;
  const rules = present("rules");
  return [
    ...(document.has("disabled") && !Array.isArray(present("disabled"))
      ? ["disabled_not_a_list" as const]
      : []),
    ...(document.has("decisions") && !(present("decisions") instanceof Map)
      ? ["decisions_not_an_object" as const]
      : []),
    ...(document.has("rules") && !Array.isArray(rules) ? ["rules_not_a_list" as const] : []),
    ...(Array.isArray(rules) && rules.length > customRules(document).length
      ? ["rule_broken" as const]
      : []),
    ...(file.exact ? [] : ["inexact_numbers" as const]),
  ];
}

interface Settings {
  /** Every rule that the guard knows. */
  settings: Map<string, GuardChoice>;
  custom: OwnGuardRule[];
}

function settingsOf(document: OrderedObject): Settings {
  const off = disabledRules(document);
  const decided = decisionsOf(document);
  const choiceOf = (id: string, otherwise: "ask" | "deny"): GuardChoice =>
    off.has(id) ? "off" : (decided.get(id) ?? otherwise);
  const bypass = document.get(ALLOW_BYPASS_KEY) === true || off.has(BYPASS_RULE) ? "off" : "deny";
  return {
    settings: new Map(
      GUARD_RULES.map((rule) => [
        rule.id,
        rule.id === BYPASS_RULE ? bypass : choiceOf(rule.id, rule.default),
      ]),
    ),
    custom: customRules(document).map((rule) => ({
      ...rule,
      choice: choiceOf(rule.id, rule.default),
    })),
  };
}

function disabledRules(document: OrderedObject): Set<string | undefined> {
  const disabled = document.get("disabled");
  const names = Array.isArray(disabled) ? disabled.map(nameOfEntry) : [];
  return new Set(names.filter((name) => name !== undefined && !isFixedGuardAnswer(name)));
}

/**
 * The guard program converts every entry to text before it compares them. Some values look
 * different in its language.
 */
function nameOfEntry(entry: OrderedJson): string | undefined {
  if (typeof entry === "string") return entry;
  if (entry === null) return "None";
  if (typeof entry === "boolean") return entry ? "True" : "False";
  if (typeof entry !== "number") return undefined;
  const size = Math.abs(entry);
  return size < 1e16 && (size >= 1e-4 || entry === 0) ? String(entry) : undefined;
}

function decisionsOf(document: OrderedObject): Map<string, "ask" | "deny"> {
  const decided = new Map<string, "ask" | "deny">();
  const decisions = document.get("decisions");
  for (const [id, value] of decisions instanceof Map ? decisions : []) {
    const decision = typeof value === "string" ? value.toLowerCase() : undefined;
    if (isDecision(decision) && !isFixedGuardAnswer(id)) decided.set(id, decision);
  }
  if (!decided.has(SPLIT_RULE) && decided.get(SPLIT_FROM) === "deny") {
    decided.set(SPLIT_RULE, "deny");
  }
  return decided;
}

function isDecision(value: unknown): value is "ask" | "deny" {
  return value === "ask" || value === "deny";
}

/** The board's own rules as written. The guard program checks their patterns. */
function customRules(document: OrderedObject): Omit<OwnGuardRule, "choice">[] {
  const listed = new Map<string, Omit<OwnGuardRule, "choice">>();
  const rules = document.get("rules");
  for (const rule of Array.isArray(rules) ? rules : []) {
    if (!(rule instanceof Map)) continue;
    const id = pyStrip(rule.get("id"));
    const list = rule.get("patterns");
    const patterns = (Array.isArray(list) ? list : []).map(pyStrip).filter(Boolean);
    const written = rule.get("decision") || "ask";
    const decision = typeof written === "string" ? written.toLowerCase() : undefined;
    if (id === "" || patterns.length === 0 || !isDecision(decision)) continue;
    if (guardRuleSpec(id) || isFixedGuardAnswer(id) || listed.has(id)) continue;
    const title = rule.get("title");
    listed.set(id, {
      id,
      title: typeof title === "string" && title ? title : id,
      default: decision,
      patterns,
    });
  }
  return [...listed.values()];
}

/** White space as the guard program defines it, which differs from JavaScript. */
const PY_SPACE =
  "[\\t-\\r\\x1c-\\x20\\x85\\xa0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000]";
/** Without the lookbehind, a long run of blanks inside a text would take quadratic time. */
const PY_ENDS = new RegExp(`^${PY_SPACE}+|(?<!${PY_SPACE})${PY_SPACE}+$`, "g");

/** The trimmed text; empty when the value isn't a string. */
function pyStrip(value: OrderedJson | undefined): string {
  return typeof value === "string" ? value.replace(PY_ENDS, "") : "";
}

// Changing

type AppliedGuardChanges =
  | {
      ok: true;
      text: string;
      /** The previous setting of each changed rule. */
      from: Map<string, GuardChoice>;
    }
  | { ok: false; reason: GuardChangeRefusal; rule?: string };

/** The new content of the file, checked so that the guard program reads exactly these changes. */
export function applyGuardChanges(
  bytes: Uint8Array | undefined,
  changes: readonly GuardRuleChange[],
): AppliedGuardChanges {
  if (changes.length === 0) return refused("no_changes");
  const file = decode(bytes);
  if (file.state === "unreadable") return refused("unreadable");
  const document: OrderedObject = file.state === "ok" ? file.document : new Map();
  const problems = file.state === "ok" ? problemsOf(file) : [];
  for (const problem of ["disabled_not_a_list", "decisions_not_an_object"] as const) {
    if (problems.includes(problem)) return refused(problem);
  }
  if (problems.includes("inexact_numbers")) return refused("not_preserved");

  const before = choicesOf(document);
  for (const { rule, choice } of changes) {
    if (isFixedGuardAnswer(rule)) return refused("fixed", rule);
    if (!before.has(rule)) return refused("unknown_rule", rule);
    const offered = guardRuleSpec(rule)?.choices ?? ["deny", "ask", "off"];
    if (!offered.includes(choice)) return refused("choice_not_offered", rule);
  }

  for (const change of changes) applyOne(document, change);
  const wanted = new Map([
    ...before,
    ...changes.map(({ rule, choice }) => [rule, choice] as const),
  ]);
  keepOthers(document, wanted);
  dropEmpty(document);

  const text = writeOrderedJson(document);
  const after = decode(Buffer.from(text));
  const readBack = after.state === "ok" ? choicesOf(after.document) : new Map();
  const lost = [...wanted].find(([rule, choice]) => readBack.get(rule) !== choice);
  if (lost) return refused("not_preserved", lost[0]);
  const named = new Set(changes.map(({ rule }) => rule));
  return { ok: true, text, from: new Map([...before].filter(([rule]) => named.has(rule))) };
}

function refused(reason: GuardChangeRefusal, rule?: string): AppliedGuardChanges {
  return { ok: false, reason, ...(rule !== undefined && { rule }) };
}

/** The settings of all rules, including the board's own. */
function choicesOf(document: OrderedObject): Map<string, GuardChoice> {
  const { settings, custom } = settingsOf(document);
  return new Map([...settings, ...custom.map(({ id, choice }) => [id, choice] as const)]);
}

function applyOne(document: OrderedObject, { rule, choice }: GuardRuleChange): void {
  const disabled = document.get("disabled");
  if (Array.isArray(disabled)) {
    document.set(
      "disabled",
      disabled.filter((entry) => nameOfEntry(entry) !== rule),
    );
  }
  const decisions = document.get("decisions");
  if (decisions instanceof Map) decisions.delete(rule);
  if (rule === BYPASS_RULE && choice !== "off" && document.get(ALLOW_BYPASS_KEY) === true) {
    document.delete(ALLOW_BYPASS_KEY);
  }

  if (choice === "off") {
    const others = document.get("disabled");
    document.set("disabled", [...(Array.isArray(others) ? others : []), rule]);
  } else if (choicesOf(document).get(rule) !== choice) {
    decide(document, rule, choice);
  }
}

function decide(document: OrderedObject, rule: string, choice: GuardChoice): void {
  const decisions = document.get("decisions");
  if (decisions instanceof Map) decisions.set(rule, choice);
  else document.set("decisions", new Map([[rule, choice]]));
}

/**
 * Setting one rule can change another that depends on it. Each such rule gets an explicit entry
 * with its previous setting.
 */
function keepOthers(document: OrderedObject, wanted: ReadonlyMap<string, GuardChoice>): void {
  const { settings } = settingsOf(document);
  for (const [rule, choice] of settings) {
    const before = wanted.get(rule);
    if (before !== undefined && before !== "off" && before !== choice) {
      decide(document, rule, before);
    }
  }
}

function dropEmpty(document: OrderedObject): void {
  const disabled = document.get("disabled");
  if (Array.isArray(disabled) && disabled.length === 0) document.delete("disabled");
  const decisions = document.get("decisions");
  if (decisions instanceof Map && decisions.size === 0) document.delete("decisions");
}
