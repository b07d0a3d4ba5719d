/*
 * Kills the `saver` program twelve times at different moments and checks what it leaves on the
 * disk. The board is kept from round to round, so a round starts with whatever the last one left,
 * after its repair. The lock is cleared first, then the leftovers are diagnosed and repaired, and
 * the record is verified last.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { pause } from "../platform/heldFiles.js";
import { testProgram } from "../platform/testing/testProgram.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { clearStaleEventLock } from "../record/clearLock.js";
import { diagnoseCrashLeftovers } from "../record/crashDiagnosis.js";
import { repairCrashLeftovers } from "../record/crashRepair.js";
import { eventPathOf, verifyEventChain } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";

it("leaves whole files and a usable record when a save is killed", async () => {
  const board = await makeBoard();
  // If the process were killed right after the very first record, the board would look like a
  // shortened one.
  await appendBoardEventLine(board, { id: "first", type: "verify", at: new Date().toISOString() });
  for (let round = 0; round < 12; round++) {
    const console = spawn(process.execPath, [testProgram("saver"), board], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    // The first output shows that the program is running, so the pause counts from there and not
    // from the spawn.
    await once(console.stdout, "data");
    // The first rounds interrupt the creation of the files, later ones their replacement.
    await pause(round * 7);
    // A process can't catch this signal, so it has no chance to tidy up.
    console.kill("SIGKILL");
    // From here on the killed process writes nothing more that could disturb the checks.
    await once(console, "close");

    for (const file of ["agents.json", "access.json", "guard.json"]) {
      // A file that was never created passes as "{}", but one that is half written fails to parse.
      const text = await readFile(path.join(board, ".tavrin", file), "utf8").catch(() => "{}");
      expect(() => JSON.parse(text), file).not.toThrow();
    }
    await clearStaleEventLock(board, { confirmed: true });
    const { state } = await diagnoseCrashLeftovers(board);
    // Any other state would mean damage that the repair isn't tried on.
    expect(["clean", "repairable"]).toContain(state);
    if (state === "repairable") await repairCrashLeftovers(board);
    expect((await verifyEventChain(eventPathOf(board), { fresh: true })).valid).toBe(true);
  }
});
