/*
 * Runs the reaction to returns against a real board folder: returns are appended to its packet
 * file, read back as a snapshot and handed to `reactToReturns`. Reminders and referee results are
 * written by the main process's own functions, so later snapshots contain them. Only the
 * notifications and the comparison are mocked. Each test alternates `returnWork` or `slipAgain`
 * with `sync`, then checks the project's messages, the board's record and the calls to the mocks.
 */
import { appendFileSync } from "node:fs";
import { beforeEach, expect, test, vi } from "vitest";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { appendAutoReferee } from "../../../main/board/lanes/autoReferee.js";
import { appendAutoReground } from "../../../main/board/lanes/autoReground.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { readReturnReportBody } from "../../../main/board/returns/returnReport.js";
import { testPacket } from "../../board/testing/packets.js";
import { boardClient } from "../../board/useBoard.js";
import {
  answerRefereePermission,
  autoRefereeConsent,
} from "../../drift/referee/autoRefereeConsent.js";
import { projectsStore } from "../../project/projectsStore.js";
import { createTaskPageStore } from "../state/taskPageStore.js";
import { reactToReturns } from "./reactToReturns.js";

type Board = Awaited<ReturnType<typeof makeActBoard>>;
let board: Board;
let projectId: string;
const notifyDrift = vi.fn();
const driftCompare = vi.fn();

beforeEach(async () => {
  vi.clearAllMocks();
  // The consent store outlives a test, so an answer given in one would carry over to the next.
  autoRefereeConsent.setState(autoRefereeConsent.getInitialState());
  board = await makeActBoard("IN_PROGRESS");
  const bridge = {
    appendAutoReground,
    appendAutoReferee,
    readReturnReport: readReturnReportBody,
    notifyDrift: notifyDrift.mockResolvedValue({ shown: true }),
    driftCompare,
    hasHostedService: true,
    authStatus: async () => ({ signedIn: true }),
  };
  vi.stubGlobal("window", { tavrin: bridge });
  // The check whether a task awaits review takes packet states from this store, not from the
  // board's files, so the packet has to be put here too.
  boardClient.setState({ packets: [testPacket(TASK, "RETURNED")] });
  const { create, appendCanonDecision, updateCrewStatus } = projectsStore.getState();
  projectId = create({ ask: "Store deliveries", workflow: "build", agents: ["codex"] }).id;
  // The returns below repeat the words of this rejected alternative, which is how they come to
  // contradict the decision.
  appendCanonDecision(projectId, {
    decisionText: "Deliveries stay in the database",
    alternatives: ["a separate retry queue with workers"],
  });
  updateCrewStatus(projectId, [{ id: "codex", status: "sent", taskId: TASK }]);
  // The agent needs a current assignment before it returns anything, since a reminder can't be
  // saved for an agent without one.
  await board.dispatch("codex", { id: "d-1" });
});

/**
 * Looks the project up again on each call, so that messages added by an earlier `sync` are seen.
 */
const project = () => {
  const found = projectsStore.getState().get(projectId);
  if (!found) throw new Error("The project is gone.");
  return found;
};
const labels = () =>
  project()
    .chat.filter(({ role }) => role === "corvane")
    .map(({ label }) => label.replace("Ostrand · ", ""));
const kinds = () => notifyDrift.mock.calls.map(([{ kind }]) => kind);

function returnWork(
  verdict = "I moved them to a separate retry queue with workers.",
  agent = "codex",
) {
  // The verdict comes last, so a line break in it starts a further field of the signal. One test
  // uses this to add a `dispatch_id`.
  const block = `task=${TASK}\nagent=${agent}\nstate=RETURNED\nverdict=${verdict}`;
  appendFileSync(board.filePath, `\n\`\`\`text\nTAVRIN_SIGNAL:\n${block}\n\`\`\`\n`);
}

/**
 * Does what the page does when the board changes. A new store stands for a page that was just
 * opened.
 */
async function sync(store = createTaskPageStore()) {
  // The snapshot is read before the reaction, so what this `sync` writes to the board shows only
  // in the snapshot of the next one.
  const ops = await readOpsSnapshot(board.boardFolderPath);
  const [signal] = ops.recentSignals;
  await reactToReturns({
    project: project(),
    updates: signal
      ? [{ id: signal.agent, status: "returned", taskId: TASK, lastEventAt: signal.at }]
      : [],
    ops,
    boardFolderPath: board.boardFolderPath,
    store,
  });
  return ops;
}

