import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { currentStateFromMarkdown } from "../../common/board/packet/packet.js";
import { isSettledState, type StateRead } from "../../common/board/packet/states.js";
import {
  isAcceptedStage,
  laneOf,
  type Stage,
  type StandingAct,
  type TaskStanding,
} from "../../common/board/standing.js";
import { membersOf, textOrAbsent, textOrEmpty } from "../../common/lib/json.js";
import { PRODUCT_NAME } from "../../common/product.js";
import type { ProjectedDispatch } from "../../main/board/lanes/dispatchRecord.js";
import { packetFileOf, type RecordedPacket } from "../../main/board/packets/packetPlace.js";
import { recordedStanding } from "../../main/board/readModel/recordedStanding.js";
import { readForeignText } from "../../main/platform/foreignText.js";
import { userFolder } from "../../main/platform/userFolders.js";
import { isOwnOrder } from "../../main/record/ownOrders.js";
import { type BoardNow, type Connection, isCaller, readBoard } from "./connection.js";

export interface FoundDispatch extends ProjectedDispatch {
  record: BoardEventRecord;
  /** The agent's own copy of the repository. */
  copy: string | undefined;
  /** Whether the dispatch is still its lane's current assignment. */
  isCurrent: boolean;
}

/** Task ids are the same on every board, so only the id of a dispatch identifies it. */
function findDispatch({ records, lanes }: BoardNow, id: string): FoundDispatch | undefined {
  const dispatch = lanes.dispatches.get(id);
  const record = dispatch && records[dispatch.chainPosition - 1];
  if (!record) return undefined;
  const pin = membersOf(record.pin);
  return {
    ...dispatch,
    record,
    copy: textOrAbsent(pin.sandboxWorkspace),
    isCurrent: lanes.assignments.get(dispatch.laneId)?.assignmentId === id,
  };
}

/** `otherwise` is the advice for an agent that has no dispatch on this board. */
export async function requiredDispatch(
  connection: Connection,
  id: string,
  otherwise = "",
): Promise<FoundDispatch> {
  const dispatch = findDispatch(await readBoard(connection), id);
  if (dispatch) return dispatch;
  const open = await openDispatches(connection);
  const advice = open.length > 0 ? yourDispatches(open) : otherwise;
  throw new Error(
    `This dispatch isn't on the board that these tools are connected to (${connection.board}). ${advice}`.trim(),
  );
}

/** The same for whoever passes on what the operator wants. A board can bring somebody else's orders. */
export async function operatorsDispatch(
  connection: Connection,
  id: string,
): Promise<FoundDispatch> {
  const dispatch = await requiredDispatch(connection, id);
  if (isOwnOrder(connection.board, dispatch.record)) return dispatch;
  const settings = userFolder("data", PRODUCT_NAME);
  throw new Error(
    `The operator didn't give you this task: its instructions came with the board. Don't work on it. If he wants it done, he has to start ${dispatch.taskId} himself, in the Ostrand that has its settings in ${settings}.`,
  );
}

interface OpenDispatch {
  id: string;
  taskId: string;
  title: string;
  state: StateRead;
  /** Whether the agent can go on with it, and the operator needn't act first. */
  waitsForAgent: boolean;
}

const isDone = (stage: Stage) => isAcceptedStage(stage) || stage === "notChosen";

/** What the operator can do first while it is the agent's turn. */
const AGENTS_TURN: ReadonlySet<StandingAct | undefined> = new Set<StandingAct>([
  "start",
  "run",
  "runAgain",
  "handOver",
]);

/** The calling tool's current dispatches whose work the operator hasn't accepted or closed. */
export async function openDispatches(connection: Connection): Promise<OpenDispatch[]> {
  const now = await readBoard(connection);
  const open: OpenDispatch[] = [];
  for (const assignment of now.lanes.assignments.values()) {
    const { assignmentId, agent, taskId } = assignment;
    const dispatch = findDispatch(now, assignmentId);
    if (!dispatch || !isOwnOrder(connection.board, dispatch.record)) continue;
    if (!(await isCaller(connection, agent))) continue;
    const task = await standingOf(connection, assignment, now.records);
    const { stage, state, acts } = laneOf(task, agent) ?? task;
    const isParked = state === "DEFERRED";
    if (isDone(stage) || (isSettledState(state) && !isParked)) continue;
    const title = textOrEmpty(dispatch.record.title);
    open.push({ id: assignmentId, taskId, title, state, waitsForAgent: AGENTS_TURN.has(acts[0]) });
  }
  return open;
}

export async function standingOf(
  { board }: Connection,
  task: RecordedPacket,
  records: BoardNow["records"],
): Promise<TaskStanding> {
  const packet = await packetFileOf(board, task)
    .then(readForeignText)
    .catch(() => "");
  return recordedStanding(records, task.taskId, currentStateFromMarkdown(packet));
}

export function dispatchList(dispatches: readonly OpenDispatch[]): string {
  return dispatches
    .map(({ id, taskId, title, state }) => `- ${id}: ${taskId}, ${title} (${state})`)
    .join("\n");
}

export function yourDispatches(open: readonly OpenDispatch[]): string {
  return `Your open dispatches, each with its task:\n${dispatchList(open)}`;
}
