/*
 * Checks when an agent that runs again keeps its old instructions and when the task is dispatched
 * anew into the same copy. Each case starts from one dispatched task, applies a change to the
 * board or the project, and then looks at what reached the bridge: the dispatches sent and the run
 * started. The board files are real, while dispatching and running are mocked. The project store
 * and the board client are shared by the whole file.
 */
import { rename } from "node:fs/promises";
import path from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { makeFolder } from "../../../main/platform/testing/folders.js";
import { boardClient } from "../../board/useBoard.js";
import { startBridge } from "../../dispatch/testing/startBridge.js";
import { deleteCanonDecision } from "../../project/canonChanges.js";
import { projectsStore } from "../../project/projectsStore.js";
import { submitThreadMessage } from "../../task/thread/threadInput.js";
import { laneAct } from "./laneActs.js";
import { renewHandoff, runLane } from "./runLane.js";

// The board client and the stubbed global outlive a test, so both are reset before the next one.
afterEach(() => {
  boardClient.getState().disconnect();
  vi.unstubAllGlobals();
});

type ActBoard = Awaited<ReturnType<typeof makeActBoard>>;
const agent = { agentId: "codex", label: "Codex" };
const copy = "/shop-worktrees/codex-task";

/** Runs the agent again after `change`, which can return where the task's file lies now. */
async function runAfter(change: (board: ActBoard, projectId: string) => unknown, canRun = true) {
  const board = await makeActBoard("IN_PROGRESS");
  const { create } = projectsStore.getState();
  const { id } = create({
    ask: "Mend",
    workflow: "build",
    taskId: TASK,
    boardFolderPath: board.boardFolderPath,
    source: { kind: "repo", target: "/shop" },
  });
  const at = new Date().toISOString();
  await board.dispatch("codex", {
    id: "d-1",
    agentId: "codex",
    inboxPath: "/old.md",
    pin: pinOf(copy),
    at,
  });
  // Timestamps count in milliseconds. The pause makes sure that whatever `change` writes is later
  // than the dispatch, and so counts as newer.
  await new Promise((resolve) => setTimeout(resolve, 5));
  // Taken before the change and put into the board client below. A steer is missing from this
  // snapshot, so it can only be noticed by reading the board again.
  const seen = await readOpsSnapshot(board.boardFolderPath);
  const changed = await change(board, id);
  const packetPath = typeof changed === "string" ? changed : board.filePath;
  // The packet lies in a folder of the board: `/b/queue/mend.md` leads back to `/b`. This way a
  // moved board is found from the returned path.
  const boardFolderPath = path.resolve(packetPath, "../..");
  boardClient.setState({ folderPath: boardFolderPath, opsSnapshot: seen });
  const bridge = startBridge({ readOpsSnapshot });
  // Stands in for bridge calls that the test doesn't define. Subscriptions such as `onSomething`
  // get a function that ends them. Any other call is rejected with its own name, which shows what
  // was missing.
  const noAnswer = (name: string) =>
    /^(?:on|watch)[A-Z]/.test(name) ? () => () => {} : () => Promise.reject(new Error(name));
  const known: Record<string, unknown> = {
    ...bridge,
    missionList: async () => projectsStore.getState().list(),
  };
  vi.stubGlobal(
    "tavrin",
    new Proxy(known, { get: (all, name: string) => all[name] ?? noAnswer(name) }),
  );

  const act = laneAct("start", { boardFolderPath, taskId: TASK, lane: "codex" });
  const handoff = {
    taskId: TASK,
    packetPath,
    handoffPath: "/old.md",
    mode: "execute",
    workspace: copy,
  };
  const request = { boardFolderPath, taskId: TASK, agent, packetPath };
  // `canRun` decides which of the two functions is tested, and with it the phase expected at the
  // end.
  const proceed = canRun ? runLane : renewHandoff;
  await proceed(act, request, { handoff, canRun, repo: null });
  expect(act.phase()?.kind).toBe(canRun ? "running" : "sent");
  const sent = bridge.dispatchPacket.mock.calls.map(([dispatch]) => dispatch);
  // `run` is undefined if no run was started.
  return { sent, run: bridge.startAgentRun.mock.calls[0]?.[0] };
}

/**
 * The actions are taken once, as they work on the same store that `runAfter` fills.
 */
const { appendChat, appendCanonDecision, appendCanonState, curateCanon } = projectsStore.getState();
/** The project notes what its agents returned. */
const noteReturn = (id: string) =>
  appendCanonState(id, { id: "cs-1", label: "agent Codex returned", detail: "No network." });

