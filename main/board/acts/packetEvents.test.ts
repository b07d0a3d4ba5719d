/*
 * Follows acts on a packet from the request to the two places they can change, the packet's text
 * and the event chain. Plain workflow steps change only the packet, while accepts and change
 * requests also leave a record. For an accept that passes the gate, a test first dispatches codex
 * with a pin and then records a `verify` for the same work copy. `halfAccepted` builds the state
 * in which the two places disagree, with the accept on the chain but not in the packet.
 */
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import type { StateRead } from "../../../common/board/packet/states.js";
import { factsByTask, taskStanding } from "../../../common/board/standing.js";
import { expectMessages } from "../../../common/lib/testing/expectMessages.js";
import { sha256 } from "../../platform/sha256.js";
import { actBetweenEntries } from "../../record/testing/boards.js";
import { hookedEffects } from "../../record/testing/fileHook.js";
import { pinOf } from "../lanes/testing/chain.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { appendPacketEvent } from "./packetEvents.js";
import { makeActBoard, TASK } from "./testing/actBoard.js";

/**
 * A record of 2 checks of which `failCount` failed. The id follows from the count, `v-0` or `v-1`,
 * so a test that needs a later record with the same count gives it an id of its own.
 */
const verify = (workspace: string, failCount = 0) => ({
  id: `v-${failCount}`,
  type: "verify" as const,
  taskId: TASK,
  workspace,
  checkCount: 2,
  failCount,
  infraCount: 0,
  allPassed: failCount === 0,
  policyAllowed: true,
  pinStatus: "intact",
  pinDetails: [],
  workspaceHead: "0".repeat(40),
  workspaceClean: true,
  at: "2026-03-02T10:00:00.000Z",
});

// The last column is either the State that the packet ends with or a part of the refusal. `in
// progress` shows that a State may be sent in another spelling, and the row without one that a
// note leaves the State alone.
test.each([
  ["READY", "start", "in progress", "IN_PROGRESS"],
  ["BLOCKED", "operator_parked", "DEFERRED", "DEFERRED"],
  ["READY", "note", undefined, "READY"],
  ["DEFERRED", "operator_parked", "DEFERRED", "Illegal transition: DEFERRED --operator_parked-->"],
  ["RETURNED", "Accept", "AUDITED", "Illegal transition: RETURNED --Accept--> AUDITED"],
  ["READY", "start", "NOWHERE", "Unsupported state: NOWHERE"],
])("from %s, %s to %s gives: %s", async (from, action, state, expected) => {
  const board = await makeActBoard(from);
  const before = await board.packet();
  const answer = board.act(action, { state, agentId: undefined });
  // Capitals and underscores alone mean a State. The refusals contain small letters, so they take
  // the other branch.
  if (/^[A-Z_]+$/.test(expected)) {
    expect(await answer).toMatchObject({ overrideRecorded: false, changeRequestRecorded: false });
    const packet = await board.packet();
    expect(packet).toContain(`\nState: ${expected}\n`);
    expect(packet).toContain(`action=${action}\nverdict=As agreed.\n`);
  } else {
    await expect(answer).rejects.toThrow(expected);
    expect(await board.packet()).toBe(before);
  }
  // This holds for the rows that succeed as well: these steps appear in the packet but not on the
  // chain.
  expect(await board.records()).toEqual([]);
});

test.each([
  ["REVIEW_READY", "returned", "RETURNED_UNREVIEWED"],
  ["IN_PROGRESS", "given", "IN_PROGRESS"],
])("blocking and parking never lose what only the State %s tells", async (written, stage, now) => {
  const board = await makeActBoard(written);
  await board.dispatch("codex");
  // The standing is worked out from the given State together with the facts read from the board,
  // since BLOCKED or DEFERRED alone no longer tells how far the work was.
  const standing = async (state: StateRead) =>
    taskStanding(state, factsByTask(await readOpsSnapshot(board.boardFolderPath))(TASK));
  const change = (action: string, state: string) =>
    board.act(action, { state, agentId: undefined });

  await change("block", "BLOCKED");
  expect((await standing("BLOCKED")).stage).toBe(stage);
  await change("unblock", (await standing("BLOCKED")).resumedState);
  await change("block", "BLOCKED");
  await standing("BLOCKED");
  // The task is parked straight out of BLOCKED, so the stage has to survive two States in a row
  // that don't tell it.
  await change("operator_parked", "DEFERRED");
  expect((await standing("DEFERRED")).stage).toBe(stage);
  await change("claim", (await standing("DEFERRED")).resumedState);
  // The State needn't come back as the same word: REVIEW_READY was in the stage `returned`, and
  // the task resumes as RETURNED_UNREVIEWED.
  expect(await board.packet()).toContain(`\nState: ${now}\n`);
});

