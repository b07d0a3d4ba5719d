/*
 * Joins three columns over one list of records: the filters narrow it, the timeline shows the
 * first rows that pass, and the detail pane shows the selected row and can jump to a neighbour by
 * its hash. Filters, page size and selection are kept here. The selection is looked up in the full
 * list, so it survives a filter that hides its row.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { ChainRecordRow } from "./chainRecordRow.js";
import { RecordDetailPane } from "./RecordDetailPane.js";
import { RecordFilterSidebar } from "./RecordFilterSidebar.js";
import { RECORD_PAGE_SIZE, RecordTimeline } from "./RecordTimeline.js";
import { filtersInForce, type RecordFilters, recordMatchesFilters } from "./recordFilters.js";

interface Props {
  /** Newest first. */
  records: readonly ChainRecordRow[];
  onLocate: (row: ChainRecordRow) => void;
}

/** The filters, the list of records, and the details of the selected one. */
export function RecordColumns({ records, onLocate }: Props) {
  const [filters, setFilters] = useState<RecordFilters>({});
  const [pageSize, setPageSize] = useState(RECORD_PAGE_SIZE);
  const { selected, select, walkTo, columns } = useSelection(records);

  const rows = useMemo(() => {
    const inForce = filtersInForce(filters);
    return records.filter((row) => recordMatchesFilters(row, inForce));
  }, [records, filters]);
  // Taken from all records and not from the filtered rows, so that choosing one mission doesn't
  // remove the others from the sidebar.
  const missions = useMemo(() => [...new Set(records.map((row) => row.missionTag))], [records]);

  function filter(changed: RecordFilters): void {
    setFilters(changed);
    setPageSize(RECORD_PAGE_SIZE);
  }
  return (
    <div className="record-columns" ref={columns}>
      <RecordFilterSidebar
        filters={filters}
        onChange={filter}
        matching={rows.length}
        total={records.length}
        missions={missions}
      />
      <RecordTimeline
        rows={rows}
        pageSize={pageSize}
        selected={selected}
        onSelect={select}
        onShowMore={() => setPageSize(pageSize + RECORD_PAGE_SIZE)}
        onClearFilters={() => filter({})}
      />
      <RecordDetailPane
        row={selected}
        onLocate={onLocate}
        onWalk={(hash) => {
          // Searches all records, as the filters may hide the linked row.
          const row = records.find((each) => each.hash === hash);
          if (!row) return;
          // Grows the list by whole pages until the row is shown: index 450 needs ceil(451 / 200)
          // = 3 pages, so 600 rows. A row hidden by the filters has index -1, which gives 0 pages
          // and leaves the page size as it is.
          const pages = Math.ceil((rows.indexOf(row) + 1) / RECORD_PAGE_SIZE);
          setPageSize(Math.max(pageSize, pages * RECORD_PAGE_SIZE));
          walkTo(row);
        }}
      />
    </div>
  );
}

/** Finds the selected row again each time the list is read. */
function useSelection(records: readonly ChainRecordRow[]) {
  const [chosen, setChosen] = useState<ChainRecordRow>();
  // Kept apart from chosen, so that a plain click doesn't start the scroll effect.
  const [walked, setWalked] = useState<ChainRecordRow>();
  const columns = useRef<HTMLDivElement>(null);
  // After following a link, the row may be out of sight, so the list scrolls to it. A row that was
  // clicked is already visible.
  useEffect(() => {
    if (walked) {
      columns.current
        ?.querySelector(".row[aria-pressed=true]")
        ?.scrollIntoView({ block: "nearest" });
    }
  }, [walked]);
  // A new read may bring new row objects. Id and hash together tell apart rows that share an id;
  // if the hash has changed, the first row with the same id takes over, and if none is left,
  // nothing is selected.
  const selected =
    chosen &&
    (records.find(({ id, hash }) => id === chosen.id && hash === chosen.hash) ??
      records.find(({ id }) => id === chosen.id));
  // select keeps its identity between renders, which the memoized cards of the timeline depend on.
  return {
    selected,
    select: useCallback((row: ChainRecordRow) => setChosen(row), []),
    walkTo(row: ChainRecordRow) {
      setChosen(row);
      setWalked(row);
    },
    columns,
  };
}
