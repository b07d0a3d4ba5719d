/*
 * Draws the list beside the runs: a search field, the agent runs with a choice of view, and the
 * tasks. Search text, view and selection belong to the parent, which passes in lists that are
 * already matched and hears of each change through callbacks. The one state kept here is how many
 * tasks are drawn, which grows as the end of the list comes into view.
 */
import { memo, useCallback, useState } from "react";
import type { RunRecord } from "../../common/runs/runs.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { packetStateMark } from "../board/packetStateMark.js";
import { packetStateLabel } from "../board/stateLabels.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { Choice } from "../components/ui/Choice.js";
import { Row, Rows } from "../components/ui/Rows.js";
import { SearchField } from "../components/ui/SearchField.js";
import { emptyStates } from "../lib/emptyStates.js";

import type { RunListView } from "../runs/runRecords.js";
import { shownRunState } from "../runs/runTexts.js";

const VIEWS: readonly { value: RunListView; name: string }[] = [
  { value: "all", name: "All" },
  { value: "active", name: "Active" },
  { value: "attention", name: "Attention" },
];

interface Props {
  /**
   * The text in the field, which may differ from the text that the lists were matched with.
   */
  search: string;
  /** The search text that these runs and tasks match. */
  searched: string;
  onSearch: (text: string) => void;
  view: RunListView;
  onView: (view: RunListView) => void;
  runs: readonly RunRecord[];
  /** Whether the board has any runs, including hidden ones. */
  hasRuns: boolean;
  /**
   * Matters just for the wording of an empty list: it tells "there are no runs" from "nobody has
   * looked yet".
   */
  observed: boolean;
  /**
   * Goes into the state that each run row shows, so a change re-renders the run rows despite their
   * memo.
   */
  fresh: boolean;
  /**
   * Supplies the titles of the run rows. A run whose task isn't in the map shows its task id
   * instead.
   */
  packetsById: ReadonlyMap<string, PacketRecord>;
  selectedRunId: string | undefined;
  onRun: (runId: string) => void;
  tasks: readonly PacketRecord[];
  overrideAcceptedTaskIds: ReadonlySet<string>;
  selectedTaskId: string | undefined;
  onTask: (taskId: string) => void;
}

/** Lists and searches the board's runs and tasks. */
export function RunFinder(props: Props) {
  const { runs, tasks, fresh, packetsById, selectedRunId, onRun } = props;
  return (
    <section className="run-finder" aria-label="Runs and tasks">
      <SearchField
        value={props.search}
        onChange={props.onSearch}
        placeholder="Find a task or agent…"
        label="Search tasks and agents"
      />
      <h2>
        AGENT RUNS <span className="muted">{runs.length}</span>
      </h2>
      <Choice label="Runs shown" value={props.view} options={VIEWS} onChange={props.onView} />
      {runs.length === 0 && <p className="hint">{noRunsText(props)}</p>}
      <Rows>
        {runs.map((run) => (
          <RunRow
            key={run.runId}
            run={run}
            title={packetsById.get(run.taskId)?.title ?? run.taskId}
            fresh={fresh}
            selected={run.runId === selectedRunId}
            onSelect={onRun}
          />
        ))}
      </Rows>
      <h2>
        TASKS <span className="muted">{tasks.length}</span>
      </h2>
      <TaskRows
        key={props.searched}
        tasks={tasks}
        overrideAcceptedTaskIds={props.overrideAcceptedTaskIds}
        selectedTaskId={props.selectedTaskId}
        onTask={props.onTask}
      />
    </section>
  );
}

function noRunsText({ hasRuns, observed }: Props): string {
  // If the board has runs, the search or the view has hidden them. Whether runs were observed
  // matters only when there are none.
  if (hasRuns) return "No matching runs.";
  return observed ? emptyStates.agentRunsRail.title : "Runs have not been observed.";
}

interface RunRowProps {
  run: RunRecord;
  title: string;
  fresh: boolean;
  selected: boolean;
  onSelect: (runId: string) => void;
}

/**
 * Gets the parent's callback as it is and adds the run id at the click. A new function for each
 * row would make the memo useless.
 */
const RunRow = memo(function RunRow({ run, title, fresh, selected, onSelect }: RunRowProps) {
  const { mark, label } = shownRunState(run, fresh);
  const nameOf = useAgentNames();
  return (
    <Row
      mark={mark}
      title={nameOf(run.agent)}
      more={title}
      detail={`${run.taskId} · ${label}`}
      selected={selected}
      onClick={() => onSelect(run.runId)}
    />
  );
});

/**
 * Just the props that the list uses, so typing in the search field doesn't re-render the tasks as
 * long as these four stay the same.
 */
type TaskRowsProps = Pick<Props, "tasks" | "overrideAcceptedTaskIds" | "selectedTaskId" | "onTask">;

/**
 * How many tasks are rendered at first, and again each time the operator reaches the end of the
 * list.
 */
const DRAWN_AT_ONCE = 60;

/** There can be thousands of tasks, so more are rendered only when the operator scrolls to them. */
const TaskRows = memo(function TaskRows(props: TaskRowsProps) {
  const { tasks, overrideAcceptedTaskIds, selectedTaskId, onTask } = props;
  // Starts again at 60 for each new search, because the finder uses the searched text as this
  // component's key. Otherwise a long scroll through one result would make the next one draw as
  // many rows at once.
  const [drawnCount, setDrawnCount] = useState(DRAWN_AT_ONCE);
  // Ref callback for the empty item behind the last drawn row. React calls it when that item is
  // mounted and runs the returned cleanup when it is removed. The empty dependency list keeps the
  // function the same, so an ordinary re-render doesn't set up the observer again.
  const drawMore = useCallback((end: HTMLElement | null) => {
    const observer = new IntersectionObserver((entries) => {
      // An observer also reports once right after it starts, even if the item is out of view, so
      // the entries have to be checked.
      if (entries.some(({ isIntersecting }) => isIntersecting)) {
        // Uses the updater form because this function is created once and would otherwise keep
        // adding to the count of the first render.
        setDrawnCount((count) => count + DRAWN_AT_ONCE);
      }
    });
    // An item that stays in view reports no further change, so its key is the drawn count and each
    // step mounts a fresh one. With 150 tasks the count goes from 60 to 120 to 180; at 180 there
    // is no item any more and the growth ends.
    if (end) observer.observe(end);
    return () => observer.disconnect();
  }, []);
  return (
    <Rows>
      {tasks.slice(0, drawnCount).map((packet) => (
        <TaskRow
          key={packet.id}
          packet={packet}
          acceptedWithOverride={overrideAcceptedTaskIds.has(packet.id)}
          selected={packet.id === selectedTaskId}
          onSelect={onTask}
        />
      ))}
      {tasks.length > drawnCount && <li key={drawnCount} ref={drawMore} aria-hidden />}
    </Rows>
  );
});

interface TaskRowProps {
  packet: PacketRecord;
  /**
   * Worked out by the list, so that a row gets a boolean and not the whole set, whose replacement
   * would re-render each row.
   */
  acceptedWithOverride: boolean;
  selected: boolean;
  onSelect: (taskId: string) => void;
}

const TaskRow = memo(function TaskRow(props: TaskRowProps) {
  const { packet, acceptedWithOverride, selected, onSelect } = props;
  return (
    <Row
      mark={packetStateMark(packet.state, acceptedWithOverride)}
      title={packet.title}
      detail={`${packet.id} · ${packetStateLabel(packet.state, { acceptedWithOverride })}`}
      selected={selected}
      onClick={() => onSelect(packet.id)}
    />
  );
});
