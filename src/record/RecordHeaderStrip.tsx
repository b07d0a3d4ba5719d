/*
 * Draws the page header with its two actions, and three figures below it. The first two figures
 * come from the verdict of the chain check, the third from the statistics of the listed rows. No
 * state is kept here: the check is started through a callback, and its progress returns in the
 * verdict.
 */
import { Button } from "../components/ui/Button.js";
import { Figures } from "../components/ui/Figures.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { PageLink } from "../components/ui/PageLink.js";
import { toneClass } from "../components/ui/tone.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { localDayKey } from "../lib/times.js";
import { breaksFigure, type ChainCheckVerdict, checkedFigure } from "./chainCheckTexts.js";
import type { ChainRecordStats } from "./recordRows.js";

interface Props {
  /**
   * Also keeps the button busy while its state is "checking".
   */
  verdict: ChainCheckVerdict;
  onCheck: () => void;
  /**
   * Null or a total of 0 both show a dash instead of a number.
   */
  stats: ChainRecordStats | null;
  /** Shown below the number of rows, instead of the days they cover. */
  rowsHint: string | undefined;
}

/** The top of the Record page: the result of the log check and the number of rows. */
export function RecordHeaderStrip({ verdict, onCheck, stats, rowsHint }: Props) {
  // The hint is taken out to be wrapped in the colour of its tone; the other fields go to the
  // figure unchanged.
  const { hint, ...checked } = checkedFigure(verdict);
  return (
    <>
      <PageHeader
        {...pageTitleFor("/chain")}
        subtitle="Board tasks and your latest project · Verify checks the board's event log"
        actions={
          <>
            <PageLink to="/ledger">Export from a project →</PageLink>
            <Button kind="primary" busy={verdict.state === "checking"} onClick={onCheck}>
              Verify chain
            </Button>
          </>
        }
      />
      <Figures
        className="ruled"
        figures={[
          { ...checked, hint: <span className={toneClass(checked.tone)}>{hint}</span>, live: true },
          { label: "Breaks found", ...breaksFigure(verdict) },
          {
            label: "Rows listed",
            value: stats?.totalRecords ? stats.totalRecords.toLocaleString() : "—",
            hint: rowsHint ?? (stats && <span className="measured">{daysOf(stats)}</span>),
          },
        ]}
      />
    </>
  );
}

/**
 * A time that is missing or yields no day becomes a dash. If both ends give the same text, it is
 * shown once, so rows from a single day don't read as a range.
 */
function daysOf({ oldestAt, newestAt }: ChainRecordStats): string {
  const [oldest, newest] = [oldestAt, newestAt].map((at) => localDayKey(at ?? "") || "—");
  return oldest === newest ? `${oldest}` : `${oldest} → ${newest}`;
}
