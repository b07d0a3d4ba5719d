/*
 * Shows a project's proof record as a list with summary figures and the details of one selected
 * entry. The records and their statistics come from `useProjectChain`; this view computes no
 * hashes and just displays the result. It passes through failure, computing and empty states
 * before the list appears. The selection is held as an id, which the rows set and the detail
 * section follows. The check of the log on disk is offered outside the web shell.
 */
import { memo, useState } from "react";
import { useBoard } from "../../board/useBoard.js";
import { Chip } from "../../components/ui/Chip.js";
import { EmptyState } from "../../components/ui/EmptyState.js";
import { Facts } from "../../components/ui/Facts.js";
import { Figures } from "../../components/ui/Figures.js";
import { Measured } from "../../components/ui/Measured.js";
import { Rows } from "../../components/ui/Rows.js";
import { isWebShell } from "../../lib/bridge.js";
import { dayAndClock, daySpanLabel } from "../../lib/times.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { BridgeLogVerify } from "../../record/BridgeLogVerify.js";
import type { ChainRecordRow } from "../../record/chainRecordRow.js";
import type { ProjectChainStats } from "./projectChainFeed.js";
import { useProjectChain } from "./useProjectChain.js";
import "./auditChain.css";

/**
 * Lists what was said in a project, each entry linked to the one before it, and lets the operator
 * check the record on disk.
 */
export function AuditChainView({ project }: { project: ProjectRecord }) {
  // The hooks stand above the early returns because React needs them in the same order on every
  // render.
  const { records, stats, hasFailed } = useProjectChain(project);
  const boardFolderPath = useBoard((board) => board.folderPath);
  const [selectedId, setSelectedId] = useState<string>();
  // Tested before the missing records, or a failure that left none would look like a computation
  // still going on.
  if (hasFailed) return <p role="alert">The proof record couldn’t be built.</p>;
  if (!records || !stats) return <p aria-busy>Computing chain…</p>;
  const [newest] = records;
  // This return also protects the figures: with no records, the share of linked ones would be 0 /
  // 0 and read "NaN%".
  if (!newest) {
    return (
      <EmptyState title="No chain yet">
        The proof record starts when the operator dispatches a brief or an agent records an event.
        This project hasn't produced either yet.
      </EmptyState>
    );
  }
  // Selects the newest entry when the tab opens. It stays selected when new ones arrive.
  if (selectedId === undefined) setSelectedId(newest.id);
  // Looked up by id on each render, so the selection survives when the feed is rebuilt with new
  // row objects. If the id is gone, the view asks for a selection instead.
  const selected = records.find(({ id }) => id === selectedId);
  return (
    <div className="audit-chain">
      <header className="line">
        <span>
          <h2>AUDIT CHAIN</h2>
          <span className="muted as-written">{project.title}</span>
        </span>
        {!isWebShell() && (
          <span className="end">
            <BridgeLogVerify boardFolderPath={boardFolderPath} />
          </span>
        )}
      </header>
      <p className="hint">
        Reconstructed from what this window has read since it opened — a consistency view, not a
        durable tamper-evident seal.
        {!isWebShell() &&
          " Exported platform packs report their actual signature state; verify the real on-disk chain with Verify Bridge log above."}
      </p>
      <ChainFigures stats={stats} />
      <Rows aria-label="Records">
        {records.map((row) => (
          <FeedRow key={row.id} row={row} isSelected={row === selected} onSelect={setSelectedId} />
        ))}
      </Rows>
      {selected ? <RecordDetail row={selected} /> : <p>Select a record to inspect</p>}
    </div>
  );
}

/**
 * Needs at least one record, which the view's empty state ensures. The percentage is rounded, so
 * 999 linked of 1,000 reads "100%"; the hint beneath carries the exact counts.
 */
function ChainFigures({ stats }: { stats: ProjectChainStats }) {
  const { totalRecords, verifiedCount, tamperedCount, chainHead, oldestAt, newestAt } = stats;
  return (
    <Figures
      figures={[
        { label: "RECORDS", value: totalRecords, hint: "in view" },
        {
          label: "LINKED",
          value: `${Math.round((100 * verifiedCount) / totalRecords)}%`,
          hint: `${verifiedCount} / ${totalRecords} consistent`,
        },
        {
          label: "BROKEN LINKS",
          value: tamperedCount,
          hint: tamperedCount === 0 ? "none in view" : "investigate",
          tone: tamperedCount === 0 ? undefined : "pending",
        },
        { label: "HEAD", value: <Measured>{shortHash(chainHead)}</Measured>, hint: "current" },
        {
          label: "SPAN",
          value: daySpanLabel(oldestAt, newestAt),
          hint: `${totalRecords} in view`,
        },
      ]}
    />
  );
}

interface FeedRowProps {
  row: ChainRecordRow;
  isSelected: boolean;
  onSelect: (id: string) => void;
}

/**
 * Memoized so that a click redraws two rows, the one left and the one chosen, as long as the row
 * objects stay the same. This works because `onSelect` is the state setter itself, which React
 * keeps stable; an inline function there would redraw the whole list.
 */
const FeedRow = memo(function FeedRow({ row, isSelected, onSelect }: FeedRowProps) {
  return (
    <li>
      <button
        type="button"
        className="row unmarked"
        aria-pressed={isSelected}
        onClick={() => onSelect(row.id)}
      >
        <span className="line">
          <Chip bare kind={row.type}>
            {row.type}
          </Chip>
          <Measured className="muted">{shortHash(row.hash)}</Measured>
          <Measured className="muted end">{dayAndClock(row.at)}</Measured>
        </span>
        <span className="cut">{row.text}</span>
      </button>
    </li>
  );
});

/**
 * Optional parts appear with their heading or not at all. The score is compared with undefined
 * because 0 is a score too and has to show as "0.00".
 */
function RecordDetail({ row }: { row: ChainRecordRow }) {
  const { type, at, text, body, prevHash, hash, nextHash, agent, tolvenaScore } = row;
  return (
    <section className="detail" aria-label="Record">
      <p className="muted">
        {type} · {dayAndClock(at)}
      </p>
      <p className="as-written">{text}</p>
      {body && (
        <>
          <h3>Body</h3>
          <p className="as-written">{body}</p>
        </>
      )}
      <h3>Hash chain</h3>
      <Facts
        className="measured"
        facts={[
          ["prev:", shortHash(prevHash)],
          ["this:", shortHash(hash)],
          ["next:", shortHash(nextHash)],
        ]}
      />
      {agent && (
        <>
          <h3>Agent</h3>
          <p>{agent}</p>
        </>
      )}
      {tolvenaScore !== undefined && (
        <>
          <h3>Trust score</h3>
          <p>{tolvenaScore.toFixed(2)}</p>
        </>
      )}
    </section>
  );
}

/**
 * Shortens for display alone, so the result is no use for comparing hashes. A missing hash becomes
 * a dash.
 */
function shortHash(hash = "—"): string {
  return hash.slice(0, 12);
}
