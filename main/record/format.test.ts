/*
 * Takes the example program out of the format page and runs it in a separate Node process against
 * a board of four records, to prove that the page's description is enough to check a log. The log
 * is then damaged in several ways, each time starting from the saved original, and the printed
 * message is compared.
 */
import { execFile } from "node:child_process";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { eventChainHeadGuardPath, eventPathOf } from "./headRecords.js";
import { makeBoard } from "./testing/boards.js";

it("can be checked as its page says, without this program", async () => {
  const page = await readFile(new URL("FORMAT.md", import.meta.url), "utf8");
  const program = join(await makeFolder("check-"), "check.mjs");
  // The `s` flag lets the dot cross line ends, and the lazy match stops at the first closing
  // fence, so only the page's first `js` block is run.
  await writeFile(program, /```js\n(.*?)```/s.exec(page)?.[1] ?? "");
  const board = await makeBoard(4);
  const check = () =>
    new Promise((resolve) => {
      // The error argument is ignored, so a failing exit code doesn't reject; the output of both
      // streams is judged instead.
      execFile(process.execPath, [program, board], (_, said, failure) => resolve(said + failure));
    });
  expect(await check()).toBe("All 4 records are whole.\n");

  const log = await readFile(eventPathOf(board), "utf8");
  await writeFile(eventPathOf(board), log.replace("e-3", "e-9"));
  expect(await check()).toMatch(/^Line 3 was changed/);
  const lines = log.split("\n");
  await writeFile(eventPathOf(board), lines.toSpliced(1, 1).join("\n"));
  expect(await check()).toMatch(/^Line 2 was changed, or a line before it was removed/);
  // Without its last line the log is still an unbroken chain, so only the head record shows the
  // loss.
  await writeFile(eventPathOf(board), lines.toSpliced(3, 1).join("\n"));
  expect(await check()).toContain("Lines may be missing");
  // Restored first, so that the head record is the only thing wrong below.
  await writeFile(eventPathOf(board), log);
  const guard = eventChainHeadGuardPath(eventPathOf(board));
  const head = JSON.parse(await readFile(guard, "utf8"));
  for (const wrong of [{ chainHash: "0" }, { chainPosition: 3 }, { at: "2020-01-01" }]) {
    await writeFile(guard, JSON.stringify({ ...head, ...wrong }));
    expect(await check()).toContain(".corvane-events.head.json");
  }
  // Boards of the first versions have no head records.
  await rm(guard);
  expect(await check()).toMatch(/^\.corvane-events\.head\.json is missing/);
});
