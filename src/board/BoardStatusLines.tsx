/*
 * Gathers what the board store knows about its last read and spreads it over a status line, notes
 * on left-out and doubled tasks, problem messages and two banners. `boardStatusLine` decides the
 * wording from the store's fields and the current time. The actions of the messages and the
 * callbacks of the write banner all lead back to the store's `refresh`.
 */
import { useMemo } from "react";
import { useShallow } from "zustand/shallow";
import { Measured } from "../components/ui/Measured.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { useNow } from "../lib/useNow.js";
import { AgentListNotice } from "./AgentListNotice.js";
import { BoardWriteBlockedBanner } from "./BoardWriteBlockedBanner.js";
import { boardStatusLine, leftOutTasks } from "./boardStatus.js";
import { doubledText } from "./doubledTasks.js";
import { useBoard } from "./useBoard.js";

interface Props {
  /** The list shows a failed read itself, so it isn't repeated here. */
  shownInBody: boolean;
}

/**
 * Says what was read from the board and when, and shows every problem with reading or writing it.
 */
export function BoardStatusLines({ shownInBody }: Props) {
  // The packets and unparseable entries are reduced to counts, so a new array of the same length
  // doesn't draw this part again. `doubled` and `scanErrors` are compared by reference.
  const board = useBoard(
    useShallow((board) => ({
      folderPath: board.folderPath,
      packetCount: board.packets.length,
      unparseableCount: board.unparseable.length,
      doubled: board.doubled,
      scanErrors: board.scanErrors,
      lastScannedAt: board.lastScannedAt,
      error: board.error,
      opsError: board.opsError,
      eventChain: board.opsSnapshot?.eventChain,
      notTakenIn: board.opsSnapshot?.signalIngest.notTakenIn,
      refresh: board.refresh,
    })),
  );
  const nowMs = useNow(10_000);
  // The operations error is held back only when the list shows the failure and `board.error` is
  // null; if both errors are set, it is still passed on. `nowMs` is a dependency because the
  // result depends on the time as well as on the board.
  const { line, problems } = useMemo(
    () =>
      boardStatusLine(
        {
          ...board,
          opsError: shownInBody && board.error === null ? null : board.opsError,
          scanFailureShownInBody: shownInBody,
        },
        nowMs,
      ),
    [board, shownInBody, nowMs],
  );
  return (
    <>
      {line && <Measured className="faint">{line}</Measured>}
      {leftOutTasks(board.scanErrors) !== undefined && (
        <p className="pending">
          Older tasks aren’t listed, because this board holds more than Ostrand shows. To see them,
          move the files of finished tasks out of its queue folder.
        </p>
      )}
      {board.doubled.map((task) => (
        <p key={task.taskId} className="pending">
          {doubledText(task)}
        </p>
      ))}
      {problems.map((message) => (
        <UserMessageView
          key={message.headline}
          message={message}
          onAction={() => void board.refresh()}
        />
      ))}
      <AgentListNotice />
      <BoardWriteBlockedBanner
        folderPath={board.folderPath}
        trigger={board.opsError ?? board.error}
        onCleared={() => void board.refresh()}
        onDamaged={() => void board.refresh()}
      />
    </>
  );
}
