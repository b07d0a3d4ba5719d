import { type ReactNode, useRef } from "react";
import { Block } from "../components/ui/Block.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Drawer } from "../components/ui/Drawer.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Mark, type MarkState } from "../components/ui/Mark.js";
import { nextStepIn, openFormIn } from "../laneControls/nextStepPlace.js";
import { useFocusOnNextStep } from "../laneControls/useFocusOnNextStep.js";
import { classNames } from "../lib/classNames.js";
import { timeAgo } from "../lib/times.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";
import { useNow } from "../lib/useNow.js";
import { provenanceLabel } from "./provenance.js";
import type { StorySentence, StoryTone } from "./taskStory.js";
import type { TaskWatch } from "./taskWatch.js";
import { WhereThisStandsCard } from "./WhereThisStandsCard.js";
import type { Guidance } from "./whereItStands.js";
import "./taskDrawer.css";

interface Props {
  taskId: string;
  title: string;
  story: readonly StorySentence[];
  guidance: Guidance;
  /** The slug of the agent that the guidance is about. */
  agent?: string | undefined;
  watch: TaskWatch | null;
  /** The return that waits for the operator's verdict. */
  review: ReactNode;
  actions: ReactNode;
  /** What the agent reported, once its work was accepted. */
  report?: ReactNode;
  onClose: () => void;
  /** The element in the list that gets the focus when the drawer closes. */
  placeInList: () => HTMLElement | null;
  onOpenNotes: (() => void) | undefined;
  onOpenBoard: () => void;
}

/** The side panel of a task: its return, the possible actions, its state and its history. */
export function TaskDrawer(props: Props) {
  const { taskId, title, agent, watch, review, onOpenNotes } = props;
  const acts = useRef<HTMLElement>(null);
  // When the tall review disappears, the actions that follow would be above the visible part.
  useEffectOnTurn(!review, () => acts.current?.scrollIntoView());
  const { button } = props.guidance;
  useFocusOnNextStep(acts, { taskId, agent, button }, (place) => nextStepIn(place, button, agent));
  return (
    <Drawer
      open
      modal={false}
      onClose={props.onClose}
      title={title}
      label={`Story for ${title}`}
      closeLabel="Close story"
      subtitle={
        <>
          <p className="muted">Every line traced to its record</p>
          <TaskWatchLine watch={watch} />
        </>
      }
      focus={{
        begin: (panel) => openFormIn(panel) ?? nextStepIn(panel, button, agent) ?? panel,
        end: props.placeInList,
      }}
      contentKey={taskId}
      className="task-drawer"
      testId="task-drawer"
      footer={
        <>
          <span className="measured muted cut">{taskId}</span>
          {onOpenNotes && (
            <LinkButton
              className="end"
              title="The working notes for this task — its chat, preview, code and evidence tabs."
              onClick={onOpenNotes}
            >
              Open the working notes →
            </LinkButton>
          )}
          <LinkButton
            className={classNames(!onOpenNotes && "end")}
            title="Open this task on the board — the expert view over the same record."
            onClick={props.onOpenBoard}
          >
            Open on the board →
          </LinkButton>
        </>
      }
    >
      {review}
      {/*
       * The same element in both cases, so that the result of a verdict stays on screen after the
       * review.
       */}
      <section ref={acts} className={review ? "decide" : "block"}>
        <h3>{review ? "Your verdict" : "Do this here"}</h3>
        {props.actions}
      </section>
      <WhereThisStandsCard guidance={props.guidance} />
      {props.report}
      <Story sentences={props.story} />
    </Drawer>
  );
}

function TaskWatchLine({ watch }: { watch: TaskWatch | null }) {
  if (!watch) return null;
  const { state, text } = watch;
  const notWatching = watch.notWatching.filter((item) => !text.includes(item));
  return (
    <div className={classNames("watch", state)}>
      {notWatching.length === 0 ? (
        <p>{text}</p>
      ) : (
        <Disclosure summary={text}>
          {notWatching.map((item) => (
            <p key={item}>Not watching: {item}</p>
          ))}
        </Disclosure>
      )}
    </div>
  );
}

const STORY_MARKS: Readonly<Record<StoryTone, MarkState>> = {
  neutral: "plain",
  working: "plain",
  attention: "caution",
  alarm: "failed",
  claim: "plain",
  verified: "done",
};

function Story({ sentences }: { sentences: readonly StorySentence[] }) {
  const now = useNow();
  return (
    <Block heading="The story">
      {sentences.length === 0 ? (
        <p>Nothing recorded for this task yet.</p>
      ) : (
        <ol className="story">
          {sentences.map(({ at, sentence, provenance, tone }) => (
            // One entry of the record can tell of two events.
            <li key={`${provenance} ${at} ${sentence}`}>
              <Mark state={STORY_MARKS[tone]} />
              <p className={classNames(tone === "claim" && "claim")}>{sentence}</p>
              <small title={provenance}>
                {provenanceLabel(provenance)}
                {at && ` · ${timeAgo(at, now)}`}
              </small>
            </li>
          ))}
        </ol>
      )}
    </Block>
  );
}
