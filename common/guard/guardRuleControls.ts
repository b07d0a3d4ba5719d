/**
 * The rules of the command guard that the operator can set for each board. The page and the guard's
 * own program both read them here.
 */

/** Refuse the operation, ask the operator, or let it pass without a record. */
export type GuardChoice = "deny" | "ask" | "off";

/**
 * Shared by the entries that offer every choice. Without `as const` its items would be plain
 * strings, and the catalogue's `satisfies` check would reject them as choices.
 */
const ALL = ["deny", "ask", "off"] as const;

/** In the order in which the page shows them. */
export const GUARD_RULE_GROUPS = [
  { id: "git", label: "Git" },
  { id: "files", label: "Deleting files" },
  { id: "secrets", label: "Keys and credentials" },
  { id: "record", label: "The board’s record" },
  { id: "system", label: "Databases, disks and power" },
  { id: "unread", label: "Commands the guard can’t read" },
  { id: "settings", label: "Your own rules in guard.json" },
  { id: "editor", label: "Governed editors" },
] as const;

/**
 * Derived from the list of groups, so a rule that names a group without a heading doesn't compile.
 */
export type GuardRuleGroupId = (typeof GUARD_RULE_GROUPS)[number]["id"];

/**
 * The union of the ids as literally written in `CATALOGUE`. It exists only because the catalogue
 * is declared `as const`; with an ordinary type annotation there, this would widen to `string`.
 */
export type GuardRuleId = (typeof CATALOGUE)[number]["id"];

export interface GuardRule extends CatalogueRule {
  id: GuardRuleId;
}

/**
 * The form that each catalogue entry is checked against. Its `id` is a plain string because
 * `GuardRuleId` is derived from the catalogue: checking the entries against `GuardRule` would make
 * the type depend on itself. `GuardRule` narrows the id afterwards.
 */
interface CatalogueRule {
  id: string;
  group: GuardRuleGroupId;
  title: string;
  /** The decision when the board's settings don't mention the rule. */
  default: "deny" | "ask";
  /**
   * Not every rule offers all three: `acp.bypass_mode` has only deny and off. The type doesn't
   * check that `default` is among the choices, so keep the two in step when editing an entry.
   */
  choices: readonly GuardChoice[];
  /** What the operator risks by switching the rule off. Default: `OFF_MEANS_DEFAULT`. */
  offMeans?: string;
  /** Replaces `offMeans` while another rule doesn't refuse the same operations. */
  offMeansWhen?: { rule: string; off: string; ask: string };
  note?: string;
}

/** Lies in the board's record folder. */
export const GUARD_SETTINGS_FILE = "guard.json";

/** Continues the sentence that a rule in the board's own `rules` is broken. */
export const OWN_RULE_NEEDS =
  "each rule needs an “id” of its own, a list of “patterns” (regular expressions), and the “decision” ask or deny";

/**
 * Used for a rule without `offMeans`, such as `git.reset_hard`, and also for an id that isn't in
 * the catalogue. The wording must therefore fit any kind of command.
 */
export const OFF_MEANS_DEFAULT =
  "That kind of command then runs without a stop, and the guard records nothing about it.";

/** Undefined for the guard's fixed answers and for the board's own rules. */
export function guardRuleSpec(id: string): GuardRule | undefined {
  // The lookup goes through a map, so an id from outside such as "constructor" gives undefined and
  // not an inherited member, as it would with a plain object.
  return RULES_BY_ID.get(id);
}

/**
 * True for `guard.error` and `guard.timeout` only. False doesn't mean that the rule can be set,
 * because an unknown id gives false too; `guardRuleSpec` tells those two cases apart.
 */
export function isFixedGuardAnswer(id: string): boolean {
  return GUARD_FIXED.some((answer) => answer.id === id);
}

/**
 * What the operator risks by switching a rule off. `choiceOf` returns the setting that another rule
 * will have at that time, or undefined for its default.
 */
