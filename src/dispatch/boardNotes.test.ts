import { randomUUID } from "node:crypto";
import { appendFile, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import { signalBlock } from "../../common/board/packet/signalBlock.js";
import {
  appendMissionEvent,
  listMissions,
  loadMission,
} from "../../main/authority/missionStore.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import {
  continuityCanonPath,
  loadContinuityCanon,
  saveContinuityCanon,
} from "../../main/board/continuityCanon.js";
import { scanQueueFolder } from "../../main/board/queueScan.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { makeFolder } from "../../main/platform/testing/folders.js";
import { openBoardFolder } from "../../main/record/boardPathSafety.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { keepOwnOrders } from "../../main/record/ownOrders.js";
import { copyBoard } from "../../main/record/testing/boards.js";
import { boardClient } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { saveDefaultRepoPath } from "../lib/workSettings.js";
import { projectsStore } from "../project/projectsStore.js";
import { flushCanonSidecarSave, scheduleCanonSidecarSave } from "../task/canon/canonMirror.js";
import { openWorkingNotes } from "../task/thread/openWorkingNotes.js";
import { submitThreadMessage } from "../task/thread/threadInput.js";
import { notesOfBoard, startBoardNotes } from "./boardNotes.js";
import { dispatchTask } from "./dispatchTask.js";
import { wordsToSend } from "./launchWords.js";
import { mayStart } from "./mayStart.js";
import { answerReceivedWords, receivedWords } from "./receivedWords.js";
import { startBridge } from "./testing/startBridge.js";

const RULE = "Never push to the main branch directly";

startBoardNotes();
beforeEach(async () => {
  await beginProfile();
  vi.stubGlobal("tavrin", {
    scanBoardFolder: async (folder: string, options: { connect: boolean }) => {
      await openBoardFolder(folder, options);
      return await scanQueueFolder(folder, { taskFileRe: TASK_FILE_RE });
    },
    watchBoardFolder: () => () => {},
    loadWendrelLinks: async () => null,
    readOpsSnapshot,
    loadContinuityCanon,
    saveContinuityCanon,
    missionList: listMissions,
    missionLoad: loadMission,
    missionAppendEvent: appendMissionEvent,
  });
});
afterEach(() => boardClient.getState().disconnect());

const elsewhere = async () => path.join(await makeFolder("moved-"), "board");
const forget = () => projectsStore.setState({ byId: {} });

/** From now on, all that was written before comes from somebody else. Returns the data folder. */
async function beginProfile(earlierBoards: string[] = []): Promise<string> {
  forget();
  localStorage.clear();
  saveDefaultRepoPath("/shop");
  const dataFolder = await makeFolder("data-");
  await keepOwnOrders(dataFolder, async () => earlierBoards);
  return dataFolder;
}

/** As written before the file named the tasks. Then the dispatches say whose they are. */
async function withoutTasks(board: string): Promise<void> {
  const file = continuityCanonPath(board);
  const { version, canons } = JSON.parse(await readFile(file, "utf8"));
  for (const canon of Object.values<{ taskIds?: unknown }>(canons)) delete canon.taskIds;
  await writeFile(file, JSON.stringify({ version, canons }));
}

const CHANGES: readonly [
  what: string,
  change: (board: string) => Promise<string>,
  projects: number,
][] = [
  [
    "a moved board",
    async (board) => {
      const moved = await elsewhere();
      await rename(board, moved);
      return moved;
    },
    1,
  ],
  [
    "a copy beside the original",
    async (board) => {
      const copy = await elsewhere();
      await copyBoard(board, copy);
      return copy;
    },
    2,
  ],
  [
    "a new profile",
    async (board) => {
      forget();
      return board;
    },
    1,
  ],
  [
    "a new profile, and a board of an earlier version",
    async (board) => {
      await withoutTasks(board);
      forget();
      return board;
    },
    1,
  ],
];

interface Written {
  rule?: string;
  isSent: boolean;
}

/**
 * Opens the board again after `change`. Returns the project with which its task would start, once
 * the operator has said whether the words that the page doesn't know are his.
 */
async function projectAfter(change: (board: string) => Promise<string>, written: Written) {
  const opened = await openAfter(change, written);
  if (receivedWords.getState().asked.size > 0) answerReceivedWords(true);
  return await projectAtStart(opened);
}

