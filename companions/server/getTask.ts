/*
 * Answers a request for work with text for the agent. With an id, the dispatch must first pass the
 * check that the operator ordered it; then its brief and packet are read and joined. Without one,
 * the open dispatches that wait for the agent are listed.
 */
import { textOrAbsent } from "../../common/lib/json.js";
import { packetFileOf } from "../../main/board/packets/packetPlace.js";
import { readForeignText } from "../../main/platform/foreignText.js";
import { type Connection, shortened } from "./connection.js";
import {
  dispatchList,
  type FoundDispatch,
  openDispatches,
  operatorsDispatch,
} from "./dispatches.js";

/** The brief and the packet of one dispatch. Without an id, the open tasks of the calling tool. */
export async function getTask(connection: Connection, dispatchId?: string): Promise<string> {
  if (dispatchId === undefined) return await listOpen(connection);
  const dispatch = await operatorsDispatch(connection, dispatchId);
  const packetPath = await packetFileOf(connection.board, dispatch);
  const brief = await briefOf(dispatch);
  const packet = await readForeignText(packetPath);
  // Brief and packet are cut separately, so a long brief can't push out the packet.
  const half = 30_000;
  return [
    brief ? shortened(brief.text, brief.file, half) : "The brief of this dispatch is gone.",
    `# The packet, ${packetPath}`,
    shortened(packet, packetPath, half),
  ].join("\n\n");
}

/** Every dispatch rewrites the agent's hand-off file, so it may belong to another task by now. */
async function briefOf({ id, record }: FoundDispatch) {
  // The inbox file is tried first. A file that can't be read counts as empty, so the next one
  // still gets its turn.
  for (const file of [record.inboxPath, record.handoffPath].flatMap(
    (path) => textOrAbsent(path) ?? [],
  )) {
    const text = await readForeignText(file).catch(() => "");
    // Compares whole lines, so the id `d1` isn't found in a brief for `d12`.
    if (text.split(/\r?\n/).includes(`Dispatch ID: ${id}`)) return { text, file };
  }
  return undefined;
}

async function listOpen(connection: Connection): Promise<string> {
  // Open dispatches on which the operator must act first are left out, so the answer can be "No
  // task" although some are open.
  const waiting = (await openDispatches(connection)).filter(({ waitsForAgent }) => waitsForAgent);
  return waiting.length === 0
    ? `No task on the board ${connection.board} waits for ${connection.agent}. Those in the backlog do so only after the operator has pressed “Start this task” in Ostrand.`
    : `Read one of them with its dispatch_id:\n${dispatchList(waiting)}`;
}
