/*
 * These tests run readOpsSnapshot on temporary folders, so reading, ingestion and all projections
 * work together as they do for the page. Boards are filled through appendBoardEventLine, which
 * chains each record. Some tests then write to the files directly, to see what the snapshot still
 * vouches for. Expectations mostly use toMatchObject, so fields that aren't named are left
 * unchecked.
 */
import { appendFileSync } from "node:fs";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { EMPTY_SIGNAL_INGEST_REPORT } from "../../../common/board/packet/returns.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine, type NewBoardEvent } from "../../record/appendEvent.js";
import { openBoardFolder } from "../../record/boardPathSafety.js";
import { eventPathOf } from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord } from "../lanes/holdRecords.js";
import { dispatchOf, packetOf, pinOf } from "../lanes/testing/chain.js";
import { readOpsSnapshot } from "./readOpsSnapshot.js";

const TASK = "TASK-0007";
const at = "2026-03-02T09:05:03.000Z";

/**
 * Appends one record after the other, because each one is chained to the one before it. The order
 * of the arguments is therefore the order of the chain, and the first stands at place 1.
 */
async function boardWith(...records: NewBoardEvent[]): Promise<string> {
  const board = await makeBoard();
  for (const record of records) await appendBoardEventLine(board, record);
  return board;
}

/** A return that was recorded by an earlier read. */
const signal = (id: string, changes: object = {}) => ({
  id,
  type: "agent_signal" as const,
  taskId: TASK,
  state: "RETURNED",
  agent: "codex",
  sourcePath: "/board/queue/x.md",
  at,
  ...changes,
});
/**
 * Passes and is allowed by default. It names no workspace, so a test about a certain copy has to
 * add one.
 */
const verify = (id: string, changes: object = {}) => ({
  id,
  type: "verify" as const,
  taskId: TASK,
  allPassed: true,
  pinStatus: "intact",
  at,
  ...changes,
});

describe("a folder that isn't a board", () => {
  it("reads as an empty board, and stays empty", async () => {
    const folder = await makeFolder();
    // The spaces around the path must be removed, as the expected inboxRoot shows.
    const snapshot = await readOpsSnapshot(` ${folder} `);
    expect(snapshot).toMatchObject({
      inboxRoot: path.join(folder, "inbox"),
      eventChain: { status: "verified" },
      recentDispatches: [],
      laneControlIntegrity: "verified",
      gauntletIntegrity: "verified",
      taskDispatchCounts: {},
      signalIngest: EMPTY_SIGNAL_INGEST_REPORT,
    });
    // An empty chain has no last record. The property has to be missing altogether and not merely
    // be undefined.
    expect(snapshot).not.toHaveProperty("chainHeadPosition");
    // The agents and access profiles come from the built-in defaults, as the folder has no lists
    // of its own.
    expect(snapshot.agents.map(({ id }) => id)).toContain("codex");
    expect(snapshot.access).toHaveLength(8);
    // Reading must not turn a folder that was picked by mistake into a board.
    expect(await readdir(folder)).toEqual([]);
  });

  // An empty path, a relative one and one that leads nowhere are each refused with a message of
  // their own.
  it.each([
    ["", "boardFolderPath must be a non-empty string"],
    ["b", "readOpsSnapshot: boardFolderPath must be absolute"],
    ["/nowhere/at/all", "the board folder /nowhere/at/all doesn't exist; nothing was created"],
  ])("is refused when its path is %j", async (folder, message) => {
    await expect(readOpsSnapshot(folder)).rejects.toThrow(message);
  });

  it("says so when something that can't be read stands in the record's place", async () => {
    const folder = await makeFolder();
    // A file now stands where the folder .tavrin would be. The folder doesn't count as a started
    // board, so the failed read ends as "unreadable" instead of rejecting the snapshot.
    await writeFile(path.join(folder, ".tavrin"), "");
    expect((await readOpsSnapshot(folder)).eventChain).toMatchObject({ status: "unreadable" });
  });
});

