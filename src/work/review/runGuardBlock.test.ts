/*
 * Runs the guard block against a snapshot read from a test board with one dispatch, whose list of
 * guard summaries each case replaces with a single one. blockOf merges a case's changes over a
 * quiet summary and a default question, so a test states only what differs. The cases go from
 * counted decisions to an empty record and then to answers that can't be given. The order of
 * checks in runGuardBlock matters to them, because a case reaches the kind it names only if it
 * gets past the earlier checks.
 */
import { beforeEach, expect, test } from "vitest";
import type { OpsSnapshot, RunGuardSummary } from "../../../common/board/opsSnapshot.js";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { laneVerifyRecord } from "../../lanes/verifyState.js";
import { reviewCheckedReceipt } from "./reviewReceipt.js";
import { type GuardQuestion, runGuardBlock } from "./runGuardBlock.js";
import { guardDecisionCountText } from "./runGuardTexts.js";

let ops: OpsSnapshot;
beforeEach(async () => {
  const board = await makeActBoard();
  await board.dispatch("claude", { id: "d-1", agentId: "claude", pin: pinOf("/work/copy") });
  ops = await readOpsSnapshot(board.boardFolderPath);
});

/**
 * The dispatch id and position must both equal those of the lane's pin. Otherwise runGuardBlock
 * answers "unmatched" before it looks at the counts.
 */
const QUIET: RunGuardSummary = {
  dispatchId: "d-1",
  dispatchPosition: 1,
  asks: 0,
  denies: 0,
  afterReturn: { asks: 0, denies: 0 },
  unplaced: 0,
  outside: 0,
  latest: [],
};
const decision = (chainPosition: number) => ({
  chainHash: `h-${chainPosition}`,
  chainPosition,
  at: "2026-03-02T10:00:00Z",
  rule: "delete",
  title: "recursive delete",
  decision: "deny" as const,
  toolName: "Bash",
  also: [],
});

/**
 * `question` is spread last, so a case can replace even the snapshot or the lane that is built
 * here.
 */
function blockOf(run: Partial<RunGuardSummary>, question: Partial<GuardQuestion> = {}) {
  const snapshot = { ...ops, runGuards: [{ ...QUIET, ...run }] };
  return runGuardBlock({
    ops: snapshot,
    lane: laneVerifyRecord(snapshot, TASK, "claude"),
    agentKind: "claude",
    look: { kind: "looking" },
    now: 0,
    ...question,
  });
}

test("counts the guard's decisions during a run, and names the newest", () => {
  // 4 denials and 1 ask make 5 decisions, and 3 are listed, so `more` is 2. The empty object only
  // requires that a third row exists.
  const latest = [decision(9), { ...decision(8), unasked: true }, decision(7)];
  expect(blockOf({ denies: 4, asks: 1, latest })).toMatchObject({
    tone: "deny",
    headline: "4 denied · 1 asked for approval in this run’s isolated copy.",
    rows: [
      { text: "Denied: recursive delete", meta: "Bash · record #9" },
      { text: "Denied, with nobody to ask: recursive delete" },
      {},
    ],
    more: 2,
    wantsInstall: false,
  });
});

test("never treats an empty record as a run without incidents", () => {
  const quiet = blockOf({});
  expect(quiet).toMatchObject({ headline: "No guard decisions recorded for this run." });
  expect(quiet.notes[0]).toBe("Checking whether Claude Code’s guard is set up…");
  expect(quiet.wantsInstall).toBe(true);
  const [, line] = reviewCheckedReceipt({ scope: null, guard: quiet });
  expect(line?.text).toMatch(/^Guard: No guard decisions recorded .* doesn’t show what ran\.$/);
  expect(blockOf({}, { agentKind: "codex" }).wantsInstall).toBe(false);
  // One unplaced decision adds a note, so the block is no longer quiet although asks and denies
  // are still 0.
  const stray = blockOf({ unplaced: 1 });
  expect(stray.headline).toBe("No guard decisions could be matched to this run.");
  expect(stray.wantsInstall).toBe(false);
  expect(stray.notes.at(-1)).toMatch(/^The guard records only/);
  // It stands in a block of its own.
  expect(reviewCheckedReceipt({ scope: null, guard: stray })).toHaveLength(1);
});

test("says what can't be known", () => {
  const kindOf = (run: Partial<RunGuardSummary>, question?: Partial<GuardQuestion>) =>
    blockOf(run, question).kind;
  expect(kindOf({}, { ops: null })).toBe("record-not-read");
  expect(kindOf({}, { lane: null })).toBe("no-agent");
  // Only claude was dispatched on this board, so the lane for codex has no pin.
  expect(kindOf({}, { lane: laneVerifyRecord(ops, TASK, "codex") })).toBe("start-not-recent");
  // The id still matches here. The position alone is enough to reject the summary.
  expect(kindOf({ dispatchPosition: 2 })).toBe("unmatched");
  // The summary counts a denial, yet the state of the chain decides, because it is judged before
  // any count is read.
  const unreadable = { ...ops, eventChain: { status: "unreadable", reason: "gone" } } as const;
  expect(kindOf({ denies: 1 }, { ops: unreadable })).toBe("record-unreadable");
});

test("counts the guard's decisions for the operator", () => {
  expect(guardDecisionCountText({ asks: 1, denies: 2 })).toBe("2 denied · 1 asked for approval");
  expect(guardDecisionCountText({ asks: 0, denies: 0 })).toBe("");
});
