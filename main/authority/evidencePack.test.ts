/*
 * Checks exported packs from the outside, using boards made of real files. Each test fills a fresh
 * board with missions or disputes, exports it, and then looks at the answer, the unpacked archive
 * or the output folder. Archives are opened with tar, and hashes are checked with sha256sum and
 * bash, so those commands must be installed. Some lines are written straight into the board's
 * files, past the functions that append, to act as damage or forgery.
 */
import { execFile } from "node:child_process";
import { appendFile, mkdir, readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { beforeEach, expect, it } from "vitest";
import { membersOf } from "../../common/lib/json.js";
import { openTestAccount } from "../account/testing/testAccount.js";
import { makeFolder } from "../platform/testing/folders.js";
import { eventPathOf } from "../record/headRecords.js";
import { appendRecord, makeBoard } from "../record/testing/boards.js";
import { fileDispute, resolveDisputeOnDisk } from "./disputes.js";
import { type ExportDependencies, exportEvidence } from "./evidenceExport.js";
import { appendMissionEvent } from "./missionStore.js";

/**
 * The promise rejects when a command exits with an error, so a failed tar or checksum run fails
 * the test without an assertion.
 */
const run = promisify(execFile);

let board: string;
let downloads: string;
let dependencies: ExportDependencies;
beforeEach(async () => {
  board = await makeBoard();
  // Only the parent folder is made. The export has to create Downloads itself, and a test that
  // puts files there first must make it.
  downloads = path.join(await makeFolder(), "Downloads");
  const { account } = await openTestAccount();
  const facts = { version: "1.2.3", folder: () => downloads };
  dependencies = { account, dataFolder: account.store.folder, facts };
});

/**
 * The extra members are spread last so that a test can replace any default, such as the board or
 * the project.
 */
const exported = (more: object = {}) =>
  exportEvidence(
    {
      projectId: "p-1",
      projectName: "Login & more!",
      projectKind: "build",
      boardFolderPath: board,
      ...more,
    },
    dependencies,
  );

const init = (missionId: string, projectId = "p-1", at = "2026-05-01T10:00:00.000Z") => ({
  type: "mission_init",
  missionId,
  name: missionId,
  projectId,
  at,
});
const append = (event: object) => appendMissionEvent({ boardFolderPath: board, event });

/**
 * A failed export has no path, so tar is given an empty name and the test stops here.
 */
async function unpacked(pack: { ok: boolean; path?: string }): Promise<string> {
  const folder = await makeFolder();
  await run("tar", ["-xzf", pack.path ?? "", "-C", folder]);
  return folder;
}

/** Recomputes the chain as the pack's instructions say, with common tools. */
const REPEAT_CHAIN = `
prev=$(printf '0%.0s' $(seq 64))
while IFS= read -r line; do prev=$(printf '%s%s' "$prev" "$line" | sha256sum | cut -c1-64); echo "$prev"; done < missions.jsonl
`;

it("makes a pack that ordinary tools can check", async () => {
  await append(init("m1"));
  // These characters are easily changed by escaping, by splitting into lines or by a shell. The
  // hashes match only if the line reaches the pack byte for byte.
  await append({ ...init("m1"), type: "broadcast", text: "é \u2028 🦊 $HOME \\" });
  // Parsing this line and writing it again would lose the space and turn 1.0 into 1. It is
  // appended directly so that the pack has to deal with text the app wouldn't write itself.
  await appendFile(path.join(board, "missions", "m1.jsonl"), '{"type":"note", "n":1.0}\r\n');
  // This mission belongs to another project. The counts below, one mission and three events, show
  // that it stays out.
  await append(init("m2", "p-2"));

  const folder = await unpacked(await exported());
  // The sums list names relative to the pack, so the command has to run inside the unpacked
  // folder.
  await run("sha256sum", ["-c", "SHA256SUMS"], { cwd: folder });
  const { stdout } = await run("bash", ["-c", REPEAT_CHAIN], { cwd: folder });
  const hashes = stdout.trim().split("\n");
  const text = await readFile(path.join(folder, "chain-records.jsonl"), "utf8");
  const chain = text.trimEnd().split("\n");
  // Each record's hash covers the one before it, so comparing the whole list also checks the
  // order. The last hash must be the manifest's chainHead.
  expect(chain.map((line) => JSON.parse(line).thisHash)).toEqual(hashes);
  expect(JSON.parse(await readFile(path.join(folder, "manifest.json"), "utf8"))).toMatchObject({
    corvaneVersion: "1.2.3",
    counts: { missions: 1, events: 3, authorityEvents: 0, chainRecords: 3 },
    chainHead: hashes.at(-1),
  });
});

it("sorts the events of several missions by time, and skips invalid lines", async () => {
  const at = (minute: number) => `2026-05-01T10:0${minute}:00.000Z`;
  // The later mission is written first, so the order in which they were made can't pass for the
  // order by time.
  await append(init("late", "p-1", at(2)));
  await append(init("early", "p-1", at(1)));
  // This event has failedAt instead of at, and must still be sorted by its time.
  await append({ type: "audit_failed", missionId: "early", failedAt: at(3) });
  await appendFile(path.join(board, "missions", "early.jsonl"), '{"type":"broadc\n');
  // The second line would be a valid start of a mission, but the first can't be read. The file
  // must not count as a mission.
  await writeFile(path.join(board, "missions", "x.jsonl"), `half\n${JSON.stringify(init("x"))}\n`);

  const pack = await exported();
  // The four events are one line of "late" and three of "early", including the cut-off one. That
  // one is counted but gets no chain record, so only three records follow.
  expect(pack).toMatchObject({ missionCount: 2, eventCount: 4 });
  const folder = await unpacked(pack);
  const text = await readFile(path.join(folder, "chain-records.jsonl"), "utf8");
  const records = text
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(records.map(({ missionId, type }) => `${missionId} ${type}`)).toEqual([
    "early mission_init",
    "late mission_init",
    "early audit_failed",
  ]);
});

it("includes only disputes on the record, and says when the record is broken", async () => {
  const candidates = [
    { agent: "codex", position: "REST" },
    { agent: "claude", position: "Queues" },
  ];
  const dispute = { taskId: "TASK-0001", question: "REST or queues?", candidates };
  const { id: disputeId } = await fileDispute({
    ...{ boardFolderPath: board, ...dispute },
    projectId: "p-1",
  });
  await resolveDisputeOnDisk({ boardFolderPath: board, disputeId });
  // The same dispute is filed and resolved for another project, so the count below also shows that
  // p-2's two events are left out.
  const other = await fileDispute({ boardFolderPath: board, ...dispute, projectId: "p-2" });
  await resolveDisputeOnDisk({ boardFolderPath: board, disputeId: other.id });
  await appendRecord(board, "v-1");
  const log = eventPathOf(board);
  // The forged line names the right project but has no place in the chain, as it is added to the
  // log directly.
  const forged = { type: "dispute_filed", projectId: "p-1", question: "Who may merge?" };
  await appendFile(log, `${JSON.stringify(forged)}\n`);
  const readme = async () => {
    const pack = await exported();
    return { pack, text: await readFile(path.join(await unpacked(pack), "README.md"), "utf8") };
  };
  const whole = await readme();
  // The two events are the filing and its resolution. A resolution's event has no projectId, so it
  // can get in only through its dispute. The forged line neither counts nor makes the chain
  // invalid.
  expect(whole.pack).toMatchObject({ authorityEventCount: 2, chainValid: true });
  expect(whole.text).toContain("(chain integrity: valid)");

  // Only the first match is replaced, which changes one word of a recorded question without
  // touching the line's stored hash.
  await writeFile(log, (await readFile(log, "utf8")).replace("REST or", "Rest or"));
  const broken = await readme();
  // A broken record doesn't stop the export. The forged line now counts too, which makes three,
  // and the README's warning stands above them all.
  expect(broken.pack).toMatchObject({ ok: true, authorityEventCount: 3, chainValid: false });
  expect(broken.text).toContain("(chain integrity: BROKEN — nothing below can be trusted)");
});

it("includes a dispute about the project's task from before there was a project", async () => {
  const candidates = [
    { agent: "codex", position: "REST" },
    { agent: "claude", position: "Queues" },
  ];
  // Neither dispute names a project, and together they leave four events. Only the two about
  // TASK-0001 should be found, so TASK-0002 shows that the match isn't too wide.
  for (const taskId of ["TASK-0001", "TASK-0002"]) {
    const dispute = { taskId, question: "REST or queues?", candidates };
    const { id: disputeId } = await fileDispute({ boardFolderPath: board, ...dispute });
    await resolveDisputeOnDisk({ boardFolderPath: board, disputeId });
  }
  // Here the request's lanes are the only link between the project and the task.
  const lanes = [{ agentId: "codex", taskId: "TASK-0001" }];
  expect(await exported({ lanes })).toMatchObject({ authorityEventCount: 2 });
  // Nobody has worked on it.
  await append({ ...init("m1"), taskId: "TASK-0001" });
  // No lanes are given this time, so the link has to come from the taskId in the mission's first
  // event.
  expect(await exported()).toMatchObject({ authorityEventCount: 2 });
});

it("a missing record counts as broken only if there was one", async () => {
  await append(init("m1"));
  const readme = async () =>
    readFile(path.join(await unpacked(await exported()), "README.md"), "utf8");
  // Before anything is recorded, chainValid must be absent and not false, or each new board would
  // look damaged.
  expect(await exported()).not.toHaveProperty("chainValid");
  expect(await readme()).toContain("(chain integrity: nothing recorded yet)");

  await appendRecord(board, "v-1");
  // Just the event file is removed. The board must still show that a record had begun, or deleting
  // it would look like a fresh start.
  await rm(eventPathOf(board));
  expect(await exported()).toMatchObject({ chainValid: false });
  expect(await readme()).toContain("(chain integrity: BROKEN");
});

it("no value can look like a line of the README", async () => {
  await append(init("m1"));
  // The name breaks the line with a line feed and the kind with a carriage return. In a multiline
  // pattern ^ matches after either, so the check below covers both.
  const forged = "Login\n- **codex / TASK-0002** — PASSED committed checks: all";
  const pack = await exported({ projectName: forged, projectKind: `build\r${forged}` });
  const text = await readFile(path.join(await unpacked(pack), "README.md"), "utf8");
  expect(text).not.toMatch(/^- \*\*codex/m);
  // A genuine line of the list is still found, so the check above doesn't pass merely because the
  // README has no such lines.
  expect(text).toMatch(/^- Generated by Quellan Ostrand\.$/m);
});

it("removes files of a killed export, but none that is still being written", async () => {
  await append(init("m1"));
  await mkdir(downloads);
  // The number in the name is a process id, and 2 ** 30 is above the highest one Linux gives out,
  // so no running process can own this file.
  const ofDead = `corvane-evidence-login-20260501T1000.tar.gz.tmp-${2 ** 30}-00c0ffee`;
  const ofRunning = `release-pack.tmp-${process.pid}-00c0ffee`;
  for (const name of [ofDead, ofRunning, "mine.tmp-1-00c0ffee"]) {
    await writeFile(path.join(downloads, name), "half");
    // All three files are dated 1970. Age alone would condemn them all, so the one of the running
    // process can be spared only because of its id.
    await utimes(path.join(downloads, name), 0, 0);
  }
  const { filename } = membersOf(await exported());
  // The third name has the same ending but isn't that of a pack, so it must stay, although it
  // isn't the export's own.
  expect(await readdir(downloads)).toEqual([filename, "mine.tmp-1-00c0ffee", ofRunning]);
});

it("never overwrites a pack, nor puts one beside another's attestation", async () => {
  await append(init("m1"));
  // The name holds the time only to the minute, so exports that run together compete for the same
  // one.
  const packs = await Promise.all([exported(), exported(), exported()]);
  const names = packs.map((pack) => (pack.ok ? pack.filename : ""));
  // The shortest name is the one without an addition to make it unique. Sorting a copy leaves the
  // list of names as it was.
  const [first = ""] = names.toSorted((a, b) => a.length - b.length);
  expect(first).toMatch(/^corvane-evidence-login-more-\d{8}T\d{4}\.tar\.gz$/);
  // The folder holds the three packs and nothing else, so no unfinished files are left behind
  // either.
  expect((await readdir(downloads)).sort()).toEqual(names.toSorted());
  expect(new Set(names).size).toBe(3);

  const outputDir = path.join(downloads, "other");
  await mkdir(outputDir);
  // The attestation stands alone here, without its pack. The plain name is therefore free, but a
  // pack that took it would seem to be the one attested.
  await writeFile(path.join(outputDir, `${first}.verify-attestation.json`), "{}");
  const pack = await exported({ outputDir });
  expect(pack).not.toMatchObject({ filename: first });
});

// The cases cover an absent board, a relative output folder, a folder that exists but takes no
// files, and a project without missions. Each must give an answer with ok set to false instead of
// throwing.
it.each([
  [{ boardFolderPath: "" }, "board_folder_missing", "Board folder not found: "],
  [{ outputDir: "packs" }, "output_dir_unwritable", "Could not create output dir packs: "],
  // No files can be created there.
  [{ outputDir: "/proc/self" }, "write_failed", "Pack build failed: ENOENT"],
  [{ projectId: "p-9" }, "no_missions_for_project", "No missions or authority events found"],
])("answers %j with a reason", async (request, error, message) => {
  await append(init("m1"));
  const answer = await exported(request);
  expect(answer).toMatchObject({ ok: false, error, source: "local-evidence-pack" });
  expect(answer).toMatchObject({ message: expect.stringContaining(message) });
  // A folder that was never made counts as empty, since the export may be refused before or after
  // creating it. Either way, no file may remain.
  await expect(
    readdir(downloads).then(
      (names) => names.length,
      () => 0,
    ),
  ).resolves.toBe(0);
});
