/*
 * Shows the board as figures, groups of task cards and an inspector for the selected task. The
 * ledger supplies the counts and cards, while the board's loading and error state decides which
 * view appears. A selection comes from a card or from the location's state and is kept as an id
 * only. It is looked up in the current ledger on each render, so the inspector follows a task into
 * another group, and a task that has left the ledger can still be shown from its last known row.
 */
import { memo, useCallback, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { useErrorShownEvent } from "../analytics/useErrorShownEvent.js";
import { BoardStatusLines } from "../board/BoardStatusLines.js";
import { presentRecord } from "../board/boardState.js";
import { errorWhyText } from "../board/boardStatus.js";
import { focusOf } from "../board/focusRequests.js";
import { GoneTask } from "../board/GoneTask.js";
import {
  listViewState,
  recordUnreadableEmpty,
  statusUnreadableMessage,
} from "../board/listViewState.js";
import { ProjectTruthSection } from "../board/ProjectTruth.js";
import { recordIntegrityTile } from "../board/recordIntegrityTile.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Figures } from "../components/ui/Figures.js";
import { Log } from "../components/ui/Log.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { Rows } from "../components/ui/Rows.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import type { Ledger, LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { useLedger } from "../lanes/ledger/useLedger.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { emptyStates } from "../lib/emptyStates.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { useWindowTitle } from "../lib/useWindowTitle.js";
import { openNewTaskSheet } from "../newTask/newTaskSheetStore.js";
import { LaneCard, laneCardOf } from "./LaneCard.js";
import { LaneInspector } from "./LaneInspector.js";
import "./boardPage.css";

/** Lists every task of the board, grouped by who has to act next. */
export function BoardPage() {
  const folderPath = useBoard((board) => board.folderPath);
  const ledger = useLedger();
  const [selected, select] = useSelectedTask();
  const view = useBoard(({ packets, isLoading, error, opsError }) =>
    listViewState({
      itemCount: packets.length,
      isLoading,
      boardFailed: error !== null,
      statusFailed: opsError !== null,
      hasFolder: folderPath !== null,
    }),
  );
  // The record and the status can fail separately, so each failure has its own event.
  useErrorShownEvent(
    "board",
    "board_unreadable",
    useBoard(({ error }) => error !== null),
  );
  useErrorShownEvent(
    "board",
    "governance_read_failed",
    useBoard(({ opsError }) => opsError !== null),
  );
  const close = () => {
    // `selected` still holds the old id in this closure, which is how the callback below knows
    // whose card to focus.
    select(null);
    // The card may have moved to another group meanwhile, so the focus goes to the task's current
    // card.
    if (selected) requestAnimationFrame(() => laneCardOf(selected)?.focus());
  };
  // In the other views the ledger may not reflect the board. The figures then show a dash instead
  // of a misleading 0, and a task without a card isn't taken for one that is gone.
  const isCounted = view === "list" || view === "empty";
  return (
    <Page>
      <PageHeader {...pageTitleFor("/board")} />
      <div className="stack">
        <BoardStatusLines shownInBody={view === "error"} />
      </div>
      <BoardFigures counts={isCounted ? ledger.counts : null} />
      <ProjectTruthSection folderPath={folderPath} />
      {view === "loading" && <p role="status">Reading the record…</p>}
      {view === "error" && <Unreadable />}
      {view === "empty" && (
        <EmptyState
          title={emptyStates.board.title}
          action={
            <Button kind="primary" onClick={() => openNewTaskSheet("empty_state")}>
              {emptyStates.board.action}
            </Button>
          }
        >
          {emptyStates.board.body}
        </EmptyState>
      )}
      <Groups of={ledger.groups} onSelect={select} />
      <Selected ledger={ledger} taskId={selected} isListed={isCounted} onClose={close} />
    </Page>
  );
}

/** Memoized so that opening a task doesn't re-render all cards. */
const Groups = memo(function Groups({ of: groups, onSelect }: GroupsProps) {
  return groups.map(({ key, label, cards }) => (
    <section key={key} className="task-group">
      <h2>
        {label} · {cards.length}
      </h2>
      <Rows raised={key === "your"}>
        {cards.map((card) => (
          <LaneCard key={card.taskId} card={card} onSelect={onSelect} />
        ))}
      </Rows>
    </section>
  ));
});

interface GroupsProps {
  of: Ledger["groups"];
  onSelect: (taskId: string) => void;
}

/** The task that the operator opened, here or through a link from another page. */
function useSelectedTask(): [string | null, (taskId: string | null) => void] {
  const [selected, setSelected] = useState<string | null>(null);
  const asked = focusOf(useLocation().state)?.focusTaskId;
  // Runs only when the asked id changes. The location's state keeps that id, so without this
  // condition closing the task would be undone by the next render.
  useEffect(() => {
    if (asked) setSelected(asked);
  }, [asked]);
  useWindowTitle(selected);
  // The function keeps its identity between renders. A new one each time would defeat the memo of
  // `Groups`.
  return [selected, useCallback((taskId) => setSelected(taskId), [])];
}

interface SelectedProps {
  ledger: Ledger;
  taskId: string | null;
  /** Whether the task is still in the ledger, and so on the board. */
  isListed: boolean;
  onClose: () => void;
}

function Selected({ ledger, taskId, isListed, onClose }: SelectedProps) {
  const folderPath = useBoard((board) => board.folderPath);
  const ops = useBoard(presentRecord);
  const refresh = useBoard((board) => board.refresh);
  // False without a selection and undefined if no group has the task. Both lead to the branch for
  // a missing card.
  const card =
    taskId !== null &&
    ledger.groups.flatMap(({ cards }) => cards).find((card) => card.taskId === taskId);
  const [shown, setShown] = useState<LedgerRow>();
  // Setting state while rendering makes React render this component again at once. The comparison
  // stops that from repeating, as `shown` is then the same row. The row is remembered for the time
  // when the card is gone.
  if (card && card !== shown) setShown(card);
  if (!card) {
    // The remembered row may belong to a task opened earlier. If the selected id never had a card,
    // nothing is shown rather than that other task.
    const gone = isListed && shown?.taskId === taskId ? shown : undefined;
    return gone && <GoneTask {...gone} title={gone.title ?? gone.taskId} onClose={onClose} />;
  }
  // The key gives each task an inspector of its own, so no state carries over from the task opened
  // before.
  return (
    <LaneInspector
      key={taskId}
      card={card}
      ops={ops}
      boardFolderPath={folderPath}
      onRefresh={refresh}
      onClose={onClose}
    />
  );
}

function BoardFigures({ counts }: { counts: Ledger["counts"] | null }) {
  const ops = useBoard(presentRecord);
  // If both reads failed, the record's error is the one passed on.
  const readError = useBoard(({ error, opsError }) => error ?? opsError);
  const brake = useStartBrake();
  const integrity = recordIntegrityTile(ops, readError);
  // A brake of 0 puts false in the list, which the filter below removes. With 500000, the sentence
  // about the brake follows, its number written in the user's locale.
  const burnTitle = [
    "Per-task usage is not measured on this board view. Recognized run usage (a lower bound) is shown under Recorded usage.",
    brake > 0 && `Start brake: ${brake.toLocaleString()} tokens.`,
  ];
  // `??` replaces only missing counts, so a real 0 is shown as 0. "Your move" stands out only
  // above 0.
  return (
    <Figures
      figures={[
        {
          label: "Your move",
          value: counts?.your ?? "—",
          tone: counts && counts.your > 0 ? "attention" : undefined,
        },
        { label: "Model's move", value: counts?.model ?? "—" },
        { label: "Gate's move", value: counts?.gate ?? "—" },
        { label: "Parked", value: counts?.parked ?? "—" },
        {
          label: "Chain integrity",
          value: integrity.valueText,
          hint: integrity.caption,
          tone: integrity.tone,
          title: integrity.advice,
        },
        { label: "Burn", value: "Not measured", title: burnTitle.filter(Boolean).join(" ") },
      ]}
    />
  );
}

/** The number of used tokens at which no more runs may start. 0 means no limit. */
function useStartBrake(): number {
  const packets = useBoard((board) => board.packets);
  const [brake, setBrake] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again each time the tasks change
  useEffect(() => {
    // Set once the tasks change or the page closes. An answer that arrives after that is dropped,
    // so a slow older read can't overwrite a newer ceiling.
    let isOver = false;
    // Without a bridge, or if the read fails, the brake keeps its last value, which is 0 at the
    // start.
    getTavrinBridge()
      ?.getBudgetCeiling()
      .then(
        ({ ceiling }) => isOver || setBrake(ceiling),
        () => {},
      );
    return () => {
      isOver = true;
    };
  }, [packets]);
  return brake;
}

/** Explains why there are no tasks to show. */
function Unreadable() {
  const error = useBoard((board) => board.error);
  const opsError = useBoard((board) => board.opsError);
  const refresh = useBoard((board) => board.refresh);
  const retry = <Button onClick={() => void refresh()}>{recordUnreadableEmpty.action}</Button>;
  // The record itself was read here, so the failure lies with the status and gets a message of its
  // own.
  if (error === null) {
    return (
      <>
        <UserMessageView message={statusUnreadableMessage(opsError ?? "")} />
        <div>{retry}</div>
      </>
    );
  }
  // If the explanation is the error text itself, the details are left out, since they would only
  // repeat it.
  const why = errorWhyText(error);
  return (
    <EmptyState title={recordUnreadableEmpty.title} action={retry}>
      {why}
      {why !== error && (
        <Disclosure summary="Details">
          <Log>{error}</Log>
        </Disclosure>
      )}
    </EmptyState>
  );
}
