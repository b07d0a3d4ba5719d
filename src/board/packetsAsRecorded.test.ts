/*
 * Tests how the record's observed return is merged into a packet's signals. Two tasks get the same
 * observation, but only TASK-1 holds the return that it describes, so only that packet is copied
 * and changed.
 */
import { expect, it } from "vitest";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { latestAgentSignal } from "./agentReturn.js";
import { packetsAsRecorded } from "./packetsAsRecorded.js";
import { testPacket } from "./testing/packets.js";

it("takes from the record when a return came in, and what git saw", () => {
  const first = { agent: "codex", state: "RETURNED", verdict: "Half.", at: "2026-03-01T10:00:00Z" };
  const untimed = { agent: "codex", state: "RETURNED", verdict: "Sorted." };
  // The check is the newest signal but isn't an agent's return, so the observation must go to the
  // one before it.
  const checks = { action: "verify", state: "RETURNED", verdict: "verification passed" };
  const packets = [
    testPacket("TASK-1", "RETURNED", first, untimed, checks),
    testPacket("TASK-2", "RETURNED", first),
  ];
  const at = "2026-03-02T10:00:00.000Z";
  const seen = { at, verdict: "Sorted.", scopeNote: "observed clean — 2 changed file(s)" };
  const ops = {
    eventChain: { status: "verified" },
    ...{ laneAssignments: [], heldLanes: [], openLaneDispatches: [], latestLaneReturns: [] },
    ...{
      acceptedTasks: [],
      outdatedAccepts: [],
      promotions: [],
      formerAssignees: [],
      changeRequests: [],
      pausedTasks: [],
    },
    taskTimes: {},
    observedReturns: { "TASK-1": seen, "TASK-2": seen },
  } as Partial<OpsSnapshot> as OpsSnapshot;

  const [one, two] = packetsAsRecorded(packets, ops, packets);
  // The return's own time is kept, the missing one is filled from the record, and the check stays
  // without a time.
  expect(one?.signals.map(({ at }) => at)).toEqual([first.at, at, null]);
  expect(one && latestAgentSignal(one)).toMatchObject({ verdict: "Sorted.", observed: seen });
  // The record doesn't know this return yet, so git has seen nothing of it.
  expect(two).toBe(packets[1]);
  // An unchanged observation must give the same object again, or the page would render the packet
  // anew.
  expect(packetsAsRecorded(packets, ops, packets)[0]).toBe(one);
});
