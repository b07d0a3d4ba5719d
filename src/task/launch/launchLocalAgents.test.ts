/*
 * Launches a project whose latest task was already dispatched, once with the answer no and once
 * with yes. The simulated `createTask` rejects, so a launch ends there and only what it was asked
 * to create is checked.
 */
import { afterEach, expect, test, vi } from "vitest";
import { parsePacket } from "../../board/packetParser.js";
import { boardClient } from "../../board/useBoard.js";
import { freshOps, startBridge } from "../../dispatch/testing/startBridge.js";
import { saveDefaultRepoPath } from "../../lib/workSettings.js";
import { projectsStore } from "../../project/projectsStore.js";
import { relaunchQuestions } from "../state/relaunchQuestion.js";
import { launchLocalAgents } from "./launchLocalAgents.js";

afterEach(() => vi.unstubAllGlobals());

/**
 * The prohibition must arrive in `dontDo`, and the line about the files in the new objective's
 * Scope section.
 */
const PACKET = `# TASK-0001 - Sort

State: IN_PROGRESS

## Scope

- Don't do: add a dependency

## Acceptance Criteria

- [x] The list is sorted

## Scope of the files

- Only src/list
`;

test("makes a second task only when asked to, with what the last one required and ruled out", async () => {
  saveDefaultRepoPath("/shop");
  const packet = parsePacket(PACKET, "TASK-0001-a.md", "/board/queue/TASK-0001-a.md");
  if (!packet) throw new Error("The packet wasn't read.");
  // The count of 1 is what turns the next launch into a second one.
  boardClient.setState({
    folderPath: "/board",
    opsSnapshot: freshOps({ taskDispatchCounts: { "TASK-0001": 1 } }),
    packetsById: new Map([[packet.id, packet]]),
    // The launch refreshes the board first, and this keeps the state set here.
    refresh: async () => {},
  });
  const createTask = vi.fn(async () => Promise.reject(new Error("Enough.")));
  vi.stubGlobal("tavrin", { ...startBridge(), createTask });
  const { id } = projectsStore.getState().create({
    ...{ ask: "Sort", workflow: "build", agents: ["codex"] },
    ...{ taskId: "TASK-0001", boardFolderPath: "/board" },
  });
  const onAgreed = vi.fn();
  // The counts add up over both rounds: none after the no, one each after the yes.
  for (const answer of [false, true]) {
    const forget = relaunchQuestions.register(async () => answer);
    await launchLocalAgents(id, { onAgreed });
    forget();
    expect([createTask, onAgreed].map(({ mock }) => mock.calls.length)).toEqual(
      answer ? [1, 1] : [0, 0],
    );
  }
  expect(createTask.mock.calls).toMatchObject([
    [
      {
        objective: expect.stringMatching(/\n\n## Scope\n\n- Only src\/list$/),
        acceptance: ["The list is sorted"],
        dontDo: ["add a dependency"],
      },
    ],
  ]);
});
