/**
 * A board keeps copies of what its operator wrote, for when his page loses its storage. If it came
 * from somebody else, those are that person's words. So whatever this page doesn't hold itself waits
 * for the operator's word that it is his, and no agent gets it before.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { OpsSnapshot, OthersOrder, OwnParts } from "../../common/board/opsSnapshot.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { taskObjective } from "../board/taskObjective.js";
import { boardClient } from "../board/useBoard.js";
import { projectOfTask } from "../lanes/projectOfTask.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { mergeContinuityCanon } from "../project/canonMerge.js";
import type { ChatMessage, ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { ownDecisions } from "./dispatchCanon.js";
import {
  areWordsIn,
  entriesOf,
  type KeptNotes,
  operatorMessage,
  partOfNotes,
  wordsHeldBy,
} from "./keptNotes.js";
import { projectForTask } from "./newTaskProject.js";

export interface OpenBoard {
  folderPath: string;
  opsSnapshot: OpsSnapshot;
}

/** What a task has of them. */
export interface TaskWords {
  title: string;
  /** The part of the board's notes that the page doesn't hold. */
  notes: KeptNotes;
  /** Steers and requests for changes that others have recorded. */
  orders: readonly OthersOrder[];
  /** What the operator reads of both, without what the task itself says too. */
  messages: readonly string[];
  rules: readonly string[];
}

export type WordsByTask = ReadonlyMap<string, TaskWords>;

interface ReceivedWords {
  /** Undefined until the open board's notes were read. */
  board?: OpenBoard;
  /** What the board's notes have, by task. */
  notes: ReadonlyMap<string, KeptNotes>;
  waiting: WordsByTask;
}

const NOTHING: ReceivedWords = { notes: new Map(), waiting: new Map() };
export const receivedWords = createStore<ReceivedWords>()(() => NOTHING);

export function useReceivedWords<Selected>(select: (words: ReceivedWords) => Selected): Selected {
  return useStore(receivedWords, select);
}

export function forgetReceivedWords(): void {
  receivedWords.setState(NOTHING, true);
}

/** Finds the words that nobody on this page has written. */
export function receiveWords(board: OpenBoard, notes: ReceivedWords["notes"]): void {
  const orders = board.opsSnapshot.othersOrders ?? [];
  const taskIds = new Set([...notes.keys(), ...orders.map(({ taskId }) => taskId)]);
  const waiting = new Map<string, TaskWords>();
  for (const taskId of taskIds) {
    const packet = boardClient.getState().packetsById.get(taskId);
    const words = packet && wordsOfTask(packet, board, notes.get(taskId));
    if (words && words.messages.length + words.rules.length > 0) waiting.set(taskId, words);
  }
  receivedWords.setState({ board, notes, waiting }, true);
}

/** Others can record orders while the board is open. */
export function receiveOrders(opsSnapshot: OpsSnapshot): void {
  const { board, notes } = receivedWords.getState();
  if (board) receiveWords({ ...board, opsSnapshot }, notes);
}

function wordsOfTask(
  packet: PacketRecord,
  board: OpenBoard,
  kept: KeptNotes = { projectId: "", missionId: "", messages: [], taskIds: [packet.id] },
): TaskWords {
  const project = projectOf(packet.id, board);
  const isHeld = areWordsIn(project ? [wordsHeldBy(project)] : []);
  const notes = partOfNotes(kept, (entry) => !isHeld(entry));
  const { request, messages, canon } = notes;
  const orders = (board.opsSnapshot.othersOrders ?? []).filter(
    ({ id, taskId, text, at }) => taskId === packet.id && !isHeld(operatorMessage(id, text, at)),
  );
  const said = request && !isInTask(request, packet) ? [request, ...messages] : messages;
  return {
    title: packet.title,
    notes,
    orders,
    messages: distinct([...said.map(({ body }) => body), ...orders.map(({ text }) => text)]),
    rules: distinct(ownDecisions(canon).map(({ decisionText }) => decisionText)),
  };
}

function projectOf(taskId: string, { folderPath, opsSnapshot: ops }: OpenBoard) {
  const projects = projectsStore.getState().list();
  return projectOfTask(projects, { boardFolderPath: folderPath, ops }, taskId);
}

function isInTask({ body }: ChatMessage, { title, bodyMarkdown }: PacketRecord): boolean {
  return [title, taskObjective(bodyMarkdown)].some((text) => text?.includes(body.trim()));
}

function distinct(texts: readonly string[]): string[] {
  return [...new Set(texts)];
}

/** The operator says that all this is his. False if that couldn't be noted, and he was told why. */
export async function takeAsOwn(parts: OwnParts, words: WordsByTask = new Map()): Promise<boolean> {
  const { board, notes: kept } = receivedWords.getState();
  const outcome = await sendAct(async () => await getTavrinBridge()?.takeAsOwn(parts));
  if (outcome.kind !== "done") {
    notify.error(outcome.message);
    return false;
  }
  if (!board || boardClient.getState().folderPath !== board.folderPath) return true;
  for (const [taskId, { notes }] of words) {
    if (entriesOf(notes).length > 0) takeOver(taskId, asWrittenNow(notes), board);
  }
  receiveWords(board, kept);
  await boardClient.getState().refresh();
  return true;
}

/** Agents that were sent the task without these words get it once more. */
function asWrittenNow({ request, messages, canon, ...notes }: KeptNotes): KeptNotes {
  const at = new Date().toISOString();
  return {
    ...notes,
    request: request && { ...request, at },
    messages: messages.map((message) => ({ ...message, at })),
    canon: canon && { ...canon, updatedAt: at },
  };
}

/** Gives the words to the task's project. Without one, it gets the project that had them. */
export function takeOver(taskId: string, notes: KeptNotes, board: OpenBoard): void {
  const packet = boardClient.getState().packetsById.get(taskId);
  if (!packet) return;
  const { get, create, change } = projectsStore.getState();
  const known = projectOf(taskId, board);
  if (known) {
    change(known.id, (project) => withWords(project, notes));
    return;
  }
  const { projectId, request } = notes;
  // The page may know the project already, from the board of which this one is a copy.
  const original = get(projectId);
  const { id } = create({
    ...projectForTask(packet, board),
    ...(request && isInTask(request, packet) && { ask: request.body }),
    ...(!original && projectId && { formerId: projectId }),
  });
  const source = original?.source;
  change(id, (project) => {
    const missionId = notes.missionId || project.missionId;
    return withWords({ ...project, missionId, ...(source && { source }) }, notes);
  });
}

function withWords(project: ProjectRecord, notes: KeptNotes): ProjectRecord {
  const isHeld = areWordsIn([wordsHeldBy(project)]);
  const { request, messages, canon } = partOfNotes(notes, (entry) => !isHeld(entry));
  const merged = canon && mergeContinuityCanon(project.canon, { ...canon, projectId: project.id });
  // The request stays first, and whatever was written here since stays behind the older messages.
  const { chat } = project;
  const added = chat.findIndex(({ role }, index) => index > 0 && role === "operator");
  const place = added === -1 ? chat.length : added;
  return {
    ...project,
    chat: chat.toSpliced(place, 0, ...(request ? [request] : []), ...messages),
    ...(merged && { canon: merged }),
  };
}
