/*
 * Shows what a referee said about a pair of tasks or, while there is no verdict, the lines that
 * explain why and the buttons that ask for one. Stored verdicts, running checks and earlier
 * attempts come from the store behind useConflictVerdicts, so a finished check appears here when
 * that store changes. The promise of a check is read only for a refusal, the one thing the
 * component keeps in its own state. The gate joins the operator's consent with the closed state,
 * and decides which explanations and which permission link appear.
 */
import { useState } from "react";
import { CHARGED_TEXT } from "../account/credits.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { declareModelPrompt } from "../agents/modelCompanies.js";
import { useBoard } from "../board/useBoard.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Mark } from "../components/ui/Mark.js";
import { TwoSides } from "../components/ui/TwoSides.js";
import { automaticCheckHold } from "../drift/conflictWatch.js";
import type { ConflictSide, FileConflict } from "../drift/fileConflicts.js";
import {
  type AutoRefereeGate,
  askRefereePermission,
  autoRefereeGate,
  useAutoRefereeConsent,
} from "../drift/referee/autoRefereeConsent.js";
import { authorOf, conflictRefereeRequest } from "../drift/referee/conflictReferee.js";
import {
  type ConflictVerdictEntry,
  type ConflictVerdicts,
  checkConflict,
  useConflictVerdicts,
} from "../drift/referee/conflictVerdicts.js";
import { useRefereeClosed } from "../drift/referee/refereeAccess.js";
import { refereeLabelTexts } from "../drift/refereeLabels.js";
import { getTavrinBridge, hasHostedService } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";

/** Whether referees may check conflicts automatically, and if not, why. */
export function useAutoRefereeGate(): AutoRefereeGate {
  return autoRefereeGate(useAutoRefereeConsent(), useRefereeClosed());
}

/** Shows what a referee said about a pair of tasks, or how to ask one. */
export function ConflictCheck({
  conflict,
  surface,
}: {
  conflict: FileConflict;
  surface: "my-work" | "review";
}) {
  const kept = useConflictVerdicts();
  const profiles = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  const closed = useRefereeClosed();
  const gate = useAutoRefereeGate();
  const [refusal, setRefusal] = useState<string | null>(null);
  const entry = kept.verdicts.get(conflict.key);
  // An entry can exist without a finished verdict. It is then shown together with the button, so
  // that the operator can ask again.
  const isChecked = entry?.verdict.status === "verdict";

  function check(): void {
    const bridge = getTavrinBridge();
    // `closed` is null while referees are available, so this also clears the refusal of an earlier
    // press before a new check starts.
    setRefusal(closed);
    if (!bridge || closed !== null) return;
    void checkConflict({ conflict, origin: "manual", bridge, profiles }).then((answer) => {
      // Of the failed answers, only one with this code puts its message beside the button.
      if (answer && !answer.ok && answer.code === "held_by_boundary") setRefusal(answer.message);
    });
  }

  // Replaces an older entry and the button too, so a second check of the same pair can't be
  // started from here meanwhile.
  if (kept.running.has(conflict.key)) return <p role="status">Asking the referee…</p>;
  // The button needs a hosted service and a pair from which a request can be built. The link for
  // permission also needs the "my-work" surface and tasks in the same workspace, because consent
  // alone wouldn't get another pair checked.
  return (
    <>
      {entry && <Verdict entry={entry} conflict={conflict} />}
      {!isChecked && hasHostedService() && conflictRefereeRequest(conflict, profiles).ok && (
        <div className="line">
          {checkLines(conflict, kept, surface === "my-work" ? gate : null).map((line) => (
            <span key={line} className="hint">
              {line}
            </span>
          ))}
          {surface === "my-work" &&
            conflict.workspace === "same" &&
            !gate.run &&
            gate.reason === "needs-permission" && (
              <LinkButton onClick={() => askRefereePermission({ again: true })}>
                Allow automatic checks
              </LinkButton>
            )}
          <LinkButton onClick={check}>Check this result</LinkButton>
          <span className="hint">{CHARGED_TEXT}</span>
          {refusal && <span role="status">{refusal}</span>}
        </div>
      )}
    </>
  );
}