test("a bad request is refused in one sentence", async () => {
  const { boardFolderPath, filePath, packet, act } = await makeActBoard();
  const before = await packet();
  // The file lies in a queue folder and holds a valid packet's text, so only its name can get it
  // refused.
  const other = path.join(boardFolderPath, "queue", "notes.md");
  await writeFile(other, before);
  const request = { boardFolderPath, filePath, taskId: TASK, verdict: "Yes.", action: "accept" };
  const cases: [unknown, string][] = [
    [[], "appendPacketEvent: input object required"],
    [{ ...request, verdict: " " }, "verdict must be a non-empty string"],
    [{ ...request, boardFolderPath: "board" }, "appendPacketEvent: paths must be absolute"],
    [{ ...request, filePath: other }, "appendPacketEvent: target must be a TASK-*.md packet"],
    [{ ...request, taskId: "42" }, "taskId/filePath mismatch: 42 is not a canonical task id"],
    [
      { ...request, taskId: "TASK-0041" },
      `taskId/filePath mismatch: TASK-0041 does not identify packet ${TASK}-mend.md (packet declares ${TASK})`,
    ],
    [{ ...request, expectedHash: "0" }, "Packet changed on disk. Refresh before writing."],
  ];
  for (const [bad, message] of cases) {
    await expect(appendPacketEvent(bad)).rejects.toThrow(message);
  }
  // An empty `state` is refused too: for a hold it is enough that the field is there.
  await expect(act("operator_hold", { state: "" })).rejects.toThrow(
    "operator_hold is a lane-control overlay and must not replace the packet workflow State.",
  );
  expect(await packet()).toBe(before);
});

test("an accept is on the record, and of unverified work only with a reason", async () => {
  const board = await makeActBoard();
  // The pin and the verify record name the same work copy, which ties the result of the checks to
  // this dispatch.
  await board.dispatch("codex", { pin: pinOf("/work/copy") });
  await board.record(verify("/work/copy", 1));
  // Both accepts send this hash. The second one passes with it, so the refused one can't have
  // changed the packet.
  const accept = { state: "AUDITED", expectedHash: sha256(await board.packet()) };
  await expect(board.act("accept", accept)).rejects.toThrow(
    "accept requires verified work: 1 of 2 committed checks failed. To accept anyway, provide an explicit override reason — it will be recorded on the event chain.",
  );
  expect(await board.records()).toHaveLength(2);
  const overridden = await board.act("accept", { ...accept, overrideReason: " Known\nflake. " });
  expect(overridden.overrideRecorded).toBe(true);
  // The override reason is trimmed and put on one line, unlike the reason of a change request,
  // which keeps its line breaks.
  expect((await board.records()).at(-1)).toMatchObject({
    type: "accept_override",
    reason: "Known flake.",
    gateReason: "1 of 2 committed checks failed",
  });
  expect(await board.packet()).toContain("\nState: AUDITED\n");

  const good = await makeActBoard();
  await good.dispatch("codex", { pin: pinOf("/work/copy") });
  await good.record(verify("/work/copy"));
  // The checks passed, so the reason has no effect: a plain accept is recorded that names the
  // verify record it rests on.
  const green = await good.act("accept", { state: "AUDITED", overrideReason: "Not needed." });
  expect(green.overrideRecorded).toBe(false);
  expect((await good.records()).slice(2)).toMatchObject([
    { type: "accept", taskId: TASK, agent: "codex", verifyRecordId: "v-0" },
  ]);
  // Now the packet and the chain both show the accept, so there is nothing left to finish and a
  // repeat is an illegal step.
  await expect(good.act("accept", { state: "AUDITED" })).rejects.toThrow(
    "Illegal transition: AUDITED --accept--> AUDITED",
  );
});

