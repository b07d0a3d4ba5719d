/*
 * These tests build short event chains in memory and check what the read model derives from them:
 * runs and their returns, open lanes, reviews, holds and all-time lists. chainOf puts its
 * arguments on the chain in order, so the first record stands at place 1, and the expected
 * positions follow from that. Functions that take a whole walk get one from walkOf, the others get
 * the records themselves. No test touches the disk.
 */
import { describe, expect, it } from "vitest";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { walkEventChainText } from "../../record/eventChain.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord } from "../lanes/holdRecords.js";
import { roundOpenedRecord, verdictRecord } from "../lanes/reviewRecords.js";
import { chainOf, dispatchOf, packetOf, pinOf } from "../lanes/testing/chain.js";
import { allTimeFactsOf, assignmentFactsOf, reviewFactsOf } from "./chainFacts.js";
import { laneReturnsOf } from "./laneReturns.js";
import { openLanesOf } from "./openLanes.js";
import { recentFeedsOf } from "./recentFeeds.js";

const TASK = "TASK-0007";

/**
 * Takes its remaining fields from the walk of an empty text and simply declares the anchor valid.
 * The records aren't validated here, so a test can slip in a malformed one and see how the
 * projections deal with it.
 */
function walkOf(chained: BoardEventRecord[]): AnchoredEventChainWalk {
  return { ...walkEventChainText(""), anchorValid: true, chained, length: chained.length };
}

it("ends each run of a lane with that run's own return", () => {
  const dispatch = dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") });
  // The dispatch names "codex" and the return "Codex". Both must land in the same lane, so letter
  // case can't matter.
  const returned = (id: string, agent = "Codex") => ({
    id,
    type: "agent_signal",
    taskId: TASK,
    agent,
    declaredAgent: agent,
  });
  // The places are 1 to 7. Dispatches stand at 1, 4 and 6, and the return at 5 comes from another
  // agent.
  const records = chainOf(
    { ...dispatch, id: "d-1" },
    returned("s-2"),
    returned("s-3"),
    { ...dispatch, id: "d-4" },
    returned("s-5", "claude"),
    { ...dispatch, id: "d-6" },
    returned("s-7"),
  );
  const { recentDispatches } = recentFeedsOf(records, records);
  const { runs, latestLaneReturns } = laneReturnsOf(records, recentDispatches);
  // Runs come newest first. The run of d-1 ends at place 3 and not at 2, because the last return
  // before the next dispatch counts. The run of d-4 has only claude's return, so it stays without
  // an end.
  expect(runs.map((run) => [run.dispatchId, run.returnPosition])).toEqual([
    ["d-6", 7],
    ["d-4", undefined],
    ["d-1", 3],
  ]);
  // Only the newest return of the lane is left. The one by claude, to whom no dispatch here went,
  // isn't listed.
  expect(latestLaneReturns.map(({ eventId }) => eventId)).toEqual(["s-7"]);
});

it("knows a return again that its agent wrote into two files, and no other with the same words", () => {
  const dispatch = dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") });
  const returned = (id: string, sourcePath: string, verdict = "Sorted.") =>
    ({ id, type: "agent_signal", taskId: TASK, agent: "codex", sourcePath, verdict }) as const;
  // Each round is added to the ones before it. The words are the same everywhere except in s-6, so
  // only the file, the run and the order can tell the returns apart.
  const rounds = [
    [{ ...dispatch, id: "d-1" }, returned("s-2", "/packet")],
    [{ ...dispatch, id: "d-3" }, returned("s-4", "/packet"), returned("s-5", "/handoff")],
    [returned("s-6", "/packet", "Undone."), returned("s-7", "/packet")],
  ];
  const copiesAfter = (count: number) => {
    const records = chainOf(...rounds.slice(0, count).flat());
    const { recentDispatches } = recentFeedsOf(records, records);
    return laneReturnsOf(records, recentDispatches).latestLaneReturns[0]?.copies;
  };
  // After round one, s-2 stands alone. After round two, s-4 is a copy of s-5 from another file,
  // but s-2 isn't, as it belongs to the run before. After round three, s-6 with other words lies
  // between s-7 and the earlier returns, so s-7 has no copies.
  expect([1, 2, 3].map(copiesAfter)).toEqual([undefined, ["s-4"], undefined]);
});

