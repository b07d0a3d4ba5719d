import { homedir } from "node:os";
import { fixedAnswer } from "../../common/guard/guardAnswers.js";
import {
  type GuardChoice,
  guardRuleSpec,
  OWN_RULE_NEEDS,
} from "../../common/guard/guardRuleControls.js";
import type { GuardRuleChange } from "../../common/guard/guardSettings.js";
import type { GuardCheckVerdict } from "../../common/guard/guardStatus.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { readGuardSettings, readOwnGuardRules } from "../../main/guard/guardSettingsFile.js";
import { withoutChoices } from "../../main/guard/milderRules.js";
import { type JudgedRuleId, ruleIf, rulesTrippedBy } from "./commandRules.js";
import { rulesTrippedByFile } from "./fileRules.js";
import { type FileSearch, type FileUse, filesSearched, filesUsedBy } from "./fileUses.js";
import { callsInText } from "./shellCalls.js";
import type { ShellPlace } from "./shellScope.js";
import type { Dialect } from "./shellWords.js";
import { JUDGING_MS, OWN_RULES_MS, TooSlowError, withinTime } from "./timeLimits.js";

/** What an agent is about to do: run a command, or use a file tool. */
export type Operation = CommandRun | FileUse | FileSearch;

interface CommandRun {
  command: string;
  dialect: Dialect;
  place: ShellPlace;
}

/** The part of a command beyond this length isn't analysed. */
const COMMAND_MAX_LENGTH = 32 * 1024;

interface Finding {
  rule: string;
  title: string;
  why: string;
  choice: GuardChoice;
}

/**
 * `unconfirmed` are choices in the settings that don't count. Never throws: if an operation can't be
 * judged, the operator decides.
 */
export function judge(
  operation: Operation,
  board: string,
  settings: Uint8Array | undefined,
  unconfirmed: readonly GuardRuleChange[] = [],
): GuardCheckVerdict {
  try {
    const findings = () => findingsOf(operation, board, settings, unconfirmed);
    return withinTime(JUDGING_MS, () => strictest(findings()));
  } catch (error) {
    const isSlow = error instanceof TooSlowError;
    return fixedAnswer(isSlow ? "guard.timeout" : "guard.error", errorMessageOf(error));
  }
}

function strictest(findings: readonly Finding[]): GuardCheckVerdict {
  const tripped = findings.filter(({ choice }) => choice !== "off");
  const first = tripped.find(({ choice }) => choice === "deny") ?? tripped[0];
  if (!first) return { decision: "allowed" };
  const { rule, title, why } = first;
  const others = new Set(tripped.map((finding) => finding.rule).filter((id) => id !== rule));
  return {
    decision: first.choice === "deny" ? "deny" : "ask",
    rule,
    title,
    why,
    also: [...others],
  };
}

function findingsOf(
  operation: Operation,
  board: string,
  bytes: Uint8Array | undefined,
  unconfirmed: readonly GuardRuleChange[],
): Finding[] {
  const { settings: written, state } = readGuardSettings(bytes);
  const settings = withoutChoices(unconfirmed, written);
  const tripped =
    "command" in operation
      ? trippedByCommand(operation, board)
      : filesOf(operation).flatMap((use) => rulesTrippedByFile(use, { board, home: homedir() }));
  const { findings, problems } = ownFindings(operation, bytes);
  const ids = new Set([...tripped, ...problems]);
  return [
    ...[...ids].map((rule) => ({
      rule,
      title: guardRuleSpec(rule)?.title ?? rule,
      why: WHY[rule],
      // If the settings can't be read, the warning about that can't be switched off.
      choice:
        (rule === "custom.invalid" && state === "unreadable" ? "ask" : settings[rule]) ?? "ask",
    })),
    ...findings,
  ];
}

function filesOf(operation: FileUse | FileSearch): FileUse[] {
  return "searched" in operation ? filesSearched(operation) : [operation];
}

