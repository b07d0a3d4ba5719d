/*
 * Lists recent guard decisions and lets the operator loosen the rules behind one of them from its
 * own row. The record's view state decides whether rows, a hint about an empty list or an
 * explanation is shown. A row asks guardRowActions which changes are on offer and saves them
 * through the shared guard settings. That shared object also carries the result notice, and the
 * row's origin string brings the notice back to the row that caused it.
 */
import { type ReactNode, useState } from "react";
import type { GuardActivityRow } from "../../common/board/opsSnapshot.js";
import { eventChainTexts } from "../board/eventChainProblem.js";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Measured } from "../components/ui/Measured.js";
import { PageLink } from "../components/ui/PageLink.js";
import { guardDecisionLabel } from "../lanes/guardDecisionLabel.js";
import { GuardNoticeView } from "./GuardNoticeView.js";
import { guardRowActions, guardRowRuleIds, guardRuleTitle, offMeansForSet } from "./guardRules.js";
import type { GuardSettings } from "./guardSettings.js";
import { type RecordReads, recordViewState } from "./recordReads.js";

/** Shows the commands that the guard recently refused or asked about, from the board's record. */
export function GuardActivityPanel({ guard, ...reads }: RecordReads & { guard: GuardSettings }) {
  return (
    <section className="stack" aria-label="Command guard activity">
      <h2>Command guard</h2>
      <p className="hint">
        Recent decisions recorded by the command guard. The record shows what it asked or denied; it
        does not prove what a coding tool executed.
      </p>
      <Activity guard={guard} {...reads} />
      <p className="hint">
        Coverage depends on each tool’s hook integration. Scripts, aliases, and indirect commands
        can fall outside command-text checks.
      </p>
    </section>
  );
}

/**
 * The rows are used only in the "verified" case, so in the other states a missing or doubtful
 * record isn't presented as a list without decisions. A state added to recordViewState needs its
 * own case here.
 */
function Activity({ guard, ...reads }: RecordReads & { guard: GuardSettings }): ReactNode {
  const rows = reads.ops?.recentGuards ?? [];
  switch (recordViewState(reads)) {
    case "reading":
      return <p>Reading…</p>;
    case "unreadable":
      return <p>The board’s guard record couldn’t be read.</p>;
    case "changed":
      return <p>{eventChainTexts.changedGuardPanel}</p>;
    case "unverified":
      return <p>The board’s guard record is not verified.</p>;
    case "verified":
      return rows.length === 0 ? (
        <NoActivity />
      ) : (
        <ul className="rows">
          {rows.map((row) => (
            <GuardDecision key={row.chainHash} row={row} guard={guard} />
          ))}
        </ul>
      );
  }
}

function NoActivity() {
  return (
    <>
      <p>
        No guard decisions are recorded here yet. This does not confirm whether a hook is installed.
      </p>
      <p>
        If Claude Code is on this machine,{" "}
        <PageLink to="/settings#settings-connections">Connect my agents</PageLink> adds the guard
        hook to its settings. Other coding tools need their own hook.
      </p>
    </>
  );
}

/**
 * Only "deny" gets the alarm colour, and any other decision counts as pending. The row is keyed by
 * its chain hash, so an open confirmation stays with its decision when new rows push it down the
 * list.
 */
function GuardDecision({ row, guard }: { row: GuardActivityRow; guard: GuardSettings }) {
  const { decision, title, toolName, chainPosition, canonRuleId, at } = row;
  return (
    <li className="decided">
      <p className="line">
        <b className={decision === "deny" ? "alarm" : "pending"}>{guardDecisionLabel(row)}</b>
        <span>{title}</span>
        <Measured className="muted">
          {toolName} · record #{chainPosition}
        </Measured>
        {canonRuleId && <span className="muted">Canon rule {canonRuleId}</span>}
        <time className="hint end">{new Date(at).toLocaleString()}</time>
      </p>
      <GuardRowControls row={row} guard={guard} />
    </li>
  );
}

/**
 * Lets the operator relax the rules that stopped this command, so that the next one like it can
 * run.
 */
function GuardRowControls({ row, guard }: { row: GuardActivityRow; guard: GuardSettings }) {
  const [isConfirming, setConfirming] = useState(false);
  const { read, saving, notice } = guard;
  // Both are computed from the current settings, and either can be missing, in which case its link
  // isn't shown. They are ready-made lists of changes that go to guard.save unaltered.
  const { allow, askInstead } = guardRowActions(row, read);
  // guard.notice is shared by the whole view. GuardNoticeView shows it only where the origins are
  // equal, so this string has to differ from row to row and be the same in the save and in the
  // view.
  const origin = `row:${row.chainHash}`;
  const ids = guardRowRuleIds(row);
  const it = ids.length === 1 ? "it" : "them";
  // Checks allow again because the settings can change while the question is open. If there is
  // nothing left to allow, the row goes back to its plain form instead of offering to save a
  // missing change.
  if (allow && isConfirming) {
    // Names the rules by title, so the operator sees the full extent before agreeing. With two ids
    // the text reads "This turns off 2 rules, since each one stops this call: first; second."
    const titles = ids.map((id) => guardRuleTitle(id, read)).join("; ");
    return (
      <div className="stack">
        <p>
          {ids.length === 1
            ? "This turns off one rule"
            : `This turns off ${ids.length} rules, since each one stops this call`}
          : {titles}.
        </p>
        {offMeansForSet(ids, read).map((sentence) => (
          <p key={sentence}>{sentence}</p>
        ))}
        <p className="line">
          <Button
            small
            disabled={saving}
            onClick={() => {
              // Closes the question first, because the notice is rendered only in the plain form
              // of the row. The outcome of the save would otherwise have no place to appear.
              setConfirming(false);
              void guard.save(allow, origin);
            }}
          >
            Turn {it} off
          </Button>
          <Button small onClick={() => setConfirming(false)}>
            Keep {it} on
          </Button>
        </p>
      </div>
    );
  }
  // "Allow this kind" opens the question above, since it switches rules off. "Ask me instead"
  // keeps a check in place and saves at once. Both are disabled while a save is running.
  return (
    <>
      {(allow || askInstead) && (
        <p className="line">
          {allow && (
            <LinkButton disabled={saving} onClick={() => setConfirming(true)}>
              Allow this kind
            </LinkButton>
          )}
          {askInstead && (
            <LinkButton disabled={saving} onClick={() => void guard.save(askInstead, origin)}>
              Ask me instead
            </LinkButton>
          )}
        </p>
      )}
      <GuardNoticeView notice={notice} origin={origin} />
    </>
  );
}
