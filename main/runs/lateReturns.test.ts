/*
 * Follows a return that can't be written at first through takeReturn and takeReturnLater, once
 * until it is written and once until a newer dispatch replaces it.
 */
import { expect, test, vi } from "vitest";
import type { RunReturnLane } from "../../common/runs/runs.js";
import { takeReturn, takeReturnLater } from "./lateReturns.js";
import { createRunRecord } from "./runRecords.js";
import { makeRunBoard } from "./testing/runBoard.js";

const FULL = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });

test("a return that the disk refuses is written later, unless the agent got the task again", async () => {
  const { dispatch } = await makeRunBoard();
  const refusedRun = async (id: string) => {
    const run = createRunRecord(await dispatch("codex", "TASK-0007", id), `${id}-TASK-0007-codex`);
    const write = vi.fn(async (): Promise<RunReturnLane> => "log-fallback");
    // The first refusal meets takeReturn below, the second the first retry. The third call returns
    // `log-fallback`, so the loop has to go round twice.
    write.mockRejectedValueOnce(FULL).mockRejectedValueOnce(FULL);
    await takeReturn(run, write);
    expect(run).toMatchObject({ returnLane: null, returnProblem: "the disk is full" });
    return { run, write };
  };
  const { run, write } = await refusedRun("d1");
  await takeReturnLater(run, write, 1);
  expect(run).toMatchObject({ returnLane: "log-fallback", returnProblem: undefined });

  const earlier = await refusedRun("d2");
  await dispatch("codex", "TASK-0007", "d3");
  await takeReturnLater(earlier.run, earlier.write, 1);
  expect(earlier.run).toMatchObject({ returnLane: null, returnProblem: undefined });
  // Only the helper's call was made. The retry saw the newer dispatch `d3` and cleared the problem
  // without writing.
  expect(earlier.write).toHaveBeenCalledOnce();
});
