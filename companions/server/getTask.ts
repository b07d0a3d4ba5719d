import { currentStateFromMarkdown } from "../../common/board/packet/packet.js";
import { isSettledState } from "../../common/board/packet/states.js";
import { laneOf, type Stage } from "../../common/board/standing.js";
import { textOrAbsent } from "../../common/lib/json.js";
import { packetFileOf } from "../../main/board/packets/packetPlace.js";
import { recordedStanding } from "../../main/board/readModel/recordedStanding.js";
import { readForeignText } from "../../main/platform/foreignText.js";
import {
  type Connection,
  type FoundDispatch,
  findDispatch,
  isCaller,
  readBoard,
  requiredDispatch,
  shortened,
} from "./connection.js";

/** The brief and the packet of one dispatch. Without an id, the open tasks of the calling tool. */
export async function getTask(connection: Connection, dispatchId?: string): Promise<string> {
  if (dispatchId === undefined) return await listOpen(connection);
  const dispatch = await requiredDispatch(connection, dispatchId);
  const packetPath = await packetFileOf(connection.board, dispatch);
  const brief = await briefOf(dispatch);
  const packet = await readForeignText(packetPath);
  const half = 30_000;
  return [
    brief ? shortened(brief.text, brief.file, half) : "The brief of this dispatch is gone.",
    `# The packet, ${packetPath}`,
    shortened(packet, packetPath, half),
  ].join("\n\n");
}

/** Every dispatch rewrites the agent's hand-off file, so it may belong to another task by now. */
async function briefOf({ id, record }: FoundDispatch) {
  for (const file of [record.inboxPath, record.handoffPath].flatMap(
    (path) => textOrAbsent(path) ?? [],
  )) {
    const text = await readForeignText(file).catch(() => "");
    if (text.split(/\r?\n/).includes(`Dispatch ID: ${id}`)) return { text, file };
  }
  return undefined;
}

const DONE_STAGES: ReadonlySet<Stage> = new Set<Stage>(["accepted", "merged", "notChosen"]);

async function listOpen(connection: Connection): Promise<string> {
  const now = await readBoard(connection);
  const lines: string[] = [];
  for (const assignment of now.lanes.assignments.values()) {
    const { assignmentId, agent, taskId } = assignment;
    const dispatch = findDispatch(now, assignmentId);
    if (!dispatch || !(await isCaller(connection, agent))) continue;
    const text = await packetFileOf(connection.board, assignment)
      .then(readForeignText)
      .catch(() => "");
    const written = currentStateFromMarkdown(text);
    const task = recordedStanding(now.records, taskId, written);
    const { stage, state } = laneOf(task, agent) ?? task;
    if (DONE_STAGES.has(stage) || isSettledState(state)) continue;
    lines.push(`- ${assignmentId}: ${taskId}, ${textOrAbsent(dispatch.record.title)} (${state})`);
  }
  return lines.length === 0
    ? `No task on the board ${connection.board} waits for ${connection.agent}.`
    : `Read one of them with its dispatch_id:\n${lines.join("\n")}`;
}
