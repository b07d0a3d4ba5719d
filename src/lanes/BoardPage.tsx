/*
 * Shows the board's tasks in groups and lets the operator hand one to its owner. The rows come
 * from useLedger, and BoardState reads the board's own condition separately, so the state of the
 * scan and the list of tasks are drawn apart. A click in a row goes up through onSend to the page,
 * which sends the packet and keeps both the task being sent and the last refusal. The outcome
 * comes back as a banner or as a notice.
 */
import { memo, useCallback, useMemo, useState } from "react";
import { useShallow } from "zustand/shallow";
import { BoardWriteBlockedBanner } from "../board/BoardWriteBlockedBanner.js";
import { boardStatusLine } from "../board/boardStatus.js";
import type { LedgerRow } from "../board/ledger/ledgerRow.js";
import { useLedger } from "../board/ledger/useLedger.js";
import { packetStateLabel } from "../board/stateLabels.js";
import { boardClient, useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Measured } from "../components/ui/Measured.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import type { Tone } from "../components/ui/tone.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { notify } from "../lib/notify.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { sendAct } from "../lib/sendAct.js";
import { clipOneLine } from "../lib/shortTexts.js";
import { useNow } from "../lib/useNow.js";
import { useAgentRuns } from "../runs/useAgentRuns.js";
import "./boardPage.css";

/** Every task of the board, by whose move it is. */
export function BoardPage() {
  const { groups, empty } = useLedger(useAgentRuns(useBoard(({ folderPath }) => folderPath)));
  const [sending, setSending] = useState<string | null>(null);
  // Keeps the id beside the message, so the banner can still name its task when the row has moved
  // to another group. The next send clears it.
  const [refusal, setRefusal] = useState<{ taskId: string; message: string } | null>(null);

  // The empty dependency list keeps this function the same in every render. Task is memoized, and
  // a new onSend each time would make all rows render again.
  const send = useCallback(async ({ taskId, packetPath, owner }: LedgerRow) => {
    setSending(taskId);
    setRefusal(null);
    // Reads the store at the moment of the click instead of in render, so the callback needs no
    // dependencies and still finds the latest packets.
    const { packetsById, dispatchPacket } = boardClient.getState();
    // The hash of the packet as the board last read it goes along with the dispatch. A packet that
    // is unknown or has no hash sends undefined.
    const expectedHash = packetsById.get(taskId)?.fileHash ?? undefined;
    const outcome = await sendAct(() =>
      dispatchPacket({ taskId, filePath: packetPath, agent: owner, expectedHash }),
    );
    setSending(null);
    // A refusal stays on the page until the next send, while the other two outcomes are passing
    // notices. A warning takes the place of the success notice, so only one of them appears.
    if (outcome.kind !== "done") setRefusal({ taskId, message: outcome.message });
    else if (outcome.warning) notify.warning(outcome.warning);
    else notify.success(`${taskId} was handed to ${outcome.answer.agent}.`);
  }, []);

  return (
    <Page>
      <PageHeader {...pageTitleFor("/board")} />
      <BoardState />
      {refusal && (
        <Banner tone="alarm" role="alert" title={`${refusal.taskId} was not handed over`}>
          <p>{refusal.message}</p>
        </Banner>
      )}
      {empty && <EmptyState title="No tasks yet">A new task stands here at once.</EmptyState>}
      {groups.map(({ key, label, cards }) => (
        <section key={key} className="task-group">
          <h2>
            {label} · {cards.length}
          </h2>
          <ul className={key === "your" ? "rows raised" : "rows"}>
            {cards.map((row) => (
              <Task key={row.taskId} row={row} busy={sending === row.taskId} onSend={send} />
            ))}
          </ul>
        </section>
      ))}
    </Page>
  );
}

/** What was read of the board and when, and all that keeps it from being read or written. */
function BoardState() {
  // The selector builds a new object on each call. useShallow compares its fields and hands back
  // the former object when none changed; without it every change of the store would look like a
  // change here, and the useMemo below would never keep its result.
  const board = useBoard(
    useShallow((board) => ({
      folderPath: board.folderPath,
      packetCount: board.packets.length,
      unparseableCount: board.unparseable.length,
      scanErrorCount: board.scanErrors.length,
      lastScannedAt: board.lastScannedAt,
      error: board.error,
      opsError: board.opsError,
      eventChain: board.opsSnapshot?.eventChain,
      refresh: board.refresh,
    })),
  );
  const nowMs = useNow(10_000);
  // The line depends on the time as well as on the board, so it is worked out again when nowMs
  // moves on, even if nothing was scanned.
  const { line, problems } = useMemo(() => boardStatusLine(board, nowMs), [board, nowMs]);
  // Serves both the button of a problem and the banner below: once a block is cleared, the board
  // has to be read again.
  const refresh = () => void board.refresh();
  return (
    <div className="stack">
      <Measured className="faint">{line}</Measured>
      {problems.map((message) => (
        <UserMessageView key={message.headline} message={message} onAction={refresh} />
      ))}
      <BoardWriteBlockedBanner
        folderPath={board.folderPath}
        trigger={board.opsError}
        onCleared={refresh}
      />
    </div>
  );
}

/**
 * The Record type asks for a tone for each bucket, so a new bucket can't be left without one. Two
 * buckets share "alarm", and the chip's label tells them apart.
 */
const PILL_TONES: Readonly<Record<LedgerRow["lane"]["attention"]["bucket"], Tone>> = {
  needs: "pending",
  blocked: "alarm",
  integrity: "alarm",
  sealed: "muted",
  running: "live",
};

/**
 * The limit for the owner's name on the button. Its tooltip has the name in full.
 */
const OWNER_CHARS = 20;

interface TaskProps {
  row: LedgerRow;
  busy: boolean;
  onSend: (row: LedgerRow) => Promise<void>;
}

/**
 * Gets busy as a boolean and not the id being sent, so the start of a send changes the props only
 * of the rows whose flag flips. A row whose owner is "unassigned" has no send button, as there is
 * nobody to hand it to.
 */
const Task = memo(function Task({ row, busy, onSend }: TaskProps) {
  const { taskId, title, state, owner, lane, acceptedWithOverride, nextAction } = row;
  const { bucket, label } = lane.attention;
  return (
    <li className="board-task">
      <Measured className="faint">{taskId}</Measured>
      <strong className="cut" title={title ?? taskId}>
        {title}
      </strong>
      <Chip tone={PILL_TONES[bucket]}>{label}</Chip>
      {owner !== "unassigned" && (
        <Button small busy={busy} title={`Send to ${owner}`} onClick={() => void onSend(row)}>
          {busy ? "Sending…" : `Send to ${clipOneLine(owner, OWNER_CHARS)}`}
        </Button>
      )}
      <small className="muted">
        {packetStateLabel(state, { acceptedWithOverride })} · Next · {nextAction.text}
      </small>
    </li>
  );
});
