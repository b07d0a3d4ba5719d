import type { ReactNode } from "react";
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { LongText } from "../components/ui/LongText.js";
import { countNoun } from "../lib/shortTexts.js";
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
    ...(messages > 0 ? [countNoun(messages, "message")] : []),
    ...(rules > 0 ? [countNoun(rules, "rule")] : []),
  ];
  const question = messages + rules === 1 ? "Is it yours?" : "Are they yours?";
  return (
    <Banner
      tone="pending"
      role="status"
      title={`This board brings ${counts.join(" and ")}. ${question}`}
    >
      <p>Only if you say yes, your agents get these words as yours.</p>
      <Scrolling>
        {[...asked].map(([taskId, words]) => (
          <Words key={taskId} heading={`${taskId} · ${words.title}`} words={words} />
        ))}
      </Scrolling>
      <p className="line">
        <Button small onClick={() => answerReceivedWords(false)}>
          No
        </Button>
        <Button small onClick={() => answerReceivedWords(true)}>
          {messages + rules === 1 ? "Yes, it is mine" : "Yes, they are mine"}
        </Button>
      </p>
    </Banner>
  );
}

/** The words for these tasks that the operator said aren't his. */
export function OthersWords({ taskIds }: { taskIds: readonly string[] }) {
  const declined = useReceivedWords((received) => received.declined);
  return taskIds.flatMap((taskId) => {
    const words = declined.get(taskId);
    if (!words) return [];
    return (
      <li key={taskId}>
        <Scrolling>
          <Words heading="From this board, not from you" words={words} />
        </Scrolling>
        <p className="line">
          <span className="hint">Your agents don’t get these words.</span>
          <Button small onClick={() => answerReceivedWords(true, new Map([[taskId, words]]))}>
            They are mine
          </Button>
        </p>
      </li>
    );
  });
}

function Scrolling({ children }: { children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
    <div className="received-words" tabIndex={0}>
      {children}
    </div>
  );
}

function Words({ heading, words }: { heading: string; words: TaskWords }) {
  return (
    <section>
      <h3>{heading}</h3>
      <ul>
        {words.messages.map((text) => (
          <li key={`message ${text}`}>
            <LongText text={withHiddenAsCodes(text)} />
          </li>
        ))}
        {words.rules.map((text) => (
          <li key={`rule ${text}`}>
            Rule: <LongText text={withHiddenAsCodes(text)} />
          </li>
        ))}
      </ul>
    </section>
  );
}
