import { spawn } from "node:child_process";
import { once } from "node:events";
import { rm } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { pause } from "../../platform/heldFiles.js";
import { testProgram } from "../../platform/testing/testProgram.js";
import { clearStaleEventLock, diagnoseEventLock } from "../../record/clearLock.js";
import { diagnoseCrashLeftovers } from "../../record/crashDiagnosis.js";
import { repairCrashLeftovers } from "../../record/crashRepair.js";
import { verifyEventChain } from "../../record/headRecords.js";
import { gitFoldersOf } from "../../repository/git/folders.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { makeReturnedWork, TASK } from "./testing/returnedWork.js";

/** Use a higher number for a thorough test. */
const KILLS = Number(process.env.ROAD_KILLS ?? 5);

test("a board stays usable when the process is killed at any step", {
  timeout: 30_000 + KILLS * 5000,
}, async () => {
  const work = await makeReturnedWork(["true"]);
  const { boardFolderPath, filePath } = work.request;
  for (let kill = 0; kill < KILLS; kill++) {
    const worker = spawn(
      process.execPath,
      [testProgram("roadWorker"), boardFolderPath, filePath, TASK, work.shop.top],
      { stdio: ["ignore", "pipe", "ignore"] },
    );
    await once(worker.stdout, "data");
    await pause(Math.random() * 700);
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

    // Removes the lock files that killed git commands have left. The application never does this.
    for (const repository of [work.copy, work.shop]) {
      const { own } = await gitFoldersOf(repository.top);
      await rm(path.join(own, "index.lock"), { force: true });
      repository.git("reset", "--quiet", "--hard");
    }
    expect((await work.dispatch()).warning).toBeUndefined();
  }
});
