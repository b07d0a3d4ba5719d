/*
 * Shows the operator's tasks, grouped or newest first, with a drawer for the one that is open.
 * Rows, cards and groups come from useMyWork, while the component itself keeps only the sort order
 * and the selection. Clicks on rows and focus requests go through openCard, which sets the
 * selection or, for a card without a task, goes to its project. The selection holds a task id
 * rather than a row, so rendering looks up the current row and shows OpenTask, or GoneTask when
 * the board has been read and the row is missing.
 */
import { useCallback, useState } from "react";
import { useErrorShownEvent } from "../analytics/useErrorShownEvent.js";
import { boardFocusLink } from "../board/focusRequests.js";
import { GoneTask } from "../board/GoneTask.js";
import { listViewState } from "../board/listViewState.js";
import { ProjectTruthSection } from "../board/ProjectTruth.js";
import { useBoard } from "../board/useBoard.js";
import { Choice } from "../components/ui/Choice.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { Rows } from "../components/ui/Rows.js";
import { useGoTo } from "../lib/goTo.js";
import { useFirstRead } from "../lib/pageSurface.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { pressedByMouse } from "../lib/presses.js";
import { byTime } from "../lib/times.js";
import { useNow } from "../lib/useNow.js";
import { useWindowTitle } from "../lib/useWindowTitle.js";
import { FleetLine } from "./FleetLine.js";
import { groupId, JobGroups } from "./JobGroups.js";
import { JobRow, rowId } from "./JobRow.js";
import { type JobCard, type JobCardGroup, nothingNeedsYouSummary } from "./jobCards.js";
import { MyWorkInstead } from "./MyWorkInstead.js";
import { MyWorkNotes } from "./MyWorkNotes.js";
import { OpenTask } from "./OpenTask.js";
import { parkCard, parkCards, staleCards, useParking } from "./parking.js";
import { SameFilesBanner } from "./SameFilesBanner.js";
import { useFocusedCard } from "./useFocusedCard.js";
import { useMyWork } from "./useMyWork.js";
import { WorkTally } from "./WorkTally.js";
import "./myWork.css";

interface Selection {
  taskId: string;
  /**
   * Copied from the card, so that GoneTask can still name the task after its row has gone.
   */
  title: string;
  openedAt: number;
  /** Identifies one opening of the drawer. Each time it opens, the focus moves into it. */
  opening: number;
}

