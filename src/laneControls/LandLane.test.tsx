/*
 * Follows one piece of accepted work from unmerged to merged and checks what the landing controls
 * offer at each stage. The steps share one repository and one board folder, so their order
 * matters: the draft is cleared before the work is parked, and the git merge comes last but for
 * the check that two mounted copies share one diff.
 */
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { diffReturnedCopy } from "../../main/board/acceptance/copyReview.js";
import { makeReturnedWork, TASK } from "../../main/board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../../main/board/acceptance/verifyReturned.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { laneAct } from "./acts/laneActs.js";
import { LandAccepted, LandLane } from "./LandLane.js";

vi.setConfig({ testTimeout: 30_000 });

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test("work counts as merged only if git or the record says so, not by the packet's State", async () => {
  // The spy still runs the real diff, so the page sees true git results while the calls can be
  // counted.
  const laneDiff = vi.fn(diffReturnedCopy);
  vi.stubGlobal("tavrin", { laneDiff });
  const { request, shop } = await makeReturnedWork();
  const verdict = { ...request, agentId: "claude", verdict: "Good." };
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...verdict, action: "submit_review", state: "REVIEW_READY" });
  await appendPacketEvent({ ...verdict, action: "accept", state: "AUDITED" });

  // Any agent can write the State that says "done".
  const page = async (state: "DONE" | "DEFERRED" = "DONE", stage?: "notChosen") => {
    // Read again for every page, so that each render gets a snapshot of the board as it is then.
    const ops = await readOpsSnapshot(request.boardFolderPath);
    const standing = standingOnBoard({ ops, taskId: TASK, state, runs: [] });
    const { boardFolderPath } = request;
    const props = { ops, boardFolderPath, taskId: TASK, standing, onPromoted: () => {} };
    return stage ? (
      <LandLane {...props} agentId="claude" stage={stage} />
    ) : (
      <LandAccepted {...props} />
    );
  };
  const { rerender } = render(await page());
  await screen.findByRole("button", { name: "Land this lane…" }, { timeout: 10_000 });

  // Another agent's work isn't sent back by the way, because that would end the accept.
  const merge = laneAct("promotion", { ...request, taskId: TASK, lane: `claude::${TASK}` });
  // Set from outside React, so act() flushes the update before the button is looked up.
  act(() => merge.set({ kind: "draft", problem: "Run the checks." }));
  screen.getByRole("button", { name: "Request changes" });
  rerender(await page("DONE", "notChosen"));
  expect(screen.queryByRole("button", { name: "Request changes" })).toBeNull();
  act(() => merge.set(undefined));

  // Parked work is taken up again first.
  rerender(await page("DEFERRED"));
  expect(screen.queryByRole("button")).toBeNull();

  // Merged by git directly, not through the page, so the page has to find it out from the diff.
  shop.git("merge", "--quiet", "--no-edit", `cv/claude/${TASK}`);
  rerender(await page());
  await screen.findByText(/^Nothing to merge/, {}, { timeout: 10_000 });
  expect(screen.queryByRole("button")).toBeNull();

  cleanup();
  // Without this the calls of the earlier pages would count towards the single one expected below.
  laneDiff.mockClear();
  const twice = await page();
  render(
    <>
      {twice}
      {twice}
    </>,
  );
  expect(await screen.findAllByText(/^Nothing to merge/, {}, { timeout: 10_000 })).toHaveLength(2);
  expect(laneDiff).toHaveBeenCalledOnce();
});