it("shows a started board, and makes the folders that it lacks", async () => {
  const dispatch = dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") });
  // The dispatch gets place 1, the return 2 and the check 3. The count of -1 is there to be
  // rejected without losing the rest of the check.
  const board = await boardWith(dispatch, signal("s-1"), verify("v-1", { checkCount: -1 }));
  const snapshot = await readOpsSnapshot(board);
  // The return names no kind of source and no time of ingestion, so "packet" and its own time are
  // filled in. The run guard ends at place 2, where the return stands.
  expect(snapshot).toMatchObject({
    eventChain: { status: "verified" },
    chainHeadPosition: 3,
    recentDispatches: [
      { id: dispatch.id, chainPosition: 1, pin: { sandboxWorkspace: "/copies/codex" } },
    ],
    recentVerifies: [{ id: "v-1", pinStatus: "intact", policyAllowed: true, chainPosition: 3 }],
    recentSignals: [{ id: "s-1", sourceKind: "packet", ingestedAt: at }],
    latestLaneReturns: [{ taskId: TASK, agent: "codex", eventId: "s-1", chainPosition: 2 }],
    laneAssignments: [{ assignmentId: dispatch.id }],
    taskDispatchCounts: { [TASK]: 1 },
    runGuards: [{ dispatchId: dispatch.id, returnPosition: 2 }],
  });
  // The check itself is listed above, only the impossible count is dropped.
  expect(snapshot.recentVerifies[0]?.checkCount).toBeUndefined();
  const codex = snapshot.agents.find(({ id }) => id === "codex");
  // The return at place 2 answers the only dispatch, so none is pending.
  expect(codex).toMatchObject({ pendingDispatches: 0, lastDispatchAt: dispatch.at });
  expect(await readdir(path.join(board, "artifacts"))).toEqual(["screenshots"]);
});

it("records a new return before it answers", async () => {
  const board = await boardWith();
  // A task packet whose signal block reports a return. It is on no record yet, so the read itself
  // has to find it.
  const text = `# ${TASK} - Mend\nState: READY\n\nTAVRIN_SIGNAL:\ntask=${TASK}\nstate=RETURNED\n`;
  await writeFile(path.join(board, "queue", `${TASK}-mend.md`), text);
  const { recentSignals, signalIngest } = await readOpsSnapshot(board);
  expect(signalIngest.signalsAppended).toBe(1);
  // The answer already contains the return with its place, so the snapshot was projected after the
  // return had been recorded and not before.
  expect(recentSignals).toMatchObject([{ taskId: TASK, chainPosition: 1 }]);
});

it("shows the board although a file lies in a folder's place", async () => {
  const board = await boardWith(verify("v-1"));
  await rm(path.join(board, "handoffs"), { recursive: true });
  await writeFile(path.join(board, "handoffs"), "");
  // Opening the board must get along with the file too. If it were refused, the test would fail
  // here.
  await openBoardFolder(board);
  const { recentVerifies, signalIngest } = await readOpsSnapshot(board);
  expect(recentVerifies).toHaveLength(1);
  // The obstacle isn't hidden: the report names the path that couldn't be searched.
  expect(signalIngest.skipped).toMatchObject([{ path: path.join(board, "handoffs") }]);
});

it("lines outside the chain prove nothing", async () => {
  const board = await boardWith(verify("v-1"));
  // Both lines are well formed but carry no chain hash. The check even claims an intact pin, and
  // the dispatch names a copy.
  const forged = [
    verify("v-2", { policyError: "no" }),
    dispatchOf(TASK, "codex", { pin: pinOf("/x") }),
  ];
  // Writes past appendBoardEventLine, so the lines land in the file without becoming part of the
  // chain.
  appendFileSync(eventPathOf(board), forged.map((line) => `${JSON.stringify(line)}\n`).join(""));
  const { recentVerifies, recentDispatches, runGuards } = await readOpsSnapshot(board);
  // The line comes first because its place in the file decides the order. Its own pin status is
  // replaced, while the policy error is still shown.
  expect(recentVerifies[0]).toMatchObject({
    id: "v-2",
    policyAllowed: false,
    pinStatus: "pin_unverifiable",
    pinDetails: ["verify record is not part of the validated event chain"],
  });
  expect(recentVerifies[1]).toMatchObject({ pinStatus: "intact", chainPosition: 1 });
  // The dispatch is listed too, but without its pin, and no run guard is derived from it.
  expect(recentDispatches).toHaveLength(1);
  expect(recentDispatches[0]).not.toHaveProperty("pin");
  expect(runGuards).toEqual([]);
});

