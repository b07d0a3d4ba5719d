/*
 * Shows words and repositories that came with a board and may not be the operator's, and lets him
 * claim them. The waiting words come from one store, keyed by task, and the unknown repositories
 * from the board's snapshot. Claiming goes through `takeAsOwn`, for one repository or one task at
 * a time. The list of words is also used outside this module, so it takes its headings and texts
 * as props.
 */
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { LongText } from "../components/ui/LongText.js";
import { PartOfList } from "../components/ui/PartOfList.js";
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

/** What others brought for these tasks, until the operator says that it is his. */
export function OthersParts({ taskIds }: { taskIds: readonly string[] }) {
  const waiting = useReceivedWords((received) => received.waiting);
  // Without a snapshot there are no repositories to name, and the list is empty.
  const repositories = useBoard((board) => board.opsSnapshot?.unknownRepositories) ?? [];
  // Keeps the order of `taskIds` and leaves out tasks for which nothing waits.
  const words = taskIds.flatMap((taskId) => {
    const found = waiting.get(taskId);
    return found ? [[taskId, found] as const] : [];
  });
  // A repository is listed once if at least one of its tasks is among those given, even if it has
  // others as well.
  const named = repositories.filter((each) => each.taskIds.some((id) => taskIds.includes(id)));
  return (
    <>
      {named.map(({ folder }) => (
        <li key={folder}>
          <p className="line">
            <span className="hint">
              Ostrand doesn’t look at the work in {withHiddenAsCodes(folder)}, which may not be
              yours.
            </span>
            <Button small onClick={() => void takeAsOwn({ repositories: [folder] })}>
              It is mine
            </Button>
          </p>
        </li>
      ))}
      {words.map(([taskId, found]) => (
        <li key={taskId}>
          <Words tasks={[{ heading: "From this board, perhaps not from you", words: found }]} />
          <p className="line">
            <span className="hint">Your agents don’t get these words.</span>
            <Button
              small
              onClick={() =>
                void takeAsOwn(
                  { orders: found.orders.map(({ id }) => id) },
                  new Map([[taskId, found]]),
                )
              }
            >
              They are mine
            </Button>
          </p>
        </li>
      ))}
    </>
  );
}

/**
 * One message or rule, carrying its task's heading along, so that the sayings of several tasks fit
 * into one flat list.
 */
interface Saying {
  heading: string;
  text: string;
  isRule: boolean;
}

/** How many messages and rules are shown at first, and how much of a long one. */
const SHOWN_SAYINGS = 50;
/**
 * Compared with the text after hidden characters have become codes, so the codes count towards the
 * length.
 */
const SHOWN_LENGTH = 600;

/** Whoever made the board chose how much this is. The operator can read all of it. */
export function Words({ tasks }: { tasks: readonly { heading: string; words: TaskWords }[] }) {
  // Flattened so that the limit counts across all tasks and not for each one. Within a task the
  // messages come before the rules. The list below prints a heading only where it differs from the
  // one before, so a task with three sayings gets one heading.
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

/**
 * A long text is shown shortened, with the whole of it behind a disclosure whose label tells its
 * length, so nothing is withheld without notice.
 */
function SayingText({ text }: { text: string }) {
  // A text of exactly 600 characters is still shown whole.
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