export function offMeansFor(
  id: string,
  choiceOf: (id: string) => GuardChoice | undefined = () => undefined,
): string {
  // The empty object stands in for an unknown id, so that it takes the same path as a rule without
  // texts and gets the default instead of throwing.
  const { offMeansWhen, offMeans = OFF_MEANS_DEFAULT } = guardRuleSpec(id) ?? {};
  if (!offMeansWhen) return offMeans;
  // The other rule's setting counts first, then its shipped default, and "deny" if the catalogue
  // has no such rule. For `record.rewrite` with nothing set, `guard.controls` supplies its
  // default, deny, so the plain `offMeans` is returned. `record.rewrite` and `guard.controls` name
  // each other, but this can't loop: only the other rule's choice is read, never its warning.
  // `offMeansWhen.rule` is a plain string, so the compiler won't catch a misspelt id, which would
  // end at "deny".
  const other = choiceOf(offMeansWhen.rule) ?? guardRuleSpec(offMeansWhen.rule)?.default ?? "deny";
  // `offMeans` is worded for the case where the other rule still refuses, which is why
  // `offMeansWhen` has no text for deny. After this test only "off" and "ask" are left, exactly
  // its two keys.
  return other === "deny" ? offMeans : offMeansWhen[other];
}

/**
 * Answers that follow from a failure of the guard itself. They always ask the operator and can't be
 * set.
 */
export const GUARD_FIXED = [
  { id: "guard.error", title: "the guard could not evaluate this command", decision: "ask" },
  { id: "guard.timeout", title: "this command is too complex to check in time", decision: "ask" },
] as const;

/**
 * Describes both entries of `GUARD_FIXED`, the failure and the timeout, and has to change with
 * them. `fixedAnswer` builds those answers without looking at any setting.
 */
export const GUARD_FIXED_SAYS =
  "When the guard itself fails on a command, or runs out of time on it, it asks you: that is the guard failing, not a rule about commands, so it stays on.";

