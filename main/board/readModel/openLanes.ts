import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type {
  OpenLaneFacts,
  RecentDispatch,
  TrustedPlace,
} from "../../../common/board/opsSnapshot.js";
import { addTo } from "../../../common/lib/groups.js";
import { isJsonObject, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { sameWorkspacePath } from "../../../common/verify/verifyPass.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { dispatchLaneAgentId } from "../lanes/dispatchRecord.js";
import { evaluateLaneCommands } from "../lanes/laneAuthority.js";
import { authorsOfReturns } from "../returns/returnAuthors.js";
import { dispatchOf, verifyOf } from "./recentFeeds.js";

interface OpenLanes extends Omit<OpenLaneFacts, "latestLaneReturns"> {
  /** The lanes whose latest return matters. */
  laneIds: ReadonlySet<string>;
}

/**
 * Lanes whose work can still be judged or merged, with the records that this depends on. In the
 * recent lists of a busy board they might no longer appear. `records` are the validated ones.
 */
export const openLanesOf = rememberedWithWalk((records: readonly BoardEventRecord[]): OpenLanes => {
  const { valid, assignments } = evaluateLaneCommands(records);
  const places = placesOf(records);
  const laneIds = new Set<string>();
  const dispatches: number[] = [];
  const verifies: number[] = [];
  for (const { laneId, taskId, chainPosition } of valid ? assignments.values() : []) {
    const opened = Math.max(places.opened.get(laneId) ?? 0, places.opened.get(taskId) ?? 0);
    const merged = places.merged.get(laneId) ?? 0;
    // What an agent says after the merge is shown, though its lane stays closed.
    if (merged < Math.max(opened, places.returned.get(laneId) ?? 0)) laneIds.add(laneId);
    if (merged > opened) continue;
    const pinned = places.pinned.get(laneId);
    // The current instructions may have come without a copy. A reassignment brings none.
    dispatches.push(...new Set([chainPosition, pinned ?? chainPosition]));
    const copy = pinned && copyOf(records[pinned - 1]);
    if (!copy) continue;
    const verify = places.verified
      .get(taskId)
      ?.findLast((place) => sameWorkspacePath(workspaceOf(records[place - 1]), copy));
    if (verify !== undefined) verifies.push(verify);
  }

  /** Newest first, like the recent lists. */
  const entries = <Entry>(
    positions: number[],
    read: (record: BoardEventRecord, place: TrustedPlace) => Entry | undefined,
  ): Entry[] =>
    positions
      .sort((a, b) => b - a)
      .flatMap((chainPosition) => {
        const record = records[chainPosition - 1];
        return (record && read(record, { chainPosition, chainHash: record.chainHash })) ?? [];
      });
  return {
    laneIds,
    openLaneDispatches: entries(dispatches, dispatchOf).map(withoutCheckInputs),
    openLaneVerifies: entries(verifies, verifyOf),
  };
});

/**
 * The inputs are most of a dispatch's size and matter only to the checks, so the page doesn't get
 * them.
 */
function withoutCheckInputs(dispatch: RecentDispatch): RecentDispatch {
  if (!dispatch.pin) return dispatch;
  const { checkInputs, ...pin } = dispatch.pin;
  return { ...dispatch, pin };
}

/** Chain positions, by lane id or, for records that concern all lanes of a task, by task id. */
interface Places {
  /** The newest record that gives the operator something to decide. */
  opened: Map<string, number>;
  /** The newest return of each lane. */
  returned: Map<string, number>;
  /** The newest promotion. */
  merged: Map<string, number>;
  /** The newest dispatch with a copy, for each lane. */
  pinned: Map<string, number>;
  /** The verifications of each task, oldest first. */
  verified: Map<string, number[]>;
}

function placesOf(records: readonly BoardEventRecord[]): Places {
  const places: Places = {
    opened: new Map(),
    returned: new Map(),
    merged: new Map(),
    pinned: new Map(),
    verified: new Map(),
  };
  const authorsOf = authorsOfReturns();
  records.forEach((record, index) => {
    const position = index + 1;
    const taskId = textOrAbsent(record.taskId);
    if (taskId === undefined) return;
    const laneIdOf = (agent: unknown) => laneControlId(taskId, textOrEmpty(agent));
    for (const author of authorsOf(record)) places.returned.set(laneIdOf(author), position);
    switch (record.type) {
      case "dispatch": {
        const laneId = laneIdOf(dispatchLaneAgentId(record));
        places.opened.set(laneId, position);
        if (copyOf(record) !== undefined) places.pinned.set(laneId, position);
        break;
      }
      case "operator_lane_command":
        if (record.toAgent !== undefined) places.opened.set(laneIdOf(record.toAgent), position);
        break;
      case "request_changes":
        places.opened.set(taskId, position);
        break;
      case "promotion":
        places.merged.set(laneIdOf(record.agent), position);
        break;
      case "verify":
        addTo(places.verified, taskId, position);
        break;
    }
  });
  return places;
}

function copyOf(dispatch: BoardEventRecord | undefined): string | undefined {
  return isJsonObject(dispatch?.pin) ? textOrAbsent(dispatch.pin.sandboxWorkspace) : undefined;
}

function workspaceOf(verify: BoardEventRecord | undefined): string {
  return textOrEmpty(verify?.workspace);
}
