/*
 * Renders the summary of running work as one line: a marked sentence for each kind of trouble,
 * with a link to its first affected task, and then the calm remainder.
 */
import { LinkButton } from "../components/ui/LinkButton.js";
import { Mark, type MarkState } from "../components/ui/Mark.js";
import type { FleetSentence, FleetSummary } from "./fleet.js";

/**
 * Typed over the tones, so a tone added to the sentences doesn't compile until it has a mark here.
 */
const MARKS: Readonly<Record<FleetSentence["tone"], MarkState>> = {
  urgent: "failed",
  attention: "caution",
  neutral: "plain",
};

interface Props {
  fleet: FleetSummary;
  onOpen: (taskId: string) => void;
}

/** Says which runs of open tasks need something, and how many don't. */
export function FleetLine({ fleet, onOpen }: Props) {
  const { sentences, calm, totalLive } = fleet;
  // With live runs but no sentences, the calm text still appears, without the bold lead-in.
  if (totalLive === 0) return null;
  return (
    <p className="line">
      {sentences.length > 0 && <b>Fleet — on task</b>}
      {sentences.map(({ kind, tone, text, firstTaskId }) => (
        <span key={kind}>
          <Mark state={MARKS[tone]} /> {text} ·{" "}
          <LinkButton
            title={`Open the first affected card (${firstTaskId})`}
            onClick={() => onOpen(firstTaskId)}
          >
            review
          </LinkButton>
        </span>
      ))}
      <span className="muted">{calm}</span>
    </p>
  );
}
