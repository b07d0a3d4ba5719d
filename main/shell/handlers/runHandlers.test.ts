/*
 * Sends run, budget, clean-up and maintenance requests through their registered channels on a fake
 * desktop, and calls two of the reconcile lookups directly. Each test starts with a new data
 * folder, so boundary rules and a ceiling saved by one don't reach the next. The tests about
 * starting agents put several obstacles in place together, and the message that comes back shows
 * which check answered first. Their steps therefore depend on the order in which they stand.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { RecentVerify } from "../../../common/board/opsSnapshot.js";
import { laneTarget } from "../../board/lanes/fields.js";
import { holdRecord } from "../../board/lanes/holdRecords.js";
import {
  createFakeDesktop,
  type FakeDesktop,
  openPlainWindow,
} from "../../platform/testing/fakeDesktop.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { makeBoard } from "../../record/testing/boards.js";
import { syncBoundaryRulesToStore } from "../../runs/autonomyEnforce.js";
import { makeRunBoard } from "../../runs/testing/runBoard.js";
import { maintenanceHandlers } from "./maintenanceHandlers.js";
import { newestVerify, readLaneNarrative } from "./reconcileLookups.js";
import { registerRequestChannels } from "./requestHandlers.js";
import { runHandlers } from "./runHandlers.js";

let dataFolder: string;
let desktop: FakeDesktop;

beforeEach(async () => {
  dataFolder = await makeFolder("user-");
  desktop = createFakeDesktop();
  registerRequestChannels(desktop.channels, {
    ...runHandlers({ dataFolder }),
    ...maintenanceHandlers(),
  });
  await openPlainWindow(desktop);
});

/**
 * Stores a list with just this rule, which takes the place of the rules stored before. The tests
 * below rely on that to lift one boundary by setting another.
 */
const forbid = (kind: string) =>
  syncBoundaryRulesToStore(
    [{ id: "r", agent: "*", kind, projectId: "*", verb: "never", createdAt: "" }],
    dataFolder,
  );

test("a start passes its checks in order, and a refused one leaves nothing behind", async () => {
  const { board, at, agent, dispatch } = await makeRunBoard();
  await agent("codex", "echo hello");
  const input = await dispatch();
  const start = () => desktop.request("run:start", [input]);
  // The hold names its lane by task, agent and packet path, so it has to use the path of the very
  // packet that the start will send.
  const hold = holdRecord(laneTarget("TASK-0007", "codex", input.packetPath), "Wait.");
  await appendBoardEventLine(board, hold);
  // Both the hold and the boundary are in place for the first start. Getting the boundary's
  // message shows that it is checked before the hold.
  await forbid("supervised-run");
  await expect(start()).rejects.toThrow(
    "Held by your boundary (main process): Ostrand refused a supervised run start to codex.",
  );
  // An empty list lifts the boundary, so the same start now comes as far as the hold.
  await syncBoundaryRulesToStore([], dataFolder);
  await expect(start()).rejects.toThrow("supervised run refused: lane codex::TASK-0007 is HELD");
  // Neither refusal may have created the folder for run logs.
  expect(await readdir(at(".tavrin"))).not.toContain("runs");
  // No run has started in this session, so there is no input to repeat for any number.
  await expect(desktop.request("run:retry", [7])).rejects.toThrow(
    "retry refused: this run is not retryable from this session (no retained start input).",
  );
  await expect(desktop.request("run:list", [null])).rejects.toThrow(
    "Invalid run-history board path.",
  );
});

