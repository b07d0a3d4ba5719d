/**
 * The operator's notes and rules are stored by the page, but belong to a board. Each time a board is
 * opened or replaced, this finds those that lost their connection to it: the folder was moved, it is
 * a copy, a backup was put back, or the page has lost its storage.
 */
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isOtherRecord, type RecordHead, recordHeadOf } from "../board/chainHead.js";
import { taskCreatedAt } from "../board/taskObjective.js";
import { boardClient } from "../board/useBoard.js";
import { projectOfTask } from "../lanes/projectTasks.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { missionIdOf } from "../project/missionEvents.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { isAbsoluteLocalPath } from "../project/projectSource.js";
import { projectsStore } from "../project/projectsStore.js";
import { isOfBoard, tasksOfProject } from "../project/tasksOfProject.js";
import {
  areWordsIn,
  entriesOf,
  type KeptNotes,
  type Logs,
  notesByTask,
  notesOn,
  partOfNotes,
  wordsHeldBy,
} from "./keptNotes.js";
import {
  forgetReceivedWords,
  type OpenBoard,
  receiveOrders,
  receiveWords,
  rememberRemovedDecisions,
  takeOver,
} from "./receivedWords.js";
import { askWhoseBoard, boardQuestion } from "./whoseBoard.js";

type NotesBridge = Pick<
  TavrinBridge,
  "missionList" | "missionLoad" | "loadContinuityCanon" | "readOpsSnapshot" | "answerWhoseBoard"
>;

let latest: { folder: string; look: Promise<void> } | undefined;

/**
 * Looks for notes whenever another board is opened, or takes the place of the open one. The next
 * task would otherwise get the words of a task that had its number.
 */
export function startBoardNotes(): void {
  rememberRemovedDecisions();
  let head: RecordHead | undefined;
  boardClient.subscribe(({ folderPath, opsSnapshot, packetsById }, before) => {
    const isOther = folderPath !== before.folderPath;
    const now = recordHeadOf(opsSnapshot);
    const isReplaced = head !== undefined && now !== undefined && isOtherRecord(head, now);
    head = isOther ? now : (now ?? head);
    // Before, nobody could tell what the board brings.
    const isRepaired = now !== undefined && before.opsSnapshot && !recordHeadOf(before.opsSnapshot);
    if (!isOther && !isReplaced && !isRepaired) {
      const orders = opsSnapshot?.othersOrders;
      const isNews =
        orders !== before.opsSnapshot?.othersOrders ||
        // The task may have been read later than the order.
        (orders !== undefined && packetsById !== before.packetsById);
      if (opsSnapshot && isNews) receiveOrders(opsSnapshot);
      return;
    }
    latest = undefined;
    boardQuestion.getState().open?.answer(null);
    forgetReceivedWords();
    if (folderPath !== null) void notesOfBoard(folderPath);
  });
}

/**
 * Resolves when the board's notes were looked for, and the operator was asked about a board that this
 * profile doesn't know. Every start of an agent waits for this.
 */
export function notesOfBoard(folder: string): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || folder !== boardClient.getState().folderPath) return Promise.resolve();
  if (latest?.folder !== folder) {
    const mine = { folder, look: Promise.resolve() };
    latest = mine;
    mine.look = findNotes(bridge, folder, () => latest === mine);
  }
  return latest.look;
}

async function findNotes(
  bridge: NotesBridge,
  folder: string,
  isLatest: () => boolean,
): Promise<void> {
  const warn = (error: unknown) =>
    console.warn(`[board-notes] the notes of ${folder} weren't read: ${errorMessageOf(error)}`);
  let logs: Logs = new Set();
  try {
    logs = await logsIn(bridge, folder);
    await followMovedBoard(bridge, folder, logs);
    leaveFormerBoard(folder, logs);
  } catch (error) {
    warn(error);
  }
  try {
    // Also without the logs, since the record may have somebody else's words.
    const board = await takeOverNotes(bridge, folder, logs, isLatest);
    if (!board || (await askWhoseBoard(bridge, board))) return;
  } catch (error) {
    warn(error);
  }
  // The next start looks again, and asks.
  if (isLatest()) latest = undefined;
}

