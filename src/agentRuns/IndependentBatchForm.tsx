/*
 * Lets the operator pair Ready tasks with agents and start the pairs as one batch. The form holds
 * the selection and passes the pairs that have an agent to `run` in `useBatch`. That checks them
 * against the board and the command approvals, then gives `runIndependentBatch` the callbacks that
 * prepare and start a task. The steps reported back fill a second map, and its first entry
 * switches the form from choosing to following. A ref shared by `run`, the stop button and the
 * unmount cleanup decides whether more tasks may start.
 */
import { memo, useEffect, useMemo, useRef, useState } from "react";
import type { AgentProfile } from "../../common/agents/agents.js";
import type { DependencyRelease } from "../../common/authority/signedAcceptance.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { SIGNED_ACCEPTANCE_ENABLED } from "../../common/featureSwitches.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { CommandApproval, runCommandTexts } from "../agents/CommandApproval.js";
import { runCommandSource, useCommandApproval } from "../agents/useCommandApproval.js";
import type { Board } from "../board/boardClient.js";
import { offersStarts } from "../board/boardState.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { SearchField } from "../components/ui/SearchField.js";
import { SelectControl, type SelectOption } from "../components/ui/SelectControl.js";
import { nonHumanAgents } from "../dispatch/agentModes.js";
import {
  type BatchProgress,
  batchEligibilityMessage,
  type KnownRelease,
  MAX_BATCH_TASKS,
  runIndependentBatch,
} from "../dispatch/independentBatch.js";
import { mayStart } from "../dispatch/mayStart.js";
import { prepareHandoff } from "../dispatch/prepareHandoff.js";
import { requireStarted, runAgent } from "../dispatch/runAgent.js";
import { useWorkPlace } from "../dispatch/useTaskRepository.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { notify } from "../lib/notify.js";
import { countNoun } from "../lib/shortTexts.js";
import { useIsOpen } from "../lib/useIsOpen.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { repoDisplayName, useDefaultRepoPath } from "../lib/workSettings.js";
import { loadDependencyReleases } from "../runs/dependencyRelease.js";
import { countStartedRun } from "../runs/runUsageEvents.js";
import { BoardNote, RepositoryPicker } from "../settings/RepositoryPicker.js";
import { StartWait } from "./LaunchForm.js";

/**
 * Applied after the search filter, so a task beyond the limit can still be found by typing. The
 * hint at the end of `ReadyTasks` spells the number out and has to change with it.
 */
const MAX_SHOWN = 20;

interface Props {
  board: Board;
  onRefresh: () => void;
}

/**
 * Starts several tasks one after another, if they don't depend on other tasks. Each form starts one
 * batch.
 */
export const IndependentBatchForm = memo(function IndependentBatchForm({
  board,
  onRefresh,
}: Props) {
  const { folderPath, packets, opsSnapshot } = board;
  /** The agent id for each task id. Empty if the task was removed from the selection. */
  const [selection, setSelection] = useState<ReadonlyMap<string, string>>(new Map());
  // An agent without a managed run can't be started from here, so it isn't offered. `run` checks
  // the selection against this same list.
  const agents = useMemo(
    () => nonHumanAgents(opsSnapshot?.agents ?? []).filter(({ hasManagedRun }) => hasManagedRun),
    [opsSnapshot],
  );
  const readyTasks = useMemo(() => packets.filter(({ state }) => state === "READY"), [packets]);
  const releases = useDependencyReleases(folderPath, readyTasks);
  // Deselecting leaves the task's key in the map without an agent, so such pairs are dropped
  // before counting: with A and C assigned and B taken out again, two are selected. A map keeps
  // the order of first insertion, also when a key is set again, so the batch gets the tasks in the
  // order they were first chosen. Tasks that the current search hides still count.
  const selected = [...selection].filter(([, agentId]) => agentId !== "");
  const batch = useBatch({ board, onRefresh }, agents, releases);
  const canRun = offersStarts(board) && selected.length > 0;

  return (
    <Disclosure summary="Run independent tasks with your band" className="batch">
      <div className="stack">
        <p className="hint">
          Assign up to eight Ready tasks, then start one batch. Each agent receives an isolated
          handoff. Existing account, command-approval, resource and token brakes apply. Running may
          spend tokens.
        </p>
        <p className="hint">
          Tasks with dependencies need individual review first. This batch does not release
          dependent tasks, retry failures, or accept agent output automatically.
        </p>
        <p className="hint">
          The first task that doesn’t start ends the batch, also if you declined it.
        </p>
        <RepositoryPicker disabled={batch.isRunning || batch.isStarted} />
        {batch.isStarted ? (
          <ul className="batch-tasks">
            {selected.map(([taskId, agentId]) => (
              <li key={taskId}>
                <b>
                  {taskId} · {nameOnBoard(agentId, agents)}
                </b>
                <OwnRepository {...{ taskId, agentId }} />
                <p>{batch.progress.get(taskId)?.note ?? "Not requested."}</p>
                {batch.progress.get(taskId)?.phase === "starting" && folderPath && (
                  <StartWait lane={{ boardFolderPath: folderPath, taskId, agent: agentId }} />
                )}
              </li>
            ))}
          </ul>
        ) : (
          <>
            <ReadyTasks
              tasks={readyTasks}
              agents={agents}
              releases={releases}
              selection={selection}
              isFull={selected.length >= MAX_BATCH_TASKS}
              onSelect={(taskId, agentId) => setSelection(new Map(selection).set(taskId, agentId))}
            />
            {folderPath &&
              [...new Set(selected.map(([, agentId]) => agentId))].map((agentId) => (
                <AgentApproval
                  key={agentId}
                  {...{ folderPath, agentId }}
                  name={nameOnBoard(agentId, agents)}
                />
              ))}
            <Button
              busy={batch.isRunning}
              disabled={!canRun}
              onClick={() => void batch.run(selected)}
            >
              {selected.length === 0
                ? "Run selected tasks"
                : `Run ${countNoun(selected.length, "selected task")}`}
            </Button>
          </>
        )}
        {batch.isRunning && (
          <>
            <Button onClick={batch.stop}>Stop scheduling more tasks</Button>
            <p className="hint">Leaving this page does the same.</p>
          </>
        )}
        <p role="status">{batch.status}</p>
        <BoardNote />
        {batch.isStarted && !batch.isRunning && (
          <p className="hint">
            Use the individual task controls for any follow-up. Reopening this page does not repeat
            the batch.
          </p>
        )}
      </div>
    </Disclosure>
  );
});

