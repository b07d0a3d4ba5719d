/*
 * Shows the choice of an agent and, folded away, of a reviewer, with a hint that depends on the
 * chosen agent's state. It holds no choice itself: the values come in as props and changes go out
 * through the callbacks. A damaged agent list or an empty one replaces the whole choice with a
 * notice or a link for adding an agent.
 */
import { OPERATOR } from "../../common/board/packet/newTask.js";
import { AddAgentLink } from "../agents/AddAgentLink.js";
import type { AgentReadiness } from "../agents/agentReadiness.js";
import { agentLoginInstructions, authFoundCaveat } from "../agents/agentSignIn.js";
import { autoFoundSentence } from "../agents/knownAgents.js";
import { AgentListNotice } from "../board/AgentListNotice.js";
import { useBoard } from "../board/useBoard.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { SelectControl, type SelectOption } from "../components/ui/SelectControl.js";
import { closeNewTaskSheet } from "./newTaskSheetStore.js";

interface Props {
  rows: readonly AgentReadiness[];
  /** The chosen agent, or the default if none is chosen. */
  current: AgentReadiness | undefined;
  onChoose: (agentId: string) => void;
  reviewer: string;
  onChooseReviewer: (reviewer: string) => void;
}

/** Lets the operator choose who does the task and who reviews the result. */
export function AgentChoice({ rows, current, onChoose, reviewer, onChooseReviewer }: Props) {
  // Comes before the check for no rows, so a damaged list isn't presented as one without agents.
  const isListDamaged = useBoard(({ opsSnapshot }) => Boolean(opsSnapshot?.agentListProblem));
  if (isListDamaged) return <AgentListNotice />;
  if (rows.length === 0) {
    return (
      <>
        <p>No agents are connected yet — connect one under Settings → Connected apps.</p>
        <AddAgentLink onLeave={closeNewTaskSheet} />
      </>
    );
  }
  // `noteOnNone` can count on at least one row, since an empty list has returned above.
  const note = current ? noteOn(current) : noteOnNone(rows);
  // The operator comes first, which the fallback below relies on. The chosen agent is left out, so
  // it can't be picked to review its own work.
  const reviewers: SelectOption[] = [
    { value: OPERATOR, name: "I will review" },
    ...rows
      .filter(({ id }) => id !== current?.id)
      .map(({ id, name, hint }) => ({ value: id, name, hint })),
  ];
  const chosen = reviewers.find(({ value }) => value === reviewer);
  const reviewerName = (chosen ?? reviewers[0])?.name;
  // Only `installed === false` disables an agent. One whose installation is unknown can still be
  // picked.
  return (
    <>
      <SelectControl
        label="Which agent?"
        placeholder="Choose an agent"
        value={current?.id ?? null}
        options={rows.map(({ id, name, hint, installed }) => ({
          value: id,
          name,
          hint,
          disabled: installed === false,
        }))}
        onChange={onChoose}
      />
      {note && <p className="hint">{note}</p>}
      <AddAgentLink onLeave={closeNewTaskSheet} />
      <Disclosure summary={`Reviewer · ${reviewerName}`}>
        <div className="stack">
          <SelectControl
            label="Who reviews?"
            value={reviewer}
            options={reviewers}
            placeholder={reviewerName}
            onChange={onChooseReviewer}
          />
          {chosen && chosen.value !== OPERATOR && (
            <p className="hint">
              The task names {chosen.name} as its reviewer. Ostrand doesn’t start it.
            </p>
          )}
        </div>
      </Disclosure>
    </>
  );
}

/**
 * The order of the checks matters. An agent without a managed run gets the note about a record
 * whatever its sign-in state, unless it is known not to be installed.
 */
function noteOn({ id, name, auth, hasManagedRun, installed, runnable }: AgentReadiness) {
  if (!hasManagedRun && installed !== false) {
    return `Ostrand can’t run ${name} for you. You can still create the task as a record and hand it to ${name} yourself.`;
  }
  // Says nothing about signing in when the agent can't run anyway or the sign-in hasn't been
  // checked. After this, a state other than "ready" and "needs_login" gets the text about an
  // unconfirmed sign-in.
  if (!runnable || auth === "not_checked") return null;
  if (auth === "ready") return authFoundCaveat;
  return auth === "needs_login"
    ? `${agentLoginInstructions(id).instruction} The task can be created now; its run is refused until then.`
    : `Ostrand couldn’t confirm ${name} is signed in. Its run will still start; if it fails, the task’s card shows the last lines of its log.`;
}

/**
 * Used while no agent is current. It prefers an agent that lacks nothing but the sign-in, as that
 * is less work than installing one.
 */
function noteOnNone(rows: readonly AgentReadiness[]): string {
  // The first match in the order of the rows is named. With one agent that isn't runnable and then
  // a runnable one that needs a login, the note is about the second.
  const signedOut = rows.find(({ runnable, auth }) => runnable && auth === "needs_login");
  return signedOut
    ? `${signedOut.name} isn’t signed in yet. ${agentLoginInstructions(signedOut.id).instruction} You can still pick it and create the task now; its run is refused until then.`
    : `None of these agents can run on this machine yet. Ostrand works with any agent you use: install one — ${autoFoundSentence} — or pick one anyway to create the task as a record.`;
}