/** Lists all tasks of the board and their state. This is the operator's main page. */
export function MyWorkPage() {
  const { rows, cards, groups, fleet, copies } = useMyWork();
  const folderPath = useBoard((board) => board.folderPath);
  const isLoading = useBoard((board) => board.isLoading);
  const error = useBoard((board) => board.error);
  const opsError = useBoard((board) => board.opsError);
  // Also false while there is no snapshot, so no card is offered as stale until a verified one is
  // there.
  const recordVerified = useBoard(
    ({ opsSnapshot }) => opsSnapshot?.laneControlIntegrity === "verified",
  );
  const goTo = useGoTo();
  const now = useNow();
  const parking = useParking();
  const [order, setOrder] = useState<"grouped" | "newest">("grouped");
  const [selection, setSelection] = useState<Selection | null>(null);

  const view = listViewState({
    itemCount: cards.length,
    isLoading,
    boardFailed: error !== null,
    statusFailed: opsError !== null,
    hasFolder: folderPath !== null,
  });
  useFirstRead(view === "loading");
  useErrorShownEvent("record", "board_unreadable", error !== null);
  useErrorShownEvent("record", "governance_read_failed", opsError !== null);

  // Reads the earlier selection in the state updater and not from this closure, so the callback
  // need not change with the selection. With `anew`, a task that is already selected opens again
  // instead of closing.
  const openCard = useCallback(
    ({ taskId, projectId, title }: JobCard, anew = false) => {
      if (!taskId) {
        goTo(`/project/${projectId}`);
        return;
      }
      // Read at the press itself, because React may run the updater below later, while rendering.
      const isByMouse = pressedByMouse();
      setSelection((before) => {
        // Clicking the selected row again closes its drawer.
        if (before?.taskId === taskId && !anew) return null;
        // The time starts afresh even if the drawer is kept. Say A was opened at 5000 and B is
        // chosen at 9000: by keyboard, openedAt is 9000 but opening stays 5000, so the drawer
        // keeps its key and isn't mounted again. By mouse, both are 9000 and a new drawer mounts.
        const openedAt = Date.now();
        // By keyboard, he goes on through the list.
        const opening = before && !anew && !isByMouse ? before.opening : openedAt;
        return { taskId, title, openedAt, opening };
      });
    },
    [goTo],
  );
  // Passes `anew`, since a request for the task already on screen would otherwise close its
  // drawer.
  const focusNote = useFocusedCard(cards, (card) => openCard(card, true));

  // This must be the very object from `cards`, as rowOf marks the selected row by identity. A task
  // can have a row but no card, and then placeInList gives null.
  const selected = selection && cards.find(({ taskId }) => taskId === selection.taskId);
  const row = rows.get(selection?.taskId ?? "");
  useWindowTitle(row?.taskId);

  const openOnBoard = (taskId: string) => {
    const { to, state } = boardFocusLink(taskId);
    goTo(to, { state });
  };
  // Tasks named in the banner, the fleet line or the drawer may have no card here. Those open on
  // the board instead.
  const openTask = (taskId: string) => {
    const card = cards.find((each) => each.taskId === taskId);
    if (card) openCard(card, true);
    else openOnBoard(taskId);
  };
  // Both sort orders use this. The row tells its state only in the newest order, where no group
  // headings are shown.
  const rowOf = (card: JobCard) => (
    <JobRow
      // A project's card can stand for another of its tasks later.
      key={card.packetPath ?? card.jobId}
      card={card}
      copy={copies.get(card.taskId ?? "")}
      now={now}
      selected={card === selected}
      withState={order === "newest"}
      isParking={parking.busyTaskId === card.taskId}
      problem={parking.problems.get(card.taskId ?? "")}
      onOpen={openCard}
      onPark={parkCard}
    />
  );
  const summary = nothingNeedsYouSummary(groups);
  // While the board is loading or has failed, a selection without a row shows no drawer but is
  // kept. Otherwise a task would be reported as gone just because its row hasn't been read.
  return (
    <Page>
      <PageHeader
        {...pageTitleFor("/ledger")}
        actions={
          <Choice
            label="Sort tasks"
            value={order}
            options={[
              { value: "grouped", name: "Grouped" },
              { value: "newest", name: "Newest" },
            ]}
            onChange={setOrder}
          />
        }
      >
        <WorkTally groups={view === "list" || view === "empty" ? groups : null} />
      </PageHeader>
      <div className="board-lines">
        <div className="in-one-line">
          <ProjectTruthSection folderPath={folderPath} />
          <SameFilesBanner
            now={now}
            canOpen={(taskId) => cards.some((card) => card.taskId === taskId)}
            onOpen={openTask}
          />
        </div>
        <MyWorkNotes notes={[parking.note, focusNote]} shownInBody={view === "error"} />
        <FleetLine fleet={fleet} onOpen={openTask} />
      </div>
      {view === "list" && summary && <CalmHeadline text={summary} />}
      {view !== "list" && <MyWorkInstead view={view} />}
      {view === "list" && order === "newest" && <Rows>{newestFirst(cards).map(rowOf)}</Rows>}
      {view === "list" && order === "grouped" && (
        <JobGroups
          groups={groups}
          // Without a verified record, accepted work can't be told apart from waiting work.
          stale={recordVerified ? staleCards(cards, now) : []}
          rowOf={rowOf}
          onParkStale={parkCards}
        />
      )}
      {selection && row && (
        <OpenTask
          key={selection.opening}
          row={row}
          openedAt={selection.openedAt}
          onClose={() => setSelection(null)}
          placeInList={() => (selected ? placeInList(selected, groups) : null)}
          onOpenBoard={() => openOnBoard(row.taskId)}
          onOpenTask={openTask}
        />
      )}
      {selection && !row && (view === "list" || view === "empty") && (
        <GoneTask
          taskId={selection.taskId}
          title={selection.title}
          onClose={() => setSelection(null)}
        />
      )}
    </Page>
  );
}

function CalmHeadline({ text }: { text: string }) {
  // The lookbehind allows a split only after that opening sentence and removes just the space.
  // "Nothing needs you. Two tasks run." becomes a bold first sentence and a plain "Two tasks run."
  // A text that begins differently stays whole and is all bold.
  const [first = "", rest] = text.split(/(?<=^Nothing needs you\.) /);
  return (
    <p>
      <b>{first}</b> {rest}
    </p>
  );
}

/** Cards without a time come last. */
function newestFirst(cards: readonly JobCard[]): JobCard[] {
  // toSorted makes a new array, so `cards` keeps its order for the others that read it. Swapping a
  // and b puts the latest first.
  return cards.toSorted((a, b) => byTime(b.lastEventAt, a.lastEventAt));
}

/** The card's row, or the heading of its group if the row is hidden. */
function placeInList(card: JobCard, groups: readonly JobCardGroup[]): HTMLElement | null {
  // Matched by job id and not by identity, so a different object for the same job still finds its
  // group.
  const group = groups.find(({ cards }) => cards.some(({ jobId }) => jobId === card.jobId));
  return (
    document.getElementById(rowId(card.jobId)) ??
    (group ? document.getElementById(groupId(group.state)) : null)
  );
}
