/**
 * The operator's notes and rules are stored by the page, but belong to a board. Each time a board is
 * opened, this finds those that lost their connection to it: the folder was moved, it is a copy, or
 * the page has lost its storage.
 */
import type { MissionTransmission } from "../../common/authority/missions.js";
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
import { isAbsoluteLocalPath } from "../project/projectSource.js";
import { projectsStore } from "../project/projectsStore.js";
import { taskPanelCopy } from "../project/taskPanelCopy.js";
import { isOfBoard, tasksOfProject } from "../project/tasksOfProject.js";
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
    const logs = await logsIn(bridge, folder);
    await followMovedBoard(bridge, folder, logs);
    leaveFormerBoard(folder, logs);
    await takeOverNotes(bridge, folder, logs);
  } catch (error) {
    console.warn(`[board-notes] the notes of ${folder} weren't read: ${errorMessageOf(error)}`);
  }
}

/** The ids of the projects' logs on a board. */
type Logs = ReadonlySet<string>;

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
      const created = packet?.signals.find(({ action }) => action === "create_packet")?.at ?? "";
      // A project is made for a task that exists already.
      return packet && !taken.has(taskId) && created <= begun;
    };
    if (isHere(project) || tasksOfProject(project).some(isOwn)) continue;
    change(project.id, ({ boardFolderPath: formerBoardFolderPath, ...current }) => ({
      ...current,
      formerBoardFolderPath,
    }));
  }
}

/** What the board has of a project that the page doesn't know there. */
interface KeptNotes {
  projectId: string;
  missionId: string;
  canon?: BoardCanon;
  /** What the operator wrote, his request first. */
  messages: readonly ChatMessage[];
  taskIds: readonly string[];
}

/** A task without a project gets one, with the decisions and messages that the board has for it. */
async function takeOverNotes(bridge: NotesBridge, folder: string, logs: Logs): Promise<void> {
  const notes = await notesOn(bridge, folder, logs);
  if (notes.length === 0) return;
  const ops = await bridge.readOpsSnapshot(folder);
  const { folderPath, packetsById } = boardClient.getState();
  if (folderPath !== folder) return;
  for (const [taskId, { projectId, missionId, canon, messages }] of notesByTask(notes, ops)) {
    const packet = packetsById.get(taskId);
    if (!packet) continue;
    const { list, get, create, change } = projectsStore.getState();
    const known = projectOfTask(list(), { boardFolderPath: folder, ops }, taskId);
    const keep = (id: string, changes: Partial<ProjectRecord>) =>
      change(id, (project) => ({
        ...project,
        ...changes,
        ...(canon && { canon: { ...canon, projectId: id } }),
      }));
    if (known) {
      if (!known.canon) keep(known.id, {});
      continue;
    }
    const [ask, ...later] = messages;
    // The page may know the project already, from the board of which this one is a copy.
    const original = get(projectId);
    const { id, chat } = create({
      ...projectForTask(packet, { folderPath: folder, opsSnapshot: ops }),
      ...(ask && { ask: ask.body }),
      ...(!original && { formerId: projectId }),
    });
    const source = original?.source;
    keep(id, { missionId, chat: [...chat, ...later], ...(source && { source }) });
  }
}

async function notesOn(bridge: NotesBridge, folder: string, logs: Logs): Promise<KeptNotes[]> {
  const file = await bridge.loadContinuityCanon(folder);
  const canons = new Map(
    Object.values(file?.canons ?? {})
      .flatMap((stored) => validateContinuityCanon(stored) ?? [])
      .filter(({ decisions }) => decisions.length > 0)
      .map((canon) => [canon.projectId, canon]),
  );
  const here = projectsStore
    .getState()
    .list()
    .filter((project) => isOfBoard(project, folder));
  const known = new Set(here.map(missionIdOf));
  const missions = await Promise.all(
    [...logs]
      .filter((missionId) => !known.has(missionId))
      .map((missionId) =>
        bridge.missionLoad({ boardFolderPath: folder, missionId }).catch(() => null),
      ),
  );
  const written = missions.flatMap((mission): KeptNotes[] => {
    if (!mission) return [];
    const { id: missionId, projectId, taskId, transmissions } = mission;
    const canon = canons.get(projectId);
    canons.delete(projectId);
    const messages = transmissions.filter(({ text }) => !isSourceNotice(text)).map(messageOf);
    // With the request alone, nothing is lost: the task says it too.
    if (!canon && messages.length < 2) return [];
    const taskIds = [...(canon?.taskIds ?? []), ...(taskId ? [taskId] : [])];
    return [{ projectId, missionId, ...(canon && { canon }), messages, taskIds }];
  });
  const unwritten = [...canons.values()].map((canon) => {
    const { projectId, taskIds = [] } = canon;
    const missionId = missionIdOf({ id: projectId, missionId: "" });
    return { projectId, missionId, canon, messages: [], taskIds };
  });
  return [...unwritten, ...written];
}

/** The log also says when the operator changed the source. */
function isSourceNotice(text: string): boolean {
  const { sourceCleared, sourceUpdated } = taskPanelCopy;
  return [sourceCleared, sourceUpdated("")].some((notice) => text.startsWith(notice));
}

function messageOf({ id, text: body, dispatchedAt: at }: MissionTransmission): ChatMessage {
  const label = `You · ${clockTime(new Date(at))}`;
  return { id: `m-${id}`, role: "operator", label, at, body };
}

/** If several projects had the same task, the one that changed last counts. */
function notesByTask(
  notes: readonly KeptNotes[],
  { recentDispatches, openLaneDispatches }: OpsSnapshot,
): ReadonlyMap<string, KeptNotes> {
  const dispatches = [...recentDispatches, ...openLaneDispatches];
  const changedAt = ({ canon, messages }: KeptNotes) =>
    canon?.updatedAt ?? messages.at(-1)?.at ?? "";
  const oldestFirst = notes.toSorted((a, b) => (changedAt(a) < changedAt(b) ? -1 : 1));
  return new Map(
    oldestFirst.flatMap((each) => {
      // Earlier versions didn't store the tasks, but each dispatch names its project.
      const sent = dispatches.filter(({ note }) => projectOfNote(note) === each.projectId);
      const taskIds = [...sent.map(({ taskId }) => taskId), ...each.taskIds];
      return taskIds.map((taskId) => [taskId, each] as const);
    }),
  );
}
