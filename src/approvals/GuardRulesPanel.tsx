/*
 * Shows the guard's rules, both the shipped groups and the ones written in guard.json, with a
 * control for changing each. Settings picks between the loading, failed and ready views, and
 * SettingsOf lays out the notices and the rows once a read is there. A change goes from a row to
 * guard.save, and the row shows the new choice when the shared guard object delivers a new read.
 * Switching a rule off takes a second step, for which SettingsOf remembers the rule in question.
 */
import { useState } from "react";
import {
  GUARD_FIXED_SAYS,
  GUARD_RULE_GROUPS,
  GUARD_RULES,
  type GuardChoice,
} from "../../common/guard/guardRuleControls.js";
import { Button } from "../components/ui/Button.js";
import { Choice } from "../components/ui/Choice.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Log } from "../components/ui/Log.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { userMessage } from "../lib/userMessage.js";
import { FormerFloorNotice, GuardFileProblems, MilderRulesQuestion } from "./GuardFileNotes.js";
import { GuardNoticeView } from "./GuardNoticeView.js";
import {
  type GuardSettingsRead,
  guardChoiceLabels,
  guardRuleChoice,
  guardRuleChoices,
  guardRulesEditable,
  guardRulesInGroup,
  guardRulesSummary,
  offMeansForSet,
} from "./guardRules.js";
import type { GuardSettings } from "./guardSettings.js";

/**
 * Marks the saves made in this panel, including the answers to the question about milder rules.
 * Their result appears in the one GuardNoticeView near the top, and not beside a row of another
 * panel that uses a different origin.
 */
const ORIGIN = "rules";

interface Props {
  guard: GuardSettings;
  /**
   * Matters only if there is neither a read nor a read error. It then explains why the settings
   * are missing, and without it the panel body stays empty.
   */
  boardReadFailed: boolean;
}

/** Shows what the guard does with each kind of command, and lets the operator change it. */
export function GuardRulesPanel({ guard, boardReadFailed }: Props) {
  return (
    <section className="stack stands" aria-label="Guard rules">
      <h2>Guard rules</h2>
      <p className="hint">
        What the command guard does with each kind of command your agents run on this board. Refuse:
        it doesn’t run. Ask me: you approve each one; in a supervised run it doesn’t run either. You
        change these settings here.
      </p>
      <Settings guard={guard} boardReadFailed={boardReadFailed} />
    </section>
  );
}

function Settings({ guard, boardReadFailed }: Props) {
  const { read, loading, readError, refresh } = guard;
  // The placeholder is for the first load only. During a later refresh the earlier read is still
  // there, so the rules stay on screen and don't flicker.
  if (loading && !read) return <p className="muted">Reading…</p>;
  // Comes before the check for a read, so after a failed refresh the error replaces rules that may
  // be out of date. The comparison is with null, so an error without text counts as well.
  if (readError !== null) {
    return (
      <UserMessageView
        message={userMessage({
          headline: "The guard’s settings for this board couldn’t be read.",
          changed: "Nothing was changed",
          action: "Try again",
          details: readError,
        })}
        onAction={() => void refresh()}
      />
    );
  }
  if (read) return <SettingsOf read={read} guard={guard} />;
  return boardReadFailed ? (
    <p>The board couldn’t be read, so neither could its guard settings.</p>
  ) : null;
}

