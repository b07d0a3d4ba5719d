/*
 * Exercises the plan rules directly and through the three request handlers. The direct cases feed
 * tables to the validator and to the status rules. The two board tests work on real files: they
 * create a plan, record attempts against it and read its status, with a file damaged along the
 * way. Order matters there, since each call builds on the files that earlier ones left.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import type { PlanStep } from "../../common/authority/orchestration.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { makeReturnedWork, TASK } from "../board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../board/acceptance/verifyReturned.js";
import { makeBoard } from "../record/testing/boards.js";
import { planStepsProblem, stepStatus } from "./orchestration.js";
import {
  createOrchestrationPlanForIpc,
  readOrchestrationStatusForIpc,
  recordOrchestrationAttemptForIpc,
} from "./orchestrationFlow.js";

const on = { enabled: true };
/**
 * `dependsOn` is typed as unknown so that a row can pass a malformed list such as `[7]`.
 */
const step = (taskId: string, dependsOn: unknown = [], agentId = "claude") => ({
  taskId,
  agentId,
  dependsOn,
});

// Task ids must already be in upper case, but dependencies are trimmed and upper-cased first, so "
// task-1 " counts as TASK-1 itself. The loop row starts at TASK-0, which leads into the circle
// without being part of it, so the message must leave it out. TASK-9 isn't in the plan and can't
// form a loop.
it.each([
  [[], "Choose at least one task."],
  [[step("task-1")], "A plan step has an invalid task id."],
  [[step("TASK-1", [], "")], "TASK-1: choose an agent."],
  [[step("TASK-1"), step("TASK-1")], "TASK-1 appears twice in the plan."],
  [[step("TASK-1", [7])], "TASK-1: its dependencies are malformed."],
  [[step("TASK-1", [" task-1 "])], "TASK-1 cannot depend on itself."],
  [
    [step("TASK-0", ["TASK-1"]), step("TASK-1", ["TASK-2"]), step("TASK-2", ["task-1", "TASK-9"])],
    "These tasks wait on each other in a loop: TASK-1 → TASK-2 → TASK-1.",
  ],
  [[step("TASK-1", ["TASK-9"]), step("TASK-2", ["TASK-1"])], null],
])("judges the steps %j", (steps, problem) => {
  expect(planStepsProblem(steps)).toBe(problem);
});

it("derives the state of each step from the record and the runs", async () => {
  const { request, eventPath } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  const { boardFolderPath } = request;
  const steps = [step(TASK), step("TASK-0043", [TASK.toLowerCase()]), step("TASK-0044")];
  const created = await createOrchestrationPlanForIpc({ boardFolderPath, steps }, on);
  const planId = created.status === "created" ? created.planId : "";
  const attempt = { boardFolderPath, planId, taskId: "TASK-0044", outcome: "started" };
  // The three starts overlap on purpose. The plan allows two attempts by default, so the third is
  // refused only if each change sees what the one before it saved.
  const starts = ["r-1", "r-2", "r-3"].map((runId) =>
    recordOrchestrationAttemptForIpc({ ...attempt, runId }, on),
  );
  expect(await Promise.all(starts)).toEqual([
    { status: "recorded" },
    { status: "recorded" },
    { status: "error", reason: "TASK-0044 has no attempts left in this plan." },
  ]);
  expect(await readOrchestrationStatusForIpc({ boardFolderPath }, on)).toMatchObject({
    status: "ok",
    planId,
    steps: [
      { state: "verified" },
      { state: "waiting", reason: `Waiting: ${TASK} has no signed acceptance yet.` },
      { state: "unknown-after-restart", attempts: [{ runId: "r-1" }, { runId: "r-2" }] },
    ],
    startable: [],
    chainVerified: true,
  });
  // With the event file overwritten, no facts can be read. The step that was verified has no
  // attempts, so it falls back to waiting.
  await writeFile(eventPath, "{}\n");
  expect(await readOrchestrationStatusForIpc({ boardFolderPath }, on)).toMatchObject({
    steps: [{ reason: "Waiting: its chain facts could not be read." }, {}, {}],
    chainVerified: false,
  });
});

it("skips a damaged plan, and does nothing while plans are switched off", async () => {
  const boardFolderPath = await makeBoard();
  const request = { boardFolderPath, steps: [step("TASK-1")] };
  expect(await createOrchestrationPlanForIpc(request)).toEqual({ status: "disabled" });
  expect(await readOrchestrationStatusForIpc(request, on)).toEqual({ status: "none" });
  const created = await createOrchestrationPlanForIpc(request, on);
  // This id sorts after that of the real plan, so the damaged file is examined first and has to be
  // passed over.
  const newer = "plan-99990101T000000Z-abcdef";
  const folder = path.join(boardFolderPath, ".tavrin", "orchestration");
  await writeFile(path.join(folder, `${newer}.plan.json`), "{");
  expect(await readOrchestrationStatusForIpc(request, on)).toMatchObject({
    planId: "planId" in created ? created.planId : "",
    startable: ["TASK-1"],
  });
  // The damaged plan never becomes the current one, so an attempt that names it is refused as out
  // of date.
  const attempt = { boardFolderPath, planId: newer, taskId: "TASK-1", outcome: "unclear" };
  expect(await recordOrchestrationAttemptForIpc(attempt, on)).toMatchObject({
    reason: "This plan is no longer the board’s current plan. Refresh before starting.",
  });
});

it.each<[Partial<RunRecord>, string, boolean]>([
  [{ status: "queued" }, "running", false],
  [{ status: "failed", returnLane: "agent-direct" }, "returned", false],
  [{ status: "failed" }, "failed", true],
  [{ status: "exited", exitCode: 2 }, "failed", true],
  [{ status: "exited", exitCode: 0 }, "needs-attention", false],
  [{ status: "exited", exitCode: null }, "needs-attention", false],
  [{ status: "killed" }, "needs-attention", false],
  [{ status: "unknown-after-quit" }, "unknown-after-restart", false],
])("a step whose run is %j is %s", (run, state, retryable) => {
  const attempts: PlanStep["attempts"] = [
    { attempt: 1, at: "", outcome: "started", runId: "r-1", note: "" },
  ];
  const planned = { taskId: "TASK-1", agentId: "claude", dependsOn: [], attempts };
  // The defaults come first so that a row can override them. Without facts, the state depends on
  // the run alone.
  const runs = new Map([["r-1", { returnLane: null, exitCode: null, ...run } as RunRecord]]);
  expect(stepStatus(planned, undefined, runs, 2)).toMatchObject({ state, retryable });
  // One attempt is already used, so a limit of 1 leaves none, and even a failed run can't be
  // started again.
  expect(stepStatus(planned, undefined, runs, 1)).toMatchObject({ state, retryable: false });
});
