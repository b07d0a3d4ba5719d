/*
 * Renders one card as a row: a mark, the title, a line of details, a Park button where parking is
 * possible, and a problem if there was one. It holds no state; what is selected, being parked or
 * failed comes in as props. Because of the memo, a row is rendered again only if one of its props
 * is a different value or object than before.
 */
import { Fragment, memo } from "react";
import { withoutOwnAgentId } from "../../common/agents/agents.js";
import { Button } from "../components/ui/Button.js";
import { Measured } from "../components/ui/Measured.js";
import { Row } from "../components/ui/Rows.js";
import { toneClass } from "../components/ui/tone.js";
import { lastTwoPathParts } from "../lib/pathName.js";
import { timeAgo } from "../lib/times.js";
import { runStates } from "../runs/runStates.js";
import { type JobCard, jobCardStates, jobMarks, jobStateDefinition } from "./jobCards.js";

interface Props {
  card: JobCard;
  /** The isolated copy that the task's latest run used. */
  copy: string | undefined;
  /**
   * A new value renders the row again despite the memo, since the age of the last event is counted
   * from it.
   */
  now: number;
  selected: boolean;
  /** Shows the state in the row, for lists that aren't grouped by it. */
  withState: boolean;
  isParking: boolean;
  problem: string | undefined;
  /**
   * Both callbacks are given the card, so one function can serve all rows. A new closure for each
   * row would defeat the memo.
   */
  onOpen: (card: JobCard) => void;
  onPark: (card: JobCard) => void;
}

/**
 * Memoized because each output of an agent re-renders the page, which may have thousands of rows.
 */
export const JobRow = memo(function JobRow(props: Props) {
  const { card, copy, now, selected, withState, ...rest } = props;
  const { isParking, problem, onOpen, onPark } = rest;
  const { jobId, state, title, taskId, packetPath, agents, lastEventAt, waits, lostReturns } = card;
  // Parking needs the task's id and its packet, and is not offered for a task that is parked
  // already, by its state or at work.
  const canPark = state !== "parked" && !card.isParkedAtWork && taskId && packetPath;
  // The order here is the order on the page. Falsy entries are dropped before the separators are
  // set: a queued card with two agents, no events and no runs reads "label · first, second". Being
  // queued takes precedence over the state's own label, even with `withState`.
  const details = [
    card.isQueued
      ? runStates.queued.label
      : withState && (
          <span className={toneClass(jobCardStates[state].tone)} title={jobStateDefinition(state)}>
            {jobCardStates[state].label}
          </span>
        ),
    card.isParkedAtWork && jobCardStates.parked.label,
    waits && <b className={toneClass("attention")}>{waits}</b>,
    lostReturns && <b className={toneClass("attention")}>{lostReturns}</b>,
    agents.join(", "),
    lastEventAt && timeAgo(lastEventAt, now),
    copy && (
      <span title={`Isolated copy the latest run used: ${copy}`}>
        in <Measured>{withoutOwnAgentId(lastTwoPathParts(copy))}</Measured>
      </span>
    ),
    !card.hasNeverRun && <Cost tokens={card.costTokens} />,
  ].filter(Boolean);
  return (
    <Row
      id={rowId(jobId)}
      mark={card.isQueued ? runStates.queued.mark : jobMarks[state]}
      title={title}
      selected={selected}
      onClick={() => onOpen(card)}
      detail={details.map((detail, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they have no state
        <Fragment key={index}>
          {index > 0 && " · "}
          {detail}
        </Fragment>
      ))}
      aside={
        canPark && (
          <Button
            kind="quiet"
            small
            busy={isParking}
            title="Park this — chain-records a DEFERRED ('no further action needed'). Starting the task again un-parks it."
            onClick={() => onPark(card)}
          >
            {isParking ? "Parking…" : "Park"}
          </Button>
        )
      }
      note={
        problem && (
          <p className="alarm row-note" role="alert">
            {problem}
          </p>
        )
      }
    />
  );
});

/**
 * The prefix keeps these ids apart from those of the groups, which begin with "group-".
 */
export function rowId(jobId: string): string {
  return `job-${jobId}`;
}

/**
 * Null means that nothing was measured and shows a dash, while a measured 0 shows as "0 tokens". A
 * card that has never run gets neither, as the row leaves this out.
 */
function Cost({ tokens }: { tokens: number | null }) {
  return tokens === null ? (
    <span title="Cost not measured — the run logs carried no usage figures; it is never assumed zero. Runs bill your own model accounts (your Claude/Codex keys or subscriptions); Ostrand has no tokens.">
      —
    </span>
  ) : (
    <span title="Runs bill your own model accounts (your Claude/Codex keys or subscriptions) — Ostrand has no tokens.">
      {tokens.toLocaleString()} tokens · your account
    </span>
  );
}
