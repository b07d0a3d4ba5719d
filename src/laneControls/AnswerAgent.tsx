import { type ReactNode, useRef, useState } from "react";
import { OPERATOR_TEXT_MAX } from "../../common/board/lanes.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { Quote } from "../components/ui/Quote.js";
import { TextArea } from "../components/ui/TextInput.js";
import { pendingSteeringForLane, resolveLaneCommandTarget } from "../lanes/laneAssignments.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { dropSentDraft, useDraft } from "../lib/drafts.js";
import { sendAct } from "../lib/sendAct.js";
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
  const lane = resolveLaneCommandTarget({ ops, ...target });
  if (lane.kind !== "resolved") return children(nothingWritten);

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
  const answers = blocked ? [] : pendingSteeringForLane(ops, lane.assignment);
  if (answers.length > 0) {
    return (
      <>
        <p>{agent} reads this in its next run:</p>
        {answers.map(({ id, note }) => (
          <Quote key={id}>“{note}”</Quote>
        ))}
        {children(nothingWritten)}
      </>
    );
  }
  return (
    <div className="stack" data-testid="lane-answer">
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