/**
 * The new dispatch has to come first: it starts another round, in which the agent has had its
 * reminder and can be said to repeat the mistake.
 */
async function slipAgain(dispatchId: string) {
  await board.dispatch("codex", { id: dispatchId });
  returnWork(`${dispatchId} still has a separate retry queue with workers.`);
}

test("reminds an agent once, no matter how often the page checks, and then tells the operator", async () => {
  returnWork();
  // The store remembers which returns were checked. A `sync()` without it starts with none, so
  // there only the project's messages and the board's record prevent a repeat.
  const store = createTaskPageStore();
  // The page is closed and opened again before the first check has finished.
  await Promise.all([sync(store), sync()]);
  await sync(store);
  expect(labels()).toEqual(["reminder"]);
  expect((await board.lanes()).pendingRegrounds).toMatchObject([
    { agent: "codex", note: "Deliveries stay in the database" },
  ]);
  expect(kinds()).toEqual(["first-drift"]);

  // The agent gets the reminder with its next dispatch and can't know it yet.
  returnWork("Done: there is a separate retry queue with workers.");
  await sync(store);
  expect(labels()).toEqual(["reminder"]);

  await slipAgain("d-2");
  await sync(store);
  await sync();
  expect(labels()).toEqual(["reminder", "needs your review"]);
  expect(kinds()).toEqual(["first-drift", "escalation"]);
});

test("counts a recorded reminder even if its message was lost", async () => {
  returnWork();
  await sync();
  // Keeps just the first message, which drops the reminder but leaves it in the board's record.
  // The next check must then add no second one.
  const { chat, ...rest } = project();
  projectsStore.setState({ byId: { [projectId]: { ...rest, chat: chat.slice(0, 1) } } });
  await sync();
  expect(labels()).toEqual([]);
});

test("counts a return that was written into two files once", async () => {
  // The same return is first written with a dispatch id, which gets it withheld, and then without.
  // The ids of the two signals differ, so the second is recognized as a copy by being in the same
  // round with the opposite withheld state.
  returnWork("Now in a separate retry queue with workers.\ndispatch_id=d-1");
  const withheld = await sync();
  expect(withheld.recentSignals[0]?.assignmentStatus).toBe("assignment_unbound");
  returnWork("Now in a separate retry queue with workers.");
  await sync();
  expect(labels()).toEqual(["reminder"]);
});

test("tells the operator why a reminder wasn't saved", async () => {
  // This agent was never sent the task, so the board refuses the reminder and its reason ends up
  // in the message.
  returnWork("It has a separate retry queue with workers.", "kimi");
  await sync();
  expect(project().chat.at(-1)).toMatchObject({
    pill: { text: "Reminder not saved" },
    body: expect.stringContaining("has no current chain-projected assignment"),
  });
});

test("asks the referee about a repeated mistake once, and only with permission", async () => {
  driftCompare.mockResolvedValue({ ok: true, contradictions: [], refereeVendor: "google" });
  returnWork();
  await sync();
  await slipAgain("d-2");
  await sync();
  // The first repeat only raises the question. The comparison has to wait for an answer.
  expect(autoRefereeConsent.getState().isAsking).toBe(true);
  expect(driftCompare).not.toHaveBeenCalled();

  // Permission counts from here on: the single comparison expected below is about "d-3", not about
  // the earlier "d-2".
  answerRefereePermission(true);
  await slipAgain("d-3");
  await sync();
  // Checks the same return with a new store, which must not start a second comparison. Its
  // snapshot is also the first to include the referee's outcome.
  const ops = await sync();
  expect(driftCompare).toHaveBeenCalledOnce();
  expect(driftCompare.mock.calls[0]?.[0]).toMatchObject({
    decisions: [{ summary: "Deliveries stay in the database" }],
    agentReturn: "d-3 still has a separate retry queue with workers.",
    origin: "auto",
  });
  expect(labels().slice(-2)).toEqual(["needs your review", "referee result"]);
  expect(ops.autoReferees).toMatchObject([{ outcome: "no_contradiction", taskId: TASK }]);
});
