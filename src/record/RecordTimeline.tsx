/*
 * Lists the filtered records under a heading for each day, up to the page size, with a button for
 * more. Grouping works on the visible slice, whereas day totals and React keys come from all
 * filtered rows. A day cut off by the limit can therefore tell how many of its rows are shown, and
 * keys stay the same when the list grows.
 */
import { memo, useMemo } from "react";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { moveBetweenRows } from "../components/ui/Rows.js";
import { emptyStates } from "../lib/emptyStates.js";
import { groupedCountNoun } from "../lib/shortTexts.js";
import { localDayKey } from "../lib/times.js";
import { useNow } from "../lib/useNow.js";
import type { ChainRecordRow, RecordBundle } from "./chainRecordRow.js";
import { dayHeading, groupRecordsByDay } from "./recordDays.js";
import { recordKindLabel } from "./recordKinds.js";

/**
 * The step by which the list grows. RecordColumns also starts with it and uses it to work out how
 * many pages reach a linked row.
 */
export const RECORD_PAGE_SIZE = 200;

interface Props {
  /** All rows that match the filters, newest first. */
  rows: readonly ChainRecordRow[];
  /** How many rows are shown. */
  pageSize: number;
  /**
   * Compared with the rows by identity, so it must be an object from the same list and not an
   * equal copy.
   */
  selected: ChainRecordRow | undefined;
  onSelect: (row: ChainRecordRow) => void;
  onShowMore: () => void;
  onClearFilters: () => void;
}

/** The record, grouped by day. */
export function RecordTimeline(props: Props) {
  const { rows, pageSize, selected, onSelect, onShowMore, onClearFilters } = props;
  const days = useMemo(() => groupRecordsByDay(rows.slice(0, pageSize)), [rows, pageSize]);
  const keys = useMemo(() => keysOf(rows), [rows]);
  const rowsOfDay = useMemo(() => countByDay(rows), [rows]);
  // The page mounts the columns only when there are records, so an empty list here means that the
  // filters excluded them all. This return has to stay below the hooks, which React needs in the
  // same order on each render.
  if (rows.length === 0) {
    const { title, action } = emptyStates.recordFiltered;
    return <EmptyState title={title} action={<Button onClick={onClearFilters}>{action}</Button>} />;
  }
  // Zero or negative once all rows fit. With 450 rows and a page size of 400, 50 are hidden and
  // the button offers 50 more, not 200.
  const hidden = rows.length - pageSize;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the focus is on the rows inside, which pass on the keys
    <div className="timeline" onKeyDown={moveBetweenRows}>
      {days.map(({ day, rows: shown }) => (
        <section key={day}>
          <DayHeader day={day} shown={shown.length} total={rowsOfDay.get(day) ?? 0} />
          <ul className="rows">
            {shown.map((row) => (
              <RecordCard
                key={keys.get(row)}
                row={row}
                isSelected={row === selected}
                onSelect={onSelect}
              />
            ))}
          </ul>
        </section>
      ))}
      {hidden > 0 && (
        <p className="line">
          Showing {pageSize.toLocaleString()} of {rows.length.toLocaleString()} rows.
          <Button small onClick={onShowMore}>
            Show {Math.min(RECORD_PAGE_SIZE, hidden)} more
          </Button>
        </p>
      )}
    </div>
  );
}

/**
 * Ids come from the log, where the same one may occur twice. The hash is no key, because each change
 * of a task file changes those of all later rows, which would be replaced while one is pressed.
 */
function keysOf(rows: readonly ChainRecordRow[]): ReadonlyMap<ChainRecordRow, string> {
  const counts = new Map<string, number>();
  // Counts from the oldest row, so that new rows at the front don't renumber those behind them.
  // For the ids a, b, a, newest first, the oldest gets "a 0", the middle one "b 0" and the newest
  // "a 1".
  const keys = rows.toReversed().map((row): [ChainRecordRow, string] => {
    const count = counts.get(row.id) ?? 0;
    counts.set(row.id, count + 1);
    return [row, `${row.id} ${count}`];
  });
  return new Map(keys);
}

/**
 * The keys have to equal the days that groupRecordsByDay yields, because the timeline looks up its
 * totals by them.
 */
function countByDay(rows: readonly ChainRecordRow[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { at } of rows) {
    const day = localDayKey(at);
    counts.set(day, (counts.get(day) ?? 0) + 1);
  }
  return counts;
}

/**
 * The two counts differ for a day that the page limit cuts through, which then reads "30 of 80
 * rows shown", for example.
 */
function DayHeader({ day, shown, total }: { day: string; shown: number; total: number }) {
  const now = useNow();
  return (
    <header className="day">
      <h2>{dayHeading(day, new Date(now)) || "—"}</h2>
      <span className="muted">
        {day} ·{" "}
        {shown === total
          ? groupedCountNoun(total, "row")
          : `${shown.toLocaleString()} of ${total.toLocaleString()} rows shown`}
      </span>
    </header>
  );
}

interface CardProps {
  row: ChainRecordRow;
  isSelected: boolean;
  onSelect: (row: ChainRecordRow) => void;
}

/**
 * memo compares props by identity, so a selection redraws just the cards whose isSelected changes.
 * This works as long as the row objects and onSelect stay the same; a new arrow function from the
 * parent on each render would undo it.
 */
const RecordCard = memo(function RecordCard({ row, isSelected, onSelect }: CardProps) {
  return (
    <li>
      <button
        type="button"
        className="row record-row"
        aria-pressed={isSelected}
        onClick={() => onSelect(row)}
      >
        <span className="hint">
          <Chip bare kind={row.type}>
            {recordKindLabel(row.type)}
          </Chip>
          <span className="cut">{row.missionTag}</span>
          {!row.verified && row.source !== "task-file" && (
            <span className="faint">No check recorded</span>
          )}
          <span className="measured end">{timeOfDay(row.at)}</span>
        </span>
        <span className="text">{row.text}</span>
        <small className="measured">
          {row.hash.slice(0, 12)}
          {row.bundle && ` · ${bundleText(row.bundle)}`}
        </small>
      </button>
    </li>
  );
});

/**
 * Shorter than the line in the detail pane: the bundle's hash is left out.
 */
function bundleText({ isPlaceholder, recordCount, scope }: RecordBundle): string {
  return isPlaceholder
    ? "no bundle captured"
    : `bundle ${groupedCountNoun(recordCount, "record")} · ${scope}`;
}

/**
 * Built once and shared by all cards, because creating a formatter costs far more than using it.
 * The cycle h23 writes midnight as 00 and not 24.
 */
const TIME_OF_DAY = new Intl.DateTimeFormat(undefined, {
  hour: "2-digit",
  minute: "2-digit",
  second: "2-digit",
  hourCycle: "h23",
});

/**
 * Formatting an invalid date would throw, so text that can't be parsed is cut instead. Positions
 * 11 to 18 are where an ISO stamp has its time: in 2024-05-01T12:34:56Z that is 12:34:56. Shorter
 * text gives a shorter or empty result.
 */
function timeOfDay(at: string): string {
  const date = new Date(at);
  return Number.isNaN(date.getTime()) ? at.slice(11, 19) : TIME_OF_DAY.format(date);
}
