import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { diffReturnedCopy } from "../../main/board/acceptance/copyReview.js";
import { makeReturnedWork, TASK } from "../../main/board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../../main/board/acceptance/verifyReturned.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { LandAccepted } from "./LandLane.js";

vi.setConfig({ testTimeout: 30_000 });

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test("work counts as merged only if git or the record says so, not by the packet's State", async () => {
  vi.stubGlobal("tavrin", { laneDiff: diffReturnedCopy });
  const { request, shop } = await makeReturnedWork();
  const act = { ...request, agentId: "claude", verdict: "Good." };
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  await appendPacketEvent({ ...act, action: "accept", state: "AUDITED" });

  // Any agent can write the State that says "done".
  const page = async (state: "DONE" | "DEFERRED" = "DONE") => {
    const ops = await readOpsSnapshot(request.boardFolderPath);
    const standing = standingOnBoard({ ops, taskId: TASK, state, runs: [] });
    const { boardFolderPath } = request;
    const props = { ops, boardFolderPath, taskId: TASK, standing, onPromoted: () => {} };
    return <LandAccepted {...props} />;
  };
  const { rerender } = render(await page());
  await screen.findByRole("button", { name: "Land this lane…" }, { timeout: 10_000 });

  // Parked work is taken up again first.
  rerender(await page("DEFERRED"));
  expect(screen.queryByRole("button")).toBeNull();

  shop.git("merge", "--quiet", "--no-edit", `cv/claude/${TASK}`);
  rerender(await page());
  await screen.findByText(/^Nothing to merge/, {}, { timeout: 10_000 });
  expect(screen.queryByRole("button")).toBeNull();
});
