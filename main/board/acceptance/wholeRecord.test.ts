/*
 * Damages a board's record in different ways and expects the ops snapshot, the direct check with
 * its crash diagnosis, and the attestation to agree on what happened. Each test makes its own
 * temporary board and starts tasks through the real dispatch, then edits, removes or restores
 * files directly on disk. Further tests cover packets that were copied or put away, and a start
 * that lands during a check.
 */
import { appendFile, copyFile, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { judgeRecord, recordVerdictOf } from "../../../common/board/recordVerdict.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { diagnoseCrashLeftovers } from "../../record/crashDiagnosis.js";
import {
  eventChainEraMarkerPath,
  eventChainHeadAnchorPath,
  eventChainHeadGuardPath,
  eventPathOf,
  walkAnchoredEventChain,
} from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import { dispatchPacketToAgent } from "../dispatch/dispatch.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { checkOfBoard } from "../readModel/replacedRecord.js";
import { computeVerifyAttestation } from "./verifyAttestation.js";

const TASK = "TASK-0001";
/**
 * A return as an agent would add it to its packet. It is only appended to the file, so the record
 * learns of it when a snapshot takes it in.
 */
const returned = `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=${TASK}\nagent=codex\nstate=RETURNED\n\`\`\`\n`;

/**
 * Writes a READY packet and dispatches it, which leaves traces both in the record and outside it.
 * The tests rely on the second kind to notice a removed record.
 */
async function start(board: string, taskId: string): Promise<string> {
  const filePath = path.join(board, "queue", `${taskId}-mend.md`);
  await writeFile(filePath, `# ${taskId} - Mend\nState: READY\n`);
  await dispatchPacketToAgent({ boardFolderPath: board, filePath, taskId, agent: "Codex" });
  return filePath;
}

function dispute(board: string) {
  // The cases below search for this id and this question in the log text, so change them together.
  const at = "2026-03-02T09:05:03.000Z";
  return appendBoardEventLine(board, { id: "d", type: "dispute_filed", question: "Ship it?", at });
}

async function rewrite(log: string, change: (text: string) => string): Promise<void> {
  // Writes past the append functions, so the head records still describe the log as it was before.
  await writeFile(log, change(await readFile(log, "utf8")));
}

/**
 * Holds functions and not paths, because each test has its own log.
 */
const HEAD_RECORDS = [eventChainHeadAnchorPath, eventChainHeadGuardPath, eventChainEraMarkerPath];

async function removeRecord(log: string): Promise<void> {
  // `rm` without `force` throws if a file is absent, so this also requires that the log and its
  // three head records exist.
  for (const file of [log, ...HEAD_RECORDS.map((pathOf) => pathOf(log))]) await rm(file);
}

// Each row gives the title, the expected verdict and the damage. In the row with a second
// question, JSON parsing keeps the last duplicate key, so the parsed entry is unchanged and only
// its text can give the edit away.
test.each<[string, string, (log: string, board: string) => Promise<unknown>]>([
  ["as it was written", "valid", async () => {}],
  ["with an edited entry", "broken", (log) => rewrite(log, (text) => text.replace("Ship", "Drop"))],
  [
    "with a second question in front of the real one",
    "broken",
    (log) => rewrite(log, (text) => text.replace('"question"', '"question":"Shipped.","question"')),
  ],
  ["removed whole", "unrecorded", removeRecord],
  [
    "removed whole and begun anew",
    "unrecorded",
    (log, b) => removeRecord(log).then(() => dispute(b)),
  ],
  [
    "removed whole and begun anew with the start of another task",
    "unrecorded",
    (log, b) => removeRecord(log).then(() => start(b, "TASK-0002")),
  ],
  [
    "removed whole with all instructions",
    "unrecorded",
    async (log, b) => {
      await removeRecord(log);
      // The instructions go too, and the verdict must still be “unrecorded”, so it can't depend on
      // this folder alone.
      await rm(path.join(b, "inbox"), { recursive: true });
    },
  ],
  [
    "replaced by an earlier one of its own",
    "unrecorded",
    async (log, b) => {
      const files = [log, ...HEAD_RECORDS.map((pathOf) => pathOf(log))];
      // Read without an encoding, so the exact bytes are put back later.
      const earlier = await Promise.all(files.map((file) => readFile(file)));
      await start(b, "TASK-0002");
      // The log returns together with its head records, so they fit each other. What gives it away
      // is that TASK-0002 was started after this state was saved.
      for (const [index, file] of files.entries()) await writeFile(file, earlier[index] ?? "");
    },
  ],
  ["without its log", "missing", (log) => rm(log)],
  [
    "without its last entry",
    "unanchored",
    (log) => rewrite(log, (text) => text.slice(0, text.lastIndexOf('{"id":"d"'))),
  ],
  ["cut off in its last line", "cut-off", (log) => appendFile(log, '{"id":"e')],
])("all pages and packs agree on a record %s", async (_, expected, damage) => {
  const board = await makeBoard();
  const log = eventPathOf(board);
  const filePath = await start(board, TASK);
  await readOpsSnapshot(board);
  // Must stay the last entry before the damage, because one case cuts the log off at exactly this
  // one.
  await dispute(board);
  await damage(log, board);
  // The second round goes on with the same damaged board and adds a new return, so the verdict
  // must also hold after a snapshot has dealt with that return.
  for (const isNew of [false, true]) {
    if (isNew) await appendFile(filePath, returned);
    const shown = await readOpsSnapshot(board);
    expect(recordVerdictOf(shown).kind).toBe(expected);
    const check = await checkOfBoard(board, await walkAnchoredEventChain(log, { fresh: true }));
    // Crash leftovers are only looked for when the records aren't valid.
    const diagnosis = check.recordsValid ? undefined : await diagnoseCrashLeftovers(board);
    expect(judgeRecord(check, diagnosis).kind).toBe(expected);
    const { chainValid } = await computeVerifyAttestation(board, []);
    expect(chainValid).toBe(expected === "valid");
    // A new return is refused on a damaged record. On an “unrecorded” one it is still taken in,
    // although `chainValid` is false there.
    const isRefused = isNew && !["valid", "unrecorded"].includes(expected);
    expect(shown.signalIngest.notTakenIn !== undefined).toBe(isRefused);
  }
});

test("a removed record stays noticed when its tasks are put away, and no copied one raises the alarm after a start", async () => {
  const board = await makeBoard();
  const verdict = async (of = board) => recordVerdictOf(await readOpsSnapshot(of)).kind;
  const packet = await start(board, TASK);
  // Only the task's file was copied to this board, with all that its agent was told and returned.
  const other = await makeBoard();
  // The other board gets the packet but no log entry for its start, so at first it looks like a
  // board whose record was removed.
  await copyFile(packet, path.join(other, "queue", path.basename(packet)));
  expect(await verdict(other)).toBe("unrecorded");
  await start(other, "TASK-0002");
  expect(await verdict(other)).toBe("valid");

  await removeRecord(eventPathOf(board));
  await start(board, "TASK-0002");
  // With the packet gone and a new record begun, the removal must still be noticed from what else
  // the first start left on the board.
  await rm(packet);
  expect(await verdict()).toBe("unrecorded");
  // This start was cut off before its entry, so it left no trace in its packet.
  await writeFile(packet, `# ${TASK} - Mend\n`);
  expect(await verdict()).toBe("valid");
});

test("a start that lands while the record is checked raises no alarm", async () => {
  const board = await makeBoard();
  // The walk is taken before the start, so it knows nothing of the task whose packet
  // `checkOfBoard` then finds. That gap comes from timing and mustn't count as a removed record.
  const walk = await walkAnchoredEventChain(eventPathOf(board));
  await start(board, TASK);
  expect(await checkOfBoard(board, walk)).not.toHaveProperty("lacksStartedTasks");
});
