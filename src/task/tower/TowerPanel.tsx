/*
 * Shows the board's snapshot as a status strip or as a full page. `TowerPanel` deals with a
 * missing snapshot and otherwise hands over to `Tower`, which builds the ticker from the snapshot
 * and holds what is open. The status bar, the watch card and the list of events work from that
 * ticker, while the synthesis is computed from the snapshot in its own component. Nothing here
 * writes to the board.
 */
import { ChevronDown, ChevronUp } from "lucide-react";
import { useMemo, useState } from "react";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { eventChainProblem, eventChainTexts } from "../../board/eventChainProblem.js";
import { useBoard } from "../../board/useBoard.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { EmptyState } from "../../components/ui/EmptyState.js";
import { Mark } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { StatusBar } from "../../components/ui/StatusBar.js";
import { projectTaskIds } from "../../lanes/projectOfTask.js";
import { countNoun } from "../../lib/shortTexts.js";
import { utcStamp } from "../../lib/times.js";
import { useNow } from "../../lib/useNow.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { TOWER_STRIP_TICKS, towerReadState } from "./sentenceParts.js";
import { TowerLaneActions } from "./TowerLaneActions.js";
import { TowerSynthesisView } from "./TowerSynthesisView.js";
import { TowerTickRow } from "./TowerTickRow.js";
import { TowerWatchCard } from "./TowerWatchCard.js";
import { buildTowerTicker, type TowerTicker } from "./ticker.js";
import "./tower.css";

interface Props {
  /**
   * While closed, the panel only mentions this project's tasks. When opened, it covers the whole
   * board.
   */
  project?: ProjectRecord;
  /** `full` shows everything open, on a page of its own. */
  variant?: "strip" | "full";
}

/**
 * The tower, called "Davuz" on the page. It describes in plain sentences what happens on the
 * board's record. It is only for information, and no rule depends on it.
 */
export function TowerPanel({ project, variant = "strip" }: Props) {
  const ops = useBoard((board) => board.opsSnapshot);
  const opsError = useBoard((board) => board.opsError);
  // A snapshot takes precedence: while there is one, `opsError` isn't looked at. `Tower` is a
  // separate component because its hooks need a snapshot and can't follow an early return.
  if (ops) return <Tower ops={ops} project={project} isFull={variant === "full"} />;
  // The strip sits beside other content, so it disappears without a snapshot. The full page has to
  // say why it is empty, and it separates a failed read from a board with nothing to tell.
  if (variant === "strip") return null;
  return towerReadState(ops, opsError) === "read-failed" ? (
    <EmptyState title="Board not read">
      The Davuz could not read this board, so it cannot tell you what has or has not landed. This is
      a read failure, not an idle fleet — nothing here is a verdict about your work. {opsError}
    </EmptyState>
  ) : (
    <EmptyState title="No ops snapshot yet">
      The Davuz narrates dispatches, returns, and verifications as they land on the connected board
      — nothing has landed, so there is honestly nothing to narrate.
    </EmptyState>
  );
}

interface TowerProps extends Pick<Props, "project"> {
  ops: OpsSnapshot;
  isFull: boolean;
}