test("opening an agent is subject to boundaries, holds and the start brake", async () => {
  const { board, at, dispatch } = await makeRunBoard();
  const input = await dispatch();
  const wake = (taskId?: string) =>
    desktop.request("board:launchAgent", [{ boardFolderPath: board, agentId: "codex", taskId }]);
  // A rule for supervised runs doesn't apply to this.
  await forbid("local-dispatch");
  await expect(wake()).rejects.toThrow("Ostrand refused a local agent handoff to codex.");
  // Replaces the rule that blocked the wake, so the next refusal must come from the start brake.
  await forbid("supervised-run");
  vi.stubEnv("CORVANE_BUDGET_CEILING", "10");
  const runs = at(".tavrin", "runs");
  await mkdir(runs);
  // The log reports 12 tokens used against a ceiling of 10, which is enough to stop the next
  // start.
  await writeFile(path.join(runs, "old.log"), "tokens used\n12\n");
  await expect(wake()).rejects.toThrow("Ostrand didn't start Codex on (no task): this board");
  const hold = holdRecord(laneTarget("TASK-0007", "codex", input.packetPath), "Wait.");
  // The ceiling is still exceeded, yet the wake below fails on the hold. For a lane with a task,
  // the hold is therefore checked before the brake.
  await appendBoardEventLine(board, hold);
  await expect(wake("TASK-0007")).rejects.toThrow("agent wake refused: lane codex::TASK-0007");
});

test("the start brake is set, kept and shown", async () => {
  const board = await makeBoard();
  // `undefined` removes the variable, so a ceiling from the environment can't take part in the
  // answers below.
  vi.stubEnv("CORVANE_BUDGET_CEILING", undefined);
  // The page sends the ceiling as text, and it is stored and returned as a number.
  expect(await desktop.request("budget:setCeiling", ["50000"])).toEqual({ ceiling: 50000 });
  expect(await readFile(path.join(dataFolder, "budget-ceiling.json"), "utf8")).toBe(
    '{"ceiling":50000}\n',
  );
  expect(await desktop.request("budget:getCeiling", [])).toEqual({ ceiling: 50000 });
  // A board without a run log folder gets a normal answer that says so, not an error.
  expect(await desktop.request("budget:readUsage", [board])).toMatchObject({
    ceiling: 50000,
    runLogDir: "absent",
  });
  // A path of blanks counts as no board chosen.
  await expect(desktop.request("budget:readUsage", [" "])).rejects.toThrow("Choose a board first.");
  vi.unstubAllEnvs();
});

test("only valid approvals reach the clean-up", async () => {
  const board = await makeBoard();
  // Keeps anything that is looked up under the home folder away from the one of whoever runs the
  // tests.
  vi.stubEnv("HOME", await makeFolder());
  // Only the last entry is well formed. A pid of 0 matters most, since on POSIX systems a signal
  // sent to it goes to the sender's whole process group.
  const approvedForeignKills = [
    { pid: 0 },
    { pid: 12.5 },
    "9",
    { pid: 99999999, startedAt: 5, force: true },
  ];
  const outcome = await desktop.request("resource:reclaim", [
    { boardFolderPath: board, approvedForeignKills, repoPaths: ["relative"] },
  ]);
  // `toMatchObject` also compares the length of arrays, so the single outcome proves that the
  // three malformed approvals were dropped. The relative repository path likewise leads to no
  // reclaim.
  expect(outcome).toMatchObject({
    noop: true,
    approvedForeignOutcomes: [{ pid: 99999999, killed: false }],
    worktreeReclaims: [],
  });
  vi.unstubAllEnvs();
});

test("the system's own records never cause an error", async () => {
  const ask = (channel: string, payload?: unknown) => desktop.request(channel, [payload]);
  expect(await ask("board:appendAutoReground")).toEqual({
    ok: false,
    reason: "auto_reground refused: boardFolderPath is required.",
  });
  const boardFolderPath = await makeBoard();
  // The number 4 isn't text and the contradiction count is missing, so the record is refused, but
  // as an answer and not as an error.
  expect(await ask("board:appendAutoReferee", { boardFolderPath, outcome: 4 })).toMatchObject({
    ok: false,
  });
  // A board that has just been made has nothing to clear, and that counts as success.
  expect(await desktop.request("board:clearStaleLock", [boardFolderPath])).toEqual({ ok: true });
});

