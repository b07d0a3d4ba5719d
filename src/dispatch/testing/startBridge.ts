/*
 * Supplies a fake bridge, a board snapshot and a start permit for tests, so that a start can go
 * through the real mayStart without a computer or a board behind it. startBridge answers its
 * snapshot read with freshOps, and testPermit puts such a bridge before mayStart. Both builders
 * spread the test's changes last, so a test names just what differs from the case in which all
 * goes well.
 */
import { vi } from "vitest";
import type { AgentProfile } from "../../../common/agents/agents.js";
import type { DispatchRequest, DispatchResult } from "../../../common/board/dispatch.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { RunStartInput } from "../../../common/runs/runs.js";
import { saveDefaultRepoPath } from "../../lib/workSettings.js";
import { runRecord } from "../../runs/testing/runRecord.js";
import { mayStart, type StartBridge } from "../mayStart.js";

/**
 * Two agents have a managed run and one has not, so a test can take either case from the same
 * list. All snapshots share this one array, so a test should pass its own agents instead of
 * altering these.
 */
const AGENTS = [
  { id: "claude", name: "Claude Code", hasManagedRun: true },
  { id: "codex", name: "Codex", hasManagedRun: true },
  { id: "cursor", name: "Cursor", hasManagedRun: false },
];

/** The snapshot of a board on which nothing was started yet. */
export function freshOps(changes: Partial<OpsSnapshot> = {}): OpsSnapshot {
  // A change replaces its whole field and isn't merged into it: passing one entry in
  // recentDispatches gives a list of exactly that entry.
  const ops: Partial<OpsSnapshot> = {
    laneControlIntegrity: "verified",
    eventChain: { status: "verified" },
    heldLanes: [],
    laneAssignments: [],
    formerAssignees: [],
    latestLaneReturns: [],
    recentDispatches: [],
    recentVerifies: [],
    openLaneDispatches: [],
    openLaneVerifies: [],
    acceptedTasks: [],
    outdatedAccepts: [],
    promotions: [],
    changeRequests: [],
    pausedTasks: [],
    openedReturns: [],
    agents: AGENTS as AgentProfile[],
    ...changes,
  };
  // The cast hides that a field not listed above is undefined at run time. Code under test that
  // begins to read another field needs a default for it here.
  return ops as OpsSnapshot;
}

/** A computer on which every start works, except for the test's changes. */
export function startBridge(changes: Partial<StartBridge> = {}) {
  // The spies are made anew on each call, so calls counted on one bridge don't show up on another.
  // Their answers follow from the request: agentId "codex" gets the workspace "/copy/codex", and a
  // run for agent "codex" is recorded as "run-codex".
  return {
    readOpsSnapshot: async () => freshOps(),
    repositoryExists: async () => ({ exists: true }),
    // Gives back the path it was asked about, so whichever folder a test names counts as a
    // repository.
    inspectRepository: async ({ path }: { path: string }) => ({ state: "ok" as const, path }),
    pickSourceTarget: async () => null,
    probeAgentAuth: async () => [],
    describeRunCommand: async () => ({
      needsApproval: false,
      approved: true,
      fingerprint: null,
      command: null,
    }),
    checkAgentRun: async () => {},
    repositorySettings: async () => null,
    judgeRepositorySettings: async () => {},
    missionList: async () => [],
    loadContinuityCanon: async () => null,
    dispatchPacket: vi.fn(
      async ({ agentId = "", ...request }: DispatchRequest): Promise<DispatchResult> => ({
        filePath: request.filePath,
        filename: "",
        hash: "",
        agent: request.agent,
        mode: request.mode ?? "execute",
        inboxPath: "/inbox.md",
        handoffPath: "/handoff.md",
        eventPath: "",
        sandbox: { workspace: `/copy/${agentId}`, branch: "" },
        continuityCanonIncluded: false,
      }),
    ),
    startAgentRun: vi.fn(async ({ taskId, agent, workspace }: RunStartInput) =>
      runRecord(`run-${agent}`, { taskId, agent, workspace, status: "running", exitCode: null }),
    ),
    ...changes,
  };
}

/** Permits both steps, as for an agent that nothing prevents. */
export async function testPermit(agent = "codex", taskId = "TASK-0042") {
  // Must come before the question, which names no repository itself. Nothing here takes the
  // setting back afterwards.
  saveDefaultRepoPath("/shop");
  const question = { boardFolderPath: "/board", taskId, agent, copy: "/shop-worktrees/copy" };
  const may = await mayStart(startBridge(), { ...question, steps: ["handOver", "run"] });
  // A refusal means that the setup no longer suffices. Throwing shows its message here, before a
  // test goes on without a permit.
  if (!may.ok) throw new Error(may.refusal?.message);
  return may.permit;
}
