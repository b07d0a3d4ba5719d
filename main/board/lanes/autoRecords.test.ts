/*
 * Follows two kinds of automatic record, regrounds and referee verdicts, from request to log and
 * back through the read side. Reground tests start from a board whose log already holds a
 * dispatch, because a decision attaches to a lane's current assignment; verdict tests need none.
 * Repeating a request must return the earlier record instead of adding one, and a refusal comes
 * back as an answer with `ok: false`, not as a rejection.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import type { AutoRefereeRecordRequest, AutoRegroundRequest } from "../../../common/board/lanes.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { appendAutoReferee } from "./autoReferee.js";
import { appendAutoReground } from "./autoReground.js";
import { heldLanesFromEventPath } from "./laneProjection.js";
import { dispatchOf } from "./testing/chain.js";

const TASK = "TASK-0042";

async function boardWithDispatch(changes: Parameters<typeof dispatchOf>[2] = {}) {
  const boardFolderPath = await makeBoard();
  const packetPath = path.join(boardFolderPath, "queue", `${TASK}-a.md`);
  // The state written here comes back as the pending reground's `priorState`.
  await writeFile(packetPath, `# ${TASK} - Mend\n\nState: RETURNED\n`);
  await appendBoardEventLine(
    boardFolderPath,
    dispatchOf(TASK, "claude-code", { packetPath, ...changes }),
  );
  // The lowercase task id and the display name must both resolve to the lane
  // `claude-code::TASK-0042`. The note has 10 + 5000 characters, above the 4000 that are kept.
  const request: AutoRegroundRequest = {
    boardFolderPath,
    taskId: "task-0042",
    agentId: "Claude Code",
    regroundedDecisionId: "decision-7",
    note: `Use tabs.\n${"x".repeat(5000)}`,
  };
  return { boardFolderPath, packetPath, request };
}

test("a decision waits for the lane's next dispatch, once", async () => {
  const { boardFolderPath, packetPath, request } = await boardWithDispatch();
  const eventPath = eventPathOf(boardFolderPath);
  const first = await appendAutoReground(request);
  expect(first).toMatchObject({
    ok: true,
    laneId: "claude-code::TASK-0042",
    chainPosition: 2,
    alreadyPending: false,
  });
  const recordId = first.ok ? first.recordId : "";
  expect(await appendAutoReground(request)).toMatchObject({ recordId, alreadyPending: true });
  const { pendingRegrounds } = await heldLanesFromEventPath(eventPath);
  expect(pendingRegrounds).toMatchObject([{ id: recordId, priorState: "RETURNED" }]);
  expect(pendingRegrounds[0]?.note).toHaveLength(4000);

  // Naming the record in `regroundRecordIds` is what uses it up. After this dispatch nothing is
  // pending, so the same request makes a new record.
  const next = { id: "dispatch-2", packetPath, regroundRecordIds: [recordId] };
  await appendBoardEventLine(boardFolderPath, dispatchOf(TASK, "claude-code", next));
  expect(await appendAutoReground(request)).toMatchObject({ alreadyPending: false });
});

test("a reground never locks a board with a malformed old dispatch", async () => {
  const { boardFolderPath, packetPath, request } = await boardWithDispatch();
  // The relative packet path makes this dispatch malformed. It belongs to another task and agent,
  // yet it blocks a reground on a sound lane.
  const old = dispatchOf("TASK-0001", "codex", { packetPath: "queue/relative.md" });
  await appendBoardEventLine(boardFolderPath, old);
  await appendBoardEventLine(
    boardFolderPath,
    dispatchOf(TASK, "claude-code", { id: "dispatch-2", packetPath }),
  );
  const before = await readFile(eventPathOf(boardFolderPath), "utf8");
  expect(await appendAutoReground(request)).toEqual({
    ok: false,
    reason:
      "auto_reground refused: an earlier dispatch on this board's record is malformed, and a lane command after it would make every lane unverifiable. Nothing was recorded.",
  });
  expect(await readFile(eventPathOf(boardFolderPath), "utf8")).toBe(before);
  const { integrity } = await heldLanesFromEventPath(eventPathOf(boardFolderPath));
  expect(integrity).toBe("verified");
});

// In the last row `codex` is a well-formed agent id without a dispatch for this task, so the
// refusal comes from the lane lookup and not from a field check.
test.each<[string, Partial<AutoRegroundRequest>]>([
  ["invalid taskId 42.", { taskId: "42" }],
  ["agentId is required", { agentId: " " }],
  ["regroundedDecisionId is required", { regroundedDecisionId: "" }],
  ["the decision text is required", { note: "\n" }],
  ["codex::TASK-0042 has no current chain-projected assignment.", { agentId: "codex" }],
])("a reground is refused: %s", async (reason, changes) => {
  const { request } = await boardWithDispatch();
  const answer = await appendAutoReground({ ...request, ...changes });
  expect(answer).toMatchObject({ ok: false, reason: expect.stringContaining(reason) });
});

/**
 * The blank decision id is dropped and the vendor is cut from 100 to 80 characters before the
 * record is stored.
 */