// What the agent itself returned is no news to it. No dispatch is expected in either case, and the
// run uses the old instructions.
test.each<[string, Parameters<typeof runAfter>[0]]>([
  ["nothing is new", () => false],
  ["only its own return is new", (_, id) => noteReturn(id)],
])("runs an agent again with its instructions if %s", async (_, change) => {
  const { sent, run } = await runAfter(change);
  expect([sent, run]).toMatchObject([[], { handoffPath: "/old.md", workspace: copy }]);
});

const steer = {
  steeringNote: "Keep the names.",
  laneCommandAssignmentId: "d-1",
  laneCommandRequestId: "request-1",
};

// With `canRun` false the act ends at new instructions: there is one dispatch, and no run.
test("an agent that gets its instructions from the operator gets new ones, and isn't run", async () => {
  const { sent, run } = await runAfter(({ act }) => act("operator_steer", steer), false);
  expect([sent, run]).toMatchObject([[{ taskId: TASK, mode: "continue" }], undefined]);
});

const said = { id: "m-2", role: "operator", label: "You", body: "Downwards." } as const;
test.each<[what: string, change: Parameters<typeof runAfter>[0], words: object]>([
  ["a steer", ({ act }) => act("operator_steer", steer), {}],
  ["a message", (_, id) => appendChat(id, said), { messages: ["Downwards."] }],
  [
    "a message from the time when its copy was made",
    async ({ dispatch }, id) => {
      const pin = pinOf(copy);
      // The copy was made at 10:05 from words read at 10:00, so a message of 10:02 isn't in its
      // instructions. Comparing with `at` alone would miss it. The late year makes `d-2` the
      // newest dispatch.
      const times = { wordsAt: "2036-03-02T10:00:00Z", at: "2036-03-02T10:05:00Z" };
      await dispatch("codex", { id: "d-2", agentId: "codex", pin, ...times });
      appendChat(id, { ...said, at: "2036-03-02T10:02:00Z" });
    },
    { messages: ["Downwards."] },
  ],
  [
    "a rule",
    (_, id) => void appendCanonDecision(id, { decisionText: "No jQuery", alternatives: [] }),
    { continuityCanon: { decisionCount: 1 } },
  ],
  [
    "a removed rule, and a return after that",
    (_, id) => {
      // The rule is added and removed again, so no rule is left to send. The removal must still
      // count as a change, even with the agent's return noted after it.
      appendCanonDecision(id, { decisionText: "No jQuery", alternatives: [], at: "2026-01-01" });
      curateCanon(id, (canon) => deleteCanonDecision(canon, canon.decisions[0]?.id ?? ""));
      noteReturn(id);
    },
    {},
  ],
  [
    "an attached text",
    (_, id) => submitThreadMessage(id, "", { pasted: "TypeError", files: [] }),
    { attached: "Pasted context:\nTypeError" },
  ],
  [
    "a renamed task",
    async ({ filePath }) => {
      // Returning the new path makes `runAfter` use it for the request and the handoff. The old
      // instructions still belong to the former path.
      const renamed = filePath.replace("mend", "mend-the-map");
      await rename(filePath, renamed);
      return renamed;
    },
    {},
  ],
  [
    "a move of the board",
    async ({ boardFolderPath, filePath }) => {
      // The whole board goes to another folder, so the task's path changes though its file name
      // doesn't.
      const moved = path.join(await makeFolder("moved-"), "board");
      await rename(boardFolderPath, moved);
      return path.join(moved, "queue", path.basename(filePath));
    },
    {},
  ],
  [
    "a steer on work that was sent back",
    async ({ act, record }) => {
      // The steer is what's new, but the instructions must also repeat the reason for which the
      // work was sent back.
      const type = "request_changes" as const;
      const request = { type, taskId: TASK, agent: "codex", reason: "Sort it." };
      await record({ ...request, id: "r-1", at: "2026-03-02T10:00:00Z" });
      await act("operator_steer", steer);
    },
    { revision: { reason: "Sort it." } },
  ],
])("sends the task again, into the same copy, after %s", async (_what, change, words) => {
  const { sent, run } = await runAfter(change);
  expect(sent).toMatchObject([{ mode: "continue", sandboxRepoPath: "/shop", ...words }]);
  // `/inbox.md` comes from the new dispatch. A run with `/old.md` would have started on outdated
  // instructions.
  expect(run).toMatchObject({ handoffPath: "/inbox.md" });
});