/** Says if a task starts in another repository than the one above. */
function OwnRepository({ taskId, agentId }: { taskId: string; agentId: string }) {
  const above = useDefaultRepoPath();
  // `ReadyTasks` renders this before an agent is chosen too, and then passes an empty agent id.
  const repository = useWorkPlace(taskId, agentId);
  return (
    repository &&
    repository !== above && (
      <p className="muted" title={repository}>
        Repository · {repoDisplayName(repository)} · of this task
      </p>
    )
  );
}

interface ApprovalProps {
  folderPath: string;
  agentId: string;
  name: string;
}

/** Shows the agent's command if the operator has to approve it. */
function AgentApproval({ folderPath, agentId, name }: ApprovalProps) {
  // Keeps the same source between renders, so `useCommandApproval` gets a new one only if the
  // folder or the agent changes. Without a bridge there is no source.
  const source = useMemo(() => {
    const bridge = getTavrinBridge();
    return bridge ? runCommandSource(bridge, folderPath, agentId) : null;
  }, [folderPath, agentId]);
  // Several approvals can stand below each other, one for each chosen agent, so the shared text
  // gets the agent's name in front. It is spread in after `runCommandTexts` and so replaces the
  // `lead` from there.
  const lead = (
    <>
      <b>{name}</b> · {runCommandTexts.lead}
    </>
  );
  const approval = useCommandApproval(source);
  return <CommandApproval approval={approval} texts={{ ...runCommandTexts, lead }} />;
}

/** The agents whose own command isn't approved, because the batch would stop at their tasks. */
async function agentsToApprove(
  bridge: Pick<TavrinBridge, "describeRunCommand">,
  boardFolderPath: string,
  selections: readonly { agentId: string }[],
): Promise<string[]> {
  // An agent can have several tasks, but its command is read once. For x, y, x the ids are x and
  // y.
  const ids = [...new Set(selections.map(({ agentId }) => agentId))];
  // The reads run side by side, and a failed one becomes null so that it doesn't reject the
  // others. `Promise.all` keeps the order of `ids`, which lets the filter below find each answer
  // by its index.
  const commands = await Promise.all(
    ids.map((agentId) => bridge.describeRunCommand({ boardFolderPath, agentId }).catch(() => null)),
  );
  // Only an explicit `false` counts. A command that couldn't be read gives `undefined` here and
  // doesn't hold up the batch at this point; its task still has to get past `mayStart` later.
  return ids.filter((_, at) => commands[at]?.approved === false);
}

type Releases = ReadonlyMap<string, DependencyRelease> | undefined;