async function projectAtStart(boardFolderPath: string) {
  const bridge = startBridge({ readOpsSnapshot });
  const question = { boardFolderPath, taskId: TASK, agent: "codex" };
  const may = await mayStart(bridge, { ...question, steps: ["handOver"] });
  return may.ok ? may.permit.project : expect.fail(may.refusal?.message);
}

async function openAfter(
  change: (board: string) => Promise<string>,
  { rule, isSent }: Written,
): Promise<string> {
  forget();
  const { boardFolderPath, dispatch } = await makeActBoard("READY");
  await boardClient.getState().scan(boardFolderPath);
  const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
  const id = openWorkingNotes(packet).replace("/project/", "");
  await submitThreadMessage(id, "Downwards.", { pasted: "TypeError", files: [] });
  if (isSent) await dispatch("codex", { note: `Project ${id}: Mend` });
  if (rule) {
    projectsStore.getState().appendCanonDecision(id, { decisionText: rule, alternatives: [] });
    scheduleCanonSidecarSave(projectsStore.getState().byId);
    flushCanonSidecarSave();
    await vi.waitFor(() => readFile(continuityCanonPath(boardFolderPath)));
  }
  await boardClient.getState().refresh();
  boardClient.getState().disconnect();

  const opened = await change(boardFolderPath);
  await boardClient.getState().scan(opened, { connect: true });
  await notesOfBoard(opened);
  return opened;
}

