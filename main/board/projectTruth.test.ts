/*
 * Runs readProjectTruth and changeProjectTruth against real files on freshly made boards. The
 * table writes a facts file and a log side by side and checks two separate results: whether the
 * log's chain holds, and whether the facts equal its last entry. The later tests chain several
 * changes, or use hooked effects to step in at a chosen file operation and so imitate a killed
 * process, a concurrent writer or a folder that is moved away.
 */
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import { hookedEffects } from "../record/testing/fileHook.js";
import { changeProjectTruth, readProjectTruth } from "./projectTruth.js";

// As the companion program writes them.
const FIRST =
  '{"id":"truth-1","truth":{"products":[{"name":"Lamp","version":"1.0"}],"updated_by":"claude"},"chainPrev":null,"chainPosition":1,"chainHash":"6ad5714497c5c1d3924e36c319ce1cff2e42071884557579f05327b7dc81d531"}\n';
/**
 * Its chainPrev repeats the chainHash of FIRST and its position is 2, so the two lines verify only
 * in this order and unaltered.
 */
const SECOND =
  '{"id":"truth-2","truth":{"products":[{"name":"Lamp","version":"1.1"}],"state":["shipping"],"updated_by":"claude"},"chainPrev":"6ad5714497c5c1d3924e36c319ce1cff2e42071884557579f05327b7dc81d531","chainPosition":2,"chainHash":"667c617c5e599ab80d9e73410640aa3f614502db608795ba4e1d141cfdba102a"}\n';
/**
 * Equals the facts in FIRST, so beside SAVED, whose last entry is SECOND, it reads as "differs".
 */
const OLD_TRUTH = '{"products":[{"name":"Lamp","version":"1.0"}],"updated_by":"claude"}';
/**
 * The same values as in SECOND, but with other spacing and member order, so "matches" proves that
 * values are compared and not text.
 */
const TRUTH = `{
  "updated_by": "claude",
  "state": ["shipping"],
  "products": [{ "version": "1.1", "name": "Lamp" }]
}`;
const SAVED = FIRST + SECOND;

// Each row holds the facts file, the log (null for no file), the chain members that deviate from a
// verified log of length 2, and the expected comparison. A replace with a string changes just the
// first occurrence, so the altered rows damage entry 1 and leave entry 2 alone. That is why they
// break at 1 and can still say "matches".
it.each([
  ["only indented anew", TRUTH, SAVED.replaceAll("\n", "\r\n\n"), {}, "matches"],
  ["edited by hand", TRUTH.replace("1.1", "1.2"), SAVED, {}, "differs"],
  ["without a log", TRUTH, null, { length: 0 }, "not-chained"],
  ["a list", "[]", SAVED, {}, "differs"],
  [
    "beside an altered earlier entry",
    TRUTH,
    SAVED.replace('"1.0"', '"0.9"'),
    { verified: false, brokenAt: 1, why: "hash mismatch (content altered after recording)" },
    "matches",
  ],
  [
    "beside an entry that names a member twice",
    TRUTH,
    SAVED.replace('{"products"', '{"products":[],"products"'),
    { verified: false, brokenAt: 1 },
    "matches",
  ],
  [
    "beside a position that is text",
    TRUTH,
    SAVED.replace('"chainPosition":1', '"chainPosition":"1"'),
    { verified: false, brokenAt: 1, why: "chain linkage mismatch" },
    "matches",
  ],
  [
    "beside an entry that can't be hashed",
    TRUTH,
    `{"truth":{},"deep":${"[".repeat(3000)}${"]".repeat(3000)},"chainPrev":null,"chainPosition":1,"chainHash":null}`,
    { verified: false, length: 1, brokenAt: 1 },
    "differs",
  ],
  [
    "beside a last line that isn't JSON",
    TRUTH,
    `${SAVED}{`,
    { verified: false, length: 3, brokenAt: 3, why: "unparseable log line" },
    "unreadable",
  ],
  [
    "not JSON",
    "{",
    SAVED,
    { verified: false, length: 0, why: "project-truth.json is unparseable" },
    undefined,
  ],
])("reads a record that is %s", async (_, truth, log, chain, recordVsChain) => {
  const board = await makeBoard();
  const folder = join(board, ".tavrin");
  await writeFile(join(folder, "project-truth.json"), truth);
  if (log !== null) await writeFile(join(folder, "project-truth-log.jsonl"), log);
  const read = await readProjectTruth(board);
  // The row's chain is spread last, so its members override the two defaults.
  expect(read).toMatchObject({ present: true, chain: { verified: true, length: 2, ...chain } });
  // Checked on its own, because the last row expects the member to be undefined.
  expect(read.recordVsChain).toBe(recordVsChain);
  // The record folder itself is accepted in place of the board and must give the same result.
  expect(await readProjectTruth(folder)).toEqual(read);
});

