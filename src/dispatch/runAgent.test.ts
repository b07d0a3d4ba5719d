/*
 * Tests both steps of a start with faked answers: the handoff must be complete before an agent is
 * run, and the bridge's answer must confirm the run that was asked for. The handoff constant
 * serves as the expected result of the first test and as the input of the second.
 */
import { expect, test } from "vitest";
import type { DispatchResult } from "../../common/board/dispatch.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { testPacket } from "../board/testing/packets.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { prepareHandoff } from "./prepareHandoff.js";
import { requireStarted, runAgent } from "./runAgent.js";
import { startBridge, testPermit } from "./testing/startBridge.js";

const TASK = "TASK-0042";
const packet = testPacket(TASK, "READY");
const handoff = {
  taskId: TASK,
  packetPath: packet.filePath,
  handoffPath: "/inbox.md",
  mode: "execute",
  workspace: "/copy",
};

test("an agent that is run needs its instructions and a copy; one opened by hand needs no copy", async () => {
  const result = { filePath: packet.filePath, inboxPath: "/inbox.md", mode: "execute" };
  // The null sandbox becomes a null workspace. That stops the codex permit, while the cursor
  // permit gets its handoff.
  const dispatch = async () => ({ ...result, sandbox: null }) as DispatchResult;
  await expect(prepareHandoff(await testPermit("codex"), packet, dispatch)).rejects.toThrow(
    "did not confirm both an exact handoff and an isolated",
  );
  expect(await prepareHandoff(await testPermit("cursor"), packet, dispatch)).toEqual({
    ...handoff,
    workspace: null,
  });
});

// Each row overrides fields of the run that the bridge answers with. A recorded failure reason
// becomes the error, and a null one gives a general message.
test.each<[Partial<RunRecord>, string]>([
  [
    { status: "killed", failureReason: "Cancelled before the start." },
    "Cancelled before the start.",
  ],
  [{ status: "failed", failureReason: null }, "ended before its start was confirmed"],
  [{ agent: "claude" }, "did not confirm the requested run"],
  [{ runId: "" }, "did not confirm the requested run"],
])("doesn't treat the answer %j as a started run", async (changes, message) => {
  const permit = await testPermit("codex");
  const bridge = { startAgentRun: async () => runRecord("r-1", { taskId: TASK, ...changes }) };
  const start = async () => requireStarted(await runAgent(bridge, permit, handoff));
  await expect(start()).rejects.toThrow(message);
  // The same permit and handoff succeed with a regular bridge, so the rejection above comes from
  // the changed answer.
  expect(await runAgent(startBridge(), permit, handoff)).toMatchObject({ status: "running" });
});
