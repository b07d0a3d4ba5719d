import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { LongText } from "../components/ui/LongText.js";
import { PartOfList } from "../components/ui/PartOfList.js";
import { groupedCountNoun, truncateWithEllipsis } from "../lib/shortTexts.js";
import { answerReceivedWords, type TaskWords, useReceivedWords } from "./receivedWords.js";
import "./whoseWords.css";

/** Asks whether the words that came with a board are the operator's. */
export function ReceivedWordsQuestion() {
  const asked = useReceivedWords((received) => received.asked);
  if (asked.size === 0) return null;
  const all = [...asked.values()];
  const messages = all.flatMap((words) => words.messages).length;
  const rules = all.flatMap((words) => words.rules).length;
  const counts = [
    ...(messages > 0 ? [groupedCountNoun(messages, "message")] : []),
    ...(rules > 0 ? [groupedCountNoun(rules, "rule")] : []),
  ];
  const question = messages + rules === 1 ? "Is it yours?" : "Are they yours?";
  return (
    <Banner
      tone="pending"
      role="status"
      title={`This board brings ${counts.join(" and ")}. ${question}`}
    >
      <p>Only if you say yes, your agents get these words as yours.</p>
      <Words
        tasks={Array.from(asked, ([taskId, words]) => ({
          heading: `${taskId} · ${words.title}`,
          words,
        }))}
      />
      <p className="line">
        <Button small onClick={() => answerReceivedWords(false)}>
          No
        </Button>
        <Button small single onClick={() => answerReceivedWords(true)}>
          {messages + rules === 1 ? "Yes, it is mine" : "Yes, they are mine"}
        </Button>
      </p>
    </Banner>
  );
}

/** Where the task is started, tells of the words that wait for an answer. */
export function LeftOutWords({ taskId, agent }: { taskId: string; agent: string }) {
  const isAsked = useReceivedWords((received) => received.asked.has(taskId));
  if (!isAsked) return null;
  return (
    <p className="pending">
      {agent} doesn’t get the words that this board brings for the task, until you say on My work
      that they are yours.
    </p>
  );
}

/** The words for these tasks that the operator hasn't said are his. */
export function OthersWords({ taskIds }: { taskIds: readonly string[] }) {
  const asked = useReceivedWords((received) => received.asked);
  const declined = useReceivedWords((received) => received.declined);
  const parts = [
    { heading: "From this board, perhaps not from you", found: asked },
    { heading: "From this board, not from you", found: declined },
  ];
  return taskIds.flatMap((taskId) =>
    parts.map(({ heading, found }) => {
      const words = found.get(taskId);
      if (!words) return null;
      return (
        <li key={`${taskId} ${heading}`}>
          <Words tasks={[{ heading, words }]} />
          <p className="line">
            <span className="hint">Your agents don’t get these words.</span>
            <Button
              small
              single
              onClick={() => answerReceivedWords(true, new Map([[taskId, words]]))}
            >
              They are mine
            </Button>
          </p>
        </li>
      );
    }),
  );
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
function Words({ tasks }: { tasks: readonly { heading: string; words: TaskWords }[] }) {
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