/** Undefined if this version doesn't support signed acceptances. */
function useDependencyReleases(
  folderPath: string | null,
  readyTasks: readonly PacketRecord[],
): Releases {
  // Only tasks with dependencies are asked about. If there are none, nothing is read.
  const dependent = readyTasks.filter(({ dependsOn }) => dependsOn.length > 0);
  const isAsked = SIGNED_ACCEPTANCE_ENABLED && folderPath !== null && dependent.length > 0;
  // Holds as text what the read depends on, so a refreshed board with the same tasks gives the
  // same key. A change of the folder, of a task id or of a dependency list gives a new one.
  const key = isAsked
    ? JSON.stringify([folderPath, dependent.map(({ id, dependsOn }) => [id, dependsOn])])
    : null;
  // Without a folder the key is already null. The fallback only gives the loader the string that
  // its type asks for.
  const { value } = useKeyedBridgeRead(key, () =>
    loadDependencyReleases(folderPath ?? "", dependent),
  );
  // As long as there is no answer the map is empty rather than undefined, so `releaseOf` can tell
  // "not known" from "not supported".
  return useMemo(
    () =>
      SIGNED_ACCEPTANCE_ENABLED
        ? new Map((value ?? []).map((release) => [release.taskId, release]))
        : undefined,
    [value],
  );
}

function releaseOf(releases: Releases, taskId: string): KnownRelease {
  // An empty map is truthy, so only a missing one passes `undefined` on. With a release for A
  // alone, A gives that release and B gives "pending". Tasks without dependencies also give
  // "pending", because they aren't asked about.
  return releases && (releases.get(taskId) ?? "pending");
}

function useBatch(
  { board, onRefresh }: Props,
  agents: readonly AgentProfile[],
  releases: Releases,
) {
  const [isRunning, setRunning] = useState(false);
  // The latest step of each task, by task id. Nothing clears it, and `run` returns at once while
  // it has entries, which is what limits a form to one batch. Another batch needs a newly mounted
  // form.
  const [progress, setProgress] = useState<ReadonlyMap<string, BatchProgress>>(new Map());
  const [status, setStatus] = useState("");
  const isOpen = useIsOpen();
  /** While true, more tasks may be started. It also becomes false when the page closes. */
  const isScheduling = useRef(false);
  // With an empty dependency list the cleanup runs at unmount and not between renders, so a render
  // can't end the batch.
  useEffect(
    () => () => {
      isScheduling.current = false;
    },
    [],
  );

  // The checks come before any progress is recorded. A refusal therefore leaves `isStarted` false,
  // and the operator can correct the selection and press again.
  async function run(selected: readonly [taskId: string, agentId: string][]) {
    const bridge = getTavrinBridge();
    const { folderPath: boardFolderPath } = board;
    if (!bridge || !boardFolderPath || isRunning || progress.size > 0) return;
    // Keeps a pair only if the board still has the task and the agent is still offered. One lost
    // pair refuses the whole batch: with three selected and two kept, 2 < 3 holds and nothing
    // starts. This way the operator doesn't get a smaller batch than the one chosen.
    const selections = selected.flatMap(([taskId, agentId]) => {
      const packet = board.packetsById.get(taskId);
      return packet && agents.some(({ id }) => id === agentId) ? [{ packet, agentId }] : [];
    });
    if (selections.length < selected.length) {
      setStatus("Task or agent changed. Refresh your selection.");
      return;
    }
    const unapproved = await agentsToApprove(bridge, boardFolderPath, selections);
    if (unapproved.length > 0) {
      const names = joinWithAnd(unapproved.map((id) => nameOnBoard(id, agents)));
      setStatus(`Approve the command of ${names} first. Nothing was started.`);
      return;
    }
    // Reads the ref at each call. A state value would stay as it was in the render that created
    // this `run`, and a later stop would go unseen.
    const continueScheduling = () => isScheduling.current;
    // A local count, because the notice at the end needs the number within this same call, where
    // state from later renders can't be read.
    let startedCount = 0;
    // Has to be set before `runIndependentBatch` is called, since `prepare` throws when it finds
    // false.
    isScheduling.current = true;
    setRunning(true);
    setStatus("");
    try {
      await runIndependentBatch(selections, {
        async prepare({ packet, agentId }) {
          const steps = ["handOver", "run"] as const;
          const question = { steps, boardFolderPath, taskId: packet.id, agent: agentId };
          // The permit from here goes into both `prepareHandoff` and `runAgent`, so neither is
          // reached for a task that was refused.
          const may = await mayStart(bridge, question);
          if (!may.ok) throw new Error(may.refusal?.message ?? "No repository was chosen.");
          // Time passes while `mayStart` is awaited, and the operator can stop or leave meanwhile.
          // Without this second look, a handoff would still be prepared.
          if (!continueScheduling()) throw new Error("Scheduling stopped before dispatch.");
          const handoff = await prepareHandoff(may.permit, packet);
          return { permit: may.permit, handoff, agentId };
        },
        async start({ permit, handoff, agentId }) {
          // If either call throws, the lines below are skipped, so the count and the usage event
          // stand only for runs that got past both.
          const started = requireStarted(await runAgent(bridge, permit, handoff));
          startedCount += 1;
          countStartedRun(agents.find(({ id }) => id === agentId) ?? { id: agentId }, true);
          return started;
        },
        continueScheduling,
        // Several steps can arrive before the next render, so each is added to the held map and
        // not to the one this render saw. The copy gives React a new object to notice.
        progress: (taskId, step) => setProgress((held) => new Map(held).set(taskId, step)),
        releases,
        ...(releases && {
          // Reads the release of this one task anew instead of using the map loaded for the form.
          // The option is left out altogether if releases aren't supported.
          checkRelease: async (packet: PacketRecord) =>
            (await loadDependencyReleases(boardFolderPath, [packet])).find(
              ({ taskId }) => taskId === packet.id,
            ),
        }),
      });
      // Also replaces the text set by `stop`, once the batch returns.
      setStatus(
        "Batch requests have ended. Check the task statuses and supervised runs below. Tasks without a run id were not confirmed started.",
      );
    } catch (error) {
      setStatus(sentenceText(error) || "Batch could not start.");
    }
    // Reached after success and failure alike, because the catch block turns the error into a
    // status and doesn't throw it on.
    isScheduling.current = false;
    setRunning(false);
    onRefresh();
    // The status line went away with the form, so a notice carries the result. If four tasks were
    // selected and two had started, it counts 2 of 4.
    if (!isOpen()) {
      notify.info(
        `The batch ended when its page was left: ${startedCount} of ${countNoun(selected.length, "task")} started.`,
      );
    }
  }

  return {
    run,
    isRunning,
    /**
     * True once a start was requested. If the batch is refused before that, the selection stays.
     */
    isStarted: progress.size > 0,
    progress,
    status,
    // Clears only the ref. `isRunning` stays true until `runIndependentBatch` returns, so the form
    // keeps following a task that is already being requested.
    stop() {
      isScheduling.current = false;
      setStatus(
        "Stopping further scheduling. Already requested runs keep their own Stop controls.",
      );
    },
  };
}

