/*
 * Draws a collapsed section about pairs of runs that recently named the same files. The pairs and
 * the verdicts on them come from two hooks, and the model built from both decides whether nothing,
 * a list of pairs or a few summary sentences appears. Links in either form hand a task id to the
 * same `onOpen`, so whoever renders the banner decides what opening means.
 */
import { useMemo } from "react";
import { Disclosure } from "../components/ui/Disclosure.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Mark } from "../components/ui/Mark.js";
import { recentConflicts } from "../drift/fileConflicts.js";
import { useFileConflicts } from "../drift/fileConflictsContext.js";
import { useConflictVerdicts } from "../drift/referee/conflictVerdicts.js";
import { countNoun } from "../lib/shortTexts.js";
import { ConflictPairs, OpenLinks } from "./ConflictPairs.js";
import { type ConflictSummaryItem, sameFilesBannerModel } from "./sameFiles.js";
import "./sameFiles.css";

interface Props {
  now: number;
  /** Whether the task has a card on the page. */
  canOpen: (taskId: string) => boolean;
  onOpen: (taskId: string) => void;
}

/**
 * Tells the operator about tasks that recently changed the same files. It is one line until he opens
 * it, so that a new pair doesn't push the tasks below away under his mouse.
 */
export function SameFilesBanner({ now, canOpen, onOpen }: Props) {
  const { conflicts } = useFileConflicts();
  const { verdicts } = useConflictVerdicts();
  // `now` is an input of the filter as well, so the list is worked out again when the time moves
  // on, even if the conflicts stay the same.
  const recent = useMemo(() => recentConflicts(conflicts, now), [conflicts, now]);
  const model = sameFilesBannerModel(recent, verdicts, now, canOpen);
  // Has to stay below the hooks, since React needs them called in the same order in each render.
  if (model.mode === "none") return null;
  // A list is urgent whatever it holds, while sentences need at least one with the tone
  // "attention". The mark sits in the summary, where it can be seen before the section is opened.
  const isUrgent =
    model.mode === "list" || model.sentences.some(({ tone }) => tone === "attention");
  return (
    <section aria-label="Agent runs that named the same files">
      <Disclosure
        summary={
          <>
            {isUrgent && <Mark state="caution" />}
            <span>Same files, separate runs · {countNoun(recent.length, "pair")}</span>
          </>
        }
      >
        <div className="same-files">
          {model.mode === "list" ? (
            <ConflictPairs conflicts={model.conflicts} onOpen={onOpen} />
          ) : (
            model.sentences.map((sentence) => (
              <Sentence key={sentence.kind} sentence={sentence} onOpen={onOpen} />
            ))
          )}
          <p className="hint">{model.footnote}</p>
        </div>
      </Disclosure>
    </section>
  );
}

/**
 * `conflictSummaryItem` leaves `openTaskIds` empty once it has found a `firstTaskId`, so its items
 * get the review link or the plain links, not both.
 */
function Sentence({
  sentence: { text, tone, firstTaskId, openTaskIds },
  onOpen,
}: {
  sentence: ConflictSummaryItem;
  onOpen: (taskId: string) => void;
}) {
  return (
    <p className="line">
      <Mark state={tone === "attention" ? "caution" : "plain"} />
      <span>{text}</span>
      {firstTaskId && (
        <LinkButton
          aria-label={`Review ${firstTaskId} (${text})`}
          title={`Open the newest of these with a return waiting for your review (${firstTaskId})`}
          onClick={() => onOpen(firstTaskId)}
        >
          review
        </LinkButton>
      )}
      <OpenLinks taskIds={openTaskIds} onOpen={onOpen} />
    </p>
  );
}
