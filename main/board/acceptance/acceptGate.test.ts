/*
 * Tests the accept gate mostly on records made up in memory: `gateOf` chains them and hands them
 * to the gate through its `walk` option, so neither a real chain nor a repository is needed. The
 * cases cover passes, refusals, the cause that `overrideCause` reads from a refusal, and the match
 * between checked, reviewed and merged commits. One test uses real returned work, because there
 * the gate has to run git.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { OverrideCause } from "../../../common/board/opsSnapshot.js";
import { NOT_LOADED, sameWorkspacePath } from "../../../common/verify/verifyPass.js";
import { makeBoard } from "../../record/testing/boards.js";
import { chainOf } from "../lanes/testing/chain.js";
import { type GateOptions, overrideCause, resolveChainAcceptGate } from "./acceptGate.js";
import {
  armed,
  COPY,
  confirmed,
  dispatch,
  HEAD,
  passed,
  REFUSED_LANES,
  round,
  safe,
  TASK,
  VERIFIED_LANES,
} from "./testing/laneCases.js";
import { makeReturnedWork } from "./testing/returnedWork.js";
import { verifyReturnedPacket } from "./verifyReturned.js";

/**
 * The walk reports an intact chain, so refusals come from what the records say. The board still
 * needs a record file of its own, since the gate looks for one before it walks.
 */
async function gateOf(records: object[], options: GateOptions = {}) {
  const board = await makeBoard(1);
  const walk = async () => ({
    valid: true,
    anchorValid: true,
    brokenAt: null,
    length: records.length,
    chained: chainOf(...records),
    requiresMirroredAnchors: true,
    size: 0,
    lastWriteUnfinished: false,
  });
  return await resolveChainAcceptGate(board, TASK, { walk, ...options });
}

// `toEqual` skips undefined members, so a verdict whose `verifiedMerge` is undefined still
// matches.
test.each(VERIFIED_LANES)("work is verified: $what", async ({ records, asked }) => {
  expect(await gateOf(records, asked)).toEqual({
    green: true,
    reason: "",
    recordId: "v-1",
    recordAt: passed.at,
    workspace: COPY,
    verifiedHead: HEAD,
  });
});

// `what` is both the title of the case and a piece of the expected reason, so it can't be reworded
// freely.
test.each(REFUSED_LANES)("the gate refuses: $what", async ({ what, records, asked }) => {
  const verdict = await gateOf(records, asked);
  expect(verdict).toEqual({ green: false, reason: expect.stringContaining(what) });
});

// The order of the gate's reasons matters here. A run with a failed check and a broken path rule
// is refused for the check, so it has no cause. In the last case the pass stands second on the
// record and the newer dispatch third, which makes it a pass of older work, not a lack of checks.
test.each<[what: string, records: object[], cause: OverrideCause | undefined]>([
  ["no run of checks", [dispatch()], "noChecks"],
  ["a run without checks", [dispatch(), { ...passed, checkCount: 0 }], "noChecks"],
  [
    "a slip in the list of checks",
    [dispatch(), { ...passed, checkCount: 0, summary: `${NOT_LOADED}unreadable` }],
    "noChecks",
  ],
  ["a broken path rule", [dispatch(), { ...passed, policyAllowed: false }], "scope"],
  ["a failed check", [dispatch(), { ...passed, failCount: 1, policyAllowed: false }], undefined],
  ["checks of older work", [dispatch(), passed, dispatch({ id: "d-3" })], undefined],
])("an override is told apart by what the gate refused: %s", async (_what, records, cause) => {
  const { reason } = await gateOf(records);
  expect(overrideCause(reason)).toBe(cause);
});

test("an override of work without checks is known as earlier versions recorded it", () => {
  // Written out in full because recorded reasons are compared as whole texts: rewording the shared
  // constant would make this test fail.
  const gateReason =
    "this task was started without committed checks — once your branch has some, request changes, and its agent merges them";
  expect(overrideCause(gateReason)).toBe("noChecks");
});

test("the commit that was checked and reviewed must be the one that a merge would take", async () => {
  const reviewed = [armed, passed, round, safe, confirmed(safe)];
  expect(await gateOf(reviewed, { laneHead: HEAD })).toMatchObject({ verifiedHead: HEAD });
  const later = "f".repeat(40);
  // Without `laneHead` the gate looks for the branch's commit itself. If it finds none, the
  // checked commit counts as the one to merge.
  const againstIt = async (records: object[], laneHead?: string) =>
    (await gateOf(records, { laneHead })).reason;
  expect(await againstIt(reviewed, later)).toContain(
    "the lane advanced after verification (verified 01234567, now ffffffff)",
  );
  // The newest checks now cover the later commit, so only the review is out of date.
  const checkedAgain = { ...passed, id: "v-2", workspaceHead: later };
  expect(await againstIt([...reviewed, checkedAgain])).toContain(
    "the lane advanced after the gauntlet SAFE verdict (reviewed 01234567, now ffffffff)",
  );
  // The commit of a copy with uncommitted changes isn't used, even though the record names one.
  const dirty = { ...passed, workspaceClean: false };
  expect(await againstIt([dispatch(), dirty])).toContain("commit the work and re-run the checks");
});

test("the lane's branch isn't called gone when git itself can't start", async () => {
  const { folder, request } = await makeReturnedWork();
  // Has to run before `PATH` changes, while the real git is still found.
  await verifyReturnedPacket(request);
  // What a Mac has in git's place after an update, until its tools are installed again.
  const script = "#!/bin/sh\necho 'xcrun: error: invalid active developer path' >&2\nexit 1\n";
  // Exit code 1 without any output would be read as a missing branch. The message on stderr makes
  // the gate report git's failure instead.
  await writeFile(path.join(folder, "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await resolveChainAcceptGate(request.boardFolderPath, TASK)).toMatchObject({
    reason:
      "git could not tell which commit a merge would take: xcrun: error: invalid active developer path",
  });
});

test("a board without a record has verified nothing", async () => {
  expect(await resolveChainAcceptGate(await makeBoard(), TASK)).toMatchObject({
    reason: "no event chain exists for this board yet — nothing has been verified",
  });
});

// Case, slash direction, doubled slashes and a final slash don't count in the first pair, but a
// shared beginning isn't enough. Two empty paths don't match, so a verification that names no copy
// can't count for a dispatch with an empty path.
test("a copy is the same in every spelling", () => {
  expect(sameWorkspacePath("C:\\Work\\\\shop\\", "c:/work/shop")).toBe(true);
  expect(sameWorkspacePath("/work/shop", "/work/shop2")).toBe(false);
  expect(sameWorkspacePath("", "")).toBe(false);
});
