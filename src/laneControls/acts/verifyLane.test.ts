/*
 * Drives one act through three runs of `runLaneChecks` against a stubbed bridge, whose `answer`
 * object is changed in place between the runs. The first run ends without a phase, the other two
 * with a note to show.
 */
import { afterEach, expect, test, vi } from "vitest";
import { laneAct } from "./laneActs.js";
import { runLaneChecks } from "./verifyLane.js";

afterEach(() => vi.unstubAllGlobals());

test("the checks count as running until the page knows their result", async () => {
  const passed = { passed: true, outputTail: "" };
  const answer = {
    ...{ checks: [passed], signalAppended: true, summary: "1 check passed." },
    ...{ configPin: { status: "intact", details: [] }, policy: {} },
  };
  vi.stubGlobal("tavrin", { verifyWorkspace: async () => answer });
  const request = { boardFolderPath: "/board", taskId: "TASK-1", workspacePath: "/copy" };
  const act = laneAct("checks", { ...request, lane: request.workspacePath });
  // Records the phase at the moment the board is read, which has to be before `act.finish`.
  const readBoard = vi.fn(async () => act.phase()?.kind);
  await runLaneChecks(act, { ...request, filePath: "/board/queue/TASK-1.md" }, readBoard);
  expect(await readBoard.mock.results[0]?.value).toBe("running");
  expect(act.phase()).toBeUndefined();

  // What speaks against a pass stays in sight.
  const hint = "Read the caveat. And the other.";
  // The unit hint is already contained in the e2e hint, so the note holds that text once.
  const hints = { e2e: hint, unit: "Read the caveat." };
  const checks = Object.entries(hints).map(([name, own]) => ({ ...passed, name, hint: own }));
  Object.assign(answer, { checks });
  await runLaneChecks(act, { ...request, filePath: "/board/queue/TASK-1.md" }, readBoard);
  expect(act.phase()).toMatchObject({ kind: "noted", note: hint });

  // So does the reason why their result doesn't count.
  Object.assign(answer, { checks: [] });
  // Without checks nothing failed, yet nothing passed: the note is empty, but the phase stays.
  await runLaneChecks(act, { ...request, filePath: "/board/queue/TASK-1.md" }, readBoard);
  expect(act.phase()).toMatchObject({ kind: "noted", note: "" });
});
