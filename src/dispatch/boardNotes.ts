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
import { projectOfTask } from "../lanes/projectOfTask.js";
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
  takeOver,
} from "./receivedWords.js";
import { askWhoseBoard, boardQuestion } from "./whoseBoard.js";

type NotesBridge = Pick<
  TavrinBridge,
  "missionList" | "missionLoad" | "loadContinuityCanon" | "readOpsSnapshot"
>;

let latest: { folder: string; look: Promise<boolean> } | undefined;

/**
 * Looks for notes whenever another board is opened, or takes the place of the open one. The next
 * task would otherwise get the words of a task that had its number.
 */
export function startBoardNotes(): void {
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
 * Resolves when the board's notes were looked for. Every start of an agent waits for this. False if the
 * operator hasn't said yet whether the board is his.
 */
export function notesOfBoard(folder: string): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || folder !== boardClient.getState().folderPath) return Promise.resolve(true);
  if (latest?.folder !== folder) {
    const mine = { folder, look: Promise.resolve(true) };
    latest = mine;
    mine.look = findNotes(bridge, folder, () => latest === mine);
  }
  return latest.look;
}

async function findNotes(
  bridge: NotesBridge,
  folder: string,
  isLatest: () => boolean,
): Promise<boolean> {
  let isComplete = true;
  const warn = (error: unknown) => {
    isComplete = false;
    console.warn(`[board-notes] the notes of ${folder} weren't read: ${errorMessageOf(error)}`);
  };
  let notes: KeptNotes[] = [];
  try {
    const logs = await logsIn(bridge, folder);
    await followMovedBoard(bridge, folder, logs);
    leaveFormerBoard(folder, logs);
    notes = await notesOn(bridge, folder, logs);
  } catch (error) {
    warn(error);
  }
  // Also without them, since the record may have somebody else's orders.
  const board = await takeOverNotes(bridge, folder, notes, isLatest).catch(warn);
  const isAnswered = !board || (await askWhoseBoard(board));
  // The next start looks again, and asks.
  if (!(isComplete && isAnswered) && isLatest()) latest = undefined;
  return isAnswered;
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
  notes: readonly KeptNotes[],
  isLatest: () => boolean,
): Promise<OpenBoard | undefined> {
  const opsSnapshot = await bridge.readOpsSnapshot(folder);
  if (boardClient.getState().folderPath !== folder || !isLatest()) return undefined;
  const board = { folderPath: folder, opsSnapshot };
  const found = notesByTask(notes, opsSnapshot);
  for (const [taskId, kept] of found) {
    const projects = projectsStore.getState().list();
    if (projectOfTask(projects, { boardFolderPath: folder, ops: opsSnapshot }, taskId)) continue;
    const originals = projects.filter(
      (project) => project.id === kept.projectId || missionIdOf(project) === kept.missionId,
    );
    const own = partOfNotes(kept, areWordsIn(originals.map(wordsHeldBy)));
    if (entriesOf(own).length > 0) takeOver(taskId, own, board);
  }
  receiveWords(board, found);
  return board;
}
