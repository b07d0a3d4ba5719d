/*
 * Shows the notes that wait for an agent's next run and, below them, the field for the operator's
 * answer. The lane's standing decides whether anything appears; the board snapshot and the last
 * run decide whether a waiting note already answers the agent. The typed text is kept as a draft
 * for the lane, and the state of sending comes from the lane's "answer" act. After a recorded
 * answer the view scrolls to the lane's start control.
 */
import { useRef } from "react";
import { OPERATOR_TEXT_MAX, safeAgentSlug } from "../../common/board/lanes.js";
import type { LaneStanding } from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { Quote } from "../components/ui/Quote.js";
import { TextArea } from "../components/ui/TextInput.js";
import { pendingSteeringForLane } from "../lanes/laneAssignments.js";
import { latestLaneReturn } from "../lanes/laneRecords.js";
import { classNames } from "../lib/classNames.js";
import { useDraft } from "../lib/drafts.js";
import { sandboxForbiddenText } from "../runs/runOutcome.js";
import { useBoardRuns } from "../runs/useRuns.js";
import { answerAgent } from "./acts/answerAgent.js";
import { useLaneAct } from "./acts/laneActs.js";
import { draftPlace, laneDrafts } from "./acts/laneDraftForms.js";

interface Props {
  boardFolderPath: string;
  taskId: string;
  packetPath: string;
  lane: LaneStanding;
  /** Its return is on screen beside this. */
  isRead?: boolean;
}

/**
 * Lets the operator answer an agent that stopped to ask, or ended without a return. The answer stands
 * in its next instructions.
 */
export function AnswerAgent({ boardFolderPath, taskId, packetPath, lane, isRead }: Props) {
  const { agent: agentId, laneId, awaitsAnswer, asksOperator } = lane;
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  const place = { boardFolderPath, taskId, lane: laneId };
  const [text, setText] = useDraft(laneDrafts.answer, draftPlace(place));
  const [phase, act] = useLaneAct("answer", place);
  const view = useRef<HTMLDivElement>(null);
  // The run's agent name is turned into a slug first, because the lane holds its agent in that
  // form. `find` stops at the first match, so this is the latest run only while the list has the
  // newest first.
  const lastRun = useBoardRuns()?.find(
    (run) => run.taskId === taskId && safeAgentSlug(run.agent) === agentId,
  );
  // This return has to stay below the hooks, since React needs the same hooks in each render.
  if (!ops || !awaitsAnswer) return null;

  const agent = nameOnBoard(agentId, ops.agents);
  const isSending = phase?.kind === "submitting";
  const notes = pendingSteeringForLane(ops, { taskId, laneId });
  // A note from before, for example from while the agent was working, answers nothing.
  const returned = latestLaneReturn(ops, taskId, agentId);
  // Without a return or a position the count starts from 0, so a note at any higher position
  // passes this half of the test.
  const returnedAt = returned?.work?.chainPosition ?? 0;
  // A note has to come after the return on the chain and after the end of the last run. With a
  // return at 12, a note at 9 answers nothing, while one at 15 does if it is also later than
  // `endedAt`. The times are compared as strings; a run without an end gives "", which lets every
  // non-empty time pass.
  const isAnswered = notes.some(
    ({ at, chainPosition }) => chainPosition > returnedAt && at > (lastRun?.endedAt ?? ""),
  );
  const answer = async () => {
    if (!(await answerAgent(act, { boardFolderPath, taskId, packetPath, agentId }))) return;
    // Where the field was at the drawer's edge, nothing else would say that the answer waits for a run.
    const start = `[data-testid=lane-start][data-agent="${agentId}"]`;
    // The start control lies outside this component, so the search goes through the parent
    // element. If there is none, nothing scrolls.
    view.current?.parentElement?.querySelector(start)?.scrollIntoView({ block: "center" });
  };
  // Waiting notes are shown in any case. The field goes away once one of them counts as the
  // answer, unless the lane asks the operator, which keeps it open for more.
  return (
    <div ref={view} className="stack" data-testid="lane-answer" data-agent={agentId}>
      {notes.length > 0 && <p>{agent} reads this in its next run:</p>}
      {notes.map(({ id, note }) => (
        <Quote key={id}>“{note}”</Quote>
      ))}
      {(asksOperator || !isAnswered) && (
        <div className={classNames("stack", "answer", isRead && "read")}>
          {/* Codex can return all the same: Ostrand's tools run outside of its sandbox. */}
          {lastRun?.returnLane && lastRun.sandboxForbidden && (
            <p className="pending">{sandboxForbiddenText}</p>
          )}
          <Field
            label={`Your answer to ${agent}`}
            problem={phase?.kind === "failed" && <span role="alert">{phase.message}</span>}
          >
            <TextArea
              rows={2}
              maxLength={OPERATOR_TEXT_MAX}
              aria-description={lane.returned && returned?.verdict}
              value={text}
              onChange={({ target: field }) => setText(field.value)}
            />
          </Field>
          <Button
            kind={asksOperator ? "primary" : "plain"}
            busy={isSending}
            disabled={text.trim() === ""}
            onClick={() => void answer()}
          >
            {isSending ? "Recording…" : "Answer"}
          </Button>
        </div>
      )}
    </div>
  );
}
