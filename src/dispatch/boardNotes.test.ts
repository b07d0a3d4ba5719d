/*
 * Opens boards in temporary folders through a stub bridge made mostly of the main process's own
 * functions, and checks which rules and words a start takes along. Most tests write notes on a
 * board, close it, change the board or the profile, open it again and ask for permission to start.
 * The operator is played by `reply`, and `asked` counts the questions put to him. Stores and
 * profile are shared by the whole module, so each test begins with a new profile and ends by
 * disconnecting the board.
 */
import { randomUUID } from "node:crypto";
import { appendFile, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import { signalBlock } from "../../common/board/packet/signalBlock.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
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
import { takeAsOwn as noteOwnParts } from "../../main/board/whoseBoard.js";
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
import { receivedWords, takeAsOwn } from "./receivedWords.js";
import { startBridge } from "./testing/startBridge.js";
import { boardQuestion } from "./whoseBoard.js";

const RULE = "Never push to the main branch directly";

/** What the operator says when he is asked whether a board is his. */
let reply: boolean | null = null;
/**
 * Counts the questions about whose board it is, so that tests can tell a new question from an
 * earlier answer that still holds.
 */
const asked = vi.fn();

startBoardNotes();
// Answers each question as soon as it opens, with the value `reply` has at that moment. A test can
// therefore change its mind between two starts. A null stands for closing the dialog.
boardQuestion.subscribe(({ open }) => {
  if (!open) return;
  asked();
  open.answer(reply);
});
// The answer and the count are reset along with the profile, or a yes from one test would carry
// over to the next.
beforeEach(async () => {
  reply = null;
  asked.mockClear();
  await beginProfile();
  vi.stubGlobal("tavrin", {
    scanBoardFolder: async (folder: string, options: { connect: boolean }) => {
      await openBoardFolder(folder, options);
      return await scanQueueFolder(folder, { taskFileRe: TASK_FILE_RE });
    },
    // The watcher reports nothing, so after changing files on disk a test has to call `refresh`
    // itself.
    watchBoardFolder: () => () => {},
    loadWendrelLinks: async () => null,
    readOpsSnapshot,
    takeAsOwn: noteOwnParts,
    loadContinuityCanon,
    saveContinuityCanon,
    missionList: listMissions,
    missionLoad: loadMission,
    missionAppendEvent: appendMissionEvent,
  });
});
afterEach(() => boardClient.getState().disconnect());

/**
 * The last part of the path doesn't exist yet, so a board can be renamed or copied to it.
 */
const elsewhere = async () => path.join(await makeFolder("moved-"), "board");
const forget = () => projectsStore.setState({ byId: {} });

/** From now on, all that was written before comes from somebody else. Returns the data folder. */
async function beginProfile(earlierBoards: string[] = []): Promise<string> {
  // The projects in memory, the local storage and the data folder are all replaced, since each
  // could carry something of the old profile over.
  forget();
  localStorage.clear();
  saveDefaultRepoPath("/shop");
  const dataFolder = await makeFolder("data-");
  // `earlierBoards` names the boards whose records count as the operator's own from the start. By
  // default there are none.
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

/**
 * Each row has a name, a change that returns the folder to open next, and the number of projects
 * expected afterwards. The copy gives 2, because the original's project stays beside the new one.
 * A later test takes the first three rows by position, so their order matters.
 */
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
      // The board stays where it is, and only the profile's knowledge of it is lost.
      await beginProfile();
      return board;
    },
    1,
  ],
  [
    "a new profile, and a board of an earlier version",
    async (board) => {
      await withoutTasks(board);
      await beginProfile();
      return board;
    },
    1,
  ],
];

/**
 * Without a `rule`, no decision is added to the project. `isSent` decides whether a dispatch on
 * the board names the project.
 */
interface Written {
  rule?: string;
  isSent: boolean;
}

/**
 * Opens the board again after `change`, and says that it is his own if he is asked. Returns the project
 * with which its task would start.
 */
async function projectAfter(change: (board: string) => Promise<string>, written: Written) {
  reply = true;
  return await projectAtStart(await openAfter(change, written));
}

