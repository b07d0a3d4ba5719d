import { renameSync } from "node:fs";
import { cp } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { appendPacketEvent } from "../acts/packetEvents.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

async function acceptedWork() {
  const work = await makeReturnedWork();
  const { request } = work;
  const act = { ...request, agentId: "claude", verdict: "Done." };
  await verifyReturnedPacket(request);
  await appendPacketEvent({ ...act, action: "submit_review", state: "REVIEW_READY" });
  await appendPacketEvent({ ...act, action: "accept", state: "AUDITED" });
  const facts = async () => (await readOpsSnapshot(request.boardFolderPath)).acceptedTasks[0];
  return { ...work, facts };
}

test("accepted work counts as merged once the operator's branch has it, or its branch is gone", async () => {
  const { shop, copy, folder, facts } = await acceptedWork();
  const isMerged = async () => (await facts())?.isMerged ?? false;
  const branch = `cv/claude/${TASK}`;

  expect(await isMerged()).toBe(false);
  shop.git("merge", "--quiet", "--no-ff", "-m", "by hand", branch);
  expect(await isMerged()).toBe(true);
  shop.git("reset", "--quiet", "--hard", "HEAD^");
  expect(await isMerged()).toBe(false);
  shop.git("merge", "--quiet", "--squash", branch);
  shop.git("commit", "--quiet", "-m", "by hand");
  expect(await isMerged()).toBe(true);
  shop.git("reset", "--quiet", "--hard", "HEAD^");
  expect(await isMerged()).toBe(false);
  copy.git("checkout", "--quiet", "--detach");
  shop.git("branch", "--quiet", "-D", branch);
  expect(await isMerged()).toBe(true);
  renameSync(shop.top, path.join(folder, "elsewhere"));
  expect(await isMerged()).toBe(false);
});

test("accepted work isn't merged because a copy of its board goes on with it", async () => {
  const { request, dispatch, folder, facts } = await acceptedWork();
  const boardFolderPath = path.join(folder, "board");
  await cp(request.boardFolderPath, boardFolderPath, { recursive: true });
  const filePath = request.filePath.replace(request.boardFolderPath, boardFolderPath);
  const { sandbox } = await dispatch({ boardFolderPath, filePath });
  expect(sandbox?.workspace).toBe(request.workspacePath);
  expect((await facts())?.isMerged ?? false).toBe(false);
});

test("accepted work needs new checks once its branch has other commits than they saw", async () => {
  const { copy, request, facts } = await acceptedWork();
  const hasNewCommits = async () => (await facts())?.hasNewCommits ?? false;
  expect(await hasNewCommits()).toBe(false);
  copy.commit({ "more.txt": "more\n" });
  expect(await hasNewCommits()).toBe(true);
  await verifyReturnedPacket(request);
  expect(await hasNewCommits()).toBe(false);

  // Checks can't cover what a merge takes while the work is on another branch.
  copy.git("checkout", "--quiet", "-b", "mine");
  copy.commit({ "aside.txt": "aside\n" });
  await verifyReturnedPacket(request);
  expect(await hasNewCommits()).toBe(false);
});
