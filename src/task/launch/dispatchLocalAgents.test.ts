import { expect, test } from "vitest";
import type { DispatchRequest } from "../../../common/board/dispatch.js";
import { newProjectRecord } from "../../project/newProject.js";
import type { CrewLaneStatus, ProjectSource } from "../../project/projectRecord.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { dispatchLocalAgents } from "./dispatchLocalAgents.js";
import { launchSummaryText } from "./laneOutcome.js";
import type { LocalLaunch } from "./localLaunch.js";

const made = newProjectRecord(
  { ask: "Sort the list", workflow: "build", agents: ["codex", "cursor", "claude"] },
  "1",
);
const project = {
  ...made,
  chat: [...made.chat, { id: "m-2", role: "operator" as const, label: "You", body: "Downwards." }],
};

/** Simulates a computer on which everything works, except for the test's changes. */
function machine(changes: Partial<LocalLaunch["bridge"]> = {}) {
  const calls: string[] = [];
  const dispatches: DispatchRequest[] = [];
  const lanes: CrewLaneStatus[] = [];
  const bridge: LocalLaunch["bridge"] = {
    readOpsSnapshot: async () => Promise.reject(new Error("Not needed.")),
    probeAgentAuth: async () => [],
    inspectRepository: async ({ path }) => ({ state: "ok", path }),
    createTask: async ({ objective }) => {
      calls.push(`create ${objective.includes("Downwards.") ? "with all words" : ""}`);
      return { filePath: "/board/queue/TASK-0007-a.md", filename: "TASK-0007-a.md", hash: "h0" };
    },
    dispatchPacket: async (request) => {
      calls.push(`dispatch ${request.agentId} ${request.expectedHash}`);
      dispatches.push(request);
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
    startAgentRun: async ({ agent, workspace }) => {
      calls.push(`run ${agent}`);
      return runRecord(`run-${agent}`, { status: "running", workspace });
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
  const launch = (more: Partial<LocalLaunch> = {}) =>
    dispatchLocalAgents({
      project,
      boardFolderPath: "/board",
      bridge,
      crew: project.agents ?? [],
      supervisedRunHeld: [],
      agents: null,
      defaultRepoPath: "/shop",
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
  expect(calls).toEqual([
    "create with all words",
    "dispatch codex h0",
    "dispatch cursor h1",
    "dispatch claude h2",
    "open cursor in /copy/cursor",
    "run codex",
    "run claude",
  ]);
  expect(statuses(lanes).sort()).toEqual(["claude opened", "codex opened", "cursor opened"]);
  expect(launchSummaryText(result)).toContain("- Codex: Task TASK-0007. Handoff written and Codex");
});

test("continues with the other agents when one fails", async () => {
  let letCodexStart = () => {};
  const { calls, lanes, launch } = machine({
    probeAgentAuth: async () => [{ id: "cursor", state: "needs_login", evidence: "" }],
    startAgentRun: ({ agent }) =>
      new Promise((resolve) => {
        const start = () =>
          resolve(runRecord("r", { status: "killed", failureReason: "It was stopped." }));
        if (agent === "codex") letCodexStart = start;
        else resolve(runRecord("r", { status: "running" }));
      }),
  });
  const done = launch();
  await expect.poll(() => statuses(lanes)).toEqual(["cursor not-configured", "claude opened"]);
  letCodexStart();
  const result = await done;
  expect(calls.filter((call) => call.startsWith("dispatch"))).toHaveLength(2);
  expect(result.ok && result.agents.map(({ note }) => note)).toEqual([
    "Task TASK-0007. Handoff written, but the supervised Codex run failed to start: It was stopped.",
    expect.stringMatching(/^Cursor needs a login first/),
    expect.stringMatching(/Claude supervised run started/),
  ]);
});

test("continues with the next agent after a refusal, and keeps a dispatch whose run a rule forbids", async () => {
  const { dispatches, lanes, launch } = machine();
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

  const ownPacket = { taskId: "TASK-0003", filePath: "/board/queue/TASK-0003-a.md", hash: "own" };
  await launch({ crew: ["codex"], supervisedRunHeld: ["codex"], ownPacket });
  expect(dispatches).toMatchObject([
    { taskId: "TASK-0003", expectedHash: "own", note: expect.stringContaining("• Downwards.") },
  ]);
  expect(lanes).toMatchObject([{ status: "sent", note: expect.stringContaining("your boundary") }]);
});

test("leaves room for the operator's later messages, and ignores pressed buttons", async () => {
  const said = (body: string) => ({ id: body, role: "operator" as const, label: "You", body });
  const press = { ...said("Launch"), pill: { variant: "done" as const, text: "Action recorded" } };
  const chat = [said("log ".repeat(10_000)), press, said("Downwards.")];
  const { dispatches, launch } = machine();
  const ownPacket = { taskId: "TASK-0003", filePath: "/board/queue/TASK-0003-a.md", hash: "own" };
  await launch({ project: { ...project, chat }, crew: ["codex"], ownPacket });
  const note = dispatches[0]?.note ?? "";
  expect(note.length).toBeLessThan(20_100);
  expect(note).toMatch(/oldest first:\n• Downwards\.$/);
});

test.each<[ProjectSource["kind"], string, "ok" | "not-git", object]>([
  ["repo", "/mine", "ok", { sandboxRepoPath: "/mine" }],
  ["repo", "mine", "ok", { sandboxRepoPath: "/shop" }],
  ["folder", "/mine/part", "ok", { sandboxRepoPath: "/mine/part" }],
  ["docs", "/texts", "not-git", { workFolder: "/texts" }],
  ["url", "https://example.com", "ok", { sandboxRepoPath: "/shop" }],
])(
  "for a %s source %s with the git state %s, the agents work in %j",
  async (kind, target, state, place) => {
    const { dispatches, launch } = machine({
      inspectRepository: async ({ path }) => ({ state, path }),
    });
    await launch({ project: { ...project, source: { kind, target } }, crew: ["codex"] });
    const { sandboxRepoPath, workFolder } = dispatches[0] ?? {};
    expect({ sandboxRepoPath, workFolder }).toEqual({
      sandboxRepoPath: undefined,
      workFolder: undefined,
      ...place,
    });
  },
);

test("writes nothing if no agent could do the work", async () => {
  const { calls, launch } = machine({
    probeAgentAuth: async () =>
      (["codex", "claude"] as const).map((id) => ({ id, state: "needs_login", evidence: "" })),
  });
  expect(await launch({ crew: ["codex", "claude"] })).toMatchObject({
    reason: "auth_required",
    message: expect.stringContaining("Codex, Claude need a login first"),
  });
  expect(await launch({ project: { ...project, workflow: "audit" } })).toMatchObject({
    reason: "source_required",
  });
  expect(calls).toEqual([]);
});
