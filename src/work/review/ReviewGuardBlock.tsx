/*
 * Renders a guard result whose texts, tones and counts have been prepared by the caller. It
 * decides only on the mark and on which parts to leave out.
 */
import { Block } from "../../components/ui/Block.js";
import { Mark } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { toneClass } from "../../components/ui/tone.js";
import { type RunGuardBlock, runGuardDecisionTexts } from "./runGuardTexts.js";

export function ReviewGuardBlock({ block }: { block: RunGuardBlock }) {
  // Tone “none” gives a plain headline. Any other tone adds a mark: failed for “deny”, caution for
  // the rest.
  const { tone, headline, rows, more, notes } = block;
  // Notes are keyed by their own text, so they have to differ from each other.
  return (
    <Block heading="Guard" title={runGuardDecisionTexts.matchedBy}>
      {tone === "none" ? (
        <p>{headline}</p>
      ) : (
        <p className={`line ${toneClass(tone)}`}>
          <Mark state={tone === "deny" ? "failed" : "caution"} />
          {headline}
        </p>
      )}
      {rows.map(({ key, decision, text, meta }) => (
        <p key={key}>
          <span className={toneClass(decision)}>{text}</span>{" "}
          <Measured className="muted">{meta}</Measured>
        </p>
      ))}
      {more > 0 && <p className="muted">+{more} more</p>}
      {notes.map((note) => (
        <p key={note} className="hint">
          {note}
        </p>
      ))}
    </Block>
  );
}