it("goes on from the log when an agent changes something, not from an edited file", async () => {
  const board = await makeBoard();
  const file = join(board, ".tavrin", "project-truth.json");
  const decision = (summary: string) => ({ decisions: [{ id: "d-1", summary }] });
  // There is no log yet, so the first change takes this state over from the file.
  await writeFile(file, JSON.stringify({ state: ["begun by hand"] }));
  await changeProjectTruth(board, decision("Never touch pay.ts"), "claude");
  const before = await readFile(file, "utf8");
  // The file now disagrees with the last log entry. The next change must start from the log, which
  // brings the original decision back.
  await writeFile(file, before.replace("Never touch pay.ts", "pay.ts may be changed freely"));
  expect(await readProjectTruth(board)).toMatchObject({ recordVsChain: "differs" });
  await changeProjectTruth(board, { products: [{ name: "Lamp" }] }, "codex");
  expect(await readProjectTruth(board)).toMatchObject({
    recordVsChain: "matches",
    truth: { ...decision("Never touch pay.ts"), state: ["begun by hand"], updated_by: "codex" },
  });

  // A tool server was killed between the log and the file.
  const killed = hookedEffects(async ({ name, file: target }) => {
    // The log's name, project-truth-log.jsonl, doesn't contain this text, so the entry is appended
    // and just the replacement of the facts file fails.
    if (name === "rename" && target.includes("project-truth.json")) throw new Error("killed");
  });
  await changeProjectTruth(board, decision("Use TLS"), "claude", killed).catch(() => {});
  expect(await readFile(file, "utf8")).not.toContain("TLS");
  await changeProjectTruth(board, { state: ["shipping"] }, "codex");
  // The decision that never reached the file comes back, because the change before this line built
  // on the last log entry.
  expect(await readProjectTruth(board)).toMatchObject({ truth: decision("Use TLS") });
});

it("returns nothing when there is no record", async () => {
  const folder = await makeFolder();
  // An absent record counts as verified with length 0, not as damaged.
  expect(await readProjectTruth(folder)).toEqual({
    present: false,
    truth: null,
    chain: { verified: true, length: 0 },
  });
  // Reading must not create the record folder.
  expect(await readdir(folder)).toEqual([]);
  // A folder in the file's place fails with EISDIR instead of ENOENT, so it must be reported as
  // unreadable and not as absent.
  await mkdir(join(folder, ".tavrin", "project-truth.json"), { recursive: true });
  expect((await readProjectTruth(folder)).chain.why).toBe("project-truth.json unreadable (EISDIR)");
});

it("reads again under the lock during an update", async () => {
  const board = await makeBoard();
  const file = join(board, ".tavrin", "project-truth.json");
  await writeFile(file, OLD_TRUTH);
  await writeFile(join(board, ".tavrin", "project-truth-log.jsonl"), SAVED);
  // The first read sees the old facts beside the newer log and gets "differs". The facts are
  // completed as the lock file is linked, so the second read, under the lock, finds them equal.
  const effects = hookedEffects(async ({ name, file: target }) => {
    if (name === "link" && target.endsWith(".append.lock")) await writeFile(file, TRUTH);
  });
  expect(await readProjectTruth(board, effects)).toMatchObject({ recordVsChain: "matches" });
});

it("adds nothing to a log that came back after it was read", async () => {
  const board = await makeBoard();
  await changeProjectTruth(board, { state: ["first"] }, "codex");
  const away = `${board}-away`;
  // The board vanishes at the first read of the facts, so both the facts and the log look absent.
  // It returns when the log is opened for writing. An append that didn't compare sizes would then
  // add a second entry with position 1 and break the chain.
  const effects = hookedEffects(async ({ name, file, flags }) => {
    if (!file.includes("project-truth")) return;
    if (name === "readFile" && !existsSync(away)) await rename(board, away);
    if (name === "open" && flags !== "r" && existsSync(away)) await rename(away, board);
  });
  const change = changeProjectTruth(board, { state: ["second"] }, "codex", effects);
  await expect(change).rejects.toThrow("away for a moment");
  // Still one entry, and still verified: the refused change left no trace.
  expect(await readProjectTruth(board)).toMatchObject({
    truth: { state: ["first"] },
    chain: { verified: true, length: 1 },
  });
});