describe("a lane's work", () => {
  const dispatch = dispatchOf(TASK, "codex", { pin: pinOf("/copies/codex") });
  const returned = { id: "s", type: "agent_signal", taskId: TASK, agent: "Codex" };
  const promotion = { id: "p", type: "promotion", taskId: TASK, agent: "codex" };
  const override = { id: "o", type: "accept_override", taskId: TASK };
  const escalation = { ...returned, action: "escalate", state: "BLOCKED" };

  // Only a merge for the lane's own agent closes it. A return, an acceptance or a merge for
  // another agent leaves it open, and a later request for changes opens it again.
  it.each([
    ["returned", true, [returned]],
    ["merged", false, [returned, promotion]],
    [
      "merged, then sent back",
      true,
      [promotion, { id: "c", type: "request_changes", taskId: TASK }],
    ],
    ["accepted, and still to be merged", true, [returned, override, escalation]],
    ["merged for another agent", true, [{ ...promotion, agent: "claude" }]],
  ])("%s: still open: %s", (_, open, later) => {
    // The dispatch stands at place 1 in each case, and the records of the case follow it.
    const { laneIds, openLaneDispatches } = openLanesOf(chainOf(dispatch, ...later));
    expect([laneIds.size, openLaneDispatches.length]).toEqual(open ? [1, 1] : [0, 0]);
  });

  // The newest dispatch is found in each case. If it has no pin, an earlier one that has a pin is
  // found as well: with d-1 pinned and d-2 not, both are listed, newest first. With only d-2
  // pinned, d-1 isn't needed.
  it.each([
    ["without a copy", ["d-1"], [undefined]],
    ["without a copy, after some with one", ["d-2", "d-1"], [dispatch.pin, undefined]],
    ["with a copy, after some without", ["d-2"], [undefined, dispatch.pin]],
  ])("is found by its current instructions %s", (_, found, pins) => {
    const dispatches = pins.map((pin, index) =>
      dispatchOf(TASK, "codex", { id: `d-${index + 1}`, pin }),
    );
    const { openLaneDispatches } = openLanesOf(chainOf(...dispatches));
    expect(openLaneDispatches.map(({ id }) => id)).toEqual(found);
  });

  it("stays closed when its agent returns again after the merge, and that return is kept", () => {
    const { laneIds, openLaneDispatches } = openLanesOf(chainOf(dispatch, promotion, returned));
    // The lane's id is still there although it has no open dispatch. The snapshot hands these ids
    // to laneReturnsOf, so the two results must not be taken for the same thing.
    expect([laneIds.size, openLaneDispatches.length]).toEqual([1, 0]);
  });
});

const lane = laneTarget(TASK, "claude", packetOf(TASK));
const review = { adversary: "codex", reviewedHead: "0".repeat(40), priorState: "RETURNED" };
const opened = roundOpenedRecord(lane, { ...review, round: 1 });
/**
 * verdictRecord gets the round with chain fields, which a freshly built record doesn't have yet.
 * The position needn't match the chains below, where the round stands at place 2 or 3.
 */
const place = { chainHash: "", chainPrev: null, chainPosition: 1 };
const judgment = { verdict: "UNSAFE", findingsCount: 2, priorState: "RETURNED" } as const;
const verdict = verdictRecord(lane, { ...opened, ...place }, judgment);

it("shows where each lane's review stands", () => {
  const again = roundOpenedRecord(lane, { ...review, round: 2 });
  const armed = dispatchOf(TASK, "claude", { reviewPolicy: "adversarial", adversary: "codex" });
  // The places are: arming dispatch 1, first round 2, its verdict 3, second round 4.
  const facts = reviewFactsOf(walkOf(chainOf(armed, opened, verdict, again)));
  // The second round is open, yet the last verdict is still the one on the first round, from place
  // 3. A new round doesn't wipe out the earlier judgment.
  expect(facts).toMatchObject({
    gauntletIntegrity: "verified",
    gauntletArmedLanes: [{ laneId: lane.laneId, adversary: "codex", armedDispatchId: armed.id }],
    gauntletLanes: [
      {
        roundCount: 2,
        openRound: { round: 2, recordId: again.id },
        lastVerdict: { verdict: "UNSAFE", operatorVerified: false, chainPosition: 3 },
      },
    ],
  });
  expect(facts.recentGauntletRecords.map(({ id }) => id)).toEqual([
    again.id,
    verdict.id,
    opened.id,
  ]);
});

it("an invalid record affects only its own part of the snapshot", () => {
  const hold = holdRecord(lane, "Wait.");
  const override = { id: "o", type: "accept_override", taskId: TASK };
  // The negative count makes only the verdict at place 3 invalid. The valid hold, round and
  // acceptance around it show how far the damage reaches.
  const badVerdict = walkOf(chainOf(hold, opened, { ...verdict, findingsCount: -1 }, override));
  expect(reviewFactsOf(badVerdict)).toMatchObject({
    gauntletIntegrity: "unverifiable",
    gauntletLanes: [],
    gauntletArmingIntegrity: "verified",
  });
  expect(assignmentFactsOf(badVerdict).heldLanes).toHaveLength(1);
  // The acceptance carries no time, so an empty text is given for it, and it is still listed with
  // its place.
  expect(allTimeFactsOf(badVerdict.chained)).toMatchObject({
    acceptOverrides: [{ taskId: TASK, chainPosition: 4, at: "" }],
    changeRequests: [],
  });

  // Here the hold is the malformed record. The valid dispatch at place 2 isn't counted either,
  // because the lane facts are given up as a whole and not record by record.
  const badHold = walkOf(chainOf({ ...hold, level: "SOME" }, dispatchOf(TASK, "codex"), opened));
  expect(assignmentFactsOf(badHold)).toMatchObject({
    laneControlIntegrity: "unverifiable",
    heldLanes: [],
    taskDispatchCounts: {},
  });
  expect(reviewFactsOf(badHold).gauntletIntegrity).toBe("verified");
});
