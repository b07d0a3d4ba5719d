/*
 * Runs whole launches against a simulated bridge, and checks the order of the calls, what is
 * reported for each agent and that one agent's failure leaves the others alone. `machine` records
 * calls, dispatches and outcomes, and a test replaces single bridge methods to make a step fail.
 * The permits come from the real `mayLaunch`, so a rule in the boundary store decides what may be
 * done with an agent. That store is shared by the tests, so a rule has to be cleared again.
 */
import { expect, test } from "vitest";
import type { DispatchRequest } from "../../../common/board/dispatch.js";
import { addBoundaryRule, clearBoundaryRules } from "../../boundaries/boundaryStore.js";
import { mayLaunch } from "../../dispatch/mayStart.js";
import { startBridge } from "../../dispatch/testing/startBridge.js";
import { saveDefaultRepoPath } from "../../lib/workSettings.js";
import { newProjectRecord } from "../../project/newProject.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { dispatchLocalAgents } from "./dispatchLocalAgents.js";
import { launchSummaryText } from "./launchOutcome.js";
import type { LocalLaunch } from "./localLaunch.js";

/**
 * The order of the agents matters: dispatches and results are expected in this order.
 */
const made = newProjectRecord(
  { ask: "Sort the list", workflow: "build", agents: ["codex", "cursor", "claude"] },
  "1",
);
/**
 * The second message shows whether later words of the operator reach the agents too, not only the
 * first ask.
 */
const project = {
  ...made,
  chat: [...made.chat, { id: "m-2", role: "operator" as const, label: "You", body: "Downwards." }],
};

/**
 * A test names agents by id, and `launch` below turns the ids into permits.
 */
type Launched = Omit<LocalLaunch, "crew"> & { crew: readonly string[] };

/**
 * Asks anew for every launch, so a rule has to be added before `launch` is called. A null answer
 * gives an empty crew.
 */
async function permitsFor(crew: readonly string[], sender: ProjectRecord) {
  saveDefaultRepoPath("/shop");
  const answer = await mayLaunch(startBridge(), {
    boardFolderPath: "/board",
    project: sender,
    crew,
  });
  return answer?.permits ?? [];
}

/** Simulates a computer on which everything works, except for the test's changes. */
function machine(changes: Partial<LocalLaunch["bridge"]> = {}) {
  // One list for all methods, so that the order between different kinds of calls can be checked.
  const calls: string[] = [];
  const dispatches: DispatchRequest[] = [];
  const lanes: CrewLaneStatus[] = [];
  const bridge: LocalLaunch["bridge"] = {
    createTask: async ({ objective }) => {
      calls.push(`create ${objective.includes("Downwards.") ? "with all words" : ""}`);
      return { filePath: "/board/queue/TASK-0007-a.md", filename: "TASK-0007-a.md", hash: "h0" };
    },
    dispatchPacket: async (request) => {
      calls.push(`dispatch ${request.agentId} ${request.expectedHash}`);
      dispatches.push(request);
      // The request is already in the list, so the first dispatch returns h1 and the second h2.
      // The launch must pass each hash on as the expected hash of the next dispatch.
      return {
        filePath: request.filePath,
        filename: "",
        hash: `h${dispatches.length}`,
        agent: request.agent,
        mode: "execute",
        inboxPath: "/inbox",
        handoffPath: "/handoff",
        eventPath: "",
        sandbox: { workspace: `/copy/${request.agentId}`, branch: "" },
        continuityCanonIncluded: false,
      };
    },
    startAgentRun: async ({ taskId, agent, workspace }) => {
      calls.push(`run ${agent}`);
      return runRecord(`run-${agent}`, { taskId, agent, status: "running", workspace });
    },
    launchAgent: async ({ agentId, sourcePath }) => {
      calls.push(`open ${agentId} in ${sourcePath}`);
      return {
        agentId,
        agent: agentId,
        kind: "cursor",
        bridgeCapability: "open-only",
        launched: true,
        cwd: sourcePath ?? "",
        eventPath: "",
      };
    },
    ...changes,
  };
  // `crew` is taken out of `more`, so spreading `more` last can't overwrite the permits with plain
  // ids.
  const launch = async ({ crew = project.agents ?? [], ...more }: Partial<Launched> = {}) =>
    dispatchLocalAgents({
      project,
      boardFolderPath: "/board",
      bridge,
      crew: await permitsFor(crew, more.project ?? project),
      agents: null,
      // Drops the interim reports, which leaves one lane for each agent.
      onLane: (lane, isOutcome) => isOutcome && lanes.push(lane),
      ...more,
    });
  return { calls, dispatches, lanes, launch };
}

