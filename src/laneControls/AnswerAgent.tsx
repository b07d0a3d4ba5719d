import { type ReactNode, useRef, useState } from "react";
import { OPERATOR_TEXT_MAX, safeAgentSlug } from "../../common/board/lanes.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { Quote } from "../components/ui/Quote.js";
import { TextArea } from "../components/ui/TextInput.js";
import { pendingSteeringForLane, resolveLaneCommandTarget } from "../lanes/laneAssignments.js";
import { latestLaneReturn } from "../lanes/laneRecords.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { dropSentDraft, useDraft } from "../lib/drafts.js";
import { sendAct } from "../lib/sendAct.js";
import { useBoardRuns } from "../runs/useRuns.js";
import { commandTexts } from "./acts/commandLane.js";
import { draftPlace, laneDrafts } from "./acts/laneDrafts.js";
import { type SetAsideTask, unblockEvent } from "./ResumeTask.js";

interface Props {
  boardFolderPath: string;
  target: LaneTarget;
  /** The agent's name on the board. */
  agent: string;
  /** The task that its return has blocked. The answer clears that. */
  blocked?: SetAsideTask | undefined;
  /**
   * The buttons that go on without an answer. One that runs the agent calls `sendWritten` first, so
   * that what already stands in the field isn't left out. It returns false if that couldn't be sent.
   */
  children: (sendWritten: () => Promise<boolean>) => ReactNode;
}

const nothingWritten = async () => true;

/**
 * Lets the operator answer what an agent asked before it stopped. The answer stands in its next
 * instructions.
 */
export function AnswerAgent({ boardFolderPath, target, agent, blocked, children }: Props) {
  const { taskId, agentId, laneId, packetPath } = target;
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  const appendPacketEvent = useBoard((board) => board.appendPacketEvent);
  const written = draftPlace({ boardFolderPath, lane: laneId });
  const [text, setText] = useDraft(laneDrafts.answer, written);
  const [isSending, setIsSending] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  /** The same for a second try, so that each answer is recorded once. */
  const sent = useRef({ text: "", requestId: "" });
  const lastRun = useBoardRuns()?.find(
    (run) => run.taskId === taskId && safeAgentSlug(run.agent) === agentId,
  );
  const lane = resolveLaneCommandTarget({ ops, ...target });
  if (!ops || lane.kind !== "resolved") return children(nothingWritten);

  const send = async () => {
    if (sent.current.text !== text) sent.current = { text, requestId: crypto.randomUUID() };
    setIsSending(true);
    setProblem(null);
    const { action, verdict } = commandTexts.steer;
    const outcome = await sendAct(async () => {
      const answer = await appendPacketEvent({
        ...{ filePath: packetPath, taskId, action, verdict, agentId, steeringNote: text },
        laneCommandAssignmentId: lane.assignment.assignmentId,
        laneCommandRequestId: sent.current.requestId,
      });
      if (blocked) await appendPacketEvent(unblockEvent(blocked));
      return answer;
    });
    setIsSending(false);
    if (outcome.kind === "done") dropSentDraft(laneDrafts.answer, written, text);
    else setProblem(outcome.message);
    return outcome.kind === "done";
  };
  const isEmpty = text.trim() === "";
  const notes = pendingSteeringForLane(ops, lane.assignment);
  // A note from before, for example from while the agent was working, answers nothing.
  const returnedAt = latestLaneReturn(ops, taskId, agentId)?.work?.chainPosition ?? 0;
  const isAnswered = notes.some(
    ({ at, chainPosition }) => chainPosition > returnedAt && at > (lastRun?.endedAt ?? ""),
  );
  const queued = notes.length > 0 && (
    <>
      <p>{agent} reads this in its next run:</p>
      {notes.map(({ id, note }) => (
        <Quote key={id}>“{note}”</Quote>
      ))}
    </>
  );
  if (isAnswered && !blocked) {
    return (
      <>
        {queued}
        {children(nothingWritten)}
      </>
    );
  }
  return (
    <div className="stack" data-testid="lane-answer">
      {queued}
      <Field
        label={`Your answer to ${agent}`}
        problem={problem && <span role="alert">{problem}</span>}
      >
        <TextArea
          rows={2}
          maxLength={OPERATOR_TEXT_MAX}
          value={text}
          onChange={({ target: field }) => setText(field.value)}
        />
      </Field>
      <div className="line">
        <Button
          kind={blocked ? "primary" : "plain"}
          busy={isSending}
          disabled={isEmpty}
          onClick={() => void send()}
        >
          {isSending ? "Recording…" : "Answer"}
        </Button>
        {children(async () => isEmpty || (!isSending && (await send())))}
      </div>
    </div>
  );
}
