import path from "node:path";
import { signalBlock } from "../../common/board/packet/signalBlock.js";
import { parseSignalPayloads } from "../../common/board/packet/signalPayloads.js";
import type { StateRead } from "../../common/board/packet/states.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  appendToPacket,
  assertQueueChild,
  changePacketFile,
} from "../../main/board/packets/packetFile.js";
import { packetFileOf } from "../../main/board/packets/packetPlace.js";
import { assertPacketTaskId } from "../../main/board/packets/packetRequest.js";
import { readEventLinesWithIngestion } from "../../main/board/returns/ingestion.js";
import { returnFromPayload } from "../../main/board/returns/signalRecord.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { type Connection, isCaller } from "./connection.js";
import {
  type FoundDispatch,
  openDispatches,
  requiredDispatch,
  standingOf,
  yourDispatches,
} from "./dispatches.js";

interface ReturnedWork {
  dispatch_id: string;
  verdict: string;
  state?: string;
  report?: string;
  next?: string;
  files_changed?: string[];
}

const PRINT_INSTEAD = "Nothing was written. Print your TAVRIN_SIGNAL block instead.";

/**
 * Writes a return to its packet and puts it on the record. Only the tool that currently has the
 * lane can submit work that counts as its return; its block names no dispatch. Any other block
 * names its dispatch and waits for the operator.
 */
export async function submitReturn(connection: Connection, work: ReturnedWork): Promise<string> {
  const { board, agent: caller } = connection;
  const dispatch = await requiredDispatch(connection, work.dispatch_id, PRINT_INSTEAD);
  const { id, taskId, copy, isCurrent } = dispatch;
  assertQueueChild(board, dispatch.packetPath);
  const packetPath = await packetFileOf(board, dispatch);
  const isOwn = isCurrent && (await isCaller(connection, dispatch.agent));
  const reported = work.files_changed;
  const block = signalBlock({
    taskId,
    agent: isOwn ? dispatch.agent : caller,
    dispatchId: isOwn ? undefined : id,
    state: work.state ?? "RETURNED",
    verdict: work.verdict,
    report: work.report,
    next: work.next,
    workspace: copy,
    filesChanged: reported && listed(reported),
  });
  const recordId = recordIdOf(board, packetPath, block);
  await changePacketFile(board, packetPath, (text) => {
    assertPacketTaskId(packetPath, taskId, text);
    return appendToPacket(text, block);
  });
  const written = `Your return is in ${path.basename(packetPath)}`;
  return await outcomeOf(connection, dispatch, { recordId, written, isOwn });
}

const LISTED_FILES = 300;
/**
 * The limit for all names together, because a packet that grows too large can't be read any more.
 */
const LISTED_LENGTH = 20_000;

/** The console recognises the last entry as a count and not as a file. */
function listed(files: readonly string[]): string {
  let length = 0;
  const tooMany = files.findIndex((file, index) => {
    length += file.length;
    return index === LISTED_FILES || length > LISTED_LENGTH;
  });
  if (tooMany === -1) return files.join(", ");
  return [...files.slice(0, tooMany), `…+${files.length - tooMany} more`].join(", ");
}

/** The id that the return will have on the record. */
function recordIdOf(board: string, packetPath: string, block: string): string {
  const [signal] = parseSignalPayloads(block);
  const found =
    signal &&
    returnFromPayload({
      boardFolderPath: board,
      sourcePath: packetPath,
      sourceMtime: new Date(),
      payload: signal.payload,
    });
  if (found) return found.signal.id;
  throw new Error(
    "Nothing was written: a text between angle brackets looks like a slot that nobody filled in. Say it in your own words.",
  );
}

interface WrittenReturn {
  recordId: string;
  /** Where it was written, as the beginning of a sentence. */
  written: string;
  /** The agent to which the operator gave the task has written it. */
  isOwn: boolean;
}

async function outcomeOf(
  connection: Connection,
  dispatch: FoundDispatch,
  { recordId, written, isOwn }: WrittenReturn,
): Promise<string> {
  const { board } = connection;
  try {
    const { walk } = await readEventLinesWithIngestion(board, eventPathOf(board));
    const position = walk.chained.findLastIndex(({ id }) => id === recordId) + 1;
    const record = walk.chained[position - 1];
    if (!record) return `${written}. The record takes it in when the console next reads the board.`;
    const place = `${written} and on the record (#${position})`;
    // After a reassignment, the record withholds every return, but the agent's own counts.
    const counts = isOwn && record.assignmentStatus === "assignment_unbound";
    if (record.mismatchReason && !counts) {
      const open = await openDispatches(connection);
      const advice = open.length > 0 ? `\n\n${yourDispatches(open)}` : "";
      return `${place}, where it waits for the operator's decision: ${record.mismatchReason}${advice}`;
    }
    const { state } = await standingOf(connection, dispatch, walk.chained);
    const step = state === (record.originalState ?? record.state) ? undefined : FIRST_STEPS[state];
    return `${place}. ${step ? `${dispatch.taskId} ${step}` : "The operator reviews it now."}`;
  } catch (error) {
    return `${written}. The record takes it in when the console next reads the board (${errorMessageOf(error)}).`;
  }
}

/** What the operator does before he can review work on a task that he or its agent set aside. */
const FIRST_STEPS: Readonly<Partial<Record<StateRead, string>>> = {
  BLOCKED: "is still blocked. The operator sees your return and has to unblock it first.",
  DEFERRED: "is still parked. The operator sees your return and has to take the task up first.",
  CLOSED: "is closed. The operator sees your return and has to reopen the task first.",
};