const verdict = (boardFolderPath: string): AutoRefereeRecordRequest => ({
  boardFolderPath,
  taskId: TASK,
  agentId: "Claude Code",
  signalId: "signal-1",
  decisionIds: [" ", "decision-7"],
  outcome: "confirmed",
  contradictionCount: 2,
  passagesRemoved: 1,
  refereeVendor: "v".repeat(100),
  summary: "It uses spaces.",
});

test("one verdict is recorded for one return", async () => {
  const board = await makeBoard();
  const first = await appendAutoReferee(verdict(board));
  expect(first).toMatchObject({ ok: true, chainPosition: 1, alreadyRecorded: false });
  // Same signal, different verdict: the first record stands and the caller gets its id. The count
  // must drop to 0 as well, because `unavailable` with contradictions is refused as incoherent.
  const other = { ...verdict(board), outcome: "unavailable", contradictionCount: 0 };
  expect(await appendAutoReferee(other)).toMatchObject({
    recordId: first.ok && first.recordId,
    alreadyRecorded: true,
  });
  const { chained } = await walkAnchoredEventChain(eventPathOf(board));
  expect(chained).toMatchObject([
    {
      laneId: "claude-code::TASK-0042",
      decisionIds: ["decision-7"],
      refereeVendor: "v".repeat(80),
    },
  ]);
  const { autoReferees } = await readOpsSnapshot(board);
  expect(autoReferees).toMatchObject([{ contradictionCount: 2, passagesRemoved: 1 }]);
});

// The lists and lengths sit just outside their bounds: 201 characters for the signal id, 21
// decision ids, and a lone blank id, which counts as none.
test.each<[string, Partial<AutoRefereeRecordRequest>]>([
  ["signalId is required", { signalId: "s".repeat(201) }],
  ["1..20 escalated decision ids", { decisionIds: [" "] }],
  ["1..20 escalated decision ids", { decisionIds: Array(21).fill("d") }],
  ["unknown outcome maybe.", { outcome: "maybe" }],
  ["contradictionCount must cohere", { contradictionCount: 0 }],
  ["contradictionCount must cohere", { contradictionCount: 100 }],
  ["contradictionCount must cohere", { outcome: "unavailable", contradictionCount: 1 }],
  ["the summary is required", { summary: " " }],
  ["isn't a board", { boardFolderPath: "/" }],
])("a verdict is refused: %s", async (reason, changes) => {
  // `/` isn't a board, so the rows about a field also show that fields are checked before the
  // board is. The last row has valid fields and gets as far as the board check.
  const answer = await appendAutoReferee({ ...verdict("/"), ...changes });
  expect(answer).toMatchObject({ ok: false, reason: expect.stringContaining(reason) });
});
