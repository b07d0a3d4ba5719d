/**
 * The operator's notes and rules are stored by the page, but belong to a board. Each time a board is
 * opened, this finds those that lost their connection to it: the folder was moved, it is a copy, or
 * the page has lost its storage.
 */
import type { BoardCanon } from "../../common/board/canon.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { boardClient } from "../board/useBoard.js";
import { projectOfNote, projectOfTask } from "../lanes/projectTasks.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { clockTime } from "../lib/times.js";
import { validateContinuityCanon } from "../project/canonChanges.js";
import { missionIdOf } from "../project/missionEvents.js";
import type { ChatMessage, ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { isOfBoard } from "../project/tasksOfProject.js";
import { projectForTask } from "./taskProject.js";

type NotesBridge = Pick<
  TavrinBridge,
  "missionList" | "missionLoad" | "loadContinuityCanon" | "readOpsSnapshot"
>;

let latest: { folder: string; look: Promise<void> } | undefined;

/** Looks for notes whenever another board is opened. */
export function startBoardNotes(): void {
  boardClient.subscribe(({ folderPath }, before) => {
    if (folderPath === before.folderPath) return;
    latest = undefined;
    if (folderPath !== null) void notesOfBoard(folderPath);
  });
}

/** Resolves when the board's notes were looked for. Every start of an agent waits for this. */
export function notesOfBoard(folder: string): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || folder !== boardClient.getState().folderPath) return Promise.resolve();
  if (latest?.folder !== folder) latest = { folder, look: findNotes(bridge, folder) };
  return latest.look;
}

async function findNotes(bridge: NotesBridge, folder: string): Promise<void> {
  try {
    await followMovedBoard(bridge, folder);
    await takeOverDecisions(bridge, folder);
  } catch (error) {
    console.warn(`[board-notes] the notes of ${folder} weren't read: ${errorMessageOf(error)}`);
  }
}

/**
 * A project belongs to this board if its log is here, and no longer in the folder that the project
 * names.
 */
async function followMovedBoard(bridge: NotesBridge, folder: string): Promise<void> {
  const { list, change } = projectsStore.getState();
  const others = list().filter((project) => !project.isDogfood && !isOfBoard(project, folder));
  if (others.length === 0) return;
  const logsIn = async (board: string) =>
    new Set((await bridge.missionList(board)).map(({ missionId }) => missionId));
  const here = await logsIn(folder);
  const found = others.filter((project) => here.has(missionIdOf(project)));
  for (const former of new Set(found.map(({ boardFolderPath }) => boardFolderPath ?? ""))) {
    const there = await logsIn(former);
    for (const project of found) {
      if (project.boardFolderPath !== former || there.has(missionIdOf(project))) continue;
      change(project.id, (current) => ({ ...current, boardFolderPath: folder }));
    }
  }
}

/** A task without a project gets one, with the decisions that the board has for the task. */
async function takeOverDecisions(bridge: NotesBridge, folder: string): Promise<void> {
  const file = await bridge.loadContinuityCanon(folder);
  const canons = Object.values(file?.canons ?? {}).flatMap(
    (stored) => validateContinuityCanon(stored) ?? [],
  );
  const decided = canons.filter(({ decisions }) => decisions.length > 0);
  if (decided.length === 0) return;
  const ops = await bridge.readOpsSnapshot(folder);
  const { folderPath, packetsById } = boardClient.getState();
  if (folderPath !== folder) return;
  for (const [taskId, canon] of canonsByTask(decided, ops)) {
    const packet = packetsById.get(taskId);
    if (!packet) continue;
    const { list, get, create, change } = projectsStore.getState();
    const found = () => projectOfTask(list(), { boardFolderPath: folder, ops }, taskId);
    if (found()?.canon) continue;
    const missionId = missionIdOf({ id: canon.projectId, missionId: "" });
    const messages = await messagesIn(bridge, { boardFolderPath: folder, missionId });
    const keep = (id: string, changes: Partial<ProjectRecord>) =>
      change(id, (project) => ({ ...project, ...changes, canon: { ...canon, projectId: id } }));
    const known = found();
    if (known) {
      keep(known.id, {});
      continue;
    }
    const [ask, ...later] = messages;
    // The page may know the project already, from the board of which this one is a copy.
    const formerId = get(canon.projectId) ? undefined : canon.projectId;
    const { id, chat } = create({
      ...projectForTask(packet, { folderPath: folder, opsSnapshot: ops }),
      ...(ask && { ask: ask.body }),
      ...(formerId && { formerId }),
    });
    keep(id, { missionId, chat: [...chat, ...later] });
  }
}

/** What the operator wrote. The log also says when he changed the source. */
async function messagesIn(
  bridge: NotesBridge,
  log: Parameters<TavrinBridge["missionLoad"]>[0],
): Promise<ChatMessage[]> {
  const mission = await bridge.missionLoad(log).catch(() => null);
  return (mission?.transmissions ?? [])
    .filter(({ text }) => !text.startsWith("Task source "))
    .map(({ id, text: body, dispatchedAt: at }) => {
      const label = `You · ${clockTime(new Date(at))}`;
      return { id: `m-${id}`, role: "operator", label, at, body };
    });
}

/** If several projects had the same task, the one that changed last counts. */
function canonsByTask(
  canons: readonly BoardCanon[],
  { recentDispatches, openLaneDispatches }: OpsSnapshot,
): ReadonlyMap<string, BoardCanon> {
  const dispatches = [...recentDispatches, ...openLaneDispatches];
  const oldestFirst = canons.toSorted((a, b) => (a.updatedAt < b.updatedAt ? -1 : 1));
  return new Map(
    oldestFirst.flatMap((canon) => {
      // Earlier versions didn't store the tasks, but each dispatch names its project.
      const sent = dispatches.filter(({ note }) => projectOfNote(note) === canon.projectId);
      const taskIds = [...sent.map(({ taskId }) => taskId), ...(canon.taskIds ?? [])];
      return taskIds.map((taskId) => [taskId, canon] as const);
    }),
  );
}