interface ReadyTasksProps {
  tasks: readonly PacketRecord[];
  agents: readonly AgentProfile[];
  releases: Releases;
  selection: ReadonlyMap<string, string>;
  /** No more tasks can be added. */
  isFull: boolean;
  /**
   * Also called to take a task out, with the empty value of the first option.
   */
  onSelect: (taskId: string, agentId: string) => void;
}

function ReadyTasks({ tasks, agents, releases, selection, isFull, onSelect }: ReadyTasksProps) {
  const [search, setSearch] = useState("");
  const wanted = search.trim().toLowerCase();
  // The id and the title are joined, so a search can span both: "t-1 fix" finds the task T-1 with
  // the title "Fix login". An empty search matches every task.
  const shown = tasks
    .filter(({ id, title }) => `${id} ${title}`.toLowerCase().includes(wanted))
    .slice(0, MAX_SHOWN);
  const options: SelectOption[] = [
    { value: "", name: "Do not include" },
    ...agents.map(({ id, name }) => ({ value: id, name: name || id })),
  ];
  return (
    <>
      <SearchField value={search} onChange={setSearch} placeholder="Find Ready tasks" />
      {shown.length === 0 && <p>No matching Ready tasks.</p>}
      <ul className="batch-tasks">
        {shown.map((packet) => {
          // A task with a message shows it in place of the picker, so it can't be given an agent
          // here.
          const refusal = batchEligibilityMessage(packet, releaseOf(releases, packet.id));
          // A task that was never chosen and one that was taken out look the same here. When the
          // selection is full, only these have their picker disabled; a chosen task can still
          // change its agent or be removed.
          const agentId = selection.get(packet.id) ?? "";
          return (
            <li key={packet.id}>
              <b>
                {packet.id} · {packet.title}
              </b>
              <OwnRepository taskId={packet.id} agentId={agentId} />
              {refusal ? (
                <p className="muted">{refusal}</p>
              ) : (
                <SelectControl
                  label={`Agent for ${packet.id}`}
                  value={agentId}
                  options={options}
                  disabled={isFull && agentId === ""}
                  onChange={(chosen) => onSelect(packet.id, chosen)}
                />
              )}
            </li>
          );
        })}
      </ul>
      {tasks.length > MAX_SHOWN && (
        <p className="hint">Showing up to 20 matches. Search by task id or title.</p>
      )}
    </>
  );
}