/** `gate` is null where automatic checks aren't mentioned. */
function checkLines(
  conflict: FileConflict,
  { verdicts, attempted, completed }: ConflictVerdicts,
  gate: AutoRefereeGate | null,
): string[] {
  const { key, workspace } = conflict;
  const lines: string[] = [];
  const isNew = !verdicts.has(key);
  const isAttempted = attempted.has(key);
  // An attempt without a stored verdict has two meanings. If the key is in `completed`, the result
  // existed and is gone; if not, the check broke off and may still have cost something.
  if (isNew && isAttempted) {
    lines.push(
      completed.has(key)
        ? "Checked earlier on this device; that result is no longer stored."
        : "A check started earlier didn’t finish, so nothing was checked. It may have been charged; check your balance before you ask again.",
    );
  }
  // In a review the gate is null, so the line about an earlier attempt is the only one that can
  // appear there.
  if (!gate) return lines;
  const isWaiting = !gate.run && gate.reason === "needs-permission";
  if (isNew && !isAttempted && workspace === "same" && gate.run) {
    // A reason to hold back this pair takes the place of the promise that it is checked
    // automatically.
    lines.push(automaticCheckHold(conflict) ?? "The referee checks this automatically.");
  }
  // With `needs-permission` and a workspace other than "same", this line is added and the gate's
  // text below is not, since giving permission wouldn't help such a pair. A paused gate skips this
  // line and shows its own text.
  if (isNew && workspace !== "same" && (gate.run || isWaiting)) {
    lines.push(
      "Not checked automatically: Ostrand couldn’t tell whether both agents worked in the same repository.",
    );
  }
  if (!gate.run && (gate.reason === "paused" || (isWaiting && workspace === "same"))) {
    lines.push(gate.text);
  }
  return lines;
}

function Verdict({
  entry: { verdict, origin },
  conflict,
}: {
  entry: ConflictVerdictEntry;
  conflict: FileConflict;
}) {
  const profiles = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  const { label, text, evidence = [] } = verdict;
  const [earlier, later] = conflict.sides;
  // Evidence may quote one of the agents or be the referee's own words. If authorOf finds the
  // author among the two sides, the label names that side, even when it is `other`. Otherwise the
  // words are shown without quotation marks, as the referee's remark on `about`.
  const sideOf = (words: string, about: ConflictSide, other: ConflictSide) => {
    const author = authorOf(words, [about, other]);
    const { agent, taskId } = author?.side ?? about;
    const who = `${nameOnBoard(agent, profiles)}, ${taskId}`;
    return author
      ? { label: who, quote: `“${author.quote}”`, claim: true }
      : { label: `Referee on ${who}`, quote: words };
  };
  // Three looks: "conflicts" gets the caution mark, "supported" the done mark, and a remaining
  // label the waiting one.
  const isConflict = label === "conflicts";
  return (
    <div className="stack">
      <p>
        <Mark state={isConflict ? "caution" : label === "supported" ? "done" : "waiting"} />{" "}
        <b className={isConflict ? "pending" : undefined}>{refereeLabelTexts[label]}</b> {text}
      </p>
      {evidence.map(({ claim, agentSide, refereeSide }) => (
        <div key={`${claim}${agentSide}${refereeSide}`}>
          <p>{claim}</p>
          <TwoSides
            sides={[sideOf(agentSide, later, earlier), sideOf(refereeSide, earlier, later)]}
          />
        </div>
      ))}
      <p className="hint">
        {origin === "auto" ? "Checked automatically." : "Checked when you asked."} Not saved to your
        record (conflict checks are not recorded on the board yet), so treat this as a heads-up
        only.
      </p>
    </div>
  );
}

/** Links to the page where the operator declares which company's model an agent uses. */
export function DeclareAgentLinks({ agents }: { agents: readonly string[] }) {
  const profiles = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  const goTo = useGoTo();
  // The agent's id travels in the navigation state, not in the path. An empty list renders
  // nothing.
  return agents.map((agent) => (
    <LinkButton key={agent} onClick={() => goTo("/agents", { state: { declareAgent: agent } })}>
      {declareModelPrompt(nameOnBoard(agent, profiles))}
    </LinkButton>
  ));
}