/** A board on which an accept was recorded, while the packet couldn't be written. */
async function halfAccepted(failCount: number) {
  const board = await makeActBoard();
  const { filePath, packet, dispatch, record, act } = board;
  const text = await packet();
  await dispatch("codex", { pin: pinOf("/work/copy") });
  await record(verify("/work/copy", failCount));
  // The packet is removed while the record is being written to the chain. By then the checks
  // before the record are over, so the accept lands and only the update of the packet fails.
  const packetGone = hookedEffects(async ({ name, file }) => {
    if (name === "handle.write" && file.endsWith("events.jsonl")) await rm(filePath);
  });
  const reason = failCount > 0 ? { overrideReason: "Known." } : {};
  const landed = await act("accept", { state: "AUDITED", ...reason }, packetGone);
  // The packet returns with its text from before the accept, so the chain is now one step ahead of
  // it.
  await writeFile(filePath, text);
  // `again` gives no override reason. With a failed check it can therefore succeed only by
  // finishing the accept that is already on the chain.
  return { ...board, landed, again: () => act("accept", { state: "AUDITED" }) };
}

test.each([0, 1])(
  "an accept that landed is never reported as failed, nor recorded twice: %s failed checks",
  async (failCount) => {
    expectMessages("the task's file couldn't be updated (ENOENT)");
    const { landed, again, packet, records } = await halfAccepted(failCount);
    const overrideRecorded = failCount > 0;
    // The act must not throw here, because the record exists; the failed update is reported beside
    // the result.
    expect(landed).toMatchObject({ overrideRecorded, unfinished: [{ code: "ENOENT" }] });
    expect(landed.warning).toMatch(
      /^Saved, but the task's file .* Accept again to update the file/,
    );

    const second = await again();
    // The answer still tells whether the accept was an override, although this request named no
    // reason.
    expect(second).toMatchObject({ overrideRecorded });
    expect(second.warning).toBeUndefined();
    expect(await packet()).toContain("\nState: AUDITED\n");
    const type = overrideRecorded ? "accept_override" : "accept";
    // The first two records are the dispatch and the verify. One accept after them shows that the
    // second act only updated the packet.
    expect((await records()).slice(2)).toMatchObject([{ type, agent: "codex" }]);
  },
);

test("what was accepted once says nothing about what the gate refuses now", async () => {
  expectMessages("the task's file couldn't be updated (ENOENT)");
  const { again, act, record, packet, filePath, records } = await halfAccepted(0);
  // A newer verify record with a failed check outweighs the accept that landed before it, so
  // finishing that accept is refused.
  await record({ ...verify("/work/copy", 1), id: "v-broken" });
  await expect(again()).rejects.toThrow("accept requires verified work: 1 of 2 committed checks");
  await record({ ...verify("/work/copy"), id: "v-mended" });
  await again();
  // The unfinished accept rested on `v-0`. After a new verify record the work is judged afresh,
  // which gives a second accept that names `v-mended`.
  expect((await records()).at(-1)).toMatchObject({ type: "accept", verifyRecordId: "v-mended" });

  // An agent can write any State into the packet. An accept that it already shows isn't taken again.
  const openAgain = async () =>
    await writeFile(filePath, (await packet()).replace("State: AUDITED", "State: REVIEW_READY"));
  await openAgain();
  // The packet had already shown the last accept, so this is a new one. It passes the gate because
  // `v-mended` is still the latest result, and it adds a third record.
  await again();
  await record({ ...verify("/work/copy", 1), id: "v-worse" });
  await openAgain();
  await expect(again()).rejects.toThrow("1 of 2 committed checks failed");
  await act("accept", { state: "AUDITED", overrideReason: "A flake." });
  await openAgain();
  // The override was given for one accept and has been used. Reopening the packet doesn't bring it
  // back, so a reason is needed again.
  await expect(again()).rejects.toThrow("1 of 2 committed checks failed");
  const accepts = (await records())
    .map(({ type }) => String(type))
    .filter((type) => type.startsWith("accept"));
  // In order: the accept that landed without its packet, the one after `v-mended`, the one after
  // the packet was reopened, and the override. The refused attempts left nothing.
  expect(accepts).toEqual(["accept", "accept", "accept", "accept_override"]);
});