function Tower({ ops, project, isFull }: TowerProps) {
  // `isFull` sets only the starting state of both parts. The buttons work on the full page too,
  // and a later change of `variant` on a mounted panel wouldn't open or close anything.
  const [isExpanded, setIsExpanded] = useState(isFull);
  const [isAsked, setIsAsked] = useState(isFull);
  const ticker = useMemo(() => buildTowerTicker(ops), [ops]);
  // Without a project this is the very same ticker, so nothing is built twice. With one, it is
  // narrowed to the ids that `projectTaskIds` finds for the project.
  const own = useMemo(
    () => (project ? buildTowerTicker(ops, projectTaskIds(project, ops)) : ticker),
    [ops, project, ticker],
  );
  // The count of amber notices follows the same scope as the events on view: the project's while
  // closed, the whole board's while open.
  const { amberCount } = isExpanded ? ticker : own;
  // Takes the first tick, so it relies on the ticker putting the newest first. It is undefined
  // when the list is open, which shows that event anyway, and when the project has no events.
  const newest = isExpanded ? undefined : own.ticks[0];
  return (
    <div className="tower">
      <StatusBar label="Davuz">
        <span className="line">
          <Mark state="working" />
          <b>Davuz · live</b>
          <span className="faint">Narration advisory</span>
        </span>
        <IntegrityChip ops={ops} />
        {amberCount > 0 && (
          <Chip tone="pending" mark="caution">
            {countNoun(amberCount, "amber notice")}
          </Chip>
        )}
        {newest && (
          <>
            <p className="cut" title={newest.text}>
              <Measured className="muted">
                {utcStamp(newest.at).replace(" · ", " ").replace(" UTC", "Z")}
              </Measured>{" "}
              {newest.text}
            </p>
            <TowerLaneActions tick={newest} ops={ops} />
          </>
        )}
        <span className="line end">
          <Button
            kind="quiet"
            small
            aria-expanded={isAsked}
            onClick={() => setIsAsked((asked) => !asked)}
          >
            How's it going?
          </Button>
          <Button
            kind="quiet"
            small
            icon={isExpanded ? ChevronUp : ChevronDown}
            aria-expanded={isExpanded}
            aria-label={isExpanded ? "Collapse the Davuz ticker" : "Expand the Davuz ticker"}
            onClick={() => setIsExpanded((expanded) => !expanded)}
          />
        </span>
      </StatusBar>
      {(isAsked || isExpanded) && (
        <div className="told">
          {isAsked && <TowerSynthesisView ops={ops} isFull={isFull} />}
          {isFull && <TowerWatchCard ops={ops} ticker={ticker} />}
          {isExpanded && (
            <TickList ops={ops} ticker={ticker} limit={isFull ? Infinity : TOWER_STRIP_TICKS} />
          )}
        </div>
      )}
    </div>
  );
}

/**
 * Says nothing while the lane controls are verified. Otherwise it names the problem if the event
 * chain has a known one, and falls back to a general text, so any state but "verified" stays
 * visible.
 */
function IntegrityChip({ ops }: { ops: OpsSnapshot }) {
  if (ops.laneControlIntegrity === "verified") return null;
  const problem = eventChainProblem(ops);
  const text =
    problem === "unreadable"
      ? eventChainTexts.unreadableChip
      : problem === "changed"
        ? eventChainTexts.changedChip
        : "Lane-control projection unverifiable";
  return <Chip tone="pending">{text}</Chip>;
}

/**
 * Shows the first `limit` ticks and says how many are left. With 20 ticks and a limit of 12 there
 * are 12 rows and "8 more".
 */
function TickList({
  ops,
  ticker: { ticks },
  limit,
}: {
  ops: OpsSnapshot;
  ticker: TowerTicker;
  /**
   * The full page passes `Infinity`: `slice` then returns the whole list, and no length is
   * greater, so the hint never appears.
   */
  limit: number;
}) {
  // Read once here and passed down, so that the ages in all rows are measured from the same
  // moment.
  const now = useNow();
  if (ticks.length === 0) {
    return (
      <EmptyState title="No board events in the window">
        The ticker narrates dispatches, returns, verifications, and authority events as they land on
        the chain.
      </EmptyState>
    );
  }
  return (
    <>
      <ul className="rows">
        {ticks.slice(0, limit).map((tick) => (
          <TowerTickRow key={`${tick.kind}:${tick.id}`} tick={tick} ops={ops} now={now} />
        ))}
      </ul>
      {ticks.length > limit && (
        <p className="hint">{ticks.length - limit} more on the Davuz surface →</p>
      )}
    </>
  );
}
