import { useState } from "react";
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { boardClient, useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { LongText } from "../components/ui/LongText.js";
import { PartOfList } from "../components/ui/PartOfList.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { truncateWithEllipsis } from "../lib/shortTexts.js";
import { type TaskWords, takeAsOwn, useReceivedWords } from "./receivedWords.js";
import "./whoseWords.css";

/** Where the task is started, tells of the words that wait for the operator's answer. */
export function LeftOutWords({ taskId, agent }: { taskId: string; agent: string }) {
  const isWaiting = useReceivedWords(({ waiting }) => waiting.has(taskId));
  if (!isWaiting) return null;
  return (
    <p className="hint">
      {agent} doesn’t get what others wrote for this task. It waits in the task’s notes until you
      say that it is yours.
    </p>
  );
}

/** The words for these tasks that the operator hasn't said are his. */
export function OthersWords({ taskIds }: { taskIds: readonly string[] }) {
  const waiting = useReceivedWords((received) => received.waiting);
  return taskIds.flatMap((taskId) => {
    const words = waiting.get(taskId);
    if (!words) return [];
    return (
      <li key={taskId}>
        <Words tasks={[{ heading: "From this board, perhaps not from you", words }]} />
        <p className="line">
          <span className="hint">Your agents don’t get these words.</span>
          <Button small single onClick={() => takeAsOwn(new Map([[taskId, words]]))}>
            They are mine
          </Button>
        </p>
      </li>
    );
  });
}

/** The repositories of these tasks that the operator hasn't said are his. */
export function OthersRepositories({ taskIds }: { taskIds: readonly string[] }) {
  const repositories = useBoard((board) => board.opsSnapshot?.unknownRepositories);
  const [problem, setProblem] = useState("");
  const know = async (folder: string) => {
    try {
      await getTavrinBridge()?.knowRepository(folder);
      setProblem("");
      await boardClient.getState().refresh();
    } catch (error) {
      setProblem(sentenceText(error));
    }
  };
  return repositories?.map(({ folder, taskIds: named }) => {
    if (!taskIds.some((taskId) => named.includes(taskId))) return null;
    return (
      <li key={folder}>
        {problem && <p role="alert">{problem}</p>}
        <p className="line">
          <span className="hint">
            Ostrand doesn’t look at the work in {withHiddenAsCodes(folder)}, which may not be yours.
          </span>
          <Button small single onClick={() => void know(folder)}>
            It is mine
          </Button>
        </p>
      </li>
    );
  });
}
interface Saying {
  heading: string;
  text: string;
  isRule: boolean;
}

/** How many messages and rules are shown at first, and how much of a long one. */
const SHOWN_SAYINGS = 50;
const SHOWN_LENGTH = 600;

/** Whoever made the board chose how much this is. The operator can read all of it. */
export function Words({ tasks }: { tasks: readonly { heading: string; words: TaskWords }[] }) {
  const sayings = tasks.flatMap(({ heading, words: { messages, rules } }): Saying[] => [
    ...messages.map((text) => ({ heading, text, isRule: false })),
    ...rules.map((text) => ({ heading, text, isRule: true })),
  ]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
    <div className="received-words" tabIndex={0}>
      <PartOfList items={sayings} step={SHOWN_SAYINGS}>
        {(shown) => (
          <ul>
            {shown.map(({ heading, text, isRule }, index) => (
              <li key={`${heading} ${isRule} ${text}`}>
                {heading !== shown[index - 1]?.heading && <h3>{heading}</h3>}
                {isRule && "Rule: "}
                <SayingText text={withHiddenAsCodes(text)} />
              </li>
            ))}
          </ul>
        )}
      </PartOfList>
    </div>
  );
}

function SayingText({ text }: { text: string }) {
  if (text.length <= SHOWN_LENGTH) return <LongText text={text} />;
  return (
    <>
      <LongText text={truncateWithEllipsis(text, SHOWN_LENGTH)} />
      <Disclosure summary={`All ${text.length.toLocaleString()} characters`}>
        <LongText text={text} />
      </Disclosure>
    </>
  );
}