async function logsIn(bridge: NotesBridge, board: string): Promise<Logs> {
  return new Set((await bridge.missionList(board)).map(({ missionId }) => missionId));
}

/**
 * A project belongs to this board if its log is here, and no longer in the folder that the project
 * names.
 */
async function followMovedBoard(bridge: NotesBridge, folder: string, logs: Logs): Promise<void> {
  const { list, change } = projectsStore.getState();
  const found = list().filter(
    (project) =>
      !project.isDogfood && !isOfBoard(project, folder) && logs.has(missionIdOf(project)),
  );
  for (const named of new Set(found.map(({ boardFolderPath }) => boardFolderPath))) {
    const there = named && isAbsoluteLocalPath(named) ? await logsIn(bridge, named) : new Set();
    for (const project of found) {
      if (project.boardFolderPath !== named || there.has(missionIdOf(project))) continue;
      change(project.id, ({ formerBoardFolderPath: _, ...current }) => ({
        ...current,
        boardFolderPath: folder,
      }));
    }
  }
}

/**
 * The folder may hold another board than before, and each board numbers its tasks from 1. Projects
 * of the former board must not take over this board's tasks. They are found again by their logs
 * when their own board is opened.
 */
function leaveFormerBoard(folder: string, logs: Logs): void {
  const { list, change } = projectsStore.getState();
  const { folderPath, packetsById } = boardClient.getState();
  if (folderPath !== folder) return;
  const ofFolder = list().filter(
    (project) => !project.isDogfood && project.boardFolderPath && isOfBoard(project, folder),
  );
  const isHere = (project: ProjectRecord) => logs.has(missionIdOf(project));
  const taken = new Set(ofFolder.filter(isHere).flatMap(tasksOfProject));
  for (const project of ofFolder) {
    const begun = project.chat[0]?.at ?? "";
    const isOwn = (taskId: string) => {
      const packet = packetsById.get(taskId);
      // A project is made for a task that exists already, and begins with its request.
      return packet && !taken.has(taskId) && (taskCreatedAt(packet) ?? "") <= begun;
    };
    if (isHere(project) || tasksOfProject(project).some(isOwn)) continue;
    change(project.id, ({ boardFolderPath: formerBoardFolderPath, ...current }) => ({
      ...current,
      formerBoardFolderPath,
    }));
  }
}

/**
 * Finds the words that the board has for its tasks. Those that this page holds for another board are
 * taken over; all others wait for the operator's word. Undefined if another board was opened.
 */
async function takeOverNotes(
  bridge: NotesBridge,
  folder: string,
  logs: Logs,
  isLatest: () => boolean,
): Promise<OpenBoard | undefined> {
  const notes = await notesOn(bridge, folder, logs);
  const opsSnapshot = await bridge.readOpsSnapshot(folder);
  const { folderPath, packetsById } = boardClient.getState();
  if (folderPath !== folder || !isLatest()) return undefined;
  const board = { folderPath: folder, opsSnapshot };
  const received = new Map<string, KeptNotes>();
  for (const [taskId, found] of notesByTask(notes, opsSnapshot)) {
    if (!packetsById.has(taskId)) continue;
    const { list } = projectsStore.getState();
    const known = projectOfTask(list(), { boardFolderPath: folder, ops: opsSnapshot }, taskId);
    const originals = list().filter(
      (project) => project.id === found.projectId || missionIdOf(project) === found.missionId,
    );
    const isOwn = areWordsIn(originals.map(wordsHeldBy));
    const own = partOfNotes(found, isOwn);
    if (!known && entriesOf(own).length > 0) takeOver(taskId, own, board);
    if (known && !known.canon && own.canon) {
      takeOver(taskId, { ...own, request: undefined, messages: [] }, board);
    }

    const isKnown = areWordsIn(known ? [wordsHeldBy(known)] : []);
    received.set(
      taskId,
      partOfNotes(found, (entry) => !isOwn(entry) && !isKnown(entry)),
    );
  }
  receiveWords(board, received);
  return board;
}