function trippedByCommand({ command, dialect, place }: CommandRun, board: string): JudgedRuleId[] {
  const around = { board, home: place.home, command };
  const isTooLong = command.length > COMMAND_MAX_LENGTH;
  const { calls, unread } = callsInText(command.slice(0, COMMAND_MAX_LENGTH), place, dialect);
  return [
    ...calls.flatMap((call) => [
      ...rulesTrippedBy(call, place),
      ...filesUsedBy(call).flatMap((use) => rulesTrippedByFile(use, around)),
    ]),
    ...ruleIf(isTooLong || unread.has("depth"), "exec.too_long"),
    ...ruleIf(!isTooLong && unread.has("unclosed"), "exec.opaque"),
  ];
}

/** The danger behind each rule, shown after its title. */
const WHY: Readonly<Record<JudgedRuleId, string>> = {
  "git.reset_hard": "changes that were never committed would be gone",
  "git.discard_worktree": "changes that were never committed would be gone",
  "git.clean": "files that git never saved would be gone",
  "git.push_force": "commits of others on the server could be gone",
  "git.push_main": "it changes the branch that everybody builds on",
  "git.branch_delete": "commits that are on no other branch would be gone",
  "git.stash_drop": "changes that were put aside would be gone",
  "git.history_rewrite": "old commits could no longer be brought back",
  "git.worktree_force_remove": "changes in that copy that were never committed would be gone",
  "fs.recursive_delete": "everything in the folder would be gone",
  "fs.recursive_delete_root": "far more than one folder's content would be gone",
  "secrets.read": "it usually holds passwords or keys, which could end up in replies and logs",
  "secrets.touch": "it usually holds passwords or keys",
  "record.rewrite": "only Ostrand writes the board's history",
  "path.unresolvable": "nobody can tell which file it would write",
  "guard.controls": "only the operator decides what the guard does",
  "db.destructive": "the data would be gone",
  "os.destructive": "everything on the disk would be gone",
  "os.power": "everything that runs on this computer would end",
  "exec.opaque": "which program it starts can't be seen before it runs",
  "exec.too_long": "it couldn't be read to its end",
  "custom.invalid": `guard.json in the board's record folder can't be read, or a rule in it is broken: ${OWN_RULE_NEEDS}`,
  "custom.timeout": "the board's own rules in guard.json took longer than a second",
  "custom.check_failed": "the board's own rules in guard.json couldn't be tried",
};

// The board's own rules

/** The board's own rules that an operation matches, and any problems with these rules. */
function ownFindings(
  operation: Operation,
  bytes: Uint8Array | undefined,
): { findings: Finding[]; problems: JudgedRuleId[] } {
  const { rules, broken } = readOwnGuardRules(bytes);
  const problems = ruleIf(broken, "custom.invalid");
  const patterns = rules
    .filter(({ choice }) => choice !== "off")
    .map((rule) => ({ rule, expressions: rule.patterns.map(compiled) }));
  if (patterns.some(({ expressions }) => expressions.includes(null)))
    problems.push("custom.invalid");
  if (patterns.length === 0) return { findings: [], problems };

  const texts =
    "command" in operation ? [operation.command] : filesOf(operation).map(({ path }) => path);
  try {
    const tripped = withinTime(OWN_RULES_MS, () =>
      patterns.filter(({ expressions }) =>
        texts.some((text) => expressions.some((expression) => expression?.test(text))),
      ),
    );
    const findings = tripped.map(({ rule: { id, title, choice } }) => ({
      rule: id,
      title,
      why: "a rule of this board in guard.json",
      choice,
    }));
    return { findings, problems };
  } catch (error) {
    problems.push(error instanceof TooSlowError ? "custom.timeout" : "custom.check_failed");
    return { findings: [], problems };
  }
}

function compiled(pattern: string): RegExp | null {
  try {
    return new RegExp(pattern);
  } catch {
    return null;
  }
}
