import {
  type ReactNode,
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import type { RunRecord } from "../../common/runs/runs.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { Button } from "../components/ui/Button.js";
import { Card } from "../components/ui/Card.js";
import { Choice } from "../components/ui/Choice.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { emptyStates } from "../lib/emptyStates.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { useNow } from "../lib/useNow.js";
import { openNewTaskSheet } from "../newTask/newTaskSheetStore.js";
import {
  filterRuns,
  liveFirst,
  type RunListView,
  runListFresh,
  runsForBoard,
} from "../runs/runRecords.js";
import { RecordedWork } from "./RecordedWork.js";
import { RunFinder } from "./RunFinder.js";
import { RunPanel } from "./RunPanel.js";
import { WorkspaceNotices, type WorkspaceReadings, WorkspaceStatus } from "./WorkspaceStatus.js";
import "./runsWorkspace.css";

interface Props extends Omit<WorkspaceReadings, "fresh"> {
  packets: readonly PacketRecord[];
  packetsById: ReadonlyMap<string, PacketRecord>;
  /** The runs of all boards. */
  runs: readonly RunRecord[];
  /** The runs were read at least once. */
  observed: boolean;
  overrideAcceptedTaskIds: ReadonlySet<string>;
  /** Returns whether the request to stop was accepted. */
  onStop?: ((runId: string) => Promise<boolean>) | undefined;
  taskControls?: (packet: PacketRecord) => ReactNode;
  /** Shows processes that are still running from an earlier start of the app. */
  leftovers?: ReactNode;
  /**
   * The form that gives an agent a task. It opens each time `launchRequest` changes to a number
   * other than 0.
   */
  launchControls?: ReactNode;
  launchRequest?: number;
  /** Shown beside the runs: the board's agents and their usage. */
  bandControls?: ReactNode;
}

/** Shows all runs of the board side by side, or one run beside the record of its task. */
export function AgentWorkspace(props: Props) {
  const { folderPath, packets, packetsById, overrideAcceptedTaskIds, stageOf, onStop } = props;
  const view = useWorkspaceView(folderPath);
  const nameOf = useAgentNames();
  const launch = useLaunchSection(props.launchRequest ?? 0);
  // Re-renders regularly, because the runs get outdated even if nothing arrives.
  useNow(2000);
  const fresh = props.available && runListFresh(props.lastSnapshotAt, props.error, Date.now());

  const search = useDeferredValue(view.search);
  const boardRuns = useMemo(() => runsForBoard(props.runs, folderPath), [props.runs, folderPath]);
  const shownRuns = useMemo(
    () => liveFirst(filterRuns(boardRuns, search, view.filter, { packetsById, nameOf, stageOf })),
    [boardRuns, search, view.filter, packetsById, nameOf, stageOf],
  );
  const tasks = useMemo(() => findTasks(packets, search), [packets, search]);

  const isGrid = view.layout === "grid";
  // Runs begin and end at any time, and mustn't take the place of the one that the operator looks at
  // until he looks for another.
  const wanted = `${view.filter} ${search}`;
  const known = view.wanted === wanted ? boardRuns : shownRuns;
  const selectedRun = known.find(({ runId }) => runId === view.runId) ?? shownRuns[0];
  if (!isGrid && selectedRun && (selectedRun.runId !== view.runId || view.wanted !== wanted)) {
    view.keepRun(selectedRun.runId, wanted);
  }
  const runTitle = selectedRun && `${nameOf(selectedRun.agent)} / ${selectedRun.taskId}`;
  const focusedTaskId = view.taskId ?? selectedRun?.taskId;
  const focusedPacket = focusedTaskId === undefined ? undefined : packetsById.get(focusedTaskId);
  const isEmpty = shownRuns.length === 0 && (isGrid || !selectedRun) && view.taskId === undefined;
  const isFiltered = view.search.trim() !== "" || view.filter !== "all";

  return (
    <Page width="wide">
      <PageHeader
        {...pageTitleFor("/agents")}
        actions={
          <Button
            // Only one button on a page is highlighted: the next step.
            kind={launch.isOpen || (isEmpty && !isFiltered) ? "plain" : "primary"}
            aria-expanded={launch.isOpen}
            onClick={launch.toggle}
          >
            Start an agent
          </Button>
        }
      />
      <WorkspaceStatus {...props} runs={boardRuns} fresh={fresh} />
      <WorkspaceNotices {...props} fresh={fresh} />
      {props.leftovers}
      {launch.wasOpened && (
        // The form stays mounted while it is hidden, because a task prepared in it is already
        // recorded.
        <Card ref={launch.section} tabIndex={-1} hidden={!launch.isOpen}>
          {props.launchControls}
        </Card>
      )}
      <div className="runs-workspace">
        <RunFinder
          search={view.search}
          searched={search}
          onSearch={view.setSearch}
          view={view.filter}
          onView={view.setFilter}
          runs={shownRuns}
          hasRuns={boardRuns.length > 0}
          observed={props.observed}
          fresh={fresh}
          packetsById={packetsById}
          selectedRunId={view.taskId === undefined ? selectedRun?.runId : undefined}
          onRun={view.focusRun}
          tasks={tasks}
          overrideAcceptedTaskIds={overrideAcceptedTaskIds}
          selectedTaskId={view.taskId}
          onTask={view.focusTask}
        />
        <section className="agent-panels" tabIndex={-1} aria-label="Agents">
          <header className="line">
            <div>
              <h2>{panelsTitle(view, runTitle, focusedPacket)}</h2>
              <p className="hint">Process activity and recorded evidence stay separate.</p>
            </div>
            <Choice
              className="end"
              label="Layout"
              value={view.layout}
              options={LAYOUTS}
              onChange={view.setLayout}
            />
          </header>
          {isGrid &&
            shownRuns.map((run) => (
              <RunPanel
                key={run.runId}
                run={run}
                stage={stageOf?.(run)}
                packet={packetsById.get(run.taskId)}
                fresh={fresh}
                onStop={onStop}
                onFocus={view.focusRun}
              />
            ))}
          {!isGrid && view.taskId === undefined && selectedRun && (
            <RunPanel
              key={selectedRun.runId}
              run={selectedRun}
              stage={stageOf?.(selectedRun)}
              packet={packetsById.get(selectedRun.taskId)}
              fresh={fresh}
              onStop={onStop}
              expanded
            />
          )}
          {isEmpty && <NoRuns isFiltered={isFiltered} observed={props.observed} />}
          {!isGrid && focusedPacket && (
            <RecordedWork
              packet={focusedPacket}
              acceptedWithOverride={overrideAcceptedTaskIds.has(focusedPacket.id)}
              controls={props.taskControls?.(focusedPacket)}
            />
          )}
        </section>
        {props.bandControls && (
          <aside className="band" aria-label="Agents and usage">
            {props.bandControls}
          </aside>
        )}
      </div>
      <footer className="line hint">
        <span>Local agents · Your configured accounts</span>
        <span className="end">Exit code ≠ approval. Review before accepting.</span>
      </footer>
    </Page>
  );
}

const LAYOUTS = [
  { value: "grid", name: "Grid view" },
  { value: "focus", name: "Focus view" },
] as const;
type Layout = (typeof LAYOUTS)[number]["value"];

/**
 * The current selection and filters. They are reset for another board, which has other runs and
 * tasks.
 */
function useWorkspaceView(folderPath: string | null) {
  const [search, setSearch] = useState("");
  const [filter, setFilter] = useState<RunListView>("all");
  const [layout, setLayout] = useState<Layout>("grid");
  const [runId, setRunId] = useState<string>();
  /** What the operator looked for when this run came on screen. */
  const [wanted, setWanted] = useState<string>();
  const [taskId, setTaskId] = useState<string>();

  const [folder, setFolder] = useState(folderPath);
  if (folder !== folderPath) {
    setFolder(folderPath);
    setSearch("");
    setRunId(undefined);
    setTaskId(undefined);
  }

  const focusRun = useCallback((id: string) => {
    setRunId(id);
    setTaskId(undefined);
    setLayout("focus");
  }, []);
  const focusTask = useCallback((id: string) => {
    setTaskId(id);
    setLayout("focus");
  }, []);
  return {
    search,
    setSearch,
    filter,
    setFilter,
    layout,
    setLayout(next: Layout) {
      setLayout(next);
      if (next === "grid") setTaskId(undefined);
    },
    runId,
    wanted,
    keepRun(id: string, among: string) {
      setRunId(id);
      setWanted(among);
    },
    taskId,
    focusRun,
    focusTask,
  };
}

function useLaunchSection(request: number) {
  const [isOpen, setOpen] = useState(request !== 0);
  const [wasOpened, setWasOpened] = useState(isOpen);
  const [seenRequest, setSeenRequest] = useState(request);
  if (request !== seenRequest) {
    setSeenRequest(request);
    if (request !== 0) setOpen(true);
  }
  if (isOpen && !wasOpened) setWasOpened(true);

  // The form may be far above the button that opened it, so the page scrolls there.
  const section = useRef<HTMLElement>(null);
  useEffect(() => {
    if (request !== 0 && !section.current?.contains(document.activeElement)) {
      section.current?.focus();
    }
  }, [request]);
  return { isOpen, wasOpened, section, toggle: () => setOpen(!isOpen) };
}

function findTasks(packets: readonly PacketRecord[], search: string): readonly PacketRecord[] {
  const wanted = search.trim().toLowerCase();
  if (wanted === "") return packets;
  return packets.filter(({ id, title, owner }) =>
    `${id} ${title} ${owner ?? ""}`.toLowerCase().includes(wanted),
  );
}

function panelsTitle(
  { layout, taskId }: { layout: Layout; taskId: string | undefined },
  runTitle: string | undefined,
  packet: PacketRecord | undefined,
): string {
  if (layout === "grid") return "Your agents, side by side";
  if (taskId !== undefined) return packet?.title ?? "Task detail";
  return runTitle ?? "Agent activity";
}

function NoRuns({ isFiltered, observed }: { isFiltered: boolean; observed: boolean }) {
  if (isFiltered) {
    return (
      <EmptyState title="No runs match this view">
        Change the search or filter to see other runs.
      </EmptyState>
    );
  }
  const { title, body, action } = emptyStates.agentRuns;
  const [before, after] = body.split(" reported");
  return (
    <EmptyState
      title={observed ? title : "Waiting for real activity"}
      action={
        <Button kind="primary" onClick={() => openNewTaskSheet("empty_state")}>
          {action}
        </Button>
      }
    >
      {observed ? (
        <>
          {before} <em>reported</em>
          {after}
        </>
      ) : (
        "The supervisor has not reported yet; nothing here is assumed."
      )}
    </EmptyState>
  );
}