const statuses = (lanes: readonly CrewLaneStatus[]) =>
  lanes.map(({ id, status }) => `${id} ${status}`);

test("dispatches to all agents before the first one starts", async () => {
  const { calls, lanes, launch } = machine();
  const result = await launch();
  // The hashes h0, h1, h2 show that each dispatch expects the packet as the one before left it.
  expect(calls).toEqual([
    "create with all words",
    "dispatch codex h0",
    "dispatch cursor h1",
    "dispatch claude h2",
    "open cursor in /copy/cursor",
    "run codex",
    "run claude",
  ]);
  // Sorted, because the starts run side by side and their outcomes have no fixed order.
  expect(statuses(lanes).sort()).toEqual(["claude opened", "codex opened", "cursor opened"]);
  expect(launchSummaryText(result)).toContain("- Codex: Task TASK-0007. Handoff written and Codex");
});

test("continues with the other agents when one fails", async () => {
  // Replaced once the run of Codex is requested. Calling it then ends the wait of that run.
  let letCodexStart = () => {};
  const { calls, lanes, launch } = machine({
    launchAgent: async () => Promise.reject(new Error("It has no window.")),
    startAgentRun: ({ taskId, agent }) =>
      new Promise((resolve) => {
        const run = { taskId, agent };
        // The promise resolves with a killed run instead of rejecting, so the launch has to look
        // at the status.
        const start = () =>
          resolve(runRecord("r", { ...run, status: "killed", failureReason: "It was stopped." }));
        if (agent === "codex") letCodexStart = start;
        else resolve(runRecord("r", { ...run, status: "running" }));
      }),
  });
  const done = launch();
  // Codex is still waiting here. If the others waited for it, this state would never be reached.
  await expect.poll(() => statuses(lanes).sort()).toEqual(["claude opened", "cursor sent"]);
  letCodexStart();
  const result = await done;
  expect(calls.filter((call) => call.startsWith("dispatch"))).toHaveLength(3);
  // Codex reported last but comes first, because the result follows the order of the crew.
  expect(result.ok && result.agents.map(({ note }) => note)).toEqual([
    "Task TASK-0007. Handoff written, but the supervised Codex run failed to start: It was stopped.",
    expect.stringMatching(/Automatic wake failed: It has no window\.$/),
    expect.stringMatching(/Claude supervised run started/),
  ]);
});

test("continues with the next agent after a refusal, and keeps a dispatch whose run a rule forbids", async () => {
  const { dispatches, lanes, launch } = machine();
  // A second machine, so that the refused dispatch doesn't mix with the records of the first.
  const refuse = machine({
    dispatchPacket: async () => {
      throw new Error("Dispatch refused: the lane is HELD.");
    },
  });
  const refused = await refuse.launch({ crew: ["codex"] });
  expect(launchSummaryText(refused)).toMatch(/^No agent was handed the task\./);
  expect(refuse.lanes).toMatchObject([
    { status: "not-configured", note: "Dispatch failed: Dispatch refused: the lane is HELD." },
  ]);

  // With a packet of its own the launch creates no task, and the first dispatch expects the hash
  // "own".
  const ownPacket = { taskId: "TASK-0003", filePath: "/board/queue/TASK-0003-a.md", hash: "own" };
  // Forbids the run but not the dispatch, so Codex receives the task and its lane ends as "sent".
  addBoundaryRule({ agent: "codex", kind: "supervised-run", projectId: "*", verb: "never" });
  await launch({ crew: ["codex"], ownPacket });
  // Stands before the checks, so a failing check can't leave the rule behind.
  clearBoundaryRules();
  expect(dispatches).toMatchObject([
    { taskId: "TASK-0003", expectedHash: "own", messages: ["Sort the list", "Downwards."] },
  ]);
  expect(lanes).toMatchObject([{ status: "sent", note: expect.stringContaining("your boundary") }]);
});