/** Group by group, in the order in which the page shows them. */
const CATALOGUE = [
  { id: "git.reset_hard", group: "git", title: "git reset --hard", default: "ask", choices: ALL },
  {
    id: "git.discard_worktree",
    group: "git",
    title: "git checkout -- / git restore",
    default: "ask",
    choices: ALL,
  },
  { id: "git.clean", group: "git", title: "git clean -f", default: "ask", choices: ALL },
  { id: "git.push_force", group: "git", title: "git push --force", default: "ask", choices: ALL },
  {
    id: "git.push_main",
    group: "git",
    title: "git push to main / master",
    default: "ask",
    choices: ALL,
  },
  { id: "git.branch_delete", group: "git", title: "git branch -D", default: "ask", choices: ALL },
  {
    id: "git.stash_drop",
    group: "git",
    title: "git stash drop / clear",
    default: "ask",
    choices: ALL,
  },
  {
    id: "git.history_rewrite",
    group: "git",
    title: "git filter-branch / filter-repo / reflog expire / gc --prune=now / update-ref -d",
    default: "ask",
    choices: ALL,
  },
  {
    id: "git.worktree_force_remove",
    group: "git",
    title: "git worktree remove --force",
    default: "ask",
    choices: ALL,
  },
  {
    id: "fs.recursive_delete",
    group: "files",
    title: "recursive delete",
    default: "ask",
    choices: ALL,
  },
  {
    id: "fs.recursive_delete_root",
    group: "files",
    title: "recursive delete of a root, home, drive or the current directory",
    default: "deny",
    choices: ALL,
  },
  {
    id: "secrets.read",
    group: "secrets",
    title: "reading a secret file",
    default: "deny",
    choices: ALL,
    offMeans:
      "Agents can then read key and credential files, and what they read can end up in their replies and logs.",
  },
  {
    id: "secrets.touch",
    group: "secrets",
    title: "touching a secret file",
    default: "ask",
    choices: ALL,
  },
  {
    id: "record.rewrite",
    group: "record",
    title: "writing into the board's own record",
    default: "deny",
    choices: ALL,
    offMeans:
      "Agents' file tools can then write into this board's record: its history and the files that anchor it. They still can't write guard.json.",
    offMeansWhen: {
      rule: "guard.controls",
      off: "Agents' file tools can then write into this board's record, guard.json included: its history, the files that anchor it, and these settings.",
      ask: "Agents' file tools can then write into this board's record: its history and the files that anchor it. Writing guard.json still asks you first.",
    },
  },
  {
    id: "path.unresolvable",
    group: "record",
    title: "writing through a device path the guard cannot place",
    default: "deny",
    choices: ALL,
    offMeans:
      "Writes through these paths then go unchecked. The guard can't tell where they land, so one could reach this board's record. One whose file name could be guard.json is still refused.",
    offMeansWhen: {
      rule: "guard.controls",
      off: "Writes through these paths then go unchecked. The guard can't tell where they land, so one could reach this board's record or guard.json.",
      ask: "Writes through these paths then go unchecked. The guard can't tell where they land, so one could reach this board's record. One whose file name could be guard.json still asks you first.",
    },
  },
  {
    id: "guard.controls",
    group: "record",
    title: "changing the guard's own settings",
    default: "deny",
    choices: ALL,
    offMeans:
      "Agents' shell commands can then change these guard settings, including switching any rule off. Their file tools are still refused while writing into the board's record is.",
    offMeansWhen: {
      rule: "record.rewrite",
      off: "Agents can then change these guard settings themselves, including switching any rule off.",
      ask: "Agents' shell commands can then change these guard settings, including switching any rule off. Their file tools still ask you first while writing into the board's record does.",
    },
    note: "It checks file tools, and shell commands that name guard.json; not every way a shell can write a file.",
  },
  {
    id: "acp.board_record_write",
    group: "record",
    title: "changing the board's own record",
    default: "deny",
    choices: ALL,
    offMeans:
      "An agent working through a governed editor can then change this board's record. Its file edits still can't change guard.json.",
    offMeansWhen: {
      rule: "guard.controls",
      off: "An agent working through a governed editor can then change this board's record, guard.json included.",
      ask: "An agent working through a governed editor can then change this board's record. Its file edits to guard.json still ask you first.",
    },
  },
  {
    id: "db.destructive",
    group: "system",
    title: "DROP / TRUNCATE / FLUSHALL / migrate reset",
    default: "ask",
    choices: ALL,
  },
  {
    id: "os.destructive",
    group: "system",
    title: "format / mkfs / diskpart / dd onto a device",
    default: "deny",
    choices: ALL,
  },
  { id: "os.power", group: "system", title: "shutdown / reboot", default: "ask", choices: ALL },
  {
    id: "exec.opaque",
    group: "unread",
    title: "a command the guard cannot read",
    default: "ask",
    choices: ALL,
    offMeans:
      "A command whose words the guard can't see (held in a variable or an encoded body) then runs without a stop, whatever it does.",
  },
  {
    id: "exec.too_long",
    group: "unread",
    title: "a command line too long to check",
    default: "ask",
    choices: ALL,
    offMeans:
      "Parts of a command the guard couldn't read to the end then run unchecked: anything past the first 32 KB, and commands fed through a pipeline, xargs, parallel or process substitutions beyond what it follows. What it did read still decides.",
  },
  {
    id: "custom.invalid",
    group: "settings",
    title: "operator guard configuration needs attention",
    default: "ask",
    choices: ALL,
    offMeans:
      "A broken rule in guard.json, or a link to a standing rule that can't be read, is then skipped without telling you.",
  },
  {
    id: "custom.timeout",
    group: "settings",
    title: "an operator rule ran past its deadline",
    default: "ask",
    choices: ALL,
    offMeans:
      "When your own guard.json rules take too long to check, the command then runs without them.",
  },
  {
    id: "custom.check_failed",
    group: "settings",
    title: "the operator rules in guard.json couldn't be checked",
    default: "ask",
    choices: ALL,
    offMeans:
      "When your own guard.json rules can't be checked, the command then runs without them.",
  },
  {
    id: "acp.bypass_mode",
    group: "editor",
    title: "switching to a bypass-permission mode",
    default: "deny",
    choices: ["deny", "off"],
    offMeans:
      "A governed editor can then switch an agent into a mode where it stops asking, so what it runs no longer reaches the guard.",
  },
] as const satisfies readonly CatalogueRule[];

/**
 * The same array under a wider type. In the literal type of `CATALOGUE`, an entry without
 * `offMeans` or `note` doesn't have that property at all, whereas here they are optional on every
 * rule. The assignment also checks each entry against `GuardRule`, and the order for the page is
 * kept.
 */
export const GUARD_RULES: readonly GuardRule[] = CATALOGUE;

/**
 * Built once, when the module loads, and it has to come after `GUARD_RULES`. `guardRuleSpec` and
 * `offMeansFor` stand above it but read it only when called, so neither may be called while this
 * module is still loading. If two entries had the same id, the later one would win here while both
 * stayed in the list.
 */
const RULES_BY_ID: ReadonlyMap<string, GuardRule> = new Map(
  GUARD_RULES.map((rule) => [rule.id, rule]),
);
