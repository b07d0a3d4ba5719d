/*
 * Takes a task through both steps of a supervised start, preparing the handoff and then running
 * it, with the dispatch and the bridge stubbed. The shared handoff is what the first step must
 * return and what the second step is given. Sign-in depends on a set of folders that the tests
 * change to make a single check fail. The refusal cases also assert that the stub behind the
 * refused step was never called, or that the promise rejects with the fitting reason.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { AgentAuthState } from "../../common/agents/agents.js";
import type { DispatchResult } from "../../common/board/dispatch.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { testPacket } from "../board/testing/packets.js";
import { addBoundaryRule } from "../boundaries/boundaryStore.js";
import { runRecord } from "../runs/testing/runRecord.js";
import {
  type PreparedHandoff,
  prepareIsolatedHandoff,
  startPreparedRun,
} from "./supervisedStart.js";

const packet = testPacket("TASK-0042", "READY");
const sandbox = { workspace: "/copy", branch: "task" };
const result = { inboxPath: "/inbox.md", filePath: packet.filePath, sandbox } as DispatchResult;
const handoff: PreparedHandoff = {
  result,
  workspace: "/copy",
  taskId: "TASK-0042",
  agentId: "kimi",
  boardFolderPath: "/board",
};

const running = runRecord("r-1", { agent: "kimi", status: "running", exitCode: null });
const dispatch = vi.fn(async () => result);
const startAgentRun = vi.fn(async () => running);
/** The agent is signed in only through the settings in these folders. */
const signedIn = new Set<string | undefined>();
const probeAgentAuth = async (folder?: string): Promise<AgentAuthState[]> => [
  { id: "kimi", state: signedIn.has(folder) ? "ready" : "needs_login", evidence: "" },
];
const bridge = { probeAgentAuth, startAgentRun };

/**
 * The changes are spread last, so a test can replace any of the defaults.
 */
const prepare = (changes = {}) =>
  prepareIsolatedHandoff({
    packet,
    agentId: "kimi",
    boardFolderPath: "/board",
    repoPath: "/shop",
    bridge,
    dispatch,
    ...changes,
  });
const start = (boardFolderPath = "/board") =>
  startPreparedRun(handoff, { boardFolderPath, bridge });

beforeEach(() => {
  localStorage.clear();
  vi.clearAllMocks();
  signedIn.clear();
  // Preparing probes "/shop" and starting probes "/copy", so a test can take away the sign-in of
  // one step alone.
  for (const folder of ["/shop", "/copy"]) signedIn.add(folder);
});

test("sends a task with a copy of the selected repository, and the packet as it was read", async () => {
  expect(await prepare()).toEqual(handoff);
  expect(dispatch).toHaveBeenCalledWith(
    expect.objectContaining({
      place: { sandboxRepoPath: "/shop" },
      agentId: "kimi",
      mode: "execute",
    }),
  );
  // The run must be the very object that the bridge returned, not a copy.
  expect(await start()).toBe(running);
});

test("sends nothing without a repository, a sign-in or the operator's approval", async () => {
  await expect(prepare({ repoPath: null })).rejects.toThrow("Choose a repository before starting");
  await expect(prepare({ continueScheduling: () => false })).rejects.toThrow("Scheduling stopped");
  // Removed only now, because sign-in is checked before scheduling. Earlier, the case above would
  // have failed with the login message instead.
  signedIn.delete("/shop");
  await expect(prepare()).rejects.toThrow("needs a login first");
  expect(dispatch).not.toHaveBeenCalled();
});

test("refuses a dispatch without an isolated copy", async () => {
  // Both file paths are still there, so the missing copy alone causes the refusal.
  dispatch.mockResolvedValueOnce({ ...result, sandbox: null });
  await expect(prepare()).rejects.toThrow("did not confirm both an exact handoff and an isolated");
});

test("explains why a copy can't be made", async () => {
  const message = "[isolated copy not made] The disk is full.";
  dispatch.mockRejectedValueOnce(
    new RefusalError("WORKSPACE_NOT_MADE", message, "The disk is full."),
  );
  // Anchored at both ends: the text is built from the refusal's detail, without the bracketed
  // prefix of its message, and "/shop" is shortened to "shop".
  await expect(prepare()).rejects.toThrow(
    /^Ostrand couldn’t make the isolated copy of shop: The disk is full\.$/,
  );
});

test("starts no run on another board, without a sign-in or against a rule", async () => {
  await expect(start("/other")).rejects.toThrow("belongs to another board");
  signedIn.delete("/copy");
  await expect(start()).rejects.toThrow("needs a login first");
  // Without this, the sign-in check would refuse first and the rule would never be reached.
  signedIn.add("/copy");
  addBoundaryRule({ agent: "kimi", kind: "supervised-run", projectId: "*", verb: "never" });
  await expect(start()).rejects.toThrow(/never/i);
  expect(startAgentRun).not.toHaveBeenCalled();
});

// The first two cases have an ending status: one gives its own reason, the other has none and gets
// the general text. The third is still running, but "codex" isn't the requested "kimi", which is
// compared before the status.
test.each([
  [
    { status: "killed", failureReason: "Cancelled before the start." },
    "Cancelled before the start.",
  ],
  [{ status: "failed", failureReason: null }, "ended before its start was confirmed"],
  [{ agent: "codex" }, "did not confirm the requested run"],
] as const)("doesn't treat the answer %j as a started run", async (changes, message) => {
  // Everything else comes from the running record, so only the listed changes can cause the
  // rejection.
  startAgentRun.mockResolvedValueOnce({ ...running, ...changes });
  await expect(start()).rejects.toThrow(message);
});