test("a packet that says accepted without a record of it can still be judged", async () => {
  // The packet says AUDITED from the start, but the chain has no accept. Accepting from AUDITED is
  // therefore allowed here, while it is an illegal step once the accept is recorded.
  const board = await makeActBoard("AUDITED");
  await board.dispatch("codex", { pin: pinOf("/work/copy") });
  await board.record({ ...verify("/work/copy"), acceptLeavesRecord: true });
  await board.act("accept", { state: "AUDITED" });
  expect((await board.records()).at(-1)).toMatchObject({ type: "accept" });
});

test("a lane that is held or was moved away can't be accepted", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  await board.act("operator_hold", { operatorReason: "Wait." });
  // Without an agent in the request, the lane has to be found from the chain. The override reason
  // is there to show that it helps against failed checks, but not against a hold or a move.
  const anyAgent = { agentId: undefined, overrideReason: "Now." };
  // The dispatch is the first record on the chain and the hold the second, hence #2.
  await expect(board.act("accept", anyAgent)).rejects.toThrow(
    `accept refused: lane codex::${TASK} is HELD at FULL_HUMAN at chain #2 — Wait.`,
  );
  await board.act("operator_reassign", {
    laneCommandAssignmentId: "d-1",
    laneCommandRequestId: "request-1",
    operatorReason: "Leave.",
    reassignToAgent: "Claude Code",
  });
  // After a reassignment the act no longer picks a lane by itself. Naming codex doesn't help
  // either, since the move at #3 made it a former assignee.
  await expect(board.act("accept", anyAgent)).rejects.toThrow(
    `accept refused: ${TASK} has a recorded REASSIGN history; choose the exact`,
  );
  await expect(board.act("accept", { overrideReason: "Now." })).rejects.toThrow(
    `accept refused: codex is a FORMER assignee for ${TASK} at chain #3; the recorded assignee is claude.`,
  );
});

test("a change request is recorded with the round that it answers", async () => {
  const board = await makeActBoard();
  const ask = { state: "IN_PROGRESS", changeRequestReason: " Use tabs.\nEverywhere. " };
  await expect(board.act("request_changes", { state: "IN_PROGRESS" })).rejects.toThrow(
    "request_changes requires a reason",
  );
  await board.act("request_changes", ask);
  // Changes can be requested before anything was dispatched or verified. The record then says why
  // nothing was verified and has null for the dispatch.
  expect(await board.records()).toMatchObject([
    {
      agent: "codex",
      reason: "Use tabs.\nEverywhere.",
      gateReason: "no event chain exists for this board yet — nothing has been verified",
      dispatchId: null,
    },
  ]);
  expect(await board.packet()).toContain("\nState: IN_PROGRESS\n");

  const second = await makeActBoard();
  await second.dispatch("codex", { id: "d-1", pin: pinOf("/work/copy") });
  await second.dispatch("claude", { id: "d-2" });
  await second.record(verify("/work/copy"));
  expect(await second.act("request_changes", ask)).toMatchObject({ changeRequestRecorded: true });
  // The dispatch is the one of the agent that is asked, `d-1` for codex, and not the latest on the
  // board. The gate has no objection to passed checks, so its reason is null.
  expect((await second.records()).at(-1)).toMatchObject({ gateReason: null, dispatchId: "d-1" });
});

test("no changes are requested of a former assignee, even while another program writes", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  await board.act("operator_reassign", {
    laneCommandAssignmentId: "d-1",
    laneCommandRequestId: "request-1",
    operatorReason: "Leave.",
    reassignToAgent: "Claude Code",
  });
  // The act is handed over as a function, so that the helper can choose the moment at which it
  // runs.
  const ask = () => board.act("request_changes", { changeRequestReason: "Use tabs." });
  await expect(actBetweenEntries(board.boardFolderPath, ask)).rejects.toThrow(
    `request_changes refused: codex is a FORMER assignee for ${TASK}`,
  );
});

test("a packet that is gone fails the act before its record", async () => {
  const board = await makeActBoard();
  await rm(board.filePath);
  await expect(board.act("operator_hold", { operatorReason: "Wait." })).rejects.toThrow(
    "The file of TASK-0042 is missing: TASK-0042-mend.md.",
  );
  // The missing file is noticed before the append, so no hold is recorded. In `halfAccepted` the
  // file disappears later, and there the record stays.
  expect(await board.records()).toEqual([]);
});
