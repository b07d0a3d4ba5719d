import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  currentStateFromMarkdown,
  replaceOrInsertState,
} from "../../../common/board/packet/packet.js";
import { isParkedState, type StateRead } from "../../../common/board/packet/states.js";
import {
  factsByTask,
  isAcceptedStage,
  type LaneStanding,
  laneOf,
  type StandingRecord,
  type TaskStanding,
  taskStanding,
} from "../../../common/board/standing.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { projectLanes } from "../lanes/laneProjection.js";
import { allTimeFactsOf } from "./chainFacts.js";
import { laneReturnsOf } from "./laneReturns.js";
import { openLanesOf } from "./openLanes.js";

/**
 * Where a task stands according to the record alone. `written` is the State in its packet, and
 * `records` are the validated ones.
 */
export function recordedStanding(
  records: readonly BoardEventRecord[],
  taskId: string,
  written: StateRead,
): TaskStanding {
  return taskStanding(written, factsByTask(standingRecordOf(records))(taskId));
}

/** What the record says of all tasks, in the form in which a snapshot has it. */
export const standingRecordOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): StandingRecord => {
    const lanes = projectLanes(records);
    const { laneIds, openLaneDispatches } = openLanesOf(records);
    const { acceptedTasks, outdatedAccepts, promotions, ...allTime } = allTimeFactsOf(records);
    const { changeRequests, pausedTasks } = allTime;
    return {
      eventChain: { status: "verified" },
      laneControlIntegrity: lanes.integrity,
      laneAssignments: lanes.assignments,
      formerAssignees: lanes.formerAssignees,
      heldLanes: lanes.heldLanes,
      latestLaneReturns: laneReturnsOf(records, [], laneIds).latestLaneReturns,
      ...{ openLaneDispatches, acceptedTasks, outdatedAccepts, promotions },
      ...{ changeRequests, pausedTasks },
    };
  },
);

/**
 * The lanes whose agents owe a return now: they have instructions, haven't returned since, and the
 * operator hasn't set the task aside. `states` are those of the packets.
 */
export function owingLanesOf(
  records: readonly BoardEventRecord[],
  states: ReadonlyMap<string, StateRead>,
): readonly LaneStanding[] {
  const factsOf = factsByTask(standingRecordOf(records));
  return givenTasksOf(records).flatMap((taskId) => {
    const { state, lanes } = taskStanding(states.get(taskId) ?? "IN_PROGRESS", factsOf(taskId));
    return isParkedState(state) ? [] : lanes.filter(({ stage }) => stage === "given");
  });
}

/** The tasks that may have such a lane. On a long record, few do. */
const givenTasksOf = rememberedWithWalk((records: readonly BoardEventRecord[]): string[] => {
  const record = standingRecordOf(records);
  const factsOf = factsByTask(record);
  const tasks = new Set(record.laneAssignments.map(({ taskId }) => taskId));
  return [...tasks].filter((taskId) =>
    taskStanding("IN_PROGRESS", factsOf(taskId)).lanes.some(({ stage }) => stage === "given"),
  );
});

interface AskedAct {
  taskId: string;
  /** The agent on whose lane the operator acts, or an empty text. */
  agentId: string;
  action: string;
}

interface PacketAsRecorded extends Pick<TaskStanding, "resumedState"> {
  text: string;
}

/**
 * Returns a function that corrects a packet's State with what the record says. While the record
 * can't be trusted, the packet is read as written.
 */
export async function packetAsRecorded(
  { taskId, agentId, action }: AskedAct,
  walk: () => Promise<AnchoredEventChainWalk>,
): Promise<(text: string) => PacketAsRecorded> {
  const record = await walk().catch(() => undefined);
  const facts = factsByTask(record?.anchorValid ? standingRecordOf(record.chained) : null)(taskId);
  return (text) => {
    const written = currentStateFromMarkdown(text);
    const task = taskStanding(written, facts);
    const { resumedState } = task;
    const { stage, state } = laneOf(task, agentId) ?? task;
    // The operator repeats an accept whose packet couldn't be written.
    const isRepeated = action === "accept" && isAcceptedStage(stage);
    const isAsWritten = isRepeated || state === written || state === "UNKNOWN";
    return { text: isAsWritten ? text : replaceOrInsertState(text, state), resumedState };
  };
}
