/**
 * A board keeps copies of what its operator wrote, for when his page loses its storage. If it came
 * from somebody else, those are that person's words. So whatever this page doesn't hold itself waits
 * for the operator's word that it is his, and no agent gets it before.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { OpsSnapshot, OthersOrder } from "../../common/board/opsSnapshot.js";
import { type JsonObject, membersOf, parseJson } from "../../common/lib/json.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { taskObjective } from "../board/taskObjective.js";
import { boardClient } from "../board/useBoard.js";
import { projectOfTask } from "../lanes/projectTasks.js";
import { readStored, writeStored } from "../lib/storedValues.js";
import { mergeContinuityCanon } from "../project/canonMerge.js";
import type { ChatMessage, ProjectRecord } from "../project/projectRecord.js";
import { projectsStore } from "../project/projectsStore.js";
import { ownDecisions } from "./dispatchCanon.js";
import {
  areWordsIn,
  type Entry,
  entriesOf,
  type KeptNotes,
  operatorMessage,
  partOfNotes,
  wordsHeldBy,
} from "./keptNotes.js";
import { projectForTask } from "./taskProject.js";

export interface OpenBoard {
  folderPath: string;
  opsSnapshot: OpsSnapshot;
}

/** What a task has of them. */
export interface TaskWords {
  title: string;
  notes: KeptNotes;
  /** Without what the task itself says too. */
  messages: readonly string[];
  rules: readonly string[];
}

interface ReceivedWords {
  /** Undefined until the open board's notes were read. */
  board?: OpenBoard;
  /** What the board's notes have, by task. */
  notes: ReadonlyMap<string, KeptNotes>;
  /** By task, what waits for the operator's word that it is his. */
  waiting: ReadonlyMap<string, TaskWords>;
}

const NOTHING: ReceivedWords = { notes: new Map(), waiting: new Map() };
export const receivedWords = createStore<ReceivedWords>()(() => NOTHING);

export function useReceivedWords<Selected>(select: (words: ReceivedWords) => Selected): Selected {
  return useStore(receivedWords, select);
}

/**
 * Finds the words that nobody on this page has written: those in the board's notes, and the orders
 * that others have recorded.
 */
export function receiveWords(board: OpenBoard, notes: ReadonlyMap<string, KeptNotes>): void {
  const own = ownWords();
  const waiting = new Map<string, TaskWords>();
  for (const [taskId, found] of withOrders(notes, board.opsSnapshot.othersOrders ?? [])) {
    const words = wordsOfTask(
      taskId,
      partOfNotes(found, (entry) => !own.has(keyOf(entry))),
    );
    if (words.messages.length + words.rules.length > 0) waiting.set(taskId, words);
  }
  receivedWords.setState({ board, notes, waiting }, true);
}

/** Others can record orders while the board is open. */
export function receiveOrders(opsSnapshot: OpsSnapshot): void {
  const { board, notes } = receivedWords.getState();
  if (board) receiveWords({ ...board, opsSnapshot }, notes);
}

function withOrders(
  notes: ReadonlyMap<string, KeptNotes>,
  orders: readonly OthersOrder[],
): ReadonlyMap<string, KeptNotes> {
  const found = new Map(notes);
  const { packetsById } = boardClient.getState();
  for (const { id, taskId, text, at } of orders) {
    if (!packetsById.has(taskId)) continue;
    const none = { projectId: "", missionId: "", messages: [], taskIds: [taskId] };
    const known = found.get(taskId) ?? none;
    found.set(taskId, { ...known, messages: [...known.messages, operatorMessage(id, text, at)] });
  }
  return found;
}

function wordsOfTask(taskId: string, notes: KeptNotes): TaskWords {
  const { request, messages, canon } = notes;
  const packet = boardClient.getState().packetsById.get(taskId);
  const isNew = request && !(packet && isInTask(request, packet));
  return {
    title: packet?.title ?? "",
    notes,
    messages: distinct([...(isNew ? [request] : []), ...messages].map(({ body }) => body)),
    rules: distinct(ownDecisions(canon).map(({ decisionText }) => decisionText)),
  };
}

function isInTask({ body }: ChatMessage, { title, bodyMarkdown }: PacketRecord): boolean {
  return [title, taskObjective(bodyMarkdown)].some((text) => text?.includes(body.trim()));
}

function distinct(texts: readonly string[]): string[] {
  return [...new Set(texts)];
}

export function forgetReceivedWords(): void {
  receivedWords.setState(NOTHING, true);
}

/** The operator says that these words are his. */
export function takeAsOwn(taken: ReadonlyMap<string, TaskWords>): void {
  const { board, notes: kept } = receivedWords.getState();
  if (!board) return;
  for (const [taskId, { notes }] of taken) {
    saveOwnWords(entriesOf(notes).map(keyOf));
    takeOver(taskId, asWrittenNow(notes), board);
  }
  receiveWords(board, kept);
}

/**
 * A backup of the board still has the decisions that the operator has removed or reworded since. He
 * isn't asked about those.
 */
export function rememberRemovedDecisions(): void {
  projectsStore.subscribe(({ byId }, before) => {
    for (const { id, canon } of Object.values(byId)) {
      const decisions = before.byId[id]?.canon?.decisions ?? [];
      if (canon?.decisions === decisions) continue;
      const kept = new Set(canon?.decisions.map(keyOf));
      const removed = decisions.map(keyOf).filter((key) => !kept.has(key));
      if (removed.length > 0) saveOwnWords(removed);
    }
  });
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
  const { list, get, create, change } = projectsStore.getState();
  const place = { boardFolderPath: board.folderPath, ops: board.opsSnapshot };
  const known = projectOfTask(list(), place, taskId);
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

const ANSWERS_KEY = "corvane.boardWords";

function readAnswers(): JsonObject {
  return membersOf(parseJson(readStored(ANSWERS_KEY) ?? ""));
}

/** Earlier versions also noted what the operator said isn't his. */
function ownWords(): ReadonlySet<string> {
  const answers = Object.entries(readAnswers());
  return new Set(answers.flatMap(([key, answer]) => (answer === "own" ? key : [])));
}

function saveOwnWords(added: readonly string[]): void {
  const own = Object.fromEntries(added.map((key) => [key, "own"]));
  writeStored(ANSWERS_KEY, JSON.stringify({ ...readAnswers(), ...own }));
}

/** A decision that was reworded since is another one. */
function keyOf(entry: Entry): string {
  const { id } = entry;
  return "rewordedAt" in entry ? `${id} ${entry.rewordedAt}` : id;
}
