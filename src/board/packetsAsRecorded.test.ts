import { expect, it } from "vitest";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { latestAgentSignal } from "./agentReturn.js";
import { packetsAsRecorded } from "./packetsAsRecorded.js";
import { testPacket } from "./testing/packets.js";

it("takes the time of a return from the record if it has none", () => {
  const first = { agent: "codex", state: "RETURNED", verdict: "Half.", at: "2026-03-01T10:00:00Z" };
  const untimed = { agent: "codex", state: "RETURNED", verdict: "Sorted." };
  const checks = { action: "verify", state: "RETURNED", verdict: "verification passed" };
  const packets = [
    testPacket("TASK-1", "RETURNED", first, untimed, checks),
    testPacket("TASK-2", "RETURNED", first),
  ];
  const returned = "2026-03-02T10:00:00.000Z";
  const times = { last: returned, returned };
  const ops = {
    eventChain: { status: "verified" },
    acceptedTasks: [],
    taskTimes: { "TASK-1": times, "TASK-2": times },
  } as Partial<OpsSnapshot> as OpsSnapshot;

  const [one, two] = packetsAsRecorded(packets, ops, packets);
  expect(one?.signals.map(({ at }) => at)).toEqual([first.at, returned, null]);
  expect(one && latestAgentSignal(one)?.verdict).toBe("Sorted.");
  expect(two).toBe(packets[1]);
  expect(packetsAsRecorded(packets, ops, packets)[0]).toBe(one);
});