function SettingsOf({ read, guard }: { read: GuardSettingsRead; guard: GuardSettings }) {
  /** The rule that the operator wants to switch off and has yet to confirm. */
  const [confirming, setConfirming] = useState<string | null>(null);
  // Shared by the shipped and the custom rows. As confirming holds a single id, opening the
  // question for one rule closes it for another.
  const ruleProps = { read, guard, confirming, setConfirming };
  return (
    <>
      <GuardFileProblems read={read} />
      <MilderRulesQuestion guard={guard} origin={ORIGIN} />
      <FormerFloorNotice read={read} />
      <div className="told">
        <GuardNoticeView notice={guard.notice} origin={ORIGIN} />
      </div>
      <Disclosure summary={guardRulesSummary(read)}>
        {GUARD_RULE_GROUPS.map(({ id, label }) => (
          <section key={id}>
            <h3>{label}</h3>
            <ul className="rows">
              {guardRulesInGroup(id).map((rule) => (
                <GuardRuleRow key={rule.id} {...ruleProps} rule={rule} given="as shipped" />
              ))}
            </ul>
          </section>
        ))}
        {read.custom.length > 0 && (
          <section>
            <h3>Rules you wrote in guard.json</h3>
            <p className="hint">Shown as written; the app doesn’t check their patterns.</p>
            <ul className="rows">
              {read.custom.map((rule) => (
                <GuardRuleRow key={rule.id} {...ruleProps} rule={rule} given="as written" />
              ))}
            </ul>
          </section>
        )}
      </Disclosure>
      <p className="hint">This stays as it is: {GUARD_FIXED_SAYS}</p>
      <Disclosure summary="Details">
        <Log>
          {[
            `Settings file: ${read.filePath}`,
            ...(read.readError ? [`Read error: ${read.readError}`] : []),
            ...GUARD_RULES.map(({ id, title }) => `${id}: ${title}`),
          ].join("\n")}
        </Log>
      </Disclosure>
    </>
  );
}

interface RuleProps {
  /**
   * The default marks the option that gets the text of given in brackets. With the default "deny"
   * and given "as shipped", the name of the deny option ends in " (as shipped)". The type asks for
   * just these fields, so shipped and custom rules both fit.
   */
  rule: { id: string; title: string; default: GuardChoice; note?: string };
  /** The label of the rule's own setting. */
  given: string;
  read: GuardSettingsRead;
  guard: GuardSettings;
  confirming: string | null;
  setConfirming: (id: string | null) => void;
}

function GuardRuleRow({ rule, given, read, guard, confirming, setConfirming }: RuleProps) {
  const { id, title, note } = rule;
  const isBlocked = guard.saving || !guardRulesEditable(read);
  // The choice comes from the last read and not from local state. The control therefore keeps
  // showing what is in force while a change is unsaved, unconfirmed or refused. If no choice is
  // known, the control gets null.
  const choice = guardRuleChoice(id, read);
  // Sends this one rule and leaves the rest of the settings out of the change.
  const save = (chosen: GuardChoice) => void guard.save([{ rule: id, choice: chosen }], ORIGIN);

  // Picking the current choice again does nothing, which avoids a needless write. "off" only opens
  // the question in this row, and the other choices are saved at once because the guard still acts
  // on the rule.
  function choose(chosen: GuardChoice): void {
    if (chosen === choice) return;
    if (chosen === "off") setConfirming(id);
    else save(chosen);
  }
  return (
    <li className="guard-rule">
      <p>{title}</p>
      {note && <p className="hint">{note}</p>}
      <Choice
        label={title}
        value={choice ?? null}
        disabled={isBlocked}
        options={guardRuleChoices(id).map((value) => ({
          value,
          name: `${guardChoiceLabels[value]}${value === rule.default ? ` (${given})` : ""}`,
        }))}
        onChange={choose}
      />
      {confirming === id && (
        <>
          {offMeansForSet([id], read).map((sentence) => (
            <p key={sentence}>{sentence}</p>
          ))}
          <p className="line">
            <Button
              small
              disabled={isBlocked}
              onClick={() => {
                // The question closes before the save has finished. The result appears in the
                // notice at the top of the panel, so this row has nothing to wait for.
                setConfirming(null);
                save("off");
              }}
            >
              Turn it off
            </Button>
            <Button small onClick={() => setConfirming(null)}>
              Keep it on
            </Button>
          </p>
        </>
      )}
    </li>
  );
}
