/*
 * Plays one quit against three starts at different stages: a run that is already stopping, one
 * that waits for a slot, and one requested after quitting began.
 */
import { expect, test, vi } from "vitest";
import { listRuns, listRunsForBoard, stopRun } from "./runControls.js";
import { startRun } from "./runManager.js";
import { activeRuns } from "./runRecords.js";
import { recordLiveRunsAtQuit } from "./runsAtQuit.js";
import { fillSlots, makeRunBoard } from "./testing/runBoard.js";

/** Alone in its file, because no run can start in these modules afterwards. */
test("quitting waits for runs that are ending, cancels waiting ones, and prevents new ones", async () => {
  // The agent exits with 0 about a second after TERM. It prints ready only once the trap is set,
  // so waiting for output ensures that the stop meets the handler.
  const { board, agent, dispatch } = await makeRunBoard();
  await agent("codex", "trap 'sleep 1; exit 0' TERM; echo ready; while :; do sleep 0.05; done");
  const stopping = await startRun(await dispatch());
  await vi.waitUntil(() => activeRuns.get(stopping.runId)?.record.tail);

  await fillSlots();
  const waiting = startRun(await dispatch("codex", "TASK-0008"));
  const late = dispatch("codex", "TASK-0009");
  const { runId } = await vi.waitUntil(() => listRuns().find(({ status }) => status === "queued"));
  const next = await late;

  // Not awaited, because exitObserved lists only runs that were settling when the accounting began
  // and are gone after its wait.
  const stop = stopRun(stopping.runId);
  // On a busy machine, the end of a run can take longer than quitting would wait.
  const accounting = recordLiveRunsAtQuit({ waitMs: 60_000 });
  await expect(startRun(next)).rejects.toThrow("start refused: Ostrand is closing.");
  expect(await accounting).toEqual({
    exitObserved: [stopping.runId],
    cancelledQueued: [runId],
    unknownAfterQuit: [],
  });
  expect((await waiting).status).toBe("killed");
  expect(await stop).toBe(true);
  // The stopped run is killed but keeps its exit code 0, while the cancelled one never ran and has
  // null.
  const remembered = await listRunsForBoard(board);
  expect(remembered.map(({ status, exitCode }) => [status, exitCode]).slice(0, 2)).toEqual([
    ["killed", 0],
    ["killed", null],
  ]);
});
