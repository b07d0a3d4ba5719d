/*
 * Runs the review actions against a test board and reads the event chain back to see what they
 * left there. The first test follows a lane through two rounds to its stand-down, and the others
 * check refusals, a held lane and reassignments. Besides the error messages, they check that the
 * chain still verifies or has gained no record, because one bad record would affect the whole
 * board.
 */
import { writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import { gauntletArmingFromEventPath } from "../lanes/reviewArming.js";
import { gauntletFromEventPath } from "../lanes/reviewRounds.js";
import { makeActBoard, TASK } from "./testing/actBoard.js";

const HEAD = "0123456789abcdef0123456789abcdef01234567";
/**
 * The agent and the task joined by "::", which is the key of the lane in the maps read from the
 * chain.
 */
const LANE = `codex::${TASK}`;
/**
 * The commit is given in upper case on purpose: the record is expected to hold it in lower case.
 */
const open = { gauntletReviewedHead: HEAD.toUpperCase(), gauntletAdversary: "kimi" };
/**
 * Zero findings is a real answer and must not be treated as a missing one.
 */
const safe = { gauntletVerdict: "safe", gauntletFindingsCount: 0 };
const reason = { operatorReason: "Too small." };

/** A board whose Codex lane needs a review by Kimi. */
async function armedBoard() {
  // The review is declared twice: the packet's lines are what the round actions check, and the
  // dispatch below is what arms the lane for a stand-down. The capital in "Adversarial" shows that
  // case doesn't matter.
  const board = await makeActBoard("RETURNED", "review_policy: Adversarial\nadversary: kimi\n");
  await board.dispatch("codex", { id: "d-1", reviewPolicy: "adversarial", adversary: "kimi" });
  return board;
}

test("a review goes from an opened round to a confirmed verdict, and can be stood down", async () => {
  const board = await armedBoard();
  await board.act("gauntlet_round_opened", open);
  await expect(board.act("gauntlet_stand_down", reason)).rejects.toThrow(
    `gauntlet round 1 is still OPEN on ${LANE}`,
  );
  const verdict = await board.act("gauntlet_verdict", safe);
  // A confirmation names the verdict by the id that the earlier action returned.
  const confirm = { gauntletVerdictRecordId: verdict.gauntletRecordId };
  await board.act("gauntlet_operator_verified", confirm);
  await expect(board.act("gauntlet_operator_verified", confirm)).rejects.toThrow(
    `verdict ${verdict.gauntletRecordId} is already operator-verified by record`,
  );
  // Some repositories have longer ids.
  const longHead = "f".repeat(64);
  // Round 1 has its verdict, so a second round may open, here with 64 hex digits instead of 40.
  await board.act("gauntlet_round_opened", { ...open, gauntletReviewedHead: longHead });
  await board.act("gauntlet_verdict", { ...safe, gauntletVerdict: "UNSAFE" });

  const { integrity, lanes } = await gauntletFromEventPath(board.eventPath);
  expect(integrity).toBe("verified");
  // Only the listed fields are compared. The empty operatorVerified just demands that round 1 has
  // such a record.
  expect(lanes.get(LANE)?.rounds).toMatchObject([
    {
      round: 1,
      opened: { reviewedHead: HEAD },
      verdict: { verdict: "SAFE" },
      operatorVerified: {},
    },
    { round: 2, opened: { reviewedHead: longHead }, verdict: { verdict: "UNSAFE" } },
  ]);
  expect(await board.packet()).toContain(
    "\nreason=SAFE · 0 finding(s) · adversary kimi · round 1 · head 01234567\n",
  );

  // Round 2 ended with an unconfirmed "UNSAFE". That doesn't prevent a stand-down, which is only
  // refused while a round has no verdict.
  const standDown = await board.act("gauntlet_stand_down", reason);
  expect(standDown.gauntletRecorded).toBe("stand_down");
  const arming = await gauntletArmingFromEventPath(board.eventPath);
  expect(arming.integrity).toBe("verified");
  expect(arming.lanes.get(LANE)).toMatchObject({
    armed: false,
    standDownRecordId: standDown.gauntletRecordId,
  });
  // The first stand-down disarmed the lane, so there is nothing left for a second one to end.
  await expect(board.act("gauntlet_stand_down", reason)).rejects.toThrow("is not ARMED");
  expect((await board.lanes()).integrity).toBe("verified");
});

test("an invalid review action is refused and not recorded", async () => {
  const board = await armedBoard();
  // A string given to toThrow has to be only a part of the message, so short fragments are enough.
  const refused = async (action: string, changes: Partial<PacketEventRequest>, message: string) =>
    await expect(board.act(action, changes)).rejects.toThrow(message);
  await refused("gauntlet_verdict", safe, `no OPEN gauntlet round exists on ${LANE}`);
  // One digit less leaves 39, which is no full commit id.
  const cut = { ...open, gauntletReviewedHead: HEAD.slice(1) };
  await refused("gauntlet_round_opened", cut, "requires gauntletReviewedHead");
  const substitute = { ...open, gauntletAdversary: "claude" };
  await refused("gauntlet_round_opened", substitute, "must be the packet-declared adversary kimi.");
  // The task was dispatched to codex only, so claude has no assignment that could be reviewed.
  await refused("gauntlet_round_opened", { ...open, agentId: "claude" }, "has no current chain-");
  await refused("gauntlet_operator_verified", {}, "requires gauntletVerdictRecordId");
  await refused("gauntlet_stand_down", {}, "gauntlet_stand_down requires a typed reason");

  await board.act("gauntlet_round_opened", open);
  await refused("gauntlet_round_opened", open, `round 1 is still OPEN on ${LANE}`);
  await refused("gauntlet_verdict", { ...safe, gauntletVerdict: "GOOD" }, "SAFE or UNSAFE");
  // Each value fails another part of the check: not whole, below zero, not a number.
  for (const gauntletFindingsCount of [1.5, -1, undefined]) {
    await refused("gauntlet_verdict", { ...safe, gauntletFindingsCount }, "a non-negative integer");
  }
  const unknown = { gauntletVerdictRecordId: "v-1" };
  await refused("gauntlet_operator_verified", unknown, "no chained gauntlet verdict v-1 exists");

  // Round 1 is open by now, so the refusals below come from what the packet declares and not from
  // a missing round. Each variant starts from this same text.
  const packet = await board.packet();
  const declares: [string, string][] = [
    ["adversary: codex", "declared adversary codex IS the builder"],
    ["adversary: Kimi", "without a configured 'adversary:' agent id."],
  ];
  for (const [line, message] of declares) {
    await writeFile(board.filePath, packet.replace("adversary: kimi", line));
    await refused("gauntlet_verdict", safe, message);
  }
  await writeFile(board.filePath, packet.replace("review_policy: Adversarial\n", ""));
  await refused("gauntlet_verdict", safe, "does not declare 'review_policy: adversarial'");
  // The two are the dispatch and the one round that was opened. None of the refused actions left a
  // record.
  expect(await board.records()).toHaveLength(2);
});

test("a held lane still needs its review", async () => {
  const board = await armedBoard();
  await board.act("operator_hold", { operatorReason: "Wait." });
  // The dispatch is #1 on the chain and the hold is #2.
  await expect(board.act("gauntlet_stand_down", reason)).rejects.toThrow(
    `gauntlet_stand_down refused: lane ${LANE} is HELD at FULL_HUMAN at chain #2 — Wait.`,
  );
  // Opening a round doesn't look at holds, so this succeeds on the lane that was just refused a
  // stand-down.
  await board.act("gauntlet_round_opened", open);
});

test("no review action blocks the board after a reassignment", async () => {
  const board = await armedBoard();
  await board.act("gauntlet_round_opened", open);
  await board.act("gauntlet_verdict", safe);
  // The assignment id is looked up on each call, because every move or dispatch changes who holds
  // the task.
  const move = async (agentId: string, reassignToAgent: string, filePath = board.filePath) => {
    const lane = (await board.lanes()).assignments.find(({ agent }) => agent === agentId);
    await board.act("operator_reassign", {
      ...reason,
      agentId,
      filePath,
      reassignToAgent,
      laneCommandAssignmentId: lane?.assignmentId,
      laneCommandRequestId: `to-${reassignToAgent}-request`,
    });
  };
  // Now kimi does the work, while the lane is still armed with kimi as the adversary.
  await move("codex", "kimi");
  await expect(board.act("gauntlet_stand_down", { ...reason, agentId: "kimi" })).rejects.toThrow(
    "gauntlet_stand_down refused: kimi was given the task that it was to review.",
  );

  // The lane is free again and gets another packet of the same task.
  const filePath = board.filePath.replace("mend", "copy");
  await writeFile(filePath, await board.packet());
  await board.dispatch("claude", { packetPath: filePath });
  // This brings codex back to the same lane id, but with the copied packet, while round 1 on that
  // lane names the first file.
  await move("claude", "codex", filePath);
  await expect(board.act("gauntlet_round_opened", { ...open, filePath })).rejects.toThrow(
    `the earlier rounds on ${LANE} reviewed ${board.filePath},`,
  );
  // The refusals kept both contradictions off the chain, so rounds and arming can still be
  // verified.
  expect((await gauntletFromEventPath(board.eventPath)).integrity).toBe("verified");
  expect((await gauntletArmingFromEventPath(board.eventPath)).integrity).toBe("verified");
});
