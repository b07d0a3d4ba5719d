/*
 * Measures how the cost of grouping the ledger grows with the number of tasks. It divides the
 * median time for 2,000 packets by the median time for 200, so the result depends little on how
 * fast the computer is. Work that grows in step with the tasks gives a ratio near 10, and
 * quadratic work would come near 100.
 */
import { benchLimit, medianMs } from "../../../tools/benchLimits.js";
import { testPacket } from "../../board/testing/packets.js";
import { groupLedgerRows } from "./ledger.js";

const STATES = ["READY", "IN_PROGRESS", "RETURNED", "BLOCKED", "DONE"];
/**
 * Neighbours share a dispatch id, because `index >> 1` halves the index: 0 and 1 give `d-0`, 18
 * and 19 give `d-9`.
 */
const HISTORY = Array.from({ length: 20 }, (_, index) => ({
  action: index % 2 === 0 ? "dispatch" : "submit_review",
  state: index % 2 === 0 ? "IN_PROGRESS" : "RETURNED",
  dispatch_id: `d-${index >> 1}`,
  agent: "claude",
  verdict: "The list is sorted. ".repeat(10),
  at: "2026-03-02T10:00:00Z",
}));
const packets = Array.from({ length: 2000 }, (_, index) =>
  testPacket(`TASK-${index}`, STATES[index % STATES.length] ?? "", ...HISTORY),
);

/** The packets are copied so that no cached rows are used. */
const ledgerOf = (count: number) => async () =>
  groupLedgerRows({
    packets: packets.slice(0, count).map((packet) => ({ ...packet })),
    heldByTask: new Map(),
    laneControlIntegrity: "verified",
    needsOperatorTaskIds: new Set(),
    runsByTask: new Map(),
    runSnapshotComplete: true,
    overrideAcceptedTaskIds: new Set(),
  });

benchLimit("the ledger of 2,000 tasks against that of 200", 20, async () => {
  const [largeMs = 0, smallMs = 0] = await medianMs(ledgerOf(2000), ledgerOf(200));
  return largeMs / smallMs;
});
