/*
 * Tests what the board tells about accepted work, and what a check run does, once a repository or
 * its copy is gone from its place. `checkedWork` makes returned work under a fresh data folder and
 * runs its checks while everything is in place; only then do the tests rename or remove folders.
 * The first test takes one accept through several fates and compares each look with `before`, so
 * its steps build on each other.
 */
import { execSync } from "node:child_process";
import { renameSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import path from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import * as processes from "../../platform/processes.js";
import { judgeRepositories } from "../../repository/knownRepositories.js";
import { makeTestFolder } from "../../repository/testing/testRepository.js";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { noteToldMerge } from "./handMerge.js";
import { makeReturnedWork, readWholeBoard } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

const profiles = makeTestFolder();
afterAll(() => profiles.remove());
const changeProfile = async () =>
  judgeRepositories(await mkdtemp(path.join(profiles.path, "data-")));

/** Its repository and copies can be taken to another place and back. */
async function checkedWork() {
  await changeProfile();
  const work = await makeReturnedWork();
  const { folder, request } = work;
  await verifyReturnedPacket(request);
  const places = ["shop", "shop-worktrees"].map((name) => path.join(folder, name));
  return {
    ...work,
    takeAway: () => places.map((place) => renameSync(place, `${place} away`)),
    bringBack: () => places.map((place) => renameSync(`${place} away`, place)),
  };
}

test("accepted work waits for its merge while its repository is away, and git isn't asked", async () => {
  const { request, shop, takeAway, bringBack } = await checkedWork();
  const lane = { ...request, agentId: "claude" };
  await appendPacketEvent({ ...lane, action: "accept", verdict: "Good." });
  const accepted = async () => (await readWholeBoard(request.boardFolderPath)).acceptedTasks[0];
  const before = await accepted();
  takeAway();
  // The spy passes calls on to the real `runProgram`. It is made after `before` was read, since it
  // would count any calls of that look too.
  const asked = vi.spyOn(processes, "runProgram");
  expect(await accepted()).toEqual({ ...before, fate: { kind: "repositoryAway" } });
  expect(asked).not.toHaveBeenCalled();
  bringBack();
  expect(await accepted()).toEqual(before);

  // Its copies alone tell nothing.
  renameSync(shop.top, `${shop.top} away`);
  expect(await accepted()).toEqual({ ...before, fate: { kind: "repositoryAway" } });
  renameSync(`${shop.top} away`, shop.top);

  takeAway();
  // On another computer, the board may be all that there ever was.
  await changeProfile();
  expect(await accepted()).toEqual({ ...before, fate: { kind: "nothingLeft" } });
  // The spy has counted since it was made, also while the repository was back, so only git calls
  // that name the copy are ruled out here.
  expect(asked).not.toHaveBeenCalledWith("git", expect.arrayContaining([lane.workspacePath]));
  // This works while the repository is away, because the note needs only the board's record and an
  // accept that still stands.
  await noteToldMerge(lane);
  // A told merge adds no record to the board, so `mergedAt` is the accept's own position.
  const merged = { fate: { kind: "merged" }, mergedAt: before?.chainPosition };
  expect(await accepted()).toEqual({ ...before, ...merged, foundAt: expect.any(String) });
});

test("no checks are recorded for a copy that isn't there, until the told command brings it back", async () => {
  const { request, records, packet, shop } = await checkedWork();
  const before = [await records(), await packet()];
  const copy = request.workspacePath;
  // Git deletes the copy's folder but keeps its branch, so the command below can add it again
  // without `-b`.
  shop.git("worktree", "remove", copy);
  const command = `git worktree add "${copy}" cv/claude/${request.taskId}`;
  await expect(verifyReturnedPacket(request)).rejects.toThrow(
    `No checks ran, because the copy isn't at ${copy} any more. “${command}”, run in its repository, brings it back if that branch has its work.`,
  );
  expect([await records(), await packet()]).toEqual(before);
  execSync(command, { cwd: shop.top, stdio: "ignore" });
  expect(await verifyReturnedPacket(request)).toMatchObject({ allPassed: true });
});