/**
 * Asks for permission to hand the task to codex. A refusal fails the test with its message, so an
 * undefined result means that the start was allowed but takes no project along.
 */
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
  // The notes open under "/project/" and the id, so cutting off the front leaves the id.
  const id = openWorkingNotes(packet).replace("/project/", "");
  // Leaves a typed message and a pasted text, because the two fare differently when a profile is
  // lost.
  await submitThreadMessage(id, "Downwards.", { pasted: "TypeError", files: [] });
  // The note carries the project's id, which ties the dispatch on the board to these notes.
  if (isSent) await dispatch("codex", { note: `Project ${id}: Mend` });
  if (rule) {
    projectsStore.getState().appendCanonDecision(id, { decisionText: rule, alternatives: [] });
    scheduleCanonSidecarSave(projectsStore.getState().byId);
    flushCanonSidecarSave();
    // The flush doesn't wait for the file, so this polls until it can be read. Otherwise the
    // change could copy or move the board without its rules.
    await vi.waitFor(() => readFile(continuityCanonPath(boardFolderPath)));
  }
  await boardClient.getState().refresh();
  // The board is closed before its files are moved or replaced, and opened again below from
  // whatever folder the change returns.
  boardClient.getState().disconnect();

  const opened = await change(boardFolderPath);
  await boardClient.getState().scan(opened, { connect: true });
  // Waits until the board's notes have been taken in, so that tests don't look at the stores too
  // early.
  await notesOfBoard(opened);
  return opened;
}

