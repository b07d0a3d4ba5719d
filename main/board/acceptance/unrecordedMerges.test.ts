import { renameSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { fileError } from "../../platform/testing/fileHook.js";
import { hookedEffects } from "../../record/testing/fileHook.js";
import { promoteLaneBranch } from "./mergeLane.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { noteUnrecordedMerge, recordEarlierMerges } from "./unrecordedMerges.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

test("a merge that is missing on the record gets there with the next start, and only once", async () => {
  const { folder, shop, request, records } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  const dataFolder = path.join(folder, "data");
  const { boardFolderPath } = request;
  const merge = { boardFolderPath, taskId: TASK, agentId: "claude", repoPath: shop.top };
  const effects = hookedEffects(({ name, file }) => {
    if (name === "handle.write" && file.endsWith("events.jsonl")) throw fileError("ENOSPC");
  });
  const landed = await promoteLaneBranch(merge, { effects, dataFolder });
  expect(landed).toMatchObject({ merged: true, chainRecorded: false });

  // Git was ended before it came to this one.
  const at = "2026-03-02T10:00:00.000Z";
  const mergeCommit = shop.git("commit-tree", "HEAD^{tree}", "-m", "Merge");
  const promotion = { id: "never", type: "promotion" as const, at, baseBranch: "main" };
  await noteUnrecordedMerge(dataFolder, {
    boardFolderPath,
    repository: shop.top,
    promotion: { ...promotion, mergeCommit },
  });
  // At the first start, its file can't be read.
  const file = path.join(dataFolder, "merges", `${landed.mergeCommit}.json`);
  const held = path.join(folder, "held.json");
  renameSync(file, `${held}.kept`);
  symlinkSync(held, file);
  await recordEarlierMerges(dataFolder);
  renameSync(`${held}.kept`, held);

  const promotions = async () => (await records()).filter(({ type }) => type === "promotion");
  for (const _start of [1, 2]) {
    await recordEarlierMerges(dataFolder);
    expect(await promotions()).toMatchObject([
      { mergeCommit: landed.mergeCommit, laneHead: landed.laneHead, baseBranch: "main" },
    ]);
  }
});
