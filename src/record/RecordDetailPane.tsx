/*
 * Shows the selected record in full, or an empty state when nothing is selected. Optional parts
 * such as the body, quotes and bundle appear when the row carries them. Rows from a task file are
 * treated differently: they get no check status, no links to neighbours and no locate button. The
 * pane keeps no state and passes both actions up to its caller.
 */
import { Locate } from "lucide-react";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Facts } from "../components/ui/Facts.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { LongText } from "../components/ui/LongText.js";
import { Measured } from "../components/ui/Measured.js";
import { Quote } from "../components/ui/Quote.js";
import { emptyStates } from "../lib/emptyStates.js";
import { clipOneLine, groupedCountNoun } from "../lib/shortTexts.js";
import { utcStamp } from "../lib/times.js";
import type { ChainRecordRow, RecordBundle } from "./chainRecordRow.js";
import { MarkedText } from "./MarkedText.js";
import { recordKindLabel } from "./recordKinds.js";

interface Props {
  /**
   * Undefined when nothing is selected or when the selected row has left the list.
   */
  row: ChainRecordRow | undefined;
  /** Selects the row with this hash. */
  onWalk: (hash: string) => void;
  /**
   * Gets the whole row, which the page keeps in order to show a notice about it.
   */
  onLocate: (row: ChainRecordRow) => void;
}

/** All details of one row. */
export function RecordDetailPane({ row, ...acts }: Props) {
  return (
    <aside className="entry" aria-label="Record">
      {row ? (
        <Entry row={row} {...acts} />
      ) : (
        <EmptyState title={emptyStates.recordUnselected.title}>
          {emptyStates.recordUnselected.body}
        </EmptyState>
      )}
    </aside>
  );
}

/**
 * The intersection removes undefined from row, so the body can read its fields without checks. A
 * tolvenaScore is a fraction shown as a whole percentage: 0.874 becomes 87%. It is compared with
 * undefined and not tested for truth, so a score of 0 is still shown.
 */
function Entry({ row, onWalk, onLocate }: Props & { row: ChainRecordRow }) {
  // Also decides how the body is shown: text from a task file is plain, while that of other rows
  // is marked as somebody's own claim.
  const isTaskFile = row.source === "task-file";
  return (
    <>
      <header>
        <Chip bare kind={row.type}>
          {recordKindLabel(row.type)}
        </Chip>
        <p className="muted hint">
          {isTaskFile ? row.missionTag : `mission · ${row.missionTag}`}
          {row.agent && ` · agent ${clipOneLine(row.agent, 60)}`}
        </p>
      </header>
      <h2>{row.text}</h2>
      <Facts
        facts={[
          ["Fingerprint", <Measured key="hash">{row.hash.slice(0, 12)}</Measured>],
          ["Time", <Measured key="time">{utcStamp(row.at)}</Measured>],
        ]}
      />
      {!isTaskFile && (
        <p className="line">
          {row.verified ? (
            <Chip tone="verified">✓ Check recorded</Chip>
          ) : (
            <Chip tone="muted">No check recorded</Chip>
          )}
          {row.tolvenaScore !== undefined && (
            <Chip bare>TOLVEN-A {Math.round(row.tolvenaScore * 100)}%</Chip>
          )}
        </p>
      )}
      {row.body && <MarkedText text={row.body} spoken={!isTaskFile} />}
      {row.quotes?.map(({ label, text }) => (
        <figure key={label}>
          <figcaption className="muted hint">{label}</figcaption>
          <blockquote>
            <Quote claim>
              <LongText text={text} />
            </Quote>
          </blockquote>
        </figure>
      ))}
      {row.bundle && (
        <section>
          <h3>Bundle</h3>
          <Measured>{bundleLine(row.bundle)}</Measured>
        </section>
      )}
      {!isTaskFile && (
        <section>
          <h3>Chain walk</h3>
          <div className="walk">
            <WalkLink
              label="← prev"
              hash={row.prevHash}
              without="genesis · no previous row"
              onWalk={onWalk}
            />
            <WalkLink
              label="→ next"
              hash={row.nextHash}
              without="chain head · no next row"
              onWalk={onWalk}
            />
          </div>
        </section>
      )}
      {!isTaskFile && (
        <Button small icon={Locate} onClick={() => onLocate(row)}>
          Locate in chain
        </Button>
      )}
    </>
  );
}

/**
 * For a placeholder, the hash and count are left out, so they can't be taken for a real bundle.
 * Otherwise the hash appears in full, unlike the row's own fingerprint, which is cut to 12
 * characters.
 */
function bundleLine({ hash, recordCount, scope, isPlaceholder }: RecordBundle): string {
  return isPlaceholder
    ? "no bundle captured"
    : `${hash} · ${groupedCountNoun(recordCount, "record")} · scope=${scope}`;
}

interface WalkLinkProps {
  label: string;
  /**
   * Undefined where the chain has no neighbour on this side.
   */
  hash: string | undefined;
  /**
   * Takes the place of the hash when there is no neighbour, and so tells why the button is
   * disabled.
   */
  without: string;
  onWalk: (hash: string) => void;
}

/**
 * At the ends of the chain the button is disabled rather than removed, so that it keeps the focus.
 */
function WalkLink({ label, hash, without, onWalk }: WalkLinkProps) {
  // The label shows 12 characters, but onWalk gets the full hash, because RecordColumns looks for
  // an exact match. The test inside the click handler also narrows the hash to a string.
  return (
    <LinkButton data-each-click disabled={!hash} onClick={() => hash && onWalk(hash)}>
      {label} <Measured>{hash?.slice(0, 12) ?? without}</Measured>
    </LinkButton>
  );
}
