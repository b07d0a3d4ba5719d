/*
 * These tests run reads and saves of a board's guard rules against real folders on disk, so they
 * cover the file, the event record and the answer to the caller together. A save carries the
 * digest of the file that the caller last saw, and most cases turn on whether that digest still
 * fits. The rest check that a refused request leaves the file alone, and that a failing record
 * doesn't undo a finished save.
 */
import { createHash } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { describe, expect, it } from "vitest";
import type { GuardRulesChangeRequest } from "../../common/guard/guardSettings.js";
import { makeFolder } from "../platform/testing/folders.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";
import { readGuardRuleSettings, saveGuardRuleSettings } from "./guardRuleSettings.js";

const settingsOf = (board: string) => path.join(board, ".tavrin", "guard.json");
const sha256 = (text: string) => createHash("sha256").update(text).digest("hex");

/**
 * A base digest of null stands for a board that has no settings file yet, so this default fits
 * only the first save on a fresh board.
 */
function request(board: string, more: Partial<GuardRulesChangeRequest> = {}) {
  const changes = [{ rule: "git.clean", choice: "deny" as const }];
  return { boardFolderPath: board, changes, baseDigest: null, ...more };
}

it("saves one member and one record, and refuses the same request again", async () => {
  const board = await makeBoard();
  // The digest is taken over the exact text, so the two-space indent and the final line break are
  // part of what is expected here.
  const text = '{\n  "decisions": {\n    "git.clean": "deny"\n  }\n}\n';
  const digest = sha256(text);
  const saved = await saveGuardRuleSettings(request(board));
  expect(saved).toMatchObject({
    ok: true,
    chainPosition: 1,
    read: { digest, settings: { "git.clean": "deny" }, recordedRules: ["git.clean"] },
  });
  expect(await readFile(settingsOf(board), "utf8")).toBe(text);
  const { chained } = await walkAnchoredEventChain(eventPathOf(board));
  expect(chained).toMatchObject([
    {
      type: "guard_settings",
      changes: [{ rule: "git.clean", from: "ask", to: "deny" }],
      fileSha256: digest,
      previousFileSha256: null,
    },
  ]);

  // The file now has a digest while the request still says null, which is why an identical request
  // is refused instead of recorded twice.
  expect(await saveGuardRuleSettings(request(board))).toMatchObject({
    ok: false,
    reason: "changed",
    read: { digest },
  });
});

it("takes saves one after another, and lets a hand edit win", async () => {
  const board = await makeBoard();
  // Both requests start from null. The second waits for the first, then finds a file that it
  // doesn't know.
  const both = await Promise.all([
    saveGuardRuleSettings(request(board)),
    saveGuardRuleSettings(request(board, { changes: [{ rule: "os.power", choice: "off" }] })),
  ]);
  expect(both).toMatchObject([{ ok: true }, { ok: false, reason: "changed" }]);

  const read = await readGuardRuleSettings(board);
  const edited = '{"mine": 1}';
  await writeFile(settingsOf(board), edited);
  // This digest belongs to the file as the first save left it, so the hand edit above makes it
  // outdated.
  const baseDigest = read.ok ? read.digest : null;
  const late = await saveGuardRuleSettings(request(board, { baseDigest }));
  expect(late).toMatchObject({ ok: false, reason: "changed", read: { digest: sha256(edited) } });
  expect(await readFile(settingsOf(board), "utf8")).toBe(edited);
});

it("keeps a change that the record can't take, and says so", async () => {
  const board = await makeBoard(2);
  const log = await readFile(eventPathOf(board), "utf8");
  // Altering an event that is already in the log breaks the chain, so appending fails after the
  // settings file has been written.
  await writeFile(eventPathOf(board), log.replace("e-1", "e-9"));
  expect(await saveGuardRuleSettings(request(board))).toMatchObject({
    ok: true,
    chainPosition: null,
    notRecorded: expect.stringContaining("nothing can be added to it"),
    read: { recordedRules: null, settings: { "git.clean": "deny" } },
  });
});

describe("a request", () => {
  // The sizes lie one above the limits of 40 changes and 100 characters. The relative board path
  // would be refused with the reason "board", so getting "invalid" shows that the request is
  // checked first.
  it.each<[string, object]>([
    ["too many changes", { changes: Array(41).fill({ rule: "a", choice: "off" }) }],
    ["a long rule id", { changes: [{ rule: "x".repeat(101), choice: "off" }] }],
    ["a tab in a rule id", { changes: [{ rule: "a\tb", choice: "off" }] }],
    ["another choice", { changes: [{ rule: "a", choice: "Off" }] }],
    ["a digest in capitals", { baseDigest: "A".repeat(64) }],
    ["no digest", { baseDigest: undefined }],
  ])("with %s is refused before the board is looked at", async (_, more) => {
    const refusal = await saveGuardRuleSettings({ ...request("relative"), ...more });
    expect(refusal).toEqual({
      ok: false,
      reason: "invalid",
      message: "The change could not be read, so nothing was saved.",
    });
  });

  it("is refused where no board is, and a read there creates nothing", async () => {
    const folder = await makeFolder();
    expect(await readGuardRuleSettings({ boardFolderPath: folder })).toMatchObject({
      ok: true,
      state: "absent",
      digest: null,
    });
    const saved = await saveGuardRuleSettings(request(folder));
    expect(saved).toMatchObject({ ok: false, reason: "board" });
    // The refusal comes from an exception before any save starts, so there is no fresh read to
    // send along.
    expect(saved).not.toHaveProperty("read");
    await expect(readFile(settingsOf(folder))).rejects.toThrow("ENOENT");
    expect(await readGuardRuleSettings("relative")).toEqual({
      ok: false,
      message: "guard rules: the board folder must be a full path",
    });
  });

  it("never writes over a file that can't be read", async () => {
    const board = await makeBoard();
    // A folder in the file's place makes reading fail with EISDIR. The null digest in that answer
    // must not pass for an absent file, or the save below would go ahead.
    await mkdir(settingsOf(board));
    expect(await readGuardRuleSettings(board)).toMatchObject({
      state: "unreadable",
      readError: "EISDIR",
      digest: null,
    });
    expect(await saveGuardRuleSettings(request(board))).toMatchObject({ reason: "unreadable" });
  });
});
