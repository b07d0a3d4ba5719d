/*
 * Draws one sample screen entirely from the data it is given, with no state and no reads. Tiles
 * become figures, cards become sections, and `Entry` draws each row of a card.
 */
import { Banner } from "../../components/ui/Banner.js";
import { Chip } from "../../components/ui/Chip.js";
import { Figures } from "../../components/ui/Figures.js";
import { Measured } from "../../components/ui/Measured.js";
import type { SampleEntry, SampleScreen } from "./sampleScreens.js";
import "./preview.css";

/**
 * A tile's value above this length is set in `Measured`: 8 characters stay plain, 9 don't.
 */
const LONG_VALUE_CHARS = 8;

/** Shows an invented screen of the app that a sample project is about. */
export function SamplePreview({ screen }: { screen: SampleScreen }) {
  const { address, title, facts, tiles, cards } = screen;
  // Of the tiles' tones only "warn" is carried over, as "pending"; others are dropped. A card's
  // heading is also its key, so headings within one screen must differ.
  return (
    <div className="preview-pane">
      <Measured className="cut" title={address}>
        {address}
      </Measured>
      <Banner tone="pending">Sample preview — illustrative fixture data, not live metrics.</Banner>
      <section className="stack">
        <h2>{title}</h2>
        <p className="hint as-written">{facts.join("  ·  ")}</p>
      </section>
      <Figures
        figures={tiles.map(({ label, value, sub, tone }) => ({
          label,
          value: value.length > LONG_VALUE_CHARS ? <Measured>{value}</Measured> : value,
          tone: tone === "warn" ? "pending" : undefined,
          hint: sub,
        }))}
      />
      {cards.map(({ heading, entries, note }) => (
        <section key={heading} className="stack">
          <h3>{heading}</h3>
          <ul className="entries">
            {entries.map((entry, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a sample never changes
              <Entry key={index} entry={entry} />
            ))}
          </ul>
          {note && (
            <Banner title={note.title}>
              <p>{note.text}</p>
            </Banner>
          )}
        </section>
      ))}
    </div>
  );
}

/**
 * The badge, `meta` and `text` are each optional, and an empty `meta` or `text` leaves no element
 * behind.
 */
function Entry({ entry: { badge, title, meta, text } }: { entry: SampleEntry }) {
  return (
    <li>
      {badge && <Chip tone={badge.tone}>{badge.text}</Chip>}
      <span>
        <b>{title}</b>
        {meta && <small className="hint">{meta}</small>}
        {text && <small className="hint as-written">{text}</small>}
      </span>
    </li>
  );
}
