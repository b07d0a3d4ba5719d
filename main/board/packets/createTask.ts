/*
 * Checks a request for a new task, gives it an id and writes its packet into the board's `queue`
 * folder. The request is first reduced to a `NewTask`, so bad input is refused before the lock is
 * taken. Reading the used numbers, choosing a free one and creating the file then happen under a
 * single hold of the event log lock. The packet's text is built in memory, and the returned hash
 * is taken from that same text.
 */
import path from "node:path";
import {
  ACCEPTANCE_NONE_RECORDED,
  acceptanceCriteriaForWrite,
  type CreateTaskResult,
  createdFrom,
  DONT_DO_LABEL,
  dontDoForWrite,
} from "../../../common/board/packet/newTask.js";
import { normalizeStateForWrite, sanitizeSlug } from "../../../common/board/packet/packet.js";
import { signalBlock, withoutSignalMarkers } from "../../../common/board/packet/signalBlock.js";
import type { PacketState } from "../../../common/board/packet/states.js";
import { isJsonObject } from "../../../common/lib/json.js";
import { requireString, singleLine } from "../../../common/lib/signalText.js";
import { sha256 } from "../../platform/sha256.js";
import { localTimestamp } from "../../platform/times.js";
import { createWholeFile } from "../../platform/wholeFiles.js";
import { eventLogMissingButAnchored } from "../../record/appendEvent.js";
import { withEventLogLock } from "../../record/appendLock.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireStartedBoard,
} from "../../record/boardPathSafety.js";
import { EventLogMissingError } from "../../record/errors.js";
import { forgetWalks } from "../../record/eventChain.js";
import { eventPathOf } from "../../record/headRecords.js";
import { noteOwnPlace } from "../../record/ownOrders.js";
import { reportTargetFromBoardMarkdown } from "../returns/signalRecord.js";
import { readTaskIdSources } from "./taskIdSources.js";
import { allocateTaskId, sameNameTaskFileText } from "./taskNumbers.js";

/** Adds a packet to the board's queue, under a number that the board has never used. */
export async function createTaskPacket(request: unknown): Promise<CreateTaskResult> {
  const { boardFolderPath, task } = taskOf(request);
  await requireStartedBoard(boardFolderPath);
  // This must come before the numbers are read: `readTaskIdSources` counts a missing log as 0, so
  // a number known only to the log could be given out again.
  if (await eventLogMissingButAnchored(eventPathOf(boardFolderPath))) {
    throw new EventLogMissingError();
  }
  // The agents' tool server also creates tasks, in a process of its own.
  return withEventLogLock(eventPathOf(boardFolderPath), async () => {
    const queuePath = path.join(boardFolderPath, "queue");
    // Read inside the lock, because two creators that read the same sources at once could both
    // arrive at the same number.
    const allocation = allocateTaskId(await readTaskIdSources(boardFolderPath, queuePath));
    if (!allocation.ok) throw new Error(allocation.reason);

    await makeBoardFolder(boardFolderPath, queuePath);
    const filename = `${allocation.taskId}-${sanitizeSlug(task.title)}.md`;
    const filePath = path.join(queuePath, filename);
    // The same id goes into the file name, the heading and the signal block. `assertPacketTaskId`
    // later refuses a packet whose heading and file name don't agree.
    const text = packetText(allocation.taskId, task, new Date());
    // The operator's agents may leave their reports there.
    if (await noteOwnPlace(reportTargetFromBoardMarkdown(text))) forgetWalks();
    if (!(await createWholeFile(filePath, text))) throw new Error(sameNameTaskFileText(filename));
    // `assertExpectedHash` compares this kind of hash with the packet's text, so a caller can pass
    // it back to show which text it has seen.
    return { filePath, filename, hash: sha256(text) };
  });
}

/**
 * A request after its checks. The fields that `taskOf` reads through `line` hold one line each,
 * while `objective` may keep its line breaks because it gets a section of its own.
 */
interface NewTask {
  title: string;
  objective: string;
  owner: string;
  reviewer: string;
  governor: string;
  state: PacketState;
  acceptance: string[];
  dontDo: string[];
  /** The author of the task, as the packet names it. */
  author: string;
}

/**
 * Throws at the first field that fails. An empty or absent `state` becomes READY before it is
 * normalized, but only an undefined `author` gets the default; null goes on to the check.
 */
function taskOf(request: unknown): { boardFolderPath: string; task: NewTask } {
  if (!isJsonObject(request)) throw new Error("createTask: input object required");
  const boardFolderPath = requireString(request.folderPath, "folderPath");
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("createTask: folderPath must be absolute");
  }
  assertBoardPathSafe(boardFolderPath);
  // A line break in such a field would start a new line in the packet's header, where the rest
  // could pass for another field, such as `State:`.
  const line = (field: string) => singleLine(requireString(request[field], field));
  return {
    boardFolderPath,
    task: {
      title: line("title"),
      objective: requireString(request.objective, "objective"),
      owner: line("owner"),
      reviewer: line("reviewer"),
      governor: line("governor"),
      state: normalizeStateForWrite(request.state || "READY"),
      acceptance: acceptanceCriteriaForWrite(request.acceptance),
      dontDo: dontDoForWrite(request.dontDo),
      author: request.author === undefined ? "Ostrand Desktop" : line("author"),
    },
  };
}

function packetText(taskId: string, task: NewTask, now: Date): string {
  const { state, owner, reviewer } = task;
  const scope = task.dontDo.map((line) => `- ${DONT_DO_LABEL} ${line}`);
  // The criterion `Map loads` becomes `- [ ] Map loads`, an unticked Markdown checkbox.
  const criteria = task.acceptance.map((criterion) => `- [ ] ${criterion}`);
  const asked = [
    `# ${taskId} - ${task.title}`,
    "",
    `State: ${state}`,
    `Owner: ${owner}`,
    `Reviewer: ${reviewer}`,
    `Governor: ${task.governor}`,
    `Created: ${localTimestamp(now)}`,
    "",
    "## Objective",
    "",
    task.objective,
    "",
    ...(scope.length > 0 ? ["## Scope", "", ...scope, ""] : []),
    "## Acceptance Criteria",
    "",
    ...(criteria.length > 0 ? criteria : [ACCEPTANCE_NONE_RECORDED]),
  ].join("\n");
  // The markers are removed before the packet's own signal block is added, since the other order
  // would strip that one too. The last empty string ends the file with a line break.
  return [
    // Otherwise a signal block that was pasted into the request would count as a return.
    withoutSignalMarkers(asked),
    "",
    signalBlock({
      taskId,
      state,
      owner,
      reviewer,
      action: "create_packet",
      verdict: createdFrom(task.author),
      next: "Assign the work, execute it, then submit for review.",
      at: now.toISOString(),
    }),
    "",
  ].join("\n");
}
