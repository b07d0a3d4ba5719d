import { BoardWriteBlockedBanner } from "../board/BoardWriteBlockedBanner.js";
import { boardStatusLine } from "../board/boardStatus.js";
import { useBoard } from "../board/useBoard.js";
import { Measured } from "../components/ui/Measured.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { useNow } from "../lib/useNow.js";

interface Props {
  /** Of what the operator did or asked for. */
  notes: readonly (string | null)[];
  /** The list's place shows the failed read itself. */
  shownInBody: boolean;
}

/** What the board is, and why something on the page may be old or can't be written. */
export function BoardNotes({ notes, shownInBody }: Props) {
  const board = useBoard();
  const now = useNow();
  const { folderPath, error, opsError, refresh } = board;
  const { line, problems } = boardStatusLine(
    {
      folderPath,
      packetCount: board.packets.length,
      unparseableCount: board.unparseable.length,
      scanErrorCount: board.scanErrors.length,
      lastScannedAt: board.lastScannedAt,
      scanFailureShownInBody: shownInBody,
      error,
      // The place of the list shows one failure, the scan's before the record's.
      opsError: shownInBody && error === null ? null : opsError,
      eventChain: board.opsSnapshot?.eventChain,
    },
    now,
  );
  return (
    <>
      {notes.map(
        (note) =>
          note && (
            <p key={note} role="status">
              {note}
            </p>
          ),
      )}
      {line && <Measured className="faint">{line}</Measured>}
      {problems.map((problem) => (
        <UserMessageView key={problem.headline} message={problem} onAction={refresh} />
      ))}
      <BoardWriteBlockedBanner
        folderPath={folderPath}
        trigger={opsError ?? error}
        onCleared={refresh}
      />
    </>
  );
}
