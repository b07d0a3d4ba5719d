/*
 * Checks the projections of guard decisions and relay activity on small chains built in memory.
 * Expected rows are mostly identified by their chain position, which counts from 1 in the order
 * the records are passed to `chainOf`. The cases concentrate on malformed fields, limits and the
 * choice of the run that a decision belongs to.
 */
import { describe, expect, it } from "vitest";
import { chainOf } from "../board/lanes/testing/chain.js";
import { projectAcpActivity } from "./acpActivity.js";
import {
  type GuardRun,
  guardFolderKey,
  projectGuardActivity,
  projectRunGuards,
} from "./guardActivity.js";

/**
 * A well-formed refusal. A field given as `undefined` overrides the default, which is how a test
 * takes one away.
 */
const guard = (fields: object = {}) => ({
  type: "guard",
  decision: "deny",
  rule: "git.push",
  title: "Pushing needs you",
  at: "2026-03-02T09:05:03.000Z",
  ...fields,
});
const other = { type: "verify" };

it("shows the newest decisions as far as they are well formed", () => {
  // Only "fs.rm" survives, once: the first entry repeats the record's own rule, "a b" contains a
  // space and 7 isn't a string.
  const also = ["git.push", "a b", "fs.rm", "fs.rm", 7];
  const records = chainOf(
    ...Array.from({ length: 12 }, () => guard()),
    guard({ decision: "allow" }),
    guard({ title: undefined }),
    guard({ also, toolName: "x".repeat(81), canonRuleId: "0123456789ab" }),
    guard({ canonRuleId: "0123456789ABC" }),
  );
  // Of 16 records, 13 has another decision and 14 lacks a title. The ten rows therefore reach back
  // to position 5.
  const rows = projectGuardActivity(records, true);
  expect(rows.map(({ chainPosition }) => chainPosition)).toEqual([
    16, 15, 12, 11, 10, 9, 8, 7, 6, 5,
  ]);
  expect(rows[0]).toMatchObject({ toolName: "unknown tool", also: [] });
  // The id of record 16 has 13 characters and capitals, where 12 lowercase hex digits are
  // required.
  expect(rows[0]).not.toHaveProperty("canonRuleId");
  expect(rows[1]).toMatchObject({
    toolName: "x".repeat(80),
    also: ["fs.rm"],
    canonRuleId: "0123456789ab",
  });
  expect(projectGuardActivity(records, false)).toEqual([]);
});

it.each<[string, NodeJS.Platform, string | undefined]>([
  ["C:\\Users\\A\\..\\B\\", "win32", "c:/users/b"],
  ["\\\\?\\C:\\x", "win32", "c:/x"],
  ["\\\\?\\UNC\\srv\\share\\x", "win32", "//srv/share/x"],
  ["C:\\", "win32", "c:"],
  ["C:x", "win32", undefined],
  ["\\x", "win32", undefined],
  ["/home/u/./w//", "linux", "/home/u/w"],
  ["/../A", "linux", "/A"],
  ["/", "linux", ""],
  ["x", "linux", undefined],
  ["/Cafe\u0301", "darwin", "/caf\u00e9"],
])("the folder %s on %s is %s", (folder, platform, key) => {
  // The root of a POSIX system gives an empty key, so that the key plus a slash is a prefix of
  // every full path. `C:x` has no key because it depends on the drive's current folder.
  expect(guardFolderKey(folder, platform)).toBe(key);
});

describe("decisions of runs", () => {
  /**
   * Creates records up to the last given position. At the given positions there are decisions for
   * those folders.
   */
  const recordsWith = (decisions: Record<number, object>) => {
    const last = Math.max(...Object.keys(decisions).map(Number));
    return chainOf(
      ...Array.from({ length: last }, (_, index) =>
        decisions[index + 1] ? guard(decisions[index + 1]) : other,
      ),
    );
  };
  // Without a `returnPosition`, the run stays open until a later dispatch into the same copy.
  const run = (dispatchPosition: number, workspace: string, returnPosition?: number): GuardRun => ({
    dispatchId: `d-${dispatchPosition}`,
    dispatchPosition,
    workspace,
    returnPosition,
  });
  // Each row reads: decisions during the run, decisions after its return, unplaced, outside.
  const countsOf = (decisions: Record<number, object>, ...runs: GuardRun[]) =>
    projectRunGuards(recordsWith(decisions), true, runs, "linux").map((summary) => [
      summary.asks + summary.denies,
      summary.afterReturn.asks + summary.afterReturn.denies,
      summary.unplaced,
      summary.outside,
    ]);

  it.each<[string, Record<number, object>, GuardRun[], number[][]]>([
    [
      "two runs of one copy",
      { 15: { cwd: "/w" }, 25: { cwd: "/w/x" }, 26: {} },
      [run(10, "/w"), run(20, "/w")],
      [
        [1, 0, 0, 0],
        [1, 0, 1, 0],
      ],
    ],
    [
      "after the return",
      { 35: { cwd: "/w" }, 36: { cwd: "/elsewhere" } },
      [run(10, "/w", 30)],
      [[0, 1, 0, 0]],
    ],
    [
      "a copy inside another",
      { 5: { cwd: "/w/sub/x" }, 6: { cwd: "/w/y" }, 7: { cwd: "/wide" } },
      [run(1, "/w"), run(2, "/w/sub")],
      [
        [1, 0, 0, 1],
        [1, 0, 0, 1],
      ],
    ],
    ["no usable run", { 5: { cwd: "/w" } }, [run(0, "/w"), run(1, "w")], []],
  ])("are placed: %s", (_, decisions, runs, counts) => {
    // In the first case, the dispatch at 20 ends the run from 10, so the decision without a folder
    // at 26 is unplaced for the second run only. In the third, `/wide` is outside both copies,
    // since a prefix must end at a slash.
    expect(countsOf(decisions, ...runs)).toEqual(counts);
  });

  it("come with the three newest", () => {
    const inside = { cwd: "/w" };
    const records = recordsWith({ 2: inside, 3: inside, 4: inside, 5: inside });
    // A return at 1 isn't later than the dispatch at 1, so it is ignored and the decisions count
    // as made during the run.
    const [summary] = projectRunGuards(records, true, [run(1, "/w", 1)], "linux");
    expect(summary).not.toHaveProperty("returnPosition");
    expect(summary?.latest.map(({ chainPosition }) => chainPosition)).toEqual([5, 4, 3]);
  });
});

it("shows what the relay recorded", () => {
  const at = "2026-03-02";
  const counts = { permissionRequests: 1, refusedByGuard: 0, forwardedToEditor: 1 };
  const sessions = Array.from({ length: 7 }, (_, index) => ({
    type: "acp.session_new",
    at,
    downstream: index === 6 ? [] : { name: `agent ${index}` },
    mcpServers: ["a", 1],
  }));
  // `failed` is 1 here and must come out as false, because only `true` counts.
  const turn = { type: "acp.turn_end", at, ...counts, failed: 1, stopReason: "end" };
  const activity = projectAcpActivity(
    chainOf(turn, ...sessions, { ...turn, refusedByGuard: 2.5 }),
    true,
  );
  expect(activity.sessions.map(({ downstreamName }) => downstreamName)).toEqual([
    "unknown agent",
    "agent 5",
    "agent 4",
    "agent 3",
    "agent 2",
  ]);
  // The turn at position 1 is found although five sessions were complete long before, since the
  // walk goes on while either list has room. The last turn is dropped for its count of 2.5.
  expect(activity.turns).toMatchObject([{ chainPosition: 1, failed: false, stopReason: "end" }]);
});
