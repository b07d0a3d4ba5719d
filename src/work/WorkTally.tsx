/*
 * Draws one count for each entry of `JOB_STATES`, in that order, followed by a text on the
 * integrity of the record. The counts come from the caller's groups and the text from the board's
 * store, so either can change without the other.
 */
import { presentRecord } from "../board/boardState.js";
import { recordIntegrityChip } from "../board/recordIntegrityChip.js";
import { useBoard } from "../board/useBoard.js";
import { Mark } from "../components/ui/Mark.js";
import { toneClass } from "../components/ui/tone.js";
import { JOB_STATES } from "../lanes/ledger/jobState.js";
import { classNames } from "../lib/classNames.js";
import { type JobCardGroup, jobCardStates, jobMarks, jobStateDefinition } from "./jobCards.js";

/** Shows how many cards each group has, and whether the record is intact. */
export function WorkTally({ groups }: { groups: readonly JobCardGroup[] | null }) {
  const ops = useBoard(presentRecord);
  // `opsError` counts only while `error` is null or undefined.
  const readError = useBoard(({ error, opsError }) => error ?? opsError);
  const {
    text,
    tone,
    advice = "Whether the board's evidence chain recomputes to its recorded head.",
  } = recordIntegrityChip(ops, readError);
  // A state without a group counts as 0. Null groups show a dash instead, so that unknown doesn't
  // look like empty.
  const countOf = (wanted: string) =>
    groups?.find(({ state }) => state === wanted)?.cards.length ?? 0;
  return (
    <div className="tally">
      {JOB_STATES.map((state) => (
        <span key={state} title={jobStateDefinition(state)}>
          <Mark state={jobMarks[state]} />
          <b>{groups ? countOf(state) : "—"}</b>
          {jobCardStates[state].label}
        </span>
      ))}
      <span className={classNames("end", toneClass(tone))} title={advice}>
        {text}
      </span>
    </div>
  );
}
