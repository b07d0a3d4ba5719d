/*
 * Puts together the Record page for the open board. Board tasks go into useChainRecords, which
 * supplies the rows, their statistics and the source of the reported problems, while useChainCheck
 * checks the log separately. Rows and problems can appear together; the empty state needs both to
 * be absent. Locating a row in the detail pane sends it up to this page, which shows a notice
 * above the list.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { BoardWriteBlockedBanner } from "../board/BoardWriteBlockedBanner.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Measured } from "../components/ui/Measured.js";
import { Page } from "../components/ui/Page.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { emptyStates } from "../lib/emptyStates.js";
import { useFirstRead } from "../lib/pageSurface.js";
import type { ChainRecordRow } from "./chainRecordRow.js";
import { RecordColumns } from "./RecordColumns.js";
import { RecordHeaderStrip } from "./RecordHeaderStrip.js";
import { useBoardTasks, useChainRecords } from "./recordRows.js";
import { useChainCheck } from "./useChainCheck.js";
import { useReadProblems } from "./useReadProblems.js";
import "./recordPage.css";

/** Shows what happened, in order, and whether the board's record is still as it was written. */
export function RecordPage() {
  const folderPath = useBoard((board) => board.folderPath);
  // The key resets everything that was selected or started on another board.
  return <BoardRecord key={folderPath} folderPath={folderPath} />;
}

function BoardRecord({ folderPath }: { folderPath: string | null }) {
  const packets = useBoard((board) => board.packets);
  const boardIsLoading = useBoard((board) => board.isLoading);
  // An opsError takes precedence over error. The banner uses this until a check has finished, and
  // again while the next one runs.
  const trigger = useBoard((board) => board.opsError ?? board.error);
  const refreshBoard = useBoard((board) => board.refresh);
  const chain = useChainRecords({
    boardFolderPath: folderPath,
    boardTasks: useBoardTasks({ folderPath, packets }),
  });
  const { verdict, check } = useChainCheck(folderPath);
  const [located, setLocated] = useState<ChainRecordRow>();
  // The notice advises running this very check, so it is removed as the check starts.
  const verify = () => {
    setLocated(undefined);
    check();
  };
  // A problem is announced as an alert when there are no rows and it isn't marked quiet; otherwise
  // it is a mere status.
  const problems = useReadProblems(chain);
  const { records, stats } = chain;
  const isReading = boardIsLoading || chain.isFirstRead;
  // Null and an empty list both count as no rows. The test for null also lets TypeScript pass
  // records on to RecordColumns.
  const hasRows = records !== null && records.length > 0;
  // Rows that are already listed end the first read, even if the board is still loading.
  useFirstRead(isReading && !hasRows);

  // With a read problem, an empty list doesn't prove that the board has no rows, so the header
  // mustn't claim it.
  const withoutRows = problems.length > 0 ? "rows not read" : "no rows yet";
  return (
    <Page width="wide" className="record-page">
      <RecordHeaderStrip
        verdict={verdict}
        onCheck={verify}
        stats={stats}
        rowsHint={isReading ? "reading rows…" : hasRows ? undefined : withoutRows}
      />
      {located && <LocatedNotice key={located.hash} hash={located.hash} />}
      <BoardWriteBlockedBanner
        folderPath={folderPath}
        // The banner checks the board again after each check of the record, so that both show the
        // same result.
        trigger={verdict.state === "checked" ? verdict.check : trigger}
        onCleared={() => {
          // Calls check and not verify, so a notice about a located row stays. The board is read
          // again as well, since its stored errors feed the same banner.
          check();
          void refreshBoard();
        }}
      />
      {problems.map(({ message, onRetry, isQuiet }) => (
        <UserMessageView
          key={message.headline}
          message={message}
          onAction={onRetry}
          role={hasRows || isQuiet ? "status" : "alert"}
        />
      ))}
      {hasRows && <RecordColumns records={records} onLocate={setLocated} />}
      {!hasRows && problems.length === 0 && (
        <WithoutRows isReading={isReading}>
          <Button busy={verdict.state === "checking"} onClick={verify}>
            {emptyStates.record.action}
          </Button>
        </WithoutRows>
      )}
    </Page>
  );
}

/** Is brought into sight, because the button that shows it may be far below. */
function LocatedNotice({ hash }: Pick<ChainRecordRow, "hash">) {
  const notice = useRef<HTMLParagraphElement>(null);
  // Runs once for each mount. The page uses the hash as key, so locating a different row mounts a
  // new notice and scrolls again.
  useEffect(() => {
    // Newer browsers return a promise, which isn't a cleanup.
    notice.current?.scrollIntoView({ block: "center" });
  }, []);
  return (
    <p ref={notice} role="status">
      Entry <Measured>{hash.slice(0, 12)}</Measured> is in this list. To check every entry on this
      board, use Verify chain at the top.
    </p>
  );
}

/**
 * During the read, neither the empty text nor the button passed as children appears, because it
 * isn't known yet whether there are rows.
 */
function WithoutRows({ isReading, children }: { isReading: boolean; children: ReactNode }) {
  if (isReading) return <p className="muted">Reading this board's tasks and project timeline…</p>;
  const { title, body } = emptyStates.record;
  return (
    <EmptyState title={title} action={children}>
      {body}
    </EmptyState>
  );
}