it("trusts nothing on a record that was changed, and says where it broke", async () => {
  const board = await boardWith(dispatchOf(TASK, "codex"), verify("v-1"));
  const log = eventPathOf(board);
  // Changes one value in the check at place 2 and leaves its stored hash as it was, so the two no
  // longer fit.
  await writeFile(
    log,
    (await readFile(log, "utf8")).replace('"allPassed":true', '"allPassed":false'),
  );
  // The damaged record is the second, yet brokenAt is 1, so it can't be read as a chain position,
  // where the second record has 2. The dispatch before the break isn't relied on either, which is
  // why there are no assignments.
  expect(await readOpsSnapshot(board)).toMatchObject({
    eventChain: {
      status: "broken",
      check: { valid: false, brokenAt: 1 },
      lastWriteUnfinished: false,
    },
    laneControlIntegrity: "unverifiable",
    gauntletArmingIntegrity: "unverifiable",
    recentVerifies: [{ pinStatus: "pin_unverifiable" }],
    laneAssignments: [],
    latestLaneReturns: [],
  });
});

it("includes what a lane is judged by, even below many newer records", async () => {
  const lane = laneTarget(TASK, "codex", packetOf(TASK));
  // These five get places 1 to 5. Only v-3 ran in the copy that the dispatch pins, v-4 ran
  // elsewhere.
  const board = await boardWith(
    dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") }),
    signal("s-2", { verdict: "Mended.", next: "Review." }),
    verify("v-3", { workspace: "/copies/codex" }),
    verify("v-4", { workspace: "/copies/other" }),
    holdRecord(lane, "Wait for the key."),
  );
  // Pushes the first five records out of the recent lines. These checks name no task, so they
  // don't become entries themselves.
  for (let index = 0; index < 210; index++) {
    await appendBoardEventLine(board, { id: `w-${index}`, type: "verify", at });
  }
  // Both recent lists are empty, so the open lane, its return and its hold must have come from the
  // whole chain. Of the two checks, only the one from the pinned copy belongs to the lane.
  expect(await readOpsSnapshot(board)).toMatchObject({
    heldLanes: [{ laneId: "codex::TASK-0007", reason: "Wait for the key." }],
    recentDispatches: [],
    recentVerifies: [],
    openLaneDispatches: [{ chainPosition: 1, pin: { sandboxWorkspace: "/copies/codex" } }],
    openLaneVerifies: [{ id: "v-3", chainPosition: 3, pinStatus: "intact" }],
    latestLaneReturns: [{ eventId: "s-2", state: "RETURNED", verdict: "Mended.", next: "Review." }],
  });
});

it("reads the record beside a damaged list of agents, and says that of the list alone", async () => {
  const board = await boardWith();
  await mkdir(path.join(board, ".tavrin"), { recursive: true });
  for (const file of ["access.json", "agents.json"]) {
    await writeFile(path.join(board, ".tavrin", file), "{");
  }
  // Both lists hold broken JSON. Only the agent list is reported, a damaged access list is passed
  // over, and neither affects the integrity of the record.
  expect(await readOpsSnapshot(board)).toMatchObject({
    eventChain: { status: "verified" },
    laneControlIntegrity: "verified",
    agents: [],
    agentListProblem: expect.stringContaining("Invalid Tavrin agent registry at"),
  });
});