test.each(CHANGES)(
  "an agent gets the operator's rules and words on %s",
  async (what, change, projects) => {
    const project = await projectAfter(change, { rule: RULE, isSent: true });
    // An array pattern must match in length too, so this also shows that the rule wasn't taken in
    // twice.
    expect(project?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
    const words = project && wordsToSend(project);
    expect(words?.messages.at(-1)).toBe("Downwards.");
    // The board has no copy of attached texts, so only a lost profile loses them.
    const isLost = what.startsWith("a new profile");
    // Both new profile rows start with these words, so both expect the pasted text to be gone.
    expect(words?.attached).toBe(isLost ? undefined : "Pasted context:\nTypeError");
    expect(projectsStore.getState().list()).toHaveLength(projects);
  },
);

// The fourth row is left out because it rewrites the rules file, which `openAfter` saves only if
// it is given a `rule`.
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
    // The first board moves here, to make room at its old path for the other one.
    const former = `${await elsewhere()}-former`;
    const project = await projectAfter(
      async (board) => {
        const other = await makeActBoard("READY");
        // Gives the other board's task a creation entry of its own. Both tasks have the same
        // number, so the number alone can't tell them apart.
        const created = signalBlock({ taskId: TASK, state: "READY", action: "create_packet" });
        await appendFile(other.filePath, `\n${created}\n`);
        // The second case gives the other board a message of its own, which must then be found in
        // the new place instead of the first board's "Downwards."
        if (what === "a moved one") {
          await boardClient.getState().scan(other.boardFolderPath);
          const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
          const id = openWorkingNotes(packet).replace("/project/", "");
          await submitThreadMessage(id, "Upwards.");
          boardClient.getState().disconnect();
        }
        // The first board has to leave the path before the other can take it.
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

    // The first board keeps its rule and even its pasted text at the new path, since the profile
    // is still the same.
    await boardClient.getState().scan(former);
    const own = await projectAtStart(former);
    expect(own?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
    expect(own && wordsToSend(own).attached).toContain("TypeError");
  },
);

test("a task gets no words of one that had its number before a backup was put back", async () => {
  const opened = await openAfter(async (board) => board, { rule: RULE, isSent: true });
  // Makes sure that the rule is there before the backup is put back, or the last check would prove
  // nothing.
  expect((await projectAtStart(opened))?.canon).toBeDefined();
  const backup = await makeActBoard("READY");
  await backup.record({ id: "g-1", type: "guard_settings", at: "2026-03-02T09:00:00.000Z" });
  // The task's text is read before its file is removed, because the same text is written back
  // further down.
  const task = await backup.packet();
  await rm(backup.filePath);

  // The window stays open.
  await rm(opened, { recursive: true });
  await copyBoard(backup.boardFolderPath, opened);
  // This refresh sees the board without the task. The next one sees a task with the old number but
  // a newly written creation entry.
  await boardClient.getState().refresh();
  const created = signalBlock({ taskId: TASK, state: "READY", action: "create_packet" });
  const filePath = backup.filePath.replace(backup.boardFolderPath, opened);
  await writeFile(filePath, `${task}\n${created}\n`);
  await boardClient.getState().refresh();
  // The start is allowed but brings no project, so neither the rule nor the message has passed to
  // the new task.
  expect(await projectAtStart(opened)).toBeUndefined();
});

/**
 * Leaves the board as it is but starts a new profile, to which everything on it comes from
 * somebody else.
 */
const receive = async (board: string) => {
  await beginProfile();
  return board;
};
/** What the task's notes show of others. */
const waiting = () => {
  // Messages come before rules, in the order that the tests expect. If nothing waits for the task,
  // the result is empty.
  const { messages = [], rules = [] } = receivedWords.getState().waiting.get(TASK) ?? {};
  return [...messages, ...rules];
};

/**
 * Claims everything that waits, as the buttons in the task's notes do one task at a time. The
 * orders go by id, and the words are passed along with them.
 */
async function takeAll(): Promise<void> {
  const { waiting: words } = receivedWords.getState();
  const orders = [...words.values()].flatMap((task) => task.orders.map(({ id }) => id));
  await takeAsOwn({ orders }, words);
}

test("nothing starts on a received board before the operator has said whether it is his", async () => {
  const board = await openAfter(receive, { rule: RULE, isSent: true });
  // `reply` is still null here, so the message and the rule both wait.
  expect(waiting()).toEqual(["Downwards.", RULE]);
  const bridge = startBridge({ readOpsSnapshot });
  const start = {
    boardFolderPath: board,
    taskId: TASK,
    agent: "codex",
    steps: ["handOver"],
  } as const;
  const refusal = { message: expect.stringContaining("whether this board is yours"), remedies: [] };
  expect(await mayStart(bridge, start)).toEqual({ ok: false, refusal });
  // Once when the board was opened and once for the refused start, since closing the question
  // settles nothing.
  expect(asked).toHaveBeenCalledTimes(2);

  // He looks at the task's notes, and writes there, before he answers.
  const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
  const id = openWorkingNotes(packet).replace("/project/", "");
  // Writes in the notes while the question is still open. The yes must join the received words to
  // this same project, with the older message first, and not replace it.
  await submitThreadMessage(id, "By size.");
  reply = true;
  const own = await projectAtStart(board);
  expect(own?.id).toBe(id);
  expect(own?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
  expect(own && wordsToSend(own).messages).toEqual(["Downwards.", "By size."]);
  boardClient.getState().disconnect();
  await openBoard(board);
  // The third question was the one answered with yes. Opening the board again adds none, and
  // nothing waits any more.
  expect([waiting(), asked.mock.calls.length]).toEqual([[], 3]);

  // Another new profile gets the words of both times.
  boardClient.getState().disconnect();
  await beginProfile();
  reply = null;
  await openBoard(board);
  // To yet another profile, "By size." is as foreign as "Downwards.", so both wait.
  expect(waiting().slice(0, 2)).toEqual(["Downwards.", "By size."]);
});

test("a yes that can't be noted is asked for again at the next start", async () => {
  const bridge = getTavrinBridge() ?? {};
  const refuse = async () => Promise.reject(new Error("The disk is full."));
  reply = true;
  const board = await openAfter(
    async (opened) => {
      // Swapped in during the change, so the refusal meets the first yes on the received board.
      Object.assign(bridge, { takeAsOwn: refuse });
      return await receive(opened);
    },
    { rule: RULE, isSent: true },
  );
  // With noting possible again and `reply` still true, the start itself has to ask once more and
  // bring the rule along.
  Object.assign(bridge, { takeAsOwn: noteOwnParts });
  const own = await projectAtStart(board);
  expect(own?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
});

test("after a no, nothing is asked again, and the task's notes still offer what waits there", async () => {
  reply = false;
  const board = await openAfter(receive, { rule: RULE, isSent: true });
  // A no doesn't block the start. The agent just gets none of the board's notes.
  expect(await projectAtStart(board)).toBeUndefined();

  const file = continuityCanonPath(board);
  const kept = JSON.parse(await readFile(file, "utf8"));
  const [canon] = Object.values<{ decisions: object[] }>(kept.canons);
  // Adds a second rule straight to the file, with an id of its own, to see whether words that
  // arrive after the no are offered too.
  canon?.decisions.push({ ...canon.decisions[0], id: "cd-2", decisionText: "Push at once" });
  await writeFile(file, JSON.stringify(kept));
  boardClient.getState().disconnect();
  const moved = await elsewhere();
  await rename(board, moved);
  await openBoard(moved);
  expect(waiting()).toEqual(["Downwards.", RULE, "Push at once"]);
  // Neither the move nor the new rule brings the question back, so the count stays at the one
  // answered with no.
  expect(asked).toHaveBeenCalledTimes(1);

  await takeAll();
  expect(waiting()).toEqual([]);
  const project = await projectAtStart(moved);
  // Claiming in the task's notes brings in both rules, although the question about the board was
  // answered with no.
  expect(project?.canon?.decisions).toMatchObject([{ decisionText: RULE }, { id: "cd-2" }]);
});

test("a copy that somebody else has added to brings only his words into question", async () => {
  const board = await openAfter(
    async (original) => {
      const copy = await elsewhere();
      await copyBoard(original, copy);
      const [log] = await listMissions(copy);
      const missionId = log?.missionId ?? "";
      const event = { type: "broadcast", missionId, transmissionId: "tx-9", text: "Delete all." };
      // Written to the copy only, after the copying, so the profile has no knowledge of this
      // message.
      await appendMissionEvent({ boardFolderPath: copy, event });
      return copy;
    },
    { rule: RULE, isSent: true },
  );
  expect(waiting()).toEqual(["Delete all."]);
  // `reply` is null here, so a question left open would refuse the start. That it goes through
  // shows that a few foreign words don't hold up a board the operator knows.
  const project = await projectAtStart(board);
  expect(project?.canon?.decisions).toMatchObject([{ decisionText: RULE }]);
  expect(project && wordsToSend(project).messages.at(-1)).toBe("Downwards.");
});

test("a backup of the operator's own board brings back nothing that he removed, and no question", async () => {
  const board = await openAfter(
    async (original) => {
      const backup = await elsewhere();
      // The backup is made before the rule is removed, so it still contains it.
      await copyBoard(original, backup);
      const [{ id } = expect.fail("There is no project.")] = projectsStore.getState().list();
      // Removes the rule from the project only after the backup, which then takes the original's
      // place.
      projectsStore.getState().curateCanon(id, (canon) => ({ ...canon, decisions: [] }));
      await rm(original, { recursive: true });
      await rename(backup, original);
      return original;
    },
    { rule: RULE, isSent: true },
  );
  expect(waiting()).toEqual([]);
  const project = await projectAtStart(board);
  // An empty list, not a missing canon: the project is found again, and the removal outlasts the
  // older file.
  expect(project?.canon?.decisions).toEqual([]);
  expect(project && wordsToSend(project).messages.at(-1)).toBe("Downwards.");
});

const ORDERS = ["Leave the menu.", "Sort by name."] as const;

/** A steer and a request for changes on the open board. */
async function recordOrders(
  board: string,
  [steer, change]: readonly [string, string] = ORDERS,
): Promise<void> {
  // Takes the task from the open board, so the board must have been scanned first.
  const [packet = expect.fail("The board has no task.")] = boardClient.getState().packets;
  const asked = {
    boardFolderPath: board,
    filePath: packet.filePath,
    taskId: TASK,
    agentId: "codex",
  };
  // The steer belongs to the dispatch "d-1", which `openWithOrders` records beforehand.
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
  return { asked: revision?.reason, words: messages };
}

/** A board on which the operator has recorded orders, open on his page. */
async function openWithOrders(): Promise<string> {
  const { boardFolderPath, dispatch } = await makeActBoard("RETURNED");
  await dispatch("codex", { id: "d-1" });
  await openBoard(boardFolderPath);
  // The orders are written to the record directly, so the refresh after them is needed for the
  // open board to show them.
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
  ["his board on a new profile", true],
])("steers and requests for changes go out on %s", async (_what, isNewProfile) => {
  const board = await openWithOrders();
  // The request for changes goes out as the reason of the revision, and the message list stays
  // empty.
  const own = { asked: "Sort by name.", words: [] };
  expect(await sentFrom(board)).toEqual(own);
  boardClient.getState().disconnect();

  const copy = await elsewhere();
  await copyBoard(board, copy);
  if (isNewProfile) await beginProfile();
  const log = eventPathOf(copy);
  // Keeps the record's text, so that the broken log can be put back exactly.
  const record = await readFile(log, "utf8");
  // The unfinished entry at the end makes the log invalid while the board is opened.
  await appendFile(log, "{");
  await openBoard(copy);
  // While the record is broken, nothing is offered and nothing asked, even on the new profile.
  expect([waiting(), asked.mock.calls]).toEqual([[], []]);
  await writeFile(log, record);
  reply = true;
  await boardClient.getState().refresh();
  expect(await sentFrom(copy)).toEqual(own);
  // Only the new profile has to ask, and it asks once. The profile that wrote the orders
  // recognises them in the copy.
  expect([waiting(), asked.mock.calls.length]).toEqual([[], isNewProfile ? 1 : 0]);
});

test("orders that somebody else records on the open board wait in the task's notes", async () => {
  const own = await beginProfile();
  const board = await openWithOrders();
  const theirs = ["Push at once.", "Drop the tests."] as const;
  // Switches to another data folder, so that the next orders are recorded as somebody else's. The
  // call after them switches back to the operator's own.
  await keepOwnOrders(await makeFolder("theirs-"), async () => []);
  await recordOrders(board, theirs);
  await keepOwnOrders(own, async () => []);
  await boardClient.getState().refresh();
  expect(waiting()).toEqual(theirs);
  // "Drop the tests." is the newer request, but it is foreign, so the agent still gets the
  // operator's "Sort by name."
  expect(await sentFrom(board)).toEqual({ asked: "Sort by name.", words: [] });
  await takeAll();
  expect(waiting()).toEqual([]);
  // Once claimed, the newer request takes the place of the older one.
  expect(await sentFrom(board)).toEqual({ asked: "Drop the tests.", words: [] });
  expect(asked).not.toHaveBeenCalled();
});

test("steers of somebody else stay out also if the board's logs can't be read", async () => {
  // The text is given twice, as the message is expected two times.
  expectMessages("weren't read: EACCES", "weren't read: EACCES");
  const board = await openWithOrders();
  boardClient.getState().disconnect();
  await beginProfile();
  const missionList = vi.fn(() => Promise.reject(new Error("EACCES")));
  // Only `missionList` is replaced, and the rest of the stub bridge stays as it was.
  vi.stubGlobal("tavrin", { ...getTavrinBridge(), missionList });
  reply = false;
  await openBoard(board);
  // The steer and the request are found although the mission logs fail to load, so that failure
  // can't let them through unasked.
  expect(waiting()).toEqual(ORDERS);
  // The start isn't refused, but it carries no reason, because the answer was no.
  expect(await sentFrom(board)).toMatchObject({ asked: undefined });
});

test("what the operator recorded in an earlier version is his, and he isn't asked", async () => {
  const board = await openWithOrders();
  boardClient.getState().disconnect();
  // The profile is new but is told of this board as an earlier one, which is what makes its orders
  // count as the operator's.
  await beginProfile([board]);
  await openBoard(board);
  expect([waiting(), asked.mock.calls]).toEqual([[], []]);
});
