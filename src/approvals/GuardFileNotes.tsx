/*
 * Explains to the operator what is unusual about the board's guard settings, in three separate
 * notices. One reports a file that is absent, unreadable or partly wrong, one asks about milder
 * rules that nobody confirmed, and one names protections that are switched off. They derive what
 * they show from the settings read they are given and keep no state. Only the question about
 * milder rules changes anything, by passing a list of choices to the shared save function.
 */
import { OWN_RULE_NEEDS } from "../../common/guard/guardRuleControls.js";
import type { GuardSettingsProblem } from "../../common/guard/guardSettings.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { userMessage } from "../lib/userMessage.js";
import {
  formerFloorState,
  type GuardSettingsRead,
  guardChoiceLabels,
  guardRulesEditable,
  guardRuleTitle,
} from "./guardRules.js";
import type { GuardSettings } from "./guardSettings.js";

const UNREADABLE = userMessage({
  headline: "This board’s guard.json can’t be read.",
  changed: "The app won’t write over it, so these settings can’t be changed here until it’s fixed.",
  why: "While the guard can’t read it either, the guard asks before every command, and the rules below are as shipped.",
  next: "Fix or remove the file by hand (its path is under Details).",
});

/** In the order in which they are shown. */
const PROBLEMS: readonly (readonly [GuardSettingsProblem, string])[] = [
  ["disabled_not_a_list", "In guard.json, “disabled” isn’t a list, so the guard ignores it."],
  [
    "decisions_not_an_object",
    "In guard.json, “decisions” isn’t a set of rule names and answers, so the guard ignores it.",
  ],
  [
    "rules_not_a_list",
    "In guard.json, “rules” isn’t a list, so none of the rules written there apply. Until it’s fixed, the guard asks before every command, unless “operator guard configuration needs attention” is off below.",
  ],
  [
    "rule_broken",
    `In guard.json, a rule is broken: ${OWN_RULE_NEEDS}. Until it’s fixed, that rule doesn’t apply and the guard asks before every command, unless “operator guard configuration needs attention” is off below.`,
  ],
  [
    "inexact_numbers",
    "In guard.json, a number is written in a way the app can’t write back exactly (like 1.0, or a very long whole number), so saving here could change what the guard reads.",
  ],
];

/** Shows what is wrong with the board's guard settings file. */
export function GuardFileProblems({ read }: { read: GuardSettingsRead }) {
  // The two states without usable contents are dealt with first. Past them, the list of problems
  // describes a file that could be read.
  if (read.state === "unreadable") return <UserMessageView message={UNREADABLE} />;
  if (read.state === "absent") {
    return (
      <p>
        This board has no guard.json yet, so every rule is as shipped. Your first change here
        creates it.
      </p>
    );
  }
  // Filters the fixed table, not the list from the read, so the order on screen is that of the
  // table and a repeated problem appears once. For example, "rule_broken" followed by
  // "disabled_not_a_list" is shown with the disabled list first.
  const found = PROBLEMS.filter(([problem]) => read.problems.includes(problem));
  if (found.length === 0) return null;
  return (
    <Banner tone="pending">
      {found.map(([problem, sentence]) => (
        <p key={problem}>{sentence}</p>
      ))}
      {!guardRulesEditable(read) && (
        <p>
          The app won’t replace what was written by hand, so these settings can’t be changed here
          until it’s fixed.
        </p>
      )}
    </Banner>
  );
}

/** Asks about rules that are milder on this board, but not by this operator's choice. */
export function MilderRulesQuestion({ guard, origin }: { guard: GuardSettings; origin: string }) {
  const { read, saving, save } = guard;
  // The question goes away by itself once a read comes back with nothing unconfirmed, so an answer
  // needs no further step here to close it.
  if (!read || read.unconfirmed.length === 0) return null;
  const { unconfirmed, settings } = read;
  // The answer "No" is saved as explicit choices too: for each rule in question, the choice in the
  // current settings, or "ask" if there is none. Suppose the file wants "off" for git.clean and
  // the settings have no entry for it. "No" then saves "ask" for that rule, and "Yes" saves "off".
  const asShipped = unconfirmed.map(({ rule }) => ({ rule, choice: settings[rule] ?? "ask" }));
  // Both answers write through save, so refusing is blocked as well while another save runs or the
  // file can't be edited from the app.
  const isBlocked = saving || !guardRulesEditable(read);
  return (
    <Banner tone="pending" role="status" title="This board makes the guard milder. May it?">
      <div className="stack">
        {unconfirmed.map(({ rule, choice }) => (
          <p key={rule}>
            {guardRuleTitle(rule, read)}: <b>{guardChoiceLabels[choice]}</b>
          </p>
        ))}
        <p>
          Nobody chose this in Ostrand on this computer, so it may come from whoever sent you the
          board. Until you say yes, the guard does as shipped.
        </p>
        <p className="line">
          <Button small disabled={isBlocked} onClick={() => void save(asShipped, origin)}>
            No
          </Button>
          <Button small disabled={isBlocked} onClick={() => void save(unconfirmed, origin)}>
            Yes, it may
          </Button>
        </p>
      </div>
    </Banner>
  );
}

/** Warns about protections that are switched off, possibly by accident. */
export function FormerFloorNotice({ read }: { read: GuardSettingsRead }) {
  // recordChecked tells two cases apart: the record was looked at and holds no such change, or it
  // couldn't be looked at. The notice appears in both, but it must not claim an empty record that
  // nobody was able to check.
  const { ids, recordChecked } = formerFloorState(read);
  if (ids.length === 0) return null;
  const titles = ids.map((id) => guardRuleTitle(id, read)).join("; ");
  // Both texts continue the sentence below after "and", so they start in lower case and bring
  // their own full stop.
  const why = recordChecked
    ? "no change made in this app is on the board’s record."
    : "the board’s record couldn’t be checked for a change made in this app.";
  return (
    <Banner tone="pending">
      <p>
        Before this version, guard.json couldn’t switch these off, and now it does: {titles}. They
        are off on this board, and {why} If you didn’t mean that, set them back below.
      </p>
    </Banner>
  );
}
