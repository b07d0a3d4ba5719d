import { useState } from "react";
import { laneOf } from "../../../common/board/standing.js";
import { nameOnOpenBoard } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { Chip } from "../../components/ui/Chip.js";
import { Choice } from "../../components/ui/Choice.js";
import { EmptyState } from "../../components/ui/EmptyState.js";
import { LaneChanges, MergeNotes } from "../../laneControls/LaneChanges.js";
import { ObstacleNote } from "../../laneControls/ObstacleNote.js";
import { mergeObstacle } from "../../lanes/mergeObstacle.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import { useLaneDiff } from "../../lanes/useLaneDiff.js";
import { trustedDispatchPin } from "../../lanes/verifyState.js";
import { hasHostedService, isWebShell } from "../../lib/bridge.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useBoardRuns } from "../../runs/useRuns.js";

/**
 * Shows what each agent of the project really changed in its isolated copy, before anything is
 * accepted.
 */
export function LaneDiffView({ project: { crewStatus = [] } }: { project: ProjectRecord }) {
  const ops = useBoard((board) => board.opsSnapshot);
  const boardFolderPath = useBoard((board) => board.folderPath);
  // Holds a lane key, not a lane, so fresh board data is picked up on each render.
  const [chosen, setChosen] = useState<string>();
  const lanes = crewStatus.flatMap(({ id, taskId, status }) => {
    // A lane is listed only if its dispatch pin checks out for this very task and agent. Others
    // drop out of the choice.
    const hasCopy = taskId && trustedDispatchPin(ops, taskId, id).ok;
    return hasCopy ? { key: `${id}::${taskId}`, agentId: id, taskId, status } : [];
  });
  // Falls back to the first lane when nothing is chosen yet or the chosen lane has left the list.
  const lane = lanes.find(({ key }) => key === chosen) ?? lanes[0];
  const read = useLaneDiff({
    ops,
    boardFolderPath,
    taskId: lane?.taskId ?? "",
    agentId: lane?.agentId ?? null,
  });
  // Choosing the lane that is already shown calls refresh, so the same control also rereads the
  // diff.
  const { value, reading, error, refresh } = read;
  const state = useBoard((board) => board.packetsById.get(lane?.taskId ?? "")?.state ?? "UNKNOWN");
  const runs = useBoardRuns();

  // Has to stay below the hooks. It comes before the check for lanes, so a browser gets this
  // explanation even when lanes exist.
  if (isWebShell()) {
    return (
      <EmptyState title="Code view">
        The lane diff view reads the agent's sandbox worktree from disk, so it needs the desktop
        app.
        {hasHostedService() &&
          " In the browser, the work happens in the chat on the left and the result renders in Preview."}
      </EmptyState>
    );
  }
  if (!lane) {
    return (
      <EmptyState title="No sandboxes to diff yet">
        Dispatch a task to a local agent first — each lane gets its own sandbox worktree, and this
        tab shows exactly what changed in it before you accept anything.
      </EmptyState>
    );
  }
  const { agentId, taskId } = lane;
  // The standing is worked out for the whole task and then narrowed to this agent. It may be
  // undefined if the board has no such lane.
  const standing = laneOf(standingOnBoard({ ops, taskId, state, runs }), agentId);
  // An obstacle is only worked out for returned work. For a lane in progress the view shows a chip
  // about uncommitted changes instead.
  const isReturned = lane.status === "returned" && standing !== undefined;
  const obstacle = isReturned ? mergeObstacle(ops, taskId, standing, read) : undefined;
  return (
    <div className="stack">
      <Choice
        label="Lane"
        value={lane.key}
        upright={lanes.length > 2}
        options={lanes.map(({ key, agentId, taskId }) => ({
          value: key,
          name: `${nameOnOpenBoard(agentId)} · ${taskId}`,
        }))}
        onChange={(key) => (key === lane.key ? refresh() : setChosen(key))}
      />
      {reading && <p aria-busy>Reading sandbox diff…</p>}
      {error !== null && !reading && (
        <p role="alert" className="alarm">
          Diff unavailable: {error}
        </p>
      )}
      {value && error === null && (
        <>
          {value.uncommitted && lane.status !== "returned" && (
            <Chip tone="pending">uncommitted changes — lane is mid-flight</Chip>
          )}
          {obstacle && <ObstacleNote {...{ ops, taskId, agentId, obstacle }} diff={value} />}
          <MergeNotes diff={value} />
          <LaneChanges diff={value} isMerged={standing?.stage === "merged"} />
        </>
      )}
    </div>
  );
}
