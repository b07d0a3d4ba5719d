/*
 * Kills a worker process with SIGKILL at differing moments, and after each kill requires that the
 * packet, the event chain and the lanes still read correctly and that a new dispatch gives no
 * warning. One board and one repository serve all kills, so whatever one kill leaves behind is met
 * by the next worker. Leftovers are cleared in a fixed order: the event lock, then the repairable
 * records, then git's index locks. At the end the merge commits on main must match the promotions
 * on the record.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { rm } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { PRODUCT_NAME } from "../../../common/product.js";
import { pause } from "../../platform/heldFiles.js";
import { testProgram } from "../../platform/testing/testProgram.js";
import { clearStaleEventLock, diagnoseEventLock } from "../../record/clearLock.js";
import { diagnoseCrashLeftovers } from "../../record/crashDiagnosis.js";
import { repairCrashLeftovers } from "../../record/crashRepair.js";
import { verifyEventChain } from "../../record/headRecords.js";
import { gitFoldersOf } from "../../repository/git/folders.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";
import { recordEarlierMerges } from "./unrecordedMerges.js";

/** Use a higher number for a thorough test. */
const KILLS = Number(process.env.VITEST_ROAD_KILLS ?? 5);

// The limit grows with the number of kills: the default of 5 gives 120,000 + 25,000 = 145,000 ms.
test("a board stays usable when the process is killed at any step", {
  timeout: 120_000 + KILLS * 5000,
}, async () => {
  // The check `true` passes for any content, so the worker's changing commits can't fail their
  // verification.
  const work = await makeReturnedWork(["true"]);
  const { boardFolderPath, filePath } = work.request;
  const env = { ...process.env, XDG_CONFIG_HOME: work.folder };
  for (let kill = 0; kill < KILLS; kill++) {
    const worker = spawn(
      process.execPath,
      [testProgram("roadWorker"), boardFolderPath, filePath, TASK, work.shop.top],
      { env, stdio: ["ignore", "pipe", "inherit"] },
    );
    // The worker writes a line once its modules are loaded, so a kill hits the steps of the road
    // and not the start of Node.
    await once(worker.stdout, "data");
    // Odd kills poll HEAD against this value and strike as soon as it moves. Even kills strike
    // after up to 700 ms, wherever the worker is.
    const before = await work.shop.head();
    // A merge is in the branch for only a moment before it is on the record.
    if (kill % 2 === 0) await pause(Math.random() * 700);
    else while ((await work.shop.head()) === before && worker.exitCode === null) await pause(1);
    // The polling loop also ends when the worker exits by itself, and that must not count as a
    // kill.
    expect(worker.exitCode, "goes on until it is killed").toBeNull();
    worker.kill("SIGKILL");
    await once(worker, "exit");

    const packet = await work.packet();
    expect(packet).toMatch(/^# TASK-0042 - Mend\nState: [A-Z_]+\n/);
    expect(packet.endsWith("\n")).toBe(true);
    if ((await diagnoseEventLock(boardFolderPath)).locked) {
      expect(await clearStaleEventLock(boardFolderPath)).toEqual({ ok: true });
    }
    if ((await diagnoseCrashLeftovers(boardFolderPath)).state === "repairable") {
      expect(await repairCrashLeftovers(boardFolderPath)).toMatchObject({ ok: true });
    }
    expect((await verifyEventChain(work.eventPath, { fresh: true })).valid).toBe(true);
    expect((await heldLanesFromEventPath(work.eventPath)).integrity).toBe("verified");

    // Git brings a merge to its end without the application.
    await vi.waitFor(() => expect(work.shop.git("status", "--porcelain")).toBe(""));
    // Removes the lock files that killed git commands have left. The application never does this.
    for (const repository of [work.copy, work.shop]) {
      const { own } = await gitFoldersOf(repository.top);
      await rm(path.join(own, "index.lock"), { force: true });
      repository.git("reset", "--quiet", "--hard");
    }
    expect((await work.dispatch()).warning).toBeUndefined();
  }

  void recordEarlierMerges(path.join(work.folder, PRODUCT_NAME));
  const list = ["rev-list", "--first-parent", "--merges", "main"];
  const merged = work.shop.git(...list).split("\n");
  // Each odd kill waits for HEAD to move, so 5 kills (0 to 4) bring at least two merges, from
  // kills 1 and 3.
  expect(merged.length).toBeGreaterThanOrEqual(Math.floor(KILLS / 2));
  // The recording above isn't awaited, so its result is polled. Comparing whole sorted lists finds
  // a merge that is missing and also one that was recorded twice.
  await vi.waitFor(async () => {
    const promotions = (await work.records()).filter(({ type }) => type === "promotion");
    expect(promotions.map(({ mergeCommit }) => mergeCommit).sort()).toEqual(merged.sort());
  });
});