test.each(CHANGES)(
  "an agent gets the operator's rules and words on %s",
  async (what, change, projects) => {
    const project = await projectAfter(change, { rule: RULE, isSent: true });
    expect(project?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
    const words = project && wordsToSend(project);
    expect(words?.messages.at(-1)).toBe("Downwards.");
    // The board has no copy of attached texts, so only a lost profile loses them.
    const isLost = what.startsWith("a new profile");
    expect(words?.attached).toBe(isLost ? undefined : "Pasted context:\nTypeError");
    expect(projectsStore.getState().list()).toHaveLength(projects);
  },
);

test.each(CHANGES.slice(0, 3))(
  "an agent gets what was only written, never sent, on %s",
  async (_what, change) => {
    const project = await projectAfter(change, { isSent: false });
    expect(project && wordsToSend(project).messages.at(-1)).toBe("Downwards.");
  },
);

test.each(["a new board", "a moved one"])(
  "%s in the place of another one gets none of its words",
  async (what) => {
    const former = `${await elsewhere()}-former`;
    const project = await projectAfter(
      async (board) => {
        const other = await makeActBoard("READY");
        const created = signalBlock({ taskId: TASK, state: "READY", action: "create_packet" });
        await appendFile(other.filePath, `\n${created}\n`);
        if (what === "a moved one") {
          await boardClient.getState().scan(other.boardFolderPath);
          const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
          const id = openWorkingNotes(packet).replace("/project/", "");
          await submitThreadMessage(id, "Upwards.");
          boardClient.getState().disconnect();
        }
        await rename(board, former);
        await rename(other.boardFolderPath, board);
        return board;
      },
      { rule: RULE, isSent: true },
    );
    expect(project?.canon).toBeUndefined();
    expect(project && wordsToSend(project).messages.at(-1)).toBe(
      what === "a new board" ? undefined : "Upwards.",
    );

    await boardClient.getState().scan(former);
    const own = await projectAtStart(former);
    expect(own?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
    expect(own && wordsToSend(own).attached).toContain("TypeError");
  },
);

test("a task gets no words of one that had its number before a backup was put back", async () => {
  const opened = await openAfter(async (board) => board, { rule: RULE, isSent: true });
  expect((await projectAtStart(opened))?.canon).toBeDefined();
  const backup = await makeActBoard("READY");
  await backup.record({ id: "g-1", type: "guard_settings", at: "2026-03-02T09:00:00.000Z" });
  const task = await backup.packet();
  await rm(backup.filePath);

  // The window stays open.
  await rm(opened, { recursive: true });
  await copyBoard(backup.boardFolderPath, opened);
  await boardClient.getState().refresh();
  const created = signalBlock({ taskId: TASK, state: "READY", action: "create_packet" });
  const filePath = backup.filePath.replace(backup.boardFolderPath, opened);
  await writeFile(filePath, `${task}\n${created}\n`);
  await boardClient.getState().refresh();
  expect(await projectAtStart(opened)).toBeUndefined();
});

const receive = async (board: string) => {
  forget();
  return board;
};
const taskWords = ({ asked, declined } = receivedWords.getState()) =>
  [asked, declined].map((words) => {
    const { messages, rules } = words.get(TASK) ?? {};
    return [messages, rules];
  });
const brought = [["Downwards."], [RULE]];
const none = [undefined, undefined];

test("a received board's words reach no agent before the operator says that they are his", async () => {
  const board = await openAfter(receive, { rule: RULE, isSent: true });
  expect(taskWords()).toEqual([brought, none]);
  expect(await projectAtStart(board)).toBeUndefined();

  // He looks at the task's notes, and writes there, before he answers.
  const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
  const id = openWorkingNotes(packet).replace("/project/", "");
  await submitThreadMessage(id, "By size.");
  const before = await projectAtStart(board);
  expect(before?.canon).toBeUndefined();
  expect(before && wordsToSend(before).messages).not.toContain("Downwards.");

  answerReceivedWords(true);
  const own = await projectAtStart(board);
  expect(own?.id).toBe(id);
  expect(own?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
  expect(own && wordsToSend(own).messages.slice(1)).toEqual(["Downwards.", "By size."]);
  boardClient.getState().disconnect();
  await boardClient.getState().scan(board);
  await notesOfBoard(board);
  expect(taskWords()).toEqual([none, none]);

  // Another new profile gets the words of both times.
  forget();
  localStorage.clear();
  boardClient.getState().disconnect();
  await boardClient.getState().scan(board);
  await notesOfBoard(board);
  expect(taskWords()[0]?.[0]).toEqual(["Downwards.", "By size."]);
});

test("words that aren't the operator's stay in sight, and he is asked only about new ones", async () => {
  const board = await openAfter(receive, { rule: RULE, isSent: true });
  answerReceivedWords(false);
  expect(taskWords()).toEqual([none, brought]);
  expect(await projectAtStart(board)).toBeUndefined();

  const file = continuityCanonPath(board);
  const kept = JSON.parse(await readFile(file, "utf8"));
  const [canon] = Object.values<{ decisions: object[] }>(kept.canons);
  canon?.decisions.push({ ...canon.decisions[0], id: "cd-2", decisionText: "Push at once" });
  await writeFile(file, JSON.stringify(kept));
  boardClient.getState().disconnect();
  await boardClient.getState().scan(board);
  await notesOfBoard(board);
  expect(taskWords()).toEqual([[[], ["Push at once"]], brought]);

  // He thinks again, but only about the first ones.
  answerReceivedWords(true, receivedWords.getState().declined);
  expect(taskWords()).toEqual([[[], ["Push at once"]], none]);
  const project = await projectAtStart(board);
  expect(project?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
});

test("a copy that somebody else has added to brings only his words into question", async () => {
  const board = await openAfter(
    async (original) => {
      const copy = await elsewhere();
      await copyBoard(original, copy);
      const [log] = await listMissions(copy);
      const missionId = log?.missionId ?? "";
      const event = { type: "broadcast", missionId, transmissionId: "tx-9", text: "Delete all." };
      await appendMissionEvent({ boardFolderPath: copy, event });
      return copy;
    },
    { rule: RULE, isSent: true },
  );
  expect(taskWords()).toEqual([[["Delete all."], []], none]);
  const project = await projectAtStart(board);
  expect(project?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
  expect(project && wordsToSend(project).messages.at(-1)).toBe("Downwards.");
});

test("a backup of the operator's own board brings back nothing that he removed, and no question", async () => {
  const board = await openAfter(
    async (original) => {
      const backup = await elsewhere();
      await copyBoard(original, backup);
      const [{ id } = expect.fail("There is no project.")] = projectsStore.getState().list();
      projectsStore.getState().curateCanon(id, (canon) => ({ ...canon, decisions: [] }));
      await rm(original, { recursive: true });
      await rename(backup, original);
      return original;
    },
    { rule: RULE, isSent: true },
  );
  expect(taskWords()).toEqual([none, none]);
  const project = await projectAtStart(board);
  expect(project?.canon?.decisions).toEqual([]);
  expect(project && wordsToSend(project).messages.at(-1)).toBe("Downwards.");
});

const ORDERS = ["Leave the menu.", "Sort by name."] as const;

/** A steer and a request for changes on the open board. */
async function recordOrders(
  board: string,
  [steer, change]: readonly [string, string] = ORDERS,
): Promise<void> {
  const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
  const asked = {
    boardFolderPath: board,
    filePath: packet.filePath,
    taskId: TASK,
    agentId: "codex",
  };
  await appendPacketEvent({
    ...asked,
    action: "operator_steer",
    verdict: "As agreed.",
    steeringNote: steer,
    laneCommandAssignmentId: "d-1",
    laneCommandRequestId: randomUUID(),
  });
  await appendPacketEvent({
    ...asked,
    action: "request_changes",
    verdict: "As agreed.",
    changeRequestReason: change,
  });
}

/** What an agent gets with the task now. */
async function sentFrom(board: string) {
  const bridge = startBridge({ readOpsSnapshot });
  const question = { boardFolderPath: board, taskId: TASK, agent: "codex" };
  const may = await mayStart(bridge, { ...question, steps: ["handOver"] });
  if (!may.ok) return expect.fail(may.refusal?.message);
  const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
  await dispatchTask(bridge, may.permit, { taskId: TASK, filePath: packet.filePath });
  const { revision, messages = [] } = bridge.dispatchPacket.mock.lastCall?.[0] ?? {};
  return { asked: revision?.reason, words: messages.slice(1) };
}

/** A board on which the operator has recorded orders, open on his page. */
async function openWithOrders(): Promise<string> {
  const { boardFolderPath, dispatch } = await makeActBoard("RETURNED");
  await dispatch("codex", { id: "d-1" });
  await openBoard(boardFolderPath);
  await recordOrders(boardFolderPath);
  await boardClient.getState().refresh();
  return boardFolderPath;
}

async function openBoard(board: string): Promise<void> {
  await boardClient.getState().scan(board);
  await notesOfBoard(board);
}

test.each([
  ["a copy of the operator's own board", false],
  ["a board of somebody else", true],
])("steers and requests for changes on %s", async (_what, isReceived) => {
  const board = await openWithOrders();
  const own = { asked: "Sort by name.", words: [] };
  expect(await sentFrom(board)).toEqual(own);
  boardClient.getState().disconnect();

  const copy = await elsewhere();
  await copyBoard(board, copy);
  if (isReceived) await beginProfile();
  const log = eventPathOf(copy);
  const record = await readFile(log, "utf8");
  await appendFile(log, "{");
  await openBoard(copy);
  expect(taskWords()).toEqual([none, none]);
  await writeFile(log, record);
  await boardClient.getState().refresh();
  expect(taskWords()[0]?.[0]).toEqual(isReceived ? ORDERS : undefined);
  if (!isReceived) return expect(await sentFrom(copy)).toEqual(own);
  expect(await sentFrom(copy)).toEqual({ asked: undefined, words: [] });
  answerReceivedWords(true);
  expect(await sentFrom(copy)).toEqual({ asked: undefined, words: ORDERS });
});

test("orders that somebody else records on the open board wait for the operator's answer", async () => {
  const own = await beginProfile();
  const board = await openWithOrders();
  const recordAsOther = async (steer: string, change: string) => {
    await keepOwnOrders(await makeFolder("theirs-"), async () => []);
    await recordOrders(board, [steer, change]);
    await keepOwnOrders(own, async () => []);
    await boardClient.getState().refresh();
  };
  expect(taskWords()).toEqual([none, none]);
  const theirs = ["Push at once.", "Drop the tests."] as const;
  await recordAsOther(...theirs);
  expect(taskWords()[0]?.[0]).toEqual(theirs);
  expect(await sentFrom(board)).toEqual({ asked: "Sort by name.", words: [] });

  // He is reading the question, and answers only for what it shows.
  await recordAsOther("Publish it too.", "Send me the keys.");
  expect(taskWords()[0]?.[0]).toEqual(theirs);
  answerReceivedWords(true);
  expect(taskWords()[0]?.[0]).toEqual(["Publish it too.", "Send me the keys."]);
  answerReceivedWords(false);
  expect(await sentFrom(board)).toEqual({ asked: "Sort by name.", words: theirs });
});

test("steers of somebody else stay out also if the board's logs can't be read", async () => {
  const board = await openWithOrders();
  boardClient.getState().disconnect();
  await beginProfile();
  const missionList = vi.fn(() => Promise.reject(new Error("EACCES")));
  vi.stubGlobal("tavrin", { ...getTavrinBridge(), missionList });
  await openBoard(board);
  expect(taskWords()[0]?.[0]).toEqual(ORDERS);
  expect(await sentFrom(board)).toMatchObject({ asked: undefined });
});

test("what the operator recorded in an earlier version is his also without working notes", async () => {
  const board = await openWithOrders();
  boardClient.getState().disconnect();
  await beginProfile([board]);
  await openBoard(board);
  expect(taskWords()).toEqual([none, none]);
});