/**
 * Valid in every field, with a blank `text` and a `recordCount` of 0 as values that must still
 * pass. The rows below spoil one field each, and the last sends it unchanged.
 */
const broadcast = {
  broadcastId: "b",
  missionId: "m",
  text: " ",
  targets: ["codex"],
  bundleHash: "h",
  scope: "s",
  dispatchedAt: "now",
  recordCount: 0,
};

test.each([
  [null, "fleetDispatchBroadcast: input must be an object"],
  [{ ...broadcast, text: "" }, "fleetDispatchBroadcast: text must be a non-empty string"],
  [{ ...broadcast, targets: [] }, "fleetDispatchBroadcast: targets must be a non-empty array"],
  [
    { ...broadcast, targets: ["codex", ""] },
    "fleetDispatchBroadcast: targets[1] must be a non-empty string",
  ],
  [
    { ...broadcast, recordCount: "1" },
    "fleetDispatchBroadcast: recordCount must be a finite number",
  ],
  [broadcast, "Broadcast transport is unavailable. Assign recorded tasks through Agent runs;"],
])("a broadcast is never said to be sent: %#", async (payload, refusal) => {
  // A string given to `toThrow` need only be part of the message, so the last row can stop in
  // mid-sentence.
  await expect(desktop.request("fleet:dispatchBroadcast", [payload])).rejects.toThrow(refusal);
});

test("a lane's newest verification is the last one on the record, not the latest by time", () => {
  const verify = (chainPosition: number | undefined, at: string): RecentVerify => ({
    id: `v${chainPosition}`,
    type: "verify",
    taskId: "TASK-0007",
    workspace: "/copy",
    allPassed: true,
    summary: "",
    policyPresent: false,
    policyAllowed: true,
    pinStatus: "intact",
    pinDetails: [],
    at,
    ...(chainPosition !== undefined && { chainPosition }),
  });
  // Positions and dates run against each other. The entry from 2030 has no position, counts as 0
  // and is left out; of 9 and 12 the higher wins, although its date is the earliest.
  const verifies = [verify(undefined, "2030"), verify(9, "2029"), verify(12, "2026")];
  const newest = (workspacePath?: string) =>
    newestVerify(verifies, { taskId: "TASK-0007", workspacePath })?.id;
  // No entry belongs to `/other`, so the lookup gives null and `?.id` turns that into `undefined`.
  expect([newest(), newest("/copy"), newest("/other")]).toEqual(["v12", "v12", undefined]);
});

test("the agent's account is its report as written, else the return's words", async () => {
  const boardFolderPath = await makeBoard();
  await writeFile(path.join(boardFolderPath, "docs", "report.md"), " Done.\n");
  await writeFile(path.join(boardFolderPath, "docs", "blank.md"), " \n");
  const workspacePath = await makeFolder("copy-");
  await writeFile(path.join(workspacePath, "REPORT.md"), "I moved the shop.");
  // The blanks around the fallback show that it is trimmed, whereas a report's text comes back
  // with its own spacing.
  const read = (reportPath?: string) =>
    readLaneNarrative({ boardFolderPath, workspacePath, reportPath, fallback: " said " });
  expect(await read("docs/report.md")).toBe(" Done.\n");
  expect(await read("REPORT.md")).toBe("I moved the shop.");
  // A named report that can't be read is an error and doesn't fall back to the return's words.
  await expect(read("../out.md")).rejects.toThrow("report ../out.md can't be read");
  // Agents may also name the packet as their report. It contains the task's own text and other
  // agents' returns.
  await writeFile(path.join(boardFolderPath, "queue", "TASK-1-x.md"), "Owner: codex\n");
  // Three ways to reach the fallback: a report with only blanks, a file in the shared `queue`
  // folder and no report named.
  for (const missing of ["docs/blank.md", "queue/TASK-1-x.md", undefined]) {
    expect(await read(missing)).toBe("said");
  }
});
