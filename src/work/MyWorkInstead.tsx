/*
 * Fills the place of the list while the record loads, can't be read or holds no tasks. The empty
 * view offers a sample task as the first one. The failure view tells a failed scan from a failed
 * status read, and both offer the same retry.
 */
import { useEffect, useRef } from "react";
import { recordUnreadableEmpty, statusUnreadableMessage } from "../board/listViewState.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Log } from "../components/ui/Log.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { EmptyWithExample } from "../drift/EmptyWithExample.js";
import { savedBoardFolderPath } from "../lib/bridge.js";
import { emptyStates } from "../lib/emptyStates.js";
import { cleanIpcError } from "../lib/errorTexts.js";
import { openNewTaskSheet } from "../newTask/newTaskSheetStore.js";
import { sampleAuditTask } from "../newTask/sampleTask.js";

/** Shown instead of the list while there is nothing to list. */
export function MyWorkInstead({ view }: { view: "loading" | "error" | "empty" }) {
  if (view === "loading") return <p className="muted">Reading the record…</p>;
  if (view === "error") return <ReadFailure />;
  return <EmptyWithExample copy={emptyStates.myWork} action={<FirstTask />} />;
}

function FirstTask() {
  const button = useRef<HTMLButtonElement>(null);
  // Runs once after mounting. Focus that is already on some element is left alone; only if it has
  // fallen back to the body does the button take it.
  useEffect(() => {
    // The first window, which leads here, has taken the focus with it.
    if (document.activeElement === document.body) button.current?.focus();
  }, []);
  return (
    <Button
      ref={button}
      kind="primary"
      onClick={() => openNewTaskSheet("empty_state", sampleAuditTask)}
    >
      {emptyStates.myWork.action}
    </Button>
  );
}

function ReadFailure() {
  const error = useBoard((board) => board.error);
  const opsError = useBoard((board) => board.opsError);
  // After a failed first read the store may have no folder yet, so the saved path is tried. If
  // that is null too, the retry button is disabled.
  const folderPath = useBoard((board) => board.folderPath) ?? savedBoardFolderPath();
  const scan = useBoard((board) => board.scan);
  const retry = (
    <Button disabled={folderPath === null} onClick={() => folderPath && void scan(folderPath)}>
      {recordUnreadableEmpty.action}
    </Button>
  );
  // The view can be "error" without a scan error. Then it was the status that couldn't be read,
  // and its own message is shown.
  if (error === null) {
    return (
      <div className="stack">
        <UserMessageView message={statusUnreadableMessage(opsError ?? "")} />
        {retry}
      </div>
    );
  }
  // The raw text is offered under "Details" only if cleaning changed it; otherwise it would say
  // the same thing twice.
  const reason = cleanIpcError(error);
  return (
    <>
      <EmptyState title={recordUnreadableEmpty.title} action={retry}>
        {reason}
      </EmptyState>
      {reason !== error && (
        <Disclosure summary="Details">
          <Log>{error}</Log>
        </Disclosure>
      )}
    </>
  );
}
